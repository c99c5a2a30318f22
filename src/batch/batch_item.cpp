/*
 * Reads batch items from JSON, strictly, and writes them back. An item's config is checked against
 * one table of settings, which also supplies what holds where a setting is missing; the status
 * goes through a table of texts that serves both directions. Reading reports a failure instead of
 * repairing bad values, and can leave the target partly filled by then, so a caller uses it only
 * after success.
 */
#include "batch/batch_item.h"

#include <algorithm>

namespace {

// Used for reading and writing. to_json takes the entry it finds without checking for the end, so
// a new status needs a line here before an item can carry it.
constexpr std::pair<BatchItemStatus, std::string_view> STATUS_TEXTS[] = {
    {BatchItemStatus::Pending, "pending"},     {BatchItemStatus::Running, "running"},
    {BatchItemStatus::Completed, "completed"}, {BatchItemStatus::Failed, "failed"},
    {BatchItemStatus::Cancelled, "cancelled"},
};

// Takes a plain text or the older object form. The reason inside that object is not picked up
// here: the item's message is read from its own member, error_message.
Result<BatchItemStatus> read_status(const Json& value)
{
    // Older versions wrote {"failed": "reason"}.
    if (value.is_object() && value.contains("failed"))
        return BatchItemStatus::Failed;
    if (value.is_object())
        return failure("unknown status object");
    if (!value.is_string())
        return failure("expected string or object for status");
    const std::string text = value;
    const auto* found =
        std::ranges::find(STATUS_TEXTS, text, &std::pair<BatchItemStatus, std::string_view>::second);
    if (found == std::end(STATUS_TEXTS))
        return failure("unknown status: {}", text);
    return found->first;
}

template <class T>
Result<> check_as(const Json& value)
{
    // The value is read into a T that is thrown away at once; what counts is whether that
    // succeeded.
    return from_json_strict(value, *std::make_unique<T>());
}

struct Setting {
    const char* key;
    Result<> (*check)(const Json& value);
    // A JSON null in here is a value too, and makes the setting optional.
    std::optional<JsonRecord> missing; // none: the setting must be there
};

const std::vector<Setting>& settings()
{
    using Text = std::string;
    constexpr auto optional_text = check_as<std::optional<Text>>;
    constexpr auto integer = check_as<std::int32_t>;
    constexpr auto flag = check_as<bool>;
    constexpr auto anything = check_as<Json>;
    // In the last column {} means that the setting is required, while nullptr means that a missing
    // one is stored as null. So a config without "tts_model" gets "fast", and one without
    // "whisper_model" is refused.
    static const std::vector<Setting> all{
        {"source_language", check_as<Text>, {}},
        {"target_language", check_as<Text>, {}},
        {"whisper_model", check_as<Text>, {}},
        {"target_role", optional_text, nullptr},
        {"voice_clone_mode", integer, 0},
        {"custom_ref_audio_path", optional_text, nullptr},
        {"subtitle_mode", integer, 0},
        {"subtitle_lang", check_as<Text>, "target"},
        {"subtitle_order", check_as<Text>, "target_top"},
        {"tts_model", check_as<Text>, "fast"},
        {"bytedance_speaker", optional_text, nullptr},
        {"enable_subtitle_remove", flag, false},
        {"enable_emotion_recognition", flag, false},
        {"subtitle_style", anything, nullptr},
        {"subtitle_position_mode", optional_text, nullptr},
        {"enable_tts", flag, false},
        {"enable_multi_speaker", flag, false},
        {"num_speakers", check_as<std::optional<std::int32_t>>, nullptr},
        {"glossary_ids", check_as<std::vector<Text>>, JsonRecord::array()},
        {"translation_settings", anything, nullptr},
    };
    return all;
}

}

Result<> from_json_strict(const Json& value, BatchProjectConfig& out)
{
    if (!value.is_object())
        return failure("invalid type: {}, expected a map", describe_json(value));
    // Starts afresh and goes by the table, not by the input: the settings are stored in the
    // table's order, and members the table doesn't name are left out.
    out.values = JsonRecord::object();
    for (const Setting& setting : settings()) {
        auto found = value.find(setting.key);
        if (found == value.end() && !setting.missing)
            return failure("missing field `{}`", setting.key);
        if (found == value.end()) {
            // The stored config is thus complete: whoever reads `values` finds each key of the
            // table.
            out.values[setting.key] = *setting.missing;
            continue;
        }
        if (Result<> good = setting.check(*found); !good)
            return failure("{}: {}", setting.key, good.error());
        // The value is kept as it came, not as the check read it.
        out.values[setting.key] = *found;
    }
    return {};
}

// Clears the traces of the last attempt but keeps project_id, so that the work goes on in the same
// project. completed_at stays as well; batch_retry_item clears it itself.
void BatchItem::wait_again()
{
    status = BatchItemStatus::Pending;
    progress_pct = 0;
    current_step = started_at = error_message = {};
}

Result<> from_json_strict(const Json& value, BatchItem& out)
{
    out.id = TRY(required_member<std::string>(value, "id"));
    out.source_file = TRY(required_member<std::string>(value, "source_file"));
    out.project_name = TRY(required_member<std::string>(value, "project_name"));
    out.config = TRY(required_member<BatchProjectConfig>(value, "config"));
    // Fetched as bare JSON first, because it may be a text or an object; read_status tells them
    // apart.
    const Json status = TRY(required_member<Json>(value, "status"));
    out.status = TRY(read_status(status));
    out.progress_pct = TRY(required_member<std::uint8_t>(value, "progress_pct"));
    out.current_step = TRY(optional_member<std::string>(value, "current_step"));
    out.project_id = TRY(optional_member<std::string>(value, "project_id"));
    out.error_message = TRY(optional_member<std::string>(value, "error_message"));
    out.created_at = TRY(required_member<std::string>(value, "created_at"));
    out.started_at = TRY(optional_member<std::string>(value, "started_at"));
    out.completed_at = TRY(optional_member<std::string>(value, "completed_at"));
    return {};
}

// A failed item is written as the plain text "failed" with its reason in error_message, even if it
// was read from the older object. Empty optionals are written as null rather than left out.
void to_json(JsonRecord& json, const BatchItem& item)
{
    json = {{"id", item.id},
            {"source_file", item.source_file},
            {"project_name", item.project_name},
            {"config", item.config.values},
            {"status", std::ranges::find(STATUS_TEXTS, item.status,
                                         &std::pair<BatchItemStatus, std::string_view>::first)
                           ->second},
            {"progress_pct", item.progress_pct},
            {"current_step", or_null(item.current_step)},
            {"project_id", or_null(item.project_id)},
            {"error_message", or_null(item.error_message)},
            {"created_at", item.created_at},
            {"started_at", or_null(item.started_at)},
            {"completed_at", or_null(item.completed_at)}};
}
