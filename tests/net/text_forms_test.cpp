#include <doctest/doctest.h>

#include "net/event_stream.h"
#include "net/url.h"

TEST_CASE("Server-sent events, cut anywhere")
{
    const std::string stream = "\xEF\xBB\xBF: comment\n"
                               "event: progress\r\ndata: {\"progress\": 0.5}\r\n\r\n"
                               "data:first\rdata: second\r\r"
                               "event: empty\n\n"
                               "event:\nid: 7\ndata\n\n"
                               "data: unfinished\n";
    for (std::size_t piece : {1ul, 2ul, 5ul, stream.size()}) {
        CAPTURE(piece);
        std::vector<StreamEvent> events;
        EventStreamParser parser([&](const StreamEvent& event) { events.push_back(event); });
        for (std::size_t at = 0; at < stream.size(); at += piece)
            CHECK(parser.feed(std::string_view(stream).substr(at, piece)));
        REQUIRE(events.size() == 3);
        CHECK(events[0].event == "progress");
        CHECK(events[0].data == R"({"progress": 0.5})");
        CHECK(events[1].event == "message");
        CHECK(events[1].data == "first\nsecond");
        CHECK(events[2].event == "message");
        CHECK(events[2].data == "");
        CHECK(events[2].id == "7");
    }
}

TEST_CASE("An event without an end is refused, a long stream of events is not")
{
    const std::string line = "data: " + std::string(1 << 20, 'x');
    for (std::string_view end : {"", "\n", "\n\n"}) {
        CAPTURE(end);
        EventStreamParser parser([](const StreamEvent&) {});
        bool goes_on = true;
        for (int megabytes = 0; megabytes < 70; ++megabytes)
            goes_on = goes_on && parser.feed(line) && parser.feed(end);
        CHECK(goes_on == (end == "\n\n"));
    }
}

TEST_CASE("Addresses taken apart")
{
    std::optional<Url> url = parse_url("HTTPS://ann:p%40ss@Example.org:8443/a%20b/c?x=1&y=2#part");
    REQUIRE(url);
    CHECK(url->scheme == "https");
    CHECK(url->host == "Example.org");
    CHECK(url->port == "8443");
    CHECK(url->path == "/a%20b/c");
    CHECK(url->query == "x=1&y=2");
    CHECK(url->fragment == "part");
    CHECK(parse_url("lumastra://open/project")->scheme == "lumastra");
    CHECK(parse_url("https://example.org")->port.empty());
    CHECK_FALSE(parse_url("no address"));
}

TEST_CASE("Names and passwords in addresses are masked")
{
    struct Case {
        const char *text, *masked;
    };
    for (auto [text, masked] : {
             Case{"via http://ann:secret@proxy:8080 now", "via http://[FILTERED]@proxy:8080 now"},
             {"http://a@b/ and socks5://c:d@e", "http://[FILTERED]@b/ and socks5://[FILTERED]@e"},
             {"http://ann:p@ss@host/", "http://[FILTERED]@host/"}, // the last "@" ends the password
             {"https://host/path@2x.png", "https://host/path@2x.png"},
         }) {
        CAPTURE(text);
        CHECK(mask_url_credentials(text) == masked);
    }
}
