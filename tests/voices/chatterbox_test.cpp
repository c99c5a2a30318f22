/*
 * Takes the Chatterbox engine from a model folder to a finished voice track. Some cases load small
 * generated ONNX files, clone a pure tone and measure the pitch of the speech that comes back.
 * Others put scripted functions in place of single graphs, so that steps, positions and samples
 * can be counted exactly. The default model is built once and shared by the cases that ask for it,
 * while the case that deletes model files works in a folder of its own.
 */
#include "voices/chatterbox/chatterbox.h"

#include <doctest/doctest.h>

#include "base/text.h"
#include "support/temporary_folder.h"
#include "voices/chatterbox/language_model.h"
#include "voices/chatterbox/synthesis.h"
#include "voices/chatterbox/tokenizer.h"
#include "voices/chatterbox_model.h"
#include "voices/recorded_tone.h"
#include "voices/scripted_session.h"
#include "voices/synthesis.h"

namespace {

// Both statics are set up on the first call and live until the program ends, so the Python script
// runs once for all callers. The folder must be declared before the model, which is written into
// it. Callers must not change the files, because other cases load them too.
const fs::path& tiny_model()
{
    static const TemporaryFolder folder;
    static const fs::path model = make_chatterbox_model(folder.path());
    return model;
}

// REQUIRE ends the test case on a failed result, so the dereference below is reached only with a
// speech in hand. Callers rely on this as well when they read the speech after calling pitch.
double pitch(const Result<Speech>& speech)
{
    REQUIRE_MESSAGE(speech, speech.error());
    return pitch_of(speech->samples, CHATTERBOX_RATE);
}

}

// The steps build on each other: each one adds or removes a file in the same folder, and the next
// message depends on what is left there.
TEST_CASE("Chatterbox says exactly which model file is wrong")
{
    TemporaryFolder folder;
    const fs::path model = make_chatterbox_model(folder.path(), "fp16");
    // A successful load gives an empty string, so one function serves both for checking success
    // and for checking the start of a message.
    auto load_error = [&] {
        auto loaded = CHATTERBOX_ENGINE.rules.load(model, {});
        return loaded ? std::string() : std::string(loaded.error());
    };
    CHECK(load_error().empty()); // the larger file does where the small one is missing
    // With both precisions present the q4f16 file is the one chosen. The copy is a readable ONNX
    // graph of the wrong kind, so loading gets as far as the dtype check.
    fs::copy(model / "onnx/embed_tokens.onnx", model / "onnx/language_model_q4f16.onnx");
    CHECK(load_error().starts_with("Unexpected Chatterbox LM inputs_embeds dtype: "));
    fs::remove(model / "onnx/language_model_q4f16.onnx");
    fs::remove(model / "onnx/conditional_decoder.onnx");
    CHECK(load_error().starts_with("Failed to load ONNX model "));
    // The decoder is still missing here, yet the message names the language model: its absence is
    // noticed before the decoder is opened.
    fs::remove(model / "onnx/language_model_fp16.onnx");
    CHECK(load_error().starts_with("Missing Chatterbox language model in " + (model / "onnx").string()));
}

TEST_CASE("Chatterbox speaks at the pitch of the reference")
{
    TemporaryFolder folder;
    const fs::path tone = write_tone(folder / "tone.WAV", 400, 0.1, 44100, 2);
    const SpeechTask task{.text = "Hello world.", .seconds = 1, .seed = 42};
    // The same tone and task go through both precisions, and the pitch may differ from 400 Hz by
    // about 8 Hz either way.
    for (const fs::path& folder_of_model : {tiny_model(), make_chatterbox_model(folder.path(), "fp16")}) {
        auto model = CHATTERBOX_ENGINE.rules.load(folder_of_model, {}).value();
        auto voice = model->clone_voice(tone, "en-US", {}).value();
        const Result<Speech> speech = voice->speak(task, {});
        CHECK(pitch(speech) == doctest::Approx(400).epsilon(0.02));
        CHECK(speech->end == SpeechEnd::Spoken);

        std::stop_source stop;
        // The stop is requested before speaking starts. The result must then be a failure, not a
        // short or empty speech.
        stop.request_stop();
        CHECK_FALSE(voice->speak(task, stop.get_token()));
        CHECK(model->clone_voice(tone, "pt", {}).error() ==
              "Chatterbox Multilingual does not cover language 'pt'");
    }
}

// Scripted graphs record what the generator feeds them. The voice takes 3 positions and the text
// 7, so the first call covers 10 positions and each later call adds one.
TEST_CASE("Chatterbox reads a voice and a text once, then its own tokens one by one")
{
    struct Step {
        std::int64_t id, position;
        std::size_t mask;
    };
    // The scripts below hold references to these variables, so they are declared before the
    // sessions.
    std::vector<Step> steps;
    std::vector<std::int64_t> positions; // of the text
    std::size_t length = 0;              // steps after which the speech is over
    ChatterboxSessions sessions;
    sessions.embed_tokens = script([&](const Inputs& inputs) {
        auto ids = inputs.at("input_ids").values<std::int64_t>();
        auto places = inputs.at("position_ids").values<std::int64_t>();
        // Still empty only during the first embedding call of a run, the one that carries the
        // text. The entry must be added after this test.
        if (steps.empty())
            positions.assign(places.begin(), places.end());
        steps.push_back({ids.back(), places.back(), 0});
        return Outputs{{"inputs_embeds", Tensor::zeros(TensorType::Float16, {1, std::ssize(ids), 2})}};
    });
    sessions.language_model = script([&](const Inputs& inputs) {
        // The embedding graph has already added its entry for this step, hence the subtraction:
        // the first call sees step 0 and an empty cache.
        const auto step = static_cast<std::int64_t>(steps.size()) - 1;
        steps.back().mask = inputs.at("attention_mask").count();
        // The embeddings left their graph as Float16, so the generator has to convert them before
        // this call.
        CHECK(inputs.at("inputs_embeds").type() == TensorType::Float32);
        CHECK(inputs.at("past_key_values.29.value").shape() == Shape{1, 16, step, 64});
        std::vector<float> logits(2 * 8194); // of two positions: the last one counts
        // Index 8194 starts the second row. A 99 among zeros leaves the draw practically one
        // outcome: 5 and 6 in turn, 8193 at the fourth step, and the stop token at step `length`.
        logits[8194 + (steps.size() == length ? STOP_SPEECH : steps.size() == 4 ? 8193 : 5 + step % 2)] = 99;
        Outputs outputs{{"logits", tensor<float>({1, 2, 8194}, std::move(logits))}};
        // Grows by one position a step, whatever the number of embeddings, so the shape check
        // above shows that the previous output was handed back.
        const Tensor cache = Tensor::zeros(TensorType::Float16, {1, 16, step + 1, 64});
        for (int layer = 0; layer < 30; layer++)
            for (const char* kind : {"key", "value"})
                outputs.emplace(fmt::format("present.{}.{}", layer, kind), cache);
        return outputs;
    });
    auto generate = [&](std::size_t steps_to_the_end) {
        length = steps_to_the_end;
        steps.clear();
        const std::int64_t text[] = {6563, 255, 708, 20, 0, START_SPEECH, START_SPEECH};
        return generate_speech_tokens(sessions, Tensor::zeros(TensorType::Float32, {1, 3, 2}), text, 42, {})
            .value();
    };
    using Ids = std::vector<std::int64_t>;
    // The six draws are 5, 6, 5, 8193, 5 and the stop token; the last and 8193 are left out.
    CHECK(generate(6).tokens == Ids{5, 6, 5, 5}); // the decoder knows no sound for 8193
    CHECK(positions == Ids{0, 0, 1, 2, 3, 0, 0});
    CHECK(steps[0].mask == 10);
    // Step 0 reads the text and draws 5, step 1 reads 5 and draws 6, so step 2 reads 6. Its mask
    // counts 3 + 7 + 2 = 12.
    CHECK(steps[2].id == 6);
    CHECK(steps[2].position == 2);
    CHECK(steps[2].mask == 12);

    CHECK(generate(1).tokens.empty());
    // The stop token would come at step 1001, but generation ends after 1000. Without 8193 and the
    // last token, 998 remain.
    const SpeechTokens endless = generate(1001);
    CHECK_FALSE(endless.hit_stop_token);
    CHECK(endless.tokens.size() == 998); // the last one is not heard either
    CHECK(steps.size() == 1000);
}

TEST_CASE("The noise of Chatterbox's last token is cut")
{
    ChatterboxSessions sessions;
    sessions.conditional_decoder = script([](const Inputs& inputs) {
        const std::int64_t samples = 960 * inputs.at("speech_tokens").shape()[1];
        return Outputs{{"waveform", Tensor::zeros(TensorType::Float32, {1, samples})}};
    });
    const Tensor nothing = Tensor::zeros(TensorType::Float32, {0});
    auto samples_of = [&](std::vector<std::int64_t> tokens) {
        return decode_speech_tokens(sessions, {nothing, {}, nothing, nothing}, tokens, {}).value().size();
    };
    // Three tokens lose the 960 samples of the last one. A single token keeps its samples, since
    // cutting would leave no sound at all.
    CHECK(samples_of({1, 2, 3}) == 2 * 960);
    CHECK(samples_of({1}) == 960);
}

TEST_CASE("Chatterbox clones odd recordings")
{
    TemporaryFolder folder;
    const fs::path tone = write_tone(folder / "tone.wav", 400, 0.1, 44100, 1);
    auto model = CHATTERBOX_ENGINE.rules.load(tiny_model(), {}).value();
    struct Case {
        std::vector<std::string> options;
        const char* file;
    };
    // ffmpeg turns one tone into each variant. With "-rf64 auto" it reserves a chunk ahead of the
    // format chunk, so a reader cannot expect the format at a fixed place.
    for (const auto& [options, file] : {
             Case{{"-rf64", "auto"}, "other chunks first.wav"},
             Case{{"-c:a", "pcm_s24le"}, "integers of 24 bits.wav"},
             Case{{"-c:a", "pcm_f32le", "-ar", "16000"}, "floats.wav"},
             Case{{"-ac", "6"}, "5.1 sound.wav"},
             Case{{"-t", "0.2"}, "200 ms.wav"},
             Case{{"-c:a", "libmp3lame"}, "no WAV.mp3"},
         }) {
        CAPTURE(file);
        // The options follow the input, so ffmpeg applies them to the file it writes.
        std::vector<std::string> arguments = {"-i", tone};
        arguments.insert(arguments.end(), options.begin(), options.end());
        arguments.push_back(folder / file);
        ffmpeg(arguments);
        auto voice = model->clone_voice(folder / file, "en", {});
        REQUIRE_MESSAGE(voice, voice.error());
        CHECK(pitch((*voice)->speak({.text = "Hello world."}, {})) == doctest::Approx(400).epsilon(0.05));
    }
}

TEST_CASE("which attempts of Chatterbox are good enough to be heard")
{
    using enum SpeechEnd;
    struct Case {
        double spoken;
        SpeechEnd end;
        const char* complaint;
        double worth;
    };
    // With a window of 2 s, 5 s still passes and half the window is the usual minimum, which a
    // completed speech may miss slightly. A short one is worth its seconds. One that is too long
    // is worth 0.01 divided by its seconds if complete, otherwise nothing.
    for (auto [spoken, end, complaint, worth] : {
             Case{5, Stopped, "", 0},
             Case{5.01, Spoken, "too_long: generated 5.01s but window is only 2.00s", 0.01 / 5.01},
             Case{5.01, Stopped, "too_long: generated 5.01s but window is only 2.00s", 0},
             Case{1, Stopped, "", 0},
             Case{0.99, Spoken, "", 0}, // short but complete
             Case{0.39, Spoken, "too_short: generated 0.39s but need at least 1.00s", 0.39},
             Case{0.8, Stopped, "too_short: generated 0.80s but need at least 1.00s", 0.8},
         }) {
        const Verdict verdict = judge_chatterbox_segment({.window = 2, .spoken = spoken, .end = end});
        CHECK(verdict.complaint == complaint);
        CHECK(verdict.worth == worth);
    }
    // A short answer: "That's right." takes longer than Whisper saw it.
    CHECK(judge_chatterbox_segment({.window = 0.5, .spoken = 1.6}).complaint == "");
}

TEST_CASE("a subtitle file is spoken by Chatterbox")
{
    TemporaryFolder folder;
    fs::create_directories(folder / "srt");
    SynthesisRequest request{.subtitles = folder / "srt/target.srt",
                             .output = folder / "voice/target.wav",
                             .model_folder = tiny_model(),
                             .clip_folder = folder / "voice/clips",
                             .language = "en-US"};
    REQUIRE(write_file(request.subtitles, "1\n00:00:01,000 --> 00:00:03,000\nHello <i>world</i>\n\n"
                                          "2\n00:00:04,000 --> 00:00:05,000\n\u266A\n\n"
                                          "3\n00:00:06,000 --> 00:00:08,000\nIt is over.\n"));
    // No recording lies beside the output yet. The same request succeeds once original.wav is
    // there.
    CHECK(synthesize_srt(CHATTERBOX_ENGINE, request).error() ==
          "Chatterbox TTS requires reference audio but none was found");

    fs::create_directories(folder / "voice");
    write_tone(folder / "voice/original.wav", 300, 0.5, 16000, 1);
    std::vector<int> percentages;
    // Set after the failed call, so the percentages below come from one run.
    request.progress = [&](int percent) { percentages.push_back(percent); };
    Result<SynthesisOutcome> outcome = synthesize_srt(CHATTERBOX_ENGINE, request);
    REQUIRE_MESSAGE(outcome, outcome.error());
    CHECK(outcome->adjusted_srt_path == folder / "srt/target_adjusted.srt");
    CHECK(outcome->dropped_cues.size() == 1); // notes are not spoken
    // Clips are named after their cue, so the third keeps its number although the second was
    // dropped.
    CHECK(path_exists(folder / "voice/clips/clip_0003.wav"));
    CHECK(read_file(folder / "voice/clips/clips_metadata.json")->contains("\"seed\": 23799")); // of the third
    CHECK(percentages == std::vector{2, 5, 53, 55, 92, 96, 100});
    const PlanarWav track = read_wav_planar(outcome->audio_path).value();
    CHECK(track.sample_rate == CHATTERBOX_RATE);
    // Measured well into the track, because it is silent until the first cue at 1 s.
    CHECK(pitch_of(std::span(track.channels.front()).subspan(25000, 10000), track.sample_rate) ==
          doctest::Approx(300).epsilon(0.02));
    CHECK(release_engine(CHATTERBOX_ENGINE));
}
