// The choices of the MOSS engine, on graphs that are scripted.
#include <doctest/doctest.h>

#include "support/temporary_folder.h"
#include "voices/moss/global_llm.h"
#include "voices/moss/synthesis.h"
#include "voices/moss_model.h"
#include "voices/scripted_session.h"

namespace {

std::int32_t number(const Inputs& inputs, const char* name)
{
    return inputs.at(name).values<std::int32_t>().front();
}

// PAD lies outside the codes 0 to 3, so padding cannot be mistaken for a code.
constexpr std::int32_t SLOT = 1, END = 2, PAD = 99;

// Three codebooks of four codes. The state of the large model is the number of frames spoken so far.
struct ScriptedModel {
    std::size_t length = 5; // frames after which the speech is over
    // One row of four for each codebook. The highest values stand at 0, 1 and 2, so a model
    // without sampling or penalty speaks the frame {0, 1, 2}.
    std::vector<float> audio_logits = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0};
    std::vector<std::vector<std::int32_t>> rows;  // what the large model was told after each frame
    std::vector<std::vector<std::int32_t>> steps; // numbers that the cached local decoder was given
    std::vector<std::int32_t> mask;               // the last one
    std::vector<std::int32_t> decoded;            // codes of the last sound
    NativeSessions sessions;

    // The scripts capture `this`, so a ScriptedModel must stay where it was built; a copy's
    // scripts would go on writing to the first object.
    ScriptedModel()
    {
        NativeConfig& config = sessions.config;
        config.model = {.n_vq = 3,
                        .row_width = 4,
                        .hidden_size = 1,
                        .global_layers = 12,
                        .local_heads = 1,
                        .local_head_dim = 1,
                        .audio_codebook_sizes = {4},
                        .audio_pad_token_id = PAD,
                        .audio_end_token_id = END,
                        .audio_assistant_slot_token_id = SLOT};
        config.codec_config.sample_rate = 48000;
        config.max_new_frames = 100;
        // Without sampling the highest logit wins, which makes the expected frames exact. A
        // penalty of 1 changes nothing until a test raises it.
        config.do_sample = false;
        config.audio_repetition_penalty = 1;
        sessions.prefill = script([this](const Inputs& inputs) {
            return state(static_cast<std::size_t>(inputs.at("input_ids").shape()[1]), 0);
        });
        sessions.decode_step = script([this](const Inputs& inputs) {
            // Key and value for each of 12 layers make 24 inputs; input_ids and one more complete
            // the 26.
            CHECK(inputs.size() == 26);
            auto row = inputs.at("input_ids").values<std::int32_t>();
            rows.emplace_back(row.begin(), row.end());
            // The row is counted first, so after the first frame the state is 1.
            return state(1, static_cast<float>(rows.size()));
        });
        sessions.local_cached_step = script([this](const Inputs& inputs) {
            steps.push_back({number(inputs, "text_token_id"), number(inputs, "audio_token_id"),
                             number(inputs, "channel_index"), number(inputs, "step_type"),
                             number(inputs, "past_valid_lengths")});
            Outputs outputs = logits(inputs);
            for (const char* kind : {"key", "value"})
                outputs.emplace(
                    fmt::format("local_present_{}_0", kind),
                    Tensor::zeros(TensorType::Float32, {1, number(inputs, "past_valid_lengths") + 1, 1, 1}));
            return outputs;
        });
        sessions.codec_decode_full = script([this](const Inputs& inputs) {
            auto codes = inputs.at("audio_codes").values<std::int32_t>();
            decoded.assign(codes.begin(), codes.end());
            std::int32_t samples = number(inputs, "audio_code_lengths") * 10;
            // The tensor has 3 samples more than audio_lengths reports, so the caller must cut by
            // the length and not take the whole sound. Each frame is worth 10 samples.
            return Outputs{{"audio", Tensor::zeros(TensorType::Float32, {1, 2, samples + 3})},
                           {"audio_lengths", tensor<std::int32_t>({1}, {samples})}};
        });
    }

    static Outputs state(std::size_t positions, float frames)
    {
        // Older positions hold -1, which never reaches a length. An engine reading the wrong
        // position would fail to notice the end of the speech.
        std::vector<float> hidden(positions, -1); // only the newest counts
        hidden.back() = frames;
        Outputs outputs{
            {"global_hidden", tensor<float>({1, static_cast<std::int64_t>(positions), 1}, hidden)}};
        for (int layer = 0; layer < 12; layer++)
            for (const char* kind : {"key", "value"})
                outputs.emplace(fmt::format("present_{}_{}", kind, layer),
                                Tensor::zeros(TensorType::Float32, {1, 1, 1, 1}));
        return outputs;
    }
    Outputs logits(const Inputs& inputs) const
    {
        bool is_over = inputs.at("global_hidden").values<float>().front() >= static_cast<float>(length);
        // The choice lies between SLOT at index 1 and END at index 2. The 9 at index 0 would win a
        // plain maximum, so it shows that other text tokens are left out.
        return {{"text_logits", tensor<float>({1, 3}, {9, 0, is_over ? 1.0f : 0.0f})}, // a tie goes on
                {"audio_logits", tensor<float>({1, 12}, audio_logits)}};
    }
    Result<Speech> speak(double seconds, std::string_view text = "a", std::stop_token stop = {})
    {
        return synthesize_segment(sessions, {{7, 8, 9, 10}, {7}}, {.text = text, .seconds = seconds}, stop);
    }
};

}

TEST_CASE("frames that a text gets to be spoken in")
{
    TemporaryFolder folder;
    ScriptedModel model;
    // Needed here because a task without a known length gets its frames from the number of text
    // tokens.
    model.sessions.tokenizer =
        load_native_tokenizer(make_moss_model(folder.path()) / "tokenizer.model").value();
    struct Case {
        std::size_t length, most;
        double seconds;
        std::size_t frames;
        SpeechEnd end;
    };
    // Two seconds give 25 frames at first. If the speech is not over by then, it goes on to 50 or
    // to the configured maximum, whichever is smaller. A speech of 40 frames ends within that; one
    // of 70 does not, and its first 25 are kept. The end is CutOff when the maximum was the limit,
    // and Stopped otherwise.
    for (const auto& [length, most, seconds, frames, end] : {
             Case{20, 100, 2, 20, SpeechEnd::Spoken},
             Case{40, 100, 2, 40, SpeechEnd::Spoken},  // 25 frames are too few, 50 are not
             Case{70, 100, 2, 25, SpeechEnd::Stopped}, // the first 25 are kept
             Case{70, 40, 2, 25, SpeechEnd::CutOff}, Case{70, 20, 2, 20, SpeechEnd::CutOff},
             Case{100, 100, -1, 6, SpeechEnd::Stopped}, // 6 for each token
         }) {
        CAPTURE(length);
        CAPTURE(most);
        model.length = length;
        model.sessions.config.max_new_frames = most;
        model.rows.clear();
        Speech speech = model.speak(seconds).value();
        CHECK(speech.samples.size() == frames * 10);
        CHECK(speech.end == end);
        // The second stretch continues from the first. Starting anew for the speech of 70 frames
        // would take 25 + 50 = 75 rows, above the 50 allowed.
        CHECK(model.rows.size() <= std::min(most, 2 * frames)); // what was spoken once is not spoken again
    }

    // The state after prefill is 0, so the speech is over before its first frame. That is an
    // error, not an empty sound.
    model.length = 0;
    CHECK(model.speak(2).error() == "No frames generated");
    model.length = 5;
    std::stop_source stop;
    stop.request_stop();
    CHECK_FALSE(model.speak(2, "a", stop.get_token()));
}

TEST_CASE("each code is chosen after those before it")
{
    ScriptedModel model;
    model.length = 2;
    // These tests hand over a finished request, so no text has to be split into tokens.
    model.sessions.tokenizer.model = nullptr;
    auto generate = [&](std::size_t budget) {
        Tensor request = tensor<std::int32_t>({1, 2, 4}, {0, PAD, PAD, PAD, 0, PAD, PAD, PAD});
        auto generator = FrameGenerator::start(model.sessions, request, 42, {});
        if (generator)
            CHECK(generator->generate_frames(budget));
        // A generator that could not start gives no frames, which the last check of this case
        // relies on.
        return generator ? generator->frames() : std::vector<AudioFrame>();
    };
    const AudioFrame frame{0, 1, 2};
    CHECK(generate(9) == std::vector{frame, frame});
    // The large model is told the slot token followed by the codes of the frame.
    CHECK(model.rows.front() == std::vector{SLOT, 0, 1, 2});
    using Steps = std::vector<std::vector<std::int32_t>>;
    // The first call decides whether to go on. The second passes SLOT and yields the first code,
    // and the next two pass codes 0 and 1 with their channel to yield the code after each. The
    // last number, the cache length, rises from 0 to 3.
    CHECK(Steps(model.steps.begin(), model.steps.begin() + 4) ==
          Steps{{0, 0, 0, 0, 0}, {SLOT, 0, 0, 1, 1}, {0, 0, 0, 2, 2}, {0, 1, 1, 2, 3}});

    // What was said before is less likely.
    model.rows.clear();
    model.sessions.config.audio_repetition_penalty = 1.2f;
    // After the first frame, code 0 of the first codebook drops to 2.4 / 1.2 = 2.0, below the 2.1
    // of code 1. In the other codebooks 1 / 1.2 is still above 0, so their choice stays.
    model.audio_logits = {2.4f, 2.1f, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0};
    CHECK(generate(9) == std::vector{frame, AudioFrame{1, 1, 2}});

    // A model without the cached step draws by itself, or is asked without a cache.
    model.sessions.local_cached_step.reset();
    model.sessions.local_decoder = script([&](const Inputs& inputs) {
        // The prefix keeps the same size for each code: room for the two codes that can come
        // before the last of three.
        CHECK(inputs.at("audio_prefix_token_ids").values<std::int32_t>().size() == 2);
        return model.logits(inputs);
    });
    model.rows.clear();
    CHECK(generate(9) == std::vector{frame, AudioFrame{1, 1, 2}});
    // Takes precedence over the decoder set above, whose logits would give other codes.
    model.sessions.local_fixed_sampled_frame = script([&](const Inputs& inputs) {
        auto mask = inputs.at("repetition_seen_mask").values<std::int32_t>();
        model.mask.assign(mask.begin(), mask.end());
        CHECK(inputs.at("audio_random_u").values<float>().size() == 3);
        // The rows count finished frames, so the answer is yes at 0 and 1 and no at 2, which makes
        // two frames.
        return Outputs{{"should_continue", tensor<std::int32_t>({1}, {model.rows.size() < 2})},
                       {"frame_token_ids", tensor<std::int32_t>({1, 2}, {3, 2})}};
    });
    model.rows.clear();
    CHECK(generate(9) == std::vector{AudioFrame{3, 2}, AudioFrame{3, 2}});
    // Four places for each codebook: code 3 was seen in the first and code 2 in the second. The
    // graph returned two codes, and the third codebook has its code 0 marked.
    CHECK(model.mask == std::vector{0, 0, 0, 1, 0, 0, 1, 0, 1, 0, 0, 0});
    model.sessions.local_fixed_sampled_frame.reset();
    model.sessions.local_decoder.reset();
    // With none of the three local graphs left there is nothing to choose codes with, so no frame
    // comes out.
    CHECK(generate(9).empty());
}

TEST_CASE("which attempts are good enough to be heard")
{
    struct Case {
        Attempt attempt;
        const char* complaint;
    };
    // Half the window is enough for any ending. A completed speech may be somewhat shorter, as 1.5
    // s of 4 s, but not as short as 0.3 s. A peak of 6000 is just loud enough.
    for (const auto& [attempt, complaint] : {
             Case{{.window = 4, .spoken = 2, .peak = 6000, .end = SpeechEnd::Stopped}, ""},
             Case{{.window = 4, .spoken = 1.5, .peak = 6000, .end = SpeechEnd::Spoken}, ""},
             Case{{.window = 4, .spoken = 1.5, .peak = 6000, .end = SpeechEnd::Stopped},
                  "too_short: generated 1.50s but need at least 2.00s"},
             Case{{.window = 4, .spoken = 0.3, .peak = 6000, .end = SpeechEnd::Spoken},
                  "too_short: generated 0.30s but need at least 2.00s"},
             Case{{.window = 1, .spoken = 1, .peak = 5999, .end = SpeechEnd::Spoken},
                  "near-silent (peak 5999)"},
         }) {
        CHECK(judge_segment(attempt).complaint == complaint);
    }
    // Between attempts that are otherwise alike, the later one is worth more.
    CHECK(judge_segment({.number = 2, .spoken = 1}).worth > judge_segment({.number = 1, .spoken = 1}).worth);
    CHECK(judge_segment({.window = 4, .spoken = 0.3, .peak = 6000}).worth > 0); // "No" is better than nothing
}
