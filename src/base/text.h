// Text in UTF-8: what a user sees as letters, not as bytes.
#pragma once

#include <string>
#include <string_view>
#include <vector>

// Full Unicode lower and upper case; one character may become several.
std::string to_lower(std::string_view text);
std::string to_upper(std::string_view text);
std::string ascii_lower(std::string_view text);

// Without Unicode white space at the ends; a slice of `text`.
std::string_view trim(std::string_view text);
std::string_view trim_start(std::string_view text);
std::string_view trim_end(std::string_view text);

bool is_valid_utf8(std::string_view text);
std::string replace_invalid_utf8(std::string_view text); // by U+FFFD

bool is_white_space(char32_t character);
bool is_alphabetic(char32_t character);
bool is_alphanumeric(char32_t character); // Alphabetic or any kind of number

// Characters are code points; broken bytes count as U+FFFD.
std::u32string to_code_points(std::string_view text);
std::string to_utf8(std::u32string_view characters);
std::size_t character_count(std::string_view text);

// The first `count` characters, or the longest whole characters within `bytes`.
std::string_view first_characters(std::string_view text, std::size_t count);
std::string_view cut_to_bytes(std::string_view text, std::size_t bytes);

std::vector<std::string_view> split(std::string_view text, char separator);
// Ends at "\n"; a "\r" before it is dropped; no empty last line.
std::vector<std::string_view> split_lines(std::string_view text);
std::string replace_all(std::string text, std::string_view from, std::string_view to);
