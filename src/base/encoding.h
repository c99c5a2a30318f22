// Bytes as text: Base64, hexadecimal, percent-encoding; and digests.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"

std::string base64_encode(std::string_view bytes);
std::optional<std::string> base64_decode(std::string_view text);     // strict: padding, no blanks
std::optional<std::string> base64_url_decode(std::string_view text); // the "-_" alphabet without padding

std::string hex_encode(std::string_view bytes);

// Leaves letters, digits and "-._~" (and `also_keep`), encodes every other byte.
std::string percent_encode(std::string_view text, std::string_view also_keep = "");
std::string percent_decode(std::string_view text); // a lone "%" stays

std::string sha256(std::string_view bytes); // 32 raw bytes
std::string hmac_sha256(std::string_view key, std::string_view bytes);
Result<std::string> sha256_of_file(const std::filesystem::path& file);  // as hexadecimal text
Result<std::string> blake2b_of_file(const std::filesystem::path& file); // 64 raw bytes
bool equal_in_constant_time(std::string_view one, std::string_view other);
