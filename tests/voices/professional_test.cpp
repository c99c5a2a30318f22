/*
 * Drives the cloud's speech client against a local test service that records each request, so the
 * tests see both what was sent and what was made of the answer. Single calls are tried first, with
 * their retries and cancelling, then the loop that speaks a list of cues through the same kind of
 * call, and last the voice list and its previews. An answer that a test sets stays in force for
 * the requests after it, so the order within a test matters.
 */
#include "voices/professional.h"

#include <thread>

#include <doctest/doctest.h>

#include "account/signed_in.h"
#include "base/encoding.h"
#include "base/error_text.h"
#include "base/files.h"
#include "media/wav.h"
#include "support/media_files.h"
#include "voices/cloud_voices.h"

using namespace std::chrono_literals;

namespace {

// With this pace the retries follow each other almost at once; it is handed to the calls that are
// expected to fail or to speak many lines.
constexpr ProfessionalPace AT_ONCE{0ms, 1ms};

// The account must exist before it can sign in, and the token from that goes with each call. The
// voice starts with neither a speaker nor a reference.
struct Cloud : FreshStart {
    Cloud()
    {
        service.add_account("ann@example.org", "Secret12");
        voice.token = service.sign_in("ann@example.org");
    }
    // Needs at least one request to have been made, since it takes the last of the list.
    Json last_body() const { return service.requests("tts/professional").back().json(); }

    CloudVoice voice;
};

}

TEST_CASE("the cloud speaks one text")
{
    Cloud cloud;
    const fs::path wav = cloud.home / "speech.wav";
    REQUIRE(call_professional_tts(cloud.voice, {.text = "Ten chars!", .emotion = "happy", .output = wav}));
    CHECK(wav_duration_secs(wav) == doctest::Approx(0.8).epsilon(0.01));
    // The whole body is compared, so options that were not set must be left out and not sent
    // empty.
    CHECK(cloud.last_body() == Json{{"emotion", "happy"}, {"text", "Ten chars!"}});

    // A recording to clone: as it is, and its beginning when it is too large for the service.
    cloud.voice.reference = make_media(cloud.home / "short.wav", "-f lavfi -i sine=440:d=1 -ar 44100");
    REQUIRE(call_professional_tts(cloud.voice, {.text = "a", .output = wav}));
    CHECK(cloud.last_body()["audio_data"] == base64_encode(*read_file(*cloud.voice.reference)));
    // 130 s of 16-bit mono sound at 44100 Hz are about 11.5 MB, or 15.3 million characters in
    // base64. Only the first seconds fit under the two million checked below.
    cloud.voice.reference = make_media(cloud.home / "long.wav", "-f lavfi -i sine=440:d=130 -ar 44100");
    REQUIRE(call_professional_tts(cloud.voice, {.text = "a", .output = wav}));
    CHECK(cloud.last_body()["audio_data"].get<std::string>().size() < 2'000'000);
    // The reference is still set here. A named speaker takes its place, and no recording is sent.
    cloud.voice.speaker = "en_grace";
    REQUIRE(call_professional_tts(cloud.voice, {.text = "a", .output = wav}));
    CHECK(cloud.last_body() == Json{{"speaker", "en_grace"}, {"text", "a"}});
}

TEST_CASE("answers that are late, wrong or missing")
{
    Cloud cloud;
    const fs::path wav = cloud.home / "speech.wav";
    struct Case {
        int status;
        const char* body;
        std::size_t requests;
        ProfessionalFailure kind;
        const char* error;
    };
    // A passing failure is tried once and then three times more, which makes four requests. Status
    // 200 without sound is among these, while 401 and the unexpected 201 end the call after one
    // request.
    for (auto [status, body, requests, kind, error] : {
             Case{429, "slow down", 4, ProfessionalFailure::Passing,
                  "TTS request failed after 3 retries: TTS rate limited (HTTP 429): slow down"},
             Case{503, "busy", 4, ProfessionalFailure::Passing,
                  "TTS request failed after 3 retries: TTS API error (HTTP 503): busy"},
             Case{200, "{}", 4, ProfessionalFailure::Passing,
                  "TTS request failed after 3 retries: Unexpected response type: {}"},
             Case{401, "", 1, ProfessionalFailure::Service, "Authentication failed (HTTP 401)"},
             Case{201, "odd", 1, ProfessionalFailure::Service, "TTS API error (HTTP 201): odd"},
         }) {
        CAPTURE(status);
        // The service keeps the requests of the earlier rows too, so only the difference belongs
        // to this one.
        std::size_t before = cloud.service.requests("tts/professional").size();
        cloud.service.answer("tts/professional", status, body);
        ProfessionalFailure why;
        CHECK(call_professional_tts(cloud.voice, {.text = "a", .output = wav}, &why, AT_ONCE).error() ==
              error);
        CHECK(why == kind);
        CHECK(cloud.service.requests("tts/professional").size() - before == requests);
    }
    // None of the failed calls leaves a file behind that could be taken for speech.
    CHECK_FALSE(path_exists(wav));

    cloud.service.fall_silent("tts/professional");
    std::stop_source stop;
    // The thread uses `stop` by reference. It is declared after it and joins when it is destroyed,
    // so `stop` outlives it.
    std::jthread stopper([&] {
        std::this_thread::sleep_for(50ms);
        stop.request_stop();
    });
    auto begin = std::chrono::steady_clock::now();
    CHECK(
        call_professional_tts(cloud.voice, {.text = "a", .output = wav, .stop = stop.get_token()}).error() ==
        user_cancelled_error());
    // The service gives no answer at all, so only the stop request can end the call this soon.
    CHECK(std::chrono::steady_clock::now() - begin < 5s);
}

TEST_CASE("a speaker's lines: what fails costs its own line, what will never work ends it")
{
    Cloud cloud;
    fs::create_directories(cloud.home / "srt");
    // The three lines stand for the three outcomes: one that fits, one that is blank and is
    // dropped, and one whose speech is too long for the second it has.
    std::vector<SrtCue> cues = {
        {1, 1s, 3s, "First line", {}}, {2, 3s, 4s, "  ", {}}, {3, 4s, 5s, "Third, and too long", {}}};
    REQUIRE(write_srt_file(cloud.home / "srt/original.srt", cues));
    REQUIRE(write_file(cloud.home / "srt/emotions.json", R"([{"index": 3, "emotion": "sad"}])"));
    // Reads the file written just above, so it must come after it. The index in that file is the
    // cue's own number, 3, not its place in the list.
    const std::vector<std::string> emotions = cue_emotions(cloud.home.path(), cues);
    const std::vector<LineRoom> rooms = find_line_rooms(cues, {}, 5);
    ProfessionalJob job{
        .cues = cues, .rooms = rooms, .emotions = emotions, .clip_folder = cloud.home / "clips"};
    Result<ProfessionalClips> spoken = professional_cue_loop(cloud.voice, job, AT_ONCE);
    REQUIRE(spoken);
    CHECK(cloud.last_body()["emotion"] == "sad");
    CHECK_FALSE(cloud.service.requests("tts/professional").front().json().contains("emotion"));
    REQUIRE(spoken->clips.size() == 2);
    // The second clip is that of the third cue, because the blank one gave none.
    CHECK(spoken->clips[1].wsola == "pace_capped");
    CHECK(spoken->dropped.at(0).reason == "empty subtitle text");
    CHECK(path_exists(cloud.home / "clips/clips_metadata.json"));

    // No line is paid for twice.
    SpokenClips kept(cloud.home.path());
    job.spoken = &kept;
    // The first round pays for two lines, as the loop above ran without a store and kept nothing.
    // The second finds both there and sends no request.
    for (std::size_t paid : {2, 0}) {
        const std::size_t before = cloud.service.requests("tts/professional").size();
        CHECK(professional_cue_loop(cloud.voice, job, AT_ONCE)->clips.size() == 2);
        CHECK(cloud.service.requests("tts/professional").size() - before == paid);
    }
    // With the store still in place the lines would be found there, and the failures set below
    // would not be met.
    job.spoken = nullptr;

    cloud.service.answer("tts/professional", 429, "");
    spoken = professional_cue_loop(cloud.voice, job, AT_ONCE);
    REQUIRE(spoken);
    CHECK(spoken->clips.empty());
    // The blank line is dropped as before, and the other two because their retries ran out. The
    // loop itself still succeeds, unlike with the 403 below, which would meet every line alike.
    CHECK(spoken->dropped.size() == 3);
    cloud.service.answer("tts/professional", 403, "");
    CHECK(professional_cue_loop(cloud.voice, job, AT_ONCE).error() == "Authentication failed (HTTP 403)");
}

TEST_CASE("the cloud's voices for the pages")
{
    Cloud cloud;
    CHECK((*bytedance_voices(cloud.voice.token))["voices"].size() == 3);
    Result<std::string> sample = bytedance_preview(cloud.voice.token, "en_grace", {});
    REQUIRE(sample);
    CHECK(sample->starts_with("RIFF"));
    // No language was given above, and "zh" is sent in its place.
    CHECK(cloud.service.requests("tts/bytedance-preview").back().json() ==
          Json{{"language", "zh"}, {"speaker", "en_grace"}});
    // A line break cannot stand in an HTTP header, so such a token is reported like a missing
    // sign-in.
    CHECK(bytedance_preview("a\nb", "en_grace", "en").error().starts_with("[ERR_AUTH_REQUIRED] "));
    cloud.service.answer("tts/bytedance-preview", 500, "");
    CHECK(bytedance_preview(cloud.voice.token, "en_grace", "en").error() ==
          "[ERR_SERVER_ERROR] Server error");
}
