#include "records/log_scrubber.h"

#include <doctest/doctest.h>

TEST_CASE("Secrets of a log are masked wherever they stand")
{
    struct Case {
        const char* line;
        const char* scrubbed;
    };
    for (auto [line, scrubbed] : {
             Case{"Authorization: Bearer x1 rest", "Authorization: [REDACTED] <redacted> rest"},
             Case{"authorization: basic dXNlcg== rest", "authorization: [REDACTED] [REDACTED] rest"},
             Case{"sent bearer x1, BEARER x2", "sent bearer <redacted> BEARER <redacted>"},
             Case{"token=abc def", "token=[REDACTED] def"},
             Case{"password=a password=b Password = c",
                  "password=[REDACTED] password=[REDACTED] Password = [REDACTED]"},
             Case{"Set-Cookie: a=1; b=2; c=3", "Set-Cookie: [REDACTED]"},
             Case{"X-Api-Key: k1 Session-Id: s1", "X-Api-Key: [REDACTED] Session-Id: [REDACTED]"},
             Case{R"({"api_key": "k1", "n": 1})", R"({"api_key": "[REDACTED]", "n": 1})"},
             Case{R"({"password":"a\"b","token":"c d"})",
                  R"({"password":"[REDACTED]","token":"[REDACTED]"})"},
             Case{R"({"password": 1234, "token": null})", R"({"password": [REDACTED], "token": null})"},
             Case{R"("{\"token\":\"a b\",\"n\":1}")", R"("{\"token\":\"[REDACTED]\",\"n\":1}")"},
             Case{R"({'cookie': 'a=1; b=2'} end)", R"({'cookie': '[REDACTED]'} end)"},
             Case{R"(cut off: {"access_token":"abc de)", R"(cut off: {"access_token":"[REDACTED])"},
             Case{R"({"url":"http://a/?token=abc","password":"my pass"})",
                  R"({"url":"http://a/?token=[REDACTED]"})"},
             Case{"S3_SECRET_ACCESS_KEY=abc/d+e x", "S3_SECRET_ACCESS_KEY=[REDACTED] x"},
             Case{"got eyJhbGciOiJI.eyJzdWIiOiIx.c2ln, eyJust a word", "got [REDACTED], eyJust a word"},
             Case{"at https://ann:pass@host.org/a@b and http://host/?q=a@b",
                  "at https://[REDACTED]@host.org/a@b and http://host/?q=a@b"},
             Case{"max_tokens=5, a secret place", "max_tokens=5, a secret place"},
         }) {
        CAPTURE(line);
        CHECK(scrub_log_line(line) == scrubbed);
    }
    CHECK(scrub_log("a\r\ntoken=\xFFx\r\n\xFE") == "a\r\ntoken=[REDACTED]\r\n\xFE");
}

TEST_CASE("One long line takes no longer than many short ones")
{
    // Each would take hours if every name looked for the end of what follows anew.
    for (const char* piece : {"token=", "authorization=", "\"token\":\"", "\\\"token\\\":\\\"", "eyJ",
                              "x://a@", "token ", "\\"}) {
        CAPTURE(piece);
        std::string line;
        while (line.size() < 1'000'000)
            line += piece;
        CHECK(scrub_log_line(line).size() > 0);
    }
}
