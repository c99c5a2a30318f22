#include <doctest/doctest.h>

#include "base/encoding.h"
#include "base/error_text.h"
#include "base/numbers.h"
#include "base/random.h"
#include "base/text.h"

using namespace std::string_literals;

TEST_CASE("Error texts are taken apart at the first bracket")
{
    struct Case {
        std::string text, code, message; // no code: nothing is found
    };
    for (const auto& [text, code, message] : {
             Case{format_error_text("ERR_NETWORK", "Network error"), "ERR_NETWORK", "Network error"},
             Case{"step: [ERR_A]  \u2003 text ", "ERR_A", "text "},
             Case{"[ERR_A]", "ERR_A", ""},
             Case{"[ERR_]x", "ERR_", "x"},
             Case{"[Tag] [ERR_A] text"},
             Case{"[ERR_A text"},
             Case{"plain"},
         }) {
        CAPTURE(text);
        auto parsed = parse_error_code(text);
        CHECK(parsed.has_value() == !code.empty());
        if (parsed) {
            CHECK(parsed->code == code);
            CHECK(parsed->message == message);
        }
    }
}

TEST_CASE("A disk that takes nothing is told in one way, whatever was to be written")
{
    const ErrorText error = coded_failure("ERR_SAVE", "Not saved: {}", system_error(EROFS)).error();
    const ErrorText told = text_for_user(error);
    CHECK(told == "[ERR_DISK_READ_ONLY] The disk is read-only: Not saved: Read-only file system");
    CHECK(text_for_user(told) == told);
}

TEST_CASE("Unicode text")
{
    CHECK(to_lower("İ ΟΔΟΣ") == "i̇ οδος"); // one letter becomes two, the last sigma is another
    CHECK(trim("\u3000\u00a0 a b\t\r\n") == "a b");
    CHECK(trim(" \u2003").empty());
    CHECK(replace_invalid_utf8("a\xFFz\xE4\xB8") == "a\uFFFDz\uFFFD");
    CHECK_FALSE(is_valid_utf8("\xED\xA0\x80")); // half a surrogate pair
    CHECK(character_count("字幕😀") == 3);
    CHECK(first_characters("字幕😀", 2) == "字幕");
    CHECK(cut_to_bytes("字幕", 5) == "字");
    CHECK(is_alphanumeric(U'字'));
    CHECK(is_alphanumeric(U'½'));
    CHECK_FALSE(is_alphanumeric(U'_'));
    CHECK(split_lines("a\r\nb\n\nc") == std::vector<std::string_view>{"a", "b", "", "c"});
    CHECK(split_lines("").empty());
    CHECK(replace_all("aaa", "a", "aa") == "aaaaaa");
}

TEST_CASE("Bytes as text")
{
    for (const std::string& bytes : {""s, "f"s, "fo"s, "foo"s, "\xFF\0\x7F"s}) {
        CAPTURE(hex_encode(bytes));
        CHECK(base64_decode(base64_encode(bytes)) == bytes);
    }
    CHECK(base64_encode("fo") == "Zm8=");
    for (const char* broken : {"Zm8", "Zm9=", "Zm 8", "Z===", "=m8="})
        CHECK_FALSE(base64_decode(broken));
    CHECK(base64_url_decode("_-8") == "\xFF\xEF");
    CHECK_FALSE(base64_url_decode("_-8="));
    CHECK(percent_encode("a b/ä", "/") == "a%20b/%C3%A4");
    CHECK(percent_decode("a%20b%2Fä%zz%4") == "a b/ä%zz%4");
    CHECK(hex_encode(sha256("abc")).starts_with("ba7816bf8f01cfea"));
    CHECK(hex_encode(hmac_sha256("key", "The quick brown fox jumps over the lazy dog"))
              .starts_with("f7bc83f430538424"));
    CHECK(random_uuid()[14] == '4');
    CHECK(random_uuid() != random_uuid());
}

TEST_CASE("Numbers")
{
    CHECK(parse_number<int>("12") == 12);
    CHECK(parse_number<double>("1.5") == 1.5);
    for (const char* text : {"", " 1", "1 ", "+1", "1,5", "99999999999"})
        CHECK_FALSE(parse_number<int>(text));
    CHECK(saturate<std::int64_t>(1e30) == INT64_MAX);
    CHECK(saturate<std::uint8_t>(-3.0) == 0);
    CHECK(saturate<int>(std::nan("")) == 0);
    CHECK(saturate<int>(-2.9) == -2);
}
