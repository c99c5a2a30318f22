// What the queue knows of one file, and the form in which its file and the pages have it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json.h"
#include "base/result.h"

// The settings with which an item's project is made: 20 members under the names that project records use,
// checked and filled up with what holds where one is missing.
struct BatchProjectConfig {
    JsonRecord values;
};
Result<> from_json_strict(const Json& value, BatchProjectConfig& out);

enum class BatchItemStatus { Pending, Running, Completed, Failed, Cancelled };

struct BatchItem {
    std::string id;
    std::string source_file;
    std::string project_name;
    BatchProjectConfig config;
    BatchItemStatus status = BatchItemStatus::Pending;
    std::uint8_t progress_pct = 0;
    std::optional<std::string> current_step = {};
    std::optional<std::string> project_id = {}; // once there is one, it is continued
    std::optional<std::string> error_message = {};
    std::string created_at;
    std::optional<std::string> started_at = {};
    std::optional<std::string> completed_at = {};

    // Back in line, with its project.
    void wait_again();
};
Result<> from_json_strict(const Json& value, BatchItem& out);
void to_json(JsonRecord& json, const BatchItem& item);
