#include "voices/qwen3/qwen3.h"

#include <doctest/doctest.h>

#include "base/log.h"
#include "base/text.h"
#include "support/temporary_folder.h"
#include "voices/clip_timing.h"
#include "voices/qwen3/sessions.h"
#include "voices/qwen3/tokenizer.h"
#include "voices/qwen3_model.h"
#include "voices/recorded_tone.h"
#include "voices/synthesis.h"

namespace {

const fs::path& tiny_model()
{
    static const TemporaryFolder folder;
    static const fs::path model = make_qwen3_model(folder.path());
    return model;
}

std::string load_error(const fs::path& model)
{
    Result<Qwen3Config> config = load_qwen3_config(model);
    Result<Qwen3Sessions> sessions = config ? load_qwen3_sessions(*config) : std::unexpected(config.error());
    return sessions ? "" : sessions.error();
}

}

TEST_CASE("a Qwen3 folder says exactly what is wrong with it")
{
    TemporaryFolder folder;
    const fs::path model = folder / "model";
    fs::copy(tiny_model(), model, fs::copy_options::recursive);
    fs::create_directories(model / "cpu_fp32"); // the smaller graphs come first
    CHECK(load_qwen3_config(model)->text_embed_path == model / "cpu_int4/text_embed.onnx");

    struct Edit {
        const char* file;
        std::string text;
        std::string error; // empty: it loads
    };
    const std::string embedding = "cp_codec_embedding_7.npy";
    const std::string table = read_file(model / "embeddings" / embedding).value();
    const std::string table_path = "embeddings/" + embedding;
    for (const auto& [file, text, error] : {
             Edit{"config.json", R"({"talker_config": {}})", ""},
             Edit{"config.json", R"({"talker_config": {"codec_bos_id": -5, "head_dim": null}, "x": 1.5})",
                  ""},
             Edit{"config.json", R"({"talker_config": null})", "config.json missing talker_config"},
             Edit{"config.json", R"({"talker_config": {"hidden_size": -1}})",
                  "Failed to parse config.json: `hidden_size`: "},
             Edit{"config.json", R"({"talker_config": {"hidden_size": 1024.0}})",
                  "Failed to parse config.json: "},
             Edit{"cpu_int4/manifest.json", R"({"sub_models": {"talker_cache": {"filename": null}}})",
                  "Failed to parse manifest.json: `filename`: "},
             Edit{"cpu_int4/manifest.json", R"({"sub_models": {"text_embed": {"filename": "none"}}})",
                  "manifest.json missing sub_model: talker_cache"},
             Edit{"cpu_int4/talker_cache.onnx", "no graph", "Failed to load ONNX model "},
             Edit{"vocab.json", "", "Tokenizer vocab.json not found: "},
             Edit{"tokenizer_config.json", "",
                  "[ERR_FILE_NOT_FOUND] Tokenizer tokenizer_config.json not found: "},
             Edit{"cpu_int4/tok_encoder.onnx", "", "[ERR_FILE_NOT_FOUND] ONNX file not found: "},
             Edit{table_path.c_str(), "", "Failed to read " + (model / table_path).string()},
             Edit{table_path.c_str(), "no table", "Failed to parse " + embedding},
             Edit{table_path.c_str(), replace_all(table, "(2048, 2)", "(2, 2, 2)"),
                  embedding + ": expected 2D array, got 3D"},
             Edit{table_path.c_str(), replace_all(table, "<f4", "<i8"),
                  "Failed to read data from " + embedding},
             Edit{table_path.c_str(), table.substr(0, table.size() - 8), "Shape mismatch in " + embedding},
         }) {
        CAPTURE(file);
        CAPTURE(error);
        const std::string whole = read_file(model / file).value();
        fs::remove(model / file);
        if (!text.empty())
            REQUIRE(write_file(model / file, text));
        const std::string found = load_error(model);
        CHECK_MESSAGE(found.starts_with(error), found);
        CHECK(found.empty() == error.empty());
        REQUIRE(write_file(model / file, whole));
    }
    REQUIRE(write_file(model / "config.json", R"({"talker_config": {}})"));
    const Qwen3Config config = load_qwen3_config(model).value();
    CHECK(config.talker.vocab_size == 3072);
    CHECK(config.tts_pad_token_id == 151671);

    fs::remove(model / "cpu_int4/talker_cache.onnx");
    CHECK(preload_engine(QWEN3_ENGINE, model).error().kind == ErrorKind::UnusableModel); // fetched anew
}

TEST_CASE("text becomes the numbers of its byte pairs")
{
    TemporaryFolder folder;
    auto load = [&](const char* merges) {
        REQUIRE(write_file(
            folder / "vocab.json",
            R"({"a": 0, "b": 1, "c": 2, "ab": 3, "bc": 4, "'": 5, ",": 6, ".": 7, "..": 8, "Ġ": 9, "Ċ": 10,)"
            R"( "Ġa": 11, "ĠĠ": 12, ".Ċ": 13, "1": 14, "11": 15, "'s": 16, "s": 17, "#": 18, "#a": 19,)"
            R"( "Ġ.": 22, "'a": 23, "aĠ": 24, "Ã": 31, "©": 32, "Ã©": 33, "<|s|>": 20, "<|x|>": 21})"));
        REQUIRE(write_file(folder / "merges.txt", merges));
        REQUIRE(
            write_file(folder / "tokenizer_config.json",
                       R"({"added_tokens_decoder": {"40": {"content": "<|x|>"}, "41": {"content": "<|s|>a"},)"
                       R"( "abc": {"content": "b"}, "42": {}, "43": {"content": ""}}})"));
        return load_qwen3_tokenizer(
            {folder / "vocab.json", folder / "merges.txt", folder / "tokenizer_config.json"});
    };
    using Ids = std::vector<std::int64_t>;
    const Qwen3Tokenizer tokenizer =
        load("Ġ Ġ\r\nb c\r\na b\nĠ a\n\na Ġ\n. .\nĠ .\n. Ċ\n1 1\n' s\n' a\n# a\nÃ ©\n").value();
    struct Case {
        const char* text;
        Ids ids;
    };
    for (const auto& [text, ids] : {
             Case{"", {}},
             Case{"abcb", {0, 4, 1}}, // the first rule comes first
             Case{"   a", {12, 11}},  // the last blank belongs to the word
             Case{"a a", {0, 11}},
             Case{"11", {14, 14}},
             Case{"a's", {0, 16}},
             Case{"'a", {23}},
             Case{"#a", {19}},
             Case{" ...\na", {9, 8, 13, 0}},
             Case{"a<|s|>b<|x|><|s|>ab", {0, 20, 1, 40, 41, 1}}, // the longer of two at one place
             Case{"e\u0301a", {33, 0}},
         }) {
        CAPTURE(text);
        CHECK(encode(tokenizer, text) == ids);
    }
    CHECK(encode(*load("#version: 0.2\na b\nb c\na b"), "abcb") == Ids{0, 4, 1}); // the later rank holds
    for (const char* damaged : {"", "#version: 0.2", "<html>", "a b\na 1", "b c\na"}) {
        CAPTURE(damaged);
        CHECK(load(damaged).error().starts_with("Failed to parse merges.txt: "));
    }
    REQUIRE(write_file(folder / "vocab.json", R"({"a": -1})"));
    CHECK(
        load_qwen3_tokenizer({folder / "vocab.json", folder / "merges.txt", folder / "tokenizer_config.json"})
            .error()
            .starts_with("Failed to parse vocab.json: "));
}

TEST_CASE("Qwen3 speaks at the pitch of the reference, in either precision")
{
    TemporaryFolder folder;
    for (const char* precision : {"cpu_int4", "cpu_fp32"}) {
        CAPTURE(precision);
        const fs::path model_folder = make_qwen3_model(folder / precision, precision);
        std::unique_ptr<SpeechModel> model = QWEN3_ENGINE.rules.load(model_folder, {}).value();
        auto voice =
            model->clone_voice(write_tone(folder / "high.WAV", 400, 0.1, 44100, 2), "de-AT", {}).value();
        const SpeechTask task{.text = "Hello world", .seconds = 1, .seed = 42};
        const Speech speech = voice->speak(task, {}).value();
        CHECK_MESSAGE(speech.trouble.empty(), speech.trouble);
        CHECK(pitch_of(speech.samples, 24000) == doctest::Approx(400).epsilon(0.02));
        CHECK(speech.end == SpeechEnd::Spoken);
        CHECK(speech.samples.size() == 11 * 1920);
        CHECK(voice->speak(task, {})->samples == speech.samples);
    }
}

TEST_CASE("references that Qwen3 can and cannot use")
{
    TemporaryFolder folder;
    std::unique_ptr<SpeechModel> model = QWEN3_ENGINE.rules.load(tiny_model(), {}).value();
    const fs::path tone = write_tone(folder / "tone.wav", 400, 0.5, 48000, 1);
    auto pitch = [&](const fs::path& reference) {
        auto voice = model->clone_voice(reference, "en", {});
        REQUIRE_MESSAGE(voice, voice.error());
        return pitch_of((*voice)->speak({.text = "Hello", .seed = 42}, {})->samples, 24000);
    };
    struct Case {
        const char* name;
        std::vector<std::string> options;
    };
    for (const auto& [name, options] : {
             Case{"other_chunks_first.wav", {"-rf64", "auto"}},
             Case{"24_bits.wav", {"-c:a", "pcm_s24le"}},
             Case{"surround.wav", {"-ac", "6", "-ar", "96000"}},
             Case{"short.wav", {"-t", "0.2"}},
             Case{"compressed.flac", {}},
         }) {
        CAPTURE(name);
        std::vector<std::string> arguments{"-i", tone};
        arguments.insert(arguments.end(), options.begin(), options.end());
        arguments.push_back(folder / name);
        ffmpeg(arguments);
        CHECK(pitch(folder / name) == doctest::Approx(400).epsilon(0.04));
    }
    REQUIRE(write_file(folder / "text.wav", "no sound"));
    CHECK_FALSE(model->clone_voice(folder / "text.wav", "en", {}));
}

TEST_CASE("a subtitle file is spoken by Qwen3")
{
    TemporaryFolder folder;
    fs::create_directories(folder / "srt");
    fs::create_directories(folder / "voice");
    const std::string sentence = "the end of the tale is in the station. ";
    REQUIRE(write_file(folder / "srt/target.srt", "1\n00:00:01,000 --> 00:00:02,000\nHello <i>world</i>\n\n"
                                                  "2\n00:00:04,000 --> 00:00:05,000\n\u266A\n\n"
                                                  "3\n00:00:06,000 --> 00:00:20,000\n" +
                                                      replace_all("....", ".", sentence) + "\n"));
    SynthesisRequest request{.subtitles = folder / "srt/target.srt",
                             .output = folder / "voice/target.wav",
                             .model_folder = tiny_model(),
                             .clip_folder = folder / "voice/clips",
                             .language = "en"};
    CHECK(synthesize_srt(QWEN3_ENGINE, request).error() ==
          "Qwen3-TTS requires a reference audio for voice cloning");
    write_tone(folder / "voice/vocals.wav", 300, 0.5, 16000, 1);
    Result<SynthesisOutcome> outcome = synthesize_srt(QWEN3_ENGINE, request);
    REQUIRE_MESSAGE(outcome, outcome.error());
    CHECK(outcome->adjusted_srt_path == folder / "srt/target_adjusted.srt");
    CHECK(outcome->dropped_cues.size() == 1); // notes are not spoken
    CHECK(path_exists(folder / "voice/clips/clip_0003.wav"));
    const std::string track = read_file(outcome->audio_path).value();
    REQUIRE(synthesize_srt(QWEN3_ENGINE, request));
    CHECK(read_file(outcome->audio_path) == track);
    CHECK(release_engine(QWEN3_ENGINE));
}
