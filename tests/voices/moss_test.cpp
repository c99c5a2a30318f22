/*
 * Runs the MOSS engine on a tiny generated model, from reading its configuration to dubbing a
 * whole subtitle file. The tests share one model folder, which is built on first use; the test
 * that damages files works on a copy. Sound is judged by its pitch: the tiny model answers with a
 * tone at the pitch of the reference recording, or at a pitch of its own without one. Loading
 * comes first, then the tokenizer, then one cloned voice, then the full path from cues to clips,
 * track and adjusted subtitles.
 */
#include "voices/moss/moss.h"

#include <doctest/doctest.h>

#include "base/text.h"
#include "support/temporary_folder.h"
#include "voices/moss/synthesis.h"
#include "voices/moss_model.h"
#include "voices/recorded_tone.h"
#include "voices/synthesis.h"

namespace {

// Both statics are set up on the first call and in this order, so the folder exists before the
// model is made in it and is destroyed after the path. Tests share the result and must not write
// into it.
const fs::path& tiny_model()
{
    static const TemporaryFolder folder;
    static const fs::path model = make_moss_model(folder.path());
    return model;
}

double pitch(const Speech& speech)
{
    return pitch_of(speech.samples, 48000);
}

}

TEST_CASE("a model folder says exactly what is wrong with it")
{
    TemporaryFolder folder;
    const fs::path models = folder / "models";
    // The parent is copied, not just the model folder, because the manifest reaches the codec
    // through a path that begins with "../".
    fs::copy(tiny_model().parent_path(), models, fs::copy_options::recursive);
    const fs::path model = models / tiny_model().filename();
    CHECK(load_native_config(model)->audio_repetition_penalty == 1.2f); // left out there

    // One row replaces each occurrence of `from` in one file by `to`. `error` is only the
    // beginning of the message, so the rest, such as a line number, may vary.
    struct Edit {
        const char* file;
        const char* from;
        const char* to;
        const char* error; // empty: it loads
    };
    const char* manifest = "browser_poc_manifest.json";
    const char* tts_meta = "tts_browser_onnx_meta.json";
    const char* codec_meta = "../MOSS-Audio-Tokenizer-Nano-ONNX/codec_browser_onnx_meta.json";
    for (const auto& [file, from, to, error] : {
             Edit{manifest, "\"max_new_frames\": 375,", "",
                  "Failed to parse manifest: `generation_defaults`: missing field `max_new_frames` at line "},
             Edit{manifest, "375", "375.0", "Failed to parse manifest: `max_new_frames`: "},
             Edit{manifest, "\"fixed\"", "null, \"extra\": {}, \"extra\": 1, \"builtin_voices\": 1", ""},
             Edit{manifest, "\"generation_defaults\"", "\"builtin_voices\": null, \"generation_defaults\"",
                  "Failed to parse manifest: `builtin_voices`: "},
             Edit{manifest, "\"tts_meta\"", "\"tts_meta\": \"x\", \"tts_meta\"",
                  "Failed to parse manifest: `tts_meta`: duplicate field at line "},
             Edit{manifest, "\"pad_token_id\": 406", "\"pad_token_id\": 2147483648",
                  "Failed to parse manifest: `pad_token_id`: "},
             Edit{manifest, "\"../MOSS", "\"/none/MOSS", "Failed to read codec_meta: /none/MOSS"},
             Edit{manifest, "codec_browser_onnx_meta.json", "..", "Invalid codec_meta filename"},
             Edit{tts_meta, "\"pad_token_id\": 406", "\"pad_token\": 0",
                  "Failed to parse tts_meta: `model_config`: missing field `pad_token_id` at line "},
             Edit{tts_meta, "\"audio_pad_token_id\": 1024", "\"audio_pad_token_id\": -1", ""},
             Edit{tts_meta, "\"prefill\":", "\"prefil\":", "Missing prefill in tts_meta.files"},
             Edit{tts_meta, "\"prefill\":", "\"prefill\": \"old\", \"prefill\":", ""}, // the last counts
             Edit{tts_meta, "\"n_vq\": 16", "\"n_vq\": 17", "This model cannot be used: n_vq is 17"},
             Edit{codec_meta, "\"decode_step\":", "\"step\":", "Missing decode_step in codec_meta.files"},
             Edit{codec_meta, "48000", "4294967296", "Failed to parse codec_meta: `sample_rate`: "},
         }) {
        CAPTURE(to);
        const std::string whole = read_file(model / file).value();
        // Without this check a `from` that is no longer in the file would change nothing, and the
        // rows that expect a successful load would pass without testing anything.
        REQUIRE(whole.find(from) != std::string::npos);
        REQUIRE(write_file(model / file, replace_all(whole, from, to)));
        Result<NativeConfig> config = load_native_config(model);
        CHECK(std::string(config ? "" : config.error()).starts_with(error));
        // Any text starts with an empty one, so the check above cannot fail for a row that should
        // load. This one decides it.
        CHECK(config.has_value() == std::string_view(error).empty());
        // The file is put back, so that each row is judged with a single change in place.
        REQUIRE(write_file(model / file, whole));
    }

    REQUIRE(write_file(model / "tokenizer.model", "no model"));
    CHECK(load_native_sessions(model).error().starts_with("Failed to load SentencePiece model from "));
    fs::remove(model / "tokenizer.model");
    CHECK_FALSE(load_native_sessions(model));
    // The tokenizer has to be whole again, or the loads below would fail on it before they say
    // anything about the graphs.
    fs::copy(tiny_model() / "tokenizer.model", model);
    // Removing a file that is not there gives false, so the check also proves that these graphs
    // were present before the model loads without them.
    for (const char* spare : {"moss_tts_local_decoder.onnx", "moss_tts_local_fixed_sampled_frame.onnx",
                              "../MOSS-Audio-Tokenizer-Nano-ONNX/moss_audio_tokenizer_decode_step.onnx"})
        CHECK(fs::remove(model / spare)); // takes no memory
    CHECK(load_native_sessions(model));
    REQUIRE(write_file(model / "moss_tts_local_cached_step.onnx", "no graph"));
    CHECK(load_native_sessions(model).error().starts_with("Failed to load ONNX model "));
}

TEST_CASE("text becomes the numbers of its pieces")
{
    const NativeTokenizer tokenizer = load_native_tokenizer(tiny_model() / "tokenizer.model").value();
    auto encode = [&](const char* text) { return sentencepiece_encode(tokenizer, text).value(); };
    CHECK(encode("").empty());
    CHECK(encode(" \n").empty());
    // Blanks at the end are dropped and repeated ones count as one, so the same words give the
    // same numbers.
    CHECK(encode("the  end ") == encode("the end"));
    // The tiny vocabulary has no piece for this character, so it falls back to its UTF-8 bytes E4,
    // BD and A0, behind the blank that is put before a text.
    CHECK(encode("\u4F60").size() == 4); // a blank and three bytes
}

TEST_CASE("a text is spoken at the pitch of the reference")
{
    TemporaryFolder folder;
    std::unique_ptr<SpeechModel> model = MOSS_ENGINE.rules.load(tiny_model(), {}).value();
    CHECK(model->sample_rate() == 48000);
    auto voice = [&](std::optional<fs::path> reference) {
        return model->clone_voice(reference, "de", {}).value();
    };
    const SpeechTask task{.text = "Hello world", .seconds = 1, .seed = 42};
    // The recording differs from the model's 48000 Hz in its rate, has two channels and an
    // extension in capitals. Its pitch must survive the conversion: 2 % of 400 Hz allows about 8
    // Hz.
    auto high = voice(write_tone(folder / "high.WAV", 400, 0.1, 44100, 2));
    const Speech speech = high->speak(task, {}).value();
    CHECK(pitch(speech) == doctest::Approx(400).epsilon(0.02));
    CHECK(speech.end == SpeechEnd::Spoken);
    // The same seed gives the same samples, bit for bit, also when the voice has spoken before.
    CHECK(high->speak(task, {})->samples == speech.samples);
    // Both texts ask for one second, yet the longer one gives more samples: `seconds` does not fix
    // the length.
    CHECK(high->speak({.text = "Hello world, and more of it", .seconds = 1}, {})->samples.size() >
          speech.samples.size());

    CHECK(pitch(voice({})->speak(task, {}).value()) == doctest::Approx(225).epsilon(0.02));
    // A silent recording has no pitch to copy, and the voice comes out at 225 Hz, just as it does
    // without a reference.
    auto silent = voice(write_tone(folder / "silent.wav", 400, 0, 48000, 1));
    CHECK(pitch(silent->speak(task, {}).value()) == doctest::Approx(225).epsilon(0.02));

    // What is no WAV file goes through ffmpeg.
    fs::rename(folder / "high.WAV", folder / "high");
    CHECK(pitch(voice(folder / "high")->speak(task, {}).value()) == doctest::Approx(400).epsilon(0.02));
    CHECK(model->clone_voice(folder / "none.mp3", "de", {}).error() ==
          "ffmpeg conversion failed for " + (folder / "none.mp3").string());
    CHECK_FALSE(model->clone_voice(folder / "none.wav", "de", {}));
}

TEST_CASE("a subtitle file becomes clips, a track and subtitles with the times heard")
{
    TemporaryFolder folder;
    fs::create_directories(folder / "srt");
    fs::create_directories(folder / "voice");
    write_tone(folder / "voice/vocals.wav", 300, 0.5, 16000, 1);
    const std::string long_text = "the end of the tale is in the station. ";
    // The three cues differ in kind: one with markup, one with nothing but a musical note, and one
    // with a text of four sentences.
    REQUIRE(write_file(folder / "srt/target.srt", "1\n00:00:01,000 --> 00:00:03,000\nHello <i>world</i>\n\n"
                                                  "2\n00:00:04,000 --> 00:00:05,000\n\u266A\n\n"
                                                  "3\n00:00:06,000 --> 00:00:20,000\n" +
                                                      long_text + long_text + long_text + long_text + "\n"));
    SynthesisRequest request{.subtitles = folder / "srt/target.srt",
                             .output = folder / "voice/target.wav",
                             .model_folder = tiny_model(),
                             .clip_folder = folder / "voice/clips",
                             .language = "en"};
    Result<SynthesisOutcome> outcome = synthesize_srt(MOSS_ENGINE, request);
    REQUIRE_MESSAGE(outcome, outcome.error());
    CHECK(outcome->adjusted_srt_path == folder / "srt/target_adjusted.srt");
    CHECK(outcome->dropped_cues.size() == 1); // notes are not spoken
    // A clip is named after the number of its cue. The dropped second cue leaves a gap instead of
    // moving the third one up.
    CHECK(path_exists(folder / "voice/clips/clip_0003.wav"));
    // The track is read before the second run, which writes to the same path. Equal bytes then
    // show that a repeated request gives the same dub.
    const std::string track = read_file(outcome->audio_path).value();
    REQUIRE(synthesize_srt(MOSS_ENGINE, request));
    CHECK(read_file(outcome->audio_path) == track);
    CHECK(release_engine(MOSS_ENGINE));
}
