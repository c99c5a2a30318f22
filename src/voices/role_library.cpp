#include <algorithm>
#include <map>
#include <set>

#include "base/files.h"
#include "base/log.h"
#include "settings/config.h"
#include "voices/system_roles.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::system_roles";

constexpr const char* CATEGORY_ORDER[] = {"person",    "animal", "news",          "business",
                                          "education", "story",  "entertainment", "narration"};

// What all languages must agree on.
std::multiset<std::array<std::string, 3>> role_keys(const std::vector<SystemRole>& roles)
{
    std::multiset<std::array<std::string, 3>> keys;
    for (const SystemRole& role : roles)
        keys.insert({role.id, role.category_id, role.gender});
    return keys;
}

using CategoryNames = std::map<std::string, std::map<std::string, std::string>>; // by category and language

std::vector<RoleLibrary::Category> categories_in_order(CategoryNames names)
{
    std::vector<RoleLibrary::Category> categories;
    for (const char* id : CATEGORY_ORDER)
        if (auto category = names.extract(id))
            categories.push_back({id, std::move(category.mapped())});
    for (auto& [id, translations] : names)
        categories.push_back({id, std::move(translations)});
    return categories;
}

}

Result<> from_json_strict(const Json& value, SystemRole& out)
{
    out.id = TRY(required_member<std::string>(value, "id"));
    out.name = TRY(required_member<std::string>(value, "name"));
    out.gender = TRY(required_member<std::string>(value, "gender"));
    for (auto [key, text] : {std::pair{"category", &SystemRole::category},
                             {"category_id", &SystemRole::category_id},
                             {"file", &SystemRole::file},
                             {"text", &SystemRole::text}})
        out.*text = TRY(optional_member<std::string>(value, key)).value_or("");
    out.duration = TRY(optional_member<double>(value, "duration")).value_or(0);
    out.quality_score = TRY(optional_member<double>(value, "quality_score")).value_or(0);
    return {};
}

fs::path system_roles_dir()
{
    return get_config_string("system_roles");
}

std::vector<SystemRole> load_role_metadata(const std::string& language)
{
    fs::path file = system_roles_dir() / language / "metadata.json";
    Result<std::string> text = read_file(file);
    if (!text) {
        log_info(LOG, "[SystemRoles] No metadata for lang={} ({})", language, file.string());
        return {};
    }
    auto read_roles = [&]() -> Result<std::vector<SystemRole>> {
        Json metadata = TRY(parse_json(*text, RepeatedKeys::Refuse));
        return TRY(optional_member<std::vector<SystemRole>>(metadata, "roles"))
            .value_or(std::vector<SystemRole>());
    };
    Result<std::vector<SystemRole>> roles = read_roles();
    if (!roles)
        log_warn(LOG, "[SystemRoles] Failed to parse {}: {}", file.string(), roles.error());
    return roles.value_or(std::vector<SystemRole>());
}

RoleLibrary get_system_roles()
{
    RoleLibrary library;
    library.manifest = read_json_file(system_roles_dir() / "manifest.json").value_or(Json());
    CategoryNames names;
    std::string first_language;
    std::multiset<std::array<std::string, 3>> first_keys;
    for (const std::string language : ROLE_AUDIO_LANGUAGES) {
        std::vector<SystemRole> found = load_role_metadata(language);
        if (found.empty())
            continue;
        auto keys = role_keys(found);
        if (first_language.empty()) {
            first_language = language;
            first_keys = std::move(keys);
        } else if (keys != first_keys) {
            log_warn(LOG,
                     "[SystemRoles] '{}' role set diverges from '{}' — all languages must share one set "
                     "(id/category/gender)",
                     language, first_language);
        }
        for (const SystemRole& role : found)
            if (!role.category_id.empty())
                names[role.category_id].emplace(language, role.category);
        library.roles.emplace_back(language, std::move(found));
    }
    library.categories = categories_in_order(std::move(names));
    log_info(LOG, "[SystemRoles] get_system_roles: {} role set(s), {} categor(ies)", library.roles.size(),
             library.categories.size());
    return library;
}
