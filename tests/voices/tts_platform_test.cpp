#include "voices/tts_platform.h"

#include <doctest/doctest.h>

#include "account/signed_in.h"
#include "base/files.h"
#include "media/wav.h"
#include "models/model_registry.h"
#include "settings/config.h"
#include "subtitles/srt.h"
#include "support/file_server.h"
#include "voices/chatterbox_model.h"
#include "voices/moss_model.h"
#include "voices/qwen3_model.h"
#include "voices/recorded_tone.h"

using namespace std::chrono_literals;

TEST_CASE("routes to speech")
{
    struct Case {
        const char *asked, *language, *tier, *model;
    };
    for (auto [asked, language, tier, model] : {
             Case{"professional", "zh-TW", "professional", ""},
             Case{"professional", "EN", "professional", ""},
             Case{"professional", "ja", "quality", "Qwen3-TTS-ONNX"},
             Case{"quality", "pt-BR", "quality", "Qwen3-TTS-ONNX"},
             Case{"quality", "vi", "fast", "MOSS-TTS-Nano-100M-ONNX"},
             Case{"quality", "en-US", "quality", "Chatterbox-Multilingual-ONNX"},
             Case{"professional", "ru", "quality", "Chatterbox-Multilingual-ONNX"},
             Case{"Quality", "en", "fast", "MOSS-TTS-Nano-100M-ONNX"},
             Case{"", "zh", "fast", "MOSS-TTS-Nano-100M-ONNX"},
         }) {
        CAPTURE(asked);
        const SpeechRoute& route = choose_speech_route(asked, language);
        CHECK(route.tier == tier);
        CHECK((route.models.empty() ? "" : route.models.front()) == model);
    }
}

TEST_CASE("a film spoken by the cloud follows its cues")
{
    FreshStart start;
    start.service.add_account("ann@example.org", "Secret12");
    const fs::path srt = start.home / "project/srt/target.srt";
    fs::create_directories(srt.parent_path());
    REQUIRE(write_srt_file(srt, std::vector<SrtCue>{{1, 2s, 4s, "Only one", {}}}));
    SpeechOrder order{.tts_model = "professional",
                      .speaker = {},
                      .synthesis = {.subtitles = srt, .output = start.home / "track.wav", .language = "en"}};
    CHECK(route_and_synthesize(order).error().starts_with("[ERR_AUTH_REQUIRED] "));
    REQUIRE(save_auth_token(start.service.sign_in("ann@example.org"), "ann@example.org"));
    Result<SynthesisOutcome> outcome = route_and_synthesize(order);
    REQUIRE_MESSAGE(outcome, outcome.error());
    CHECK(wav_duration_secs(order.synthesis.output) == doctest::Approx(2.64).epsilon(0.01));
    CHECK(outcome->adjusted_srt_path == start.home / "project/srt/target_adjusted.srt");

    order.speaker = "en_grace";
    REQUIRE(write_file(srt.parent_path() / "emotions.json", R"([{"index": 1, "emotion": "sad"}])"));
    order.synthesis.only_cue = 1;
    REQUIRE(route_and_synthesize(order));
    CHECK(start.service.requests("tts/professional").back().json() ==
          Json{{"emotion", "sad"}, {"speaker", "en_grace"}, {"text", "Only one"}});
    order.synthesis.language = "ja";
    CHECK(route_and_synthesize(order).error().starts_with("[ERR_BYTEDANCE_VOICE_REQUIRES_PROFESSIONAL] "));
}

TEST_CASE("an engine of this machine speaks")
{
    FreshStart start;
    make_moss_model(start.home / "lumastra/models");
    const fs::path srt = start.home / "project/srt/target.srt";
    fs::create_directories(srt.parent_path());
    REQUIRE(write_srt_file(srt, std::vector<SrtCue>{{1, 1s, 3s, "Bonjour", {}}}));
    SpeechOrder order{.tts_model = "fast",
                      .speaker = {},
                      .synthesis = {.subtitles = srt, .output = start.home / "track.wav", .language = "fr"}};
    REQUIRE(platform_preload("fast", "fr"));
    Result<SynthesisOutcome> outcome = route_and_synthesize(order);
    REQUIRE_MESSAGE(outcome, outcome.error());
    CHECK(wav_duration_secs(order.synthesis.output).value_or(0) > 1.3);
    CHECK(release_speech_engines());

    make_qwen3_model(start.home / "lumastra/models"); // whole: nothing is fetched
    order.tts_model = "quality";
    order.synthesis.reference = write_tone(start.home / "voice.wav", 400, 0.5, 24000, 1);
    outcome = route_and_synthesize(order);
    REQUIRE_MESSAGE(outcome, outcome.error());
    CHECK(wav_duration_secs(order.synthesis.output).value_or(0) > 1.3);
    order.tts_model = "fast";

    // One of its models is damaged: it is replaced, and the line spoken.
    FileServer hub;
    REQUIRE(set_config_value("model_hub_url", hub.address()));
    for (std::string_view id : {"MOSS-TTS-Nano-100M-ONNX", "MOSS-Audio-Tokenizer-Nano-ONNX"})
        for (const ModelFile& file : find_model(id)->files)
            hub.serve(fmt::format("/{}/resolve/main/{}", file.repository, file.remote_name),
                      {.bytes = read_file(model_folder(*find_model(id)) / file.name).value()});
    const fs::path codec = get_models_dir() / "MOSS-Audio-Tokenizer-Nano-ONNX/codec_browser_onnx_meta.json";
    const std::string whole = read_file(codec).value();
    REQUIRE(write_file(codec, std::string(whole.size(), ' ')));
    CHECK(route_and_synthesize(order));
    CHECK(read_file(codec) == whole);
    CHECK(release_speech_engines());
}

TEST_CASE("when the engine for quality fails, the other one speaks")
{
    FreshStart start;
    const fs::path models = start.home / "lumastra/models";
    make_moss_model(models);
    make_chatterbox_model(models);
    const fs::path srt = start.home / "project/srt/target.srt";
    fs::create_directories(srt.parent_path());
    REQUIRE(write_srt_file(srt, std::vector<SrtCue>{{1, 1s, 3s, "Zaczynamy", {}}}));
    const SpeechOrder order{
        .tts_model = "quality",
        .speaker = {},
        .synthesis = {.subtitles = srt,
                      .output = start.home / "track.wav",
                      .reference = write_tone(start.home / "voice.wav", 300, 0.5, 24000, 1),
                      .language = "pl"}};
    CHECK_FALSE(route_and_synthesize(order).value().used_fallback);
    CHECK(read_wav_sample_rate(order.synthesis.output) == 24000);

    // Only MOSS speaks without a recording.
    SpeechOrder odd = order;
    odd.synthesis.reference.reset();
    CHECK(route_and_synthesize(odd).value().used_fallback);
    CHECK(read_wav_sample_rate(order.synthesis.output) == 48000);
    CHECK(release_speech_engines());
}
