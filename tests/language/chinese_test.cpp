/*
 * Checks conversion between simplified and traditional Chinese, mostly with characters whose
 * partner depends on the word, and which language codes count as traditional.
 */
#include "language/chinese.h"

#include <doctest/doctest.h>

TEST_CASE("Chinese in the script that is asked for")
{
    // Text already in the wanted script must come back unchanged: 著 stays in 显著, though 看著 becomes
    // 看着 below.
    for (const char* simplified :
         {"俱乐部", "大阪", "显著", "与时俱进", "乾隆皇帝", "瞭望", "著书立说", "她看着我"}) {
        CAPTURE(simplified);
        CHECK(to_simplified_chinese(simplified) == simplified);
    }
    for (const char* traditional : {"皇后在裡面", "她看著我", "著名的俱樂部", "喝乾了", "頭髮"}) {
        CAPTURE(traditional);
        CHECK(to_traditional_chinese(traditional) == traditional);
    }
    CHECK(to_simplified_chinese("著名的皇后看著我的頭髮，穿著衣服喝乾了") ==
          "著名的皇后看着我的头发，穿着衣服喝干了");
    // 后 turns into 後 in 后来 but stays in 皇后.
    CHECK(to_traditional_chinese("后来皇后看着他的头发干杯") == "後來皇后看著他的頭髮乾杯");

    for (const char* language : {"zh-TW", "zh-Hant", "zh-HK"})
        CHECK(is_traditional_chinese(language));
    for (const char* language : {"zh", "zh-CN", "ja", "auto", ""})
        CHECK_FALSE(is_traditional_chinese(language));
}
