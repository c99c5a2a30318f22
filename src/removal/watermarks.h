// Finding watermarks: by the text in them, and by those that the user marked before.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "base/json.h"
#include "base/result.h"

struct DetectedRegion { // pixels of the upright picture
    int x1 = 0, y1 = 0, x2 = 0, y2 = 0;
    float confidence = 1; // 0 to 1
};

// In a picture all text, in a film what stands at one place from its beginning to its end.
Result<std::vector<DetectedRegion>> watermark_detect(const std::filesystem::path& file, std::stop_token stop);

// ---- Watermarks that the user marked: templates, the same for all accounts ----

struct AutoMatchResult {
    std::string template_id, template_name;
    DetectedRegion region;
};

// Keeps what the picture shows there; gives the id, that of an earlier one when it is the same watermark.
Result<std::string> watermark_extract_template(const std::filesystem::path& file,
                                               const DetectedRegion& region, std::stop_token stop);
Result<Json> watermark_list_templates();
Result<> watermark_update_template(const std::string& id, const std::optional<std::string>& name,
                                   bool was_used);
Result<> watermark_delete_template(const std::string& id);

// `threshold`: how alike, 0 to 1. A watermark is found at its own size and at that which fits the picture's.
Result<std::vector<DetectedRegion>> watermark_match_template(const std::string& id,
                                                             const std::filesystem::path& file,
                                                             float threshold, std::stop_token stop);
// For each picture; none for one that cannot be read.
Result<std::map<std::string, std::vector<DetectedRegion>>>
watermark_batch_match(const std::string& id, const std::vector<std::string>& files, float threshold,
                      std::stop_token stop);
// The best place of each template that the picture shows.
Result<std::vector<AutoMatchResult>> watermark_auto_match(const std::filesystem::path& file, float threshold,
                                                          std::stop_token stop);
