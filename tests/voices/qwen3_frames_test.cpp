// The choices of the Qwen3 engine, on graphs that are scripted.
#include <algorithm>

#include <doctest/doctest.h>

#include "voices/float_tensor.h"
#include "voices/qwen3/code_predictor.h"
#include "voices/qwen3/synthesis.h"
#include "voices/qwen3/talker.h"
#include "voices/scripted_session.h"

namespace {

// The first four codes are sounds, and the 1024 behind them are marks. `END` is 1004, one of the
// marks, and is the only one of them that may be chosen.
constexpr std::int64_t CODES = 4, MARKS = 1024, END = CODES + 1000, LANGUAGE = 9;

// Text token t is the row {t, 0}, code c of the talker's table {0, c}: what the talker reads is plain to see.
struct ScriptedTalker {
    std::size_t length = 2;                                        // frames after which it ends
    std::vector<float> logits = std::vector<float>(CODES + MARKS); // of the first code
    std::vector<std::vector<float>> read;                          // rows that it was given, run by run
    // Both lists grow with each run and are not cleared between texts, so a test that looks into
    // them by index has to do so after its first text.
    std::vector<std::vector<std::int64_t>> positions, predicted;
    std::vector<std::int64_t> decoded;
    Qwen3Sessions sessions;
    Qwen3Tokenizer tokenizer;

    ScriptedTalker()
    {
        Qwen3TalkerConfig& config = sessions.config.talker;
        config = {.hidden_size = 2,
                  .head_dim = 1,
                  .vocab_size = logits.size(),
                  .codec_bos_id = 4,
                  .codec_eos_token_id = END,
                  .codec_pad_id = 5,
                  .codec_think_id = 6,
                  .codec_nothink_id = 7,
                  .codec_think_bos_id = 8,
                  .codec_think_eos_id = 10,
                  .codec_language_id = {{"german", LANGUAGE}}};
        sessions.config.tts_bos_token_id = 101;
        sessions.config.tts_eos_token_id = 102;
        sessions.config.tts_pad_token_id = 103;
        // Code 0 leads by so much that drawing is as good as certain. The lead is also small
        // enough for the penalty on a repeated code to push 500 below 480, which lets code 1 win.
        logits[0] = 500;
        logits[1] = 480;
        logits[CODES] = 900; // a mark that is no sound
        tokenizer.vocabulary = {{"\u010A", 14}, {"x", 16}, {",", 17}, {"y", 18}};
        tokenizer.special_tokens = {{"<|im_start|>", 11}, {"<|im_end|>", 12}, {"assistant", 13}};
        sessions.talker_cache_floats = sessions.code_predictor_floats = TensorType::Float32;
        sessions.talker_codec_embedding.width = 2;
        // Eleven rows, because 10 is the highest code id that the configuration above puts into
        // the prompt.
        for (float code = 0; code < 11; code++)
            sessions.talker_codec_embedding.values.insert(sessions.talker_codec_embedding.values.end(),
                                                          {0, code});
        // In each of the fifteen tables code 0 is the row {0, 0} and code 1 is {0, 100}. The
        // scripted predictor picks code 1 for one group only, so a frame adds exactly 100 to what
        // the talker reads next.
        sessions.cp_codec_embeddings.assign(15, {2, std::vector<float>{0, 0, 0, 100}});

        sessions.text_embed = script([](const Inputs& inputs) {
            std::vector<float> rows;
            for (std::int64_t id : inputs.at("text_ids").values<std::int64_t>())
                rows.insert(rows.end(), {static_cast<float>(id), 0});
            const auto count = static_cast<std::int64_t>(rows.size() / 2);
            return Outputs{{"text_embeds", tensor<float>({1, count, 2}, rows)}};
        });
        // This script and the next hold `this`, so the struct must stay where it was built and not
        // be copied or moved.
        sessions.talker_cache = script([this](const Inputs& inputs) { return answer(inputs); });
        sessions.code_predictor = script([this](const Inputs& inputs) {
            auto codes = inputs.at("codec_ids").values<std::int64_t>();
            predicted.emplace_back(codes.begin(), codes.end());
            std::vector<float> rows;
            // Two logits for each group: code 0 wins everywhere but in group 1. As the talker's
            // own code comes first in a frame, that group's code is at index 2.
            for (int group = 0; group < 15; group++)
                rows.insert(rows.end(), {0, group == 1 ? 99.0f : -99.0f});
            return Outputs{{"group_logits", tensor<float>({1, 15, 2}, rows)}};
        });
    }

    Outputs answer(const Inputs& inputs)
    {
        const Tensor& rows = inputs.at("inputs_embeds");
        auto values = rows.values<float>();
        read.emplace_back(values.begin(), values.end());
        auto position = inputs.at("position_ids").values<std::int64_t>();
        positions.emplace_back(position.begin(), position.end());
        // 28 layers with two caches each make 56, and the rows, the positions and the mask make
        // 59.
        CHECK(inputs.size() == 59);
        const std::int64_t past = inputs.at("past_kv_27_1").shape()[2];
        // The mask has to cover the cached rows as well as the new ones, not just this run's
        // input.
        CHECK(inputs.at("attention_mask").shape()[1] == past + rows.shape()[1]);
        std::vector<float> all = logits;
        // This run is already in `read`. With a length of 2 the first two runs give a frame each,
        // and the third gives the end, whose 999 beats even the mark at 900.
        if (read.size() > length)
            all[END] = 999;
        Outputs outputs{{"logits", tensor<float>({1, 1, static_cast<std::int64_t>(all.size())}, all)},
                        {"hidden_states", tensor<float>({1, 1, 2}, {0, 0})},
                        {"present", Tensor::zeros(TensorType::Float32, {1, 8, past + rows.shape()[1], 1})}};
        // Layer 0 has the names "present" and "cat_62". From layer 1 on the names follow 6 * layer
        // + 61 and + 62, so layer 1 gives cat_67 and cat_68, and layer 27 gives cat_223 and
        // cat_224.
        outputs.emplace("cat_62", outputs.at("present"));
        for (int layer = 1; layer < 28; layer++)
            for (int part : {61, 62})
                outputs.emplace(fmt::format("cat_{}", 6 * layer + part), outputs.at("present"));
        return outputs;
    }

    Result<SpokenCodes> speak(std::string_view text, std::string_view language, std::size_t most)
    {
        // The script counts the runs by the size of `read`; rows left from an earlier text would
        // bring the end too soon.
        read.clear();
        return run_talker(
            sessions, tokenizer,
            {.text = text, .language = language, .speaker = {0, 50}, .max_new_frames = most, .seed = 1}, {});
    }
};

}

TEST_CASE("what the talker reads")
{
    ScriptedTalker talker;
    SpokenCodes spoken = talker.speak("x,y", "auto", 9).value();
    CHECK(spoken.is_over);
    REQUIRE(spoken.frames.size() == 2);
    // Each pair is the sum of a text row and a code row. Without a language the prompt has 7, the
    // mark for not thinking, then 8 and 10. The voice {0, 50} is added to the padding token 103,
    // and the last row joins the first piece, 16, with the starting code 4.
    CHECK(talker.read[0] == std::vector<float>{11, 0, 13, 0, 14, 0, // who speaks
                                               103, 7, 103, 8, 103, 10, 103,
                                               50,              // in which language and voice
                                               101, 5, 16, 4}); // the first piece of the text
    // Then the rest of the text, a piece for each frame, with the codes of that frame.
    CHECK(spoken.frames[1] == CodeFrame{1, 0, 1});
    // Piece 17 is joined by the first frame: code 0 adds nothing and group 1 adds 100. The second
    // frame begins with code 1, so the next row ends in 101.
    CHECK(talker.read[1] == std::vector<float>{17, 100});
    CHECK(talker.read[2] == std::vector<float>{18, 101});
    // The prompt had nine rows, at positions 0 to 8, so the next one is at 9 on all three axes.
    CHECK(talker.positions[1] == std::vector<std::int64_t>{9, 9, 9});
    // The third run for the first frame already carries what the second chose: the 1 of group 1.
    // Groups that are not yet chosen are 0.
    CHECK(talker.predicted[2] == std::vector<std::int64_t>{0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0});

    talker.length = 99;
    spoken = talker.speak("x", "de", 4).value();
    CHECK_FALSE(spoken.is_over);
    std::vector<std::int64_t> codes; // one that was said is less likely, but not ever less
    for (const CodeFrame& frame : spoken.frames)
        codes.push_back(frame[0]);
    // Code 0 is said and falls behind 1. Once both were said, both are lowered alike and 0 leads
    // again. If the penalty grew with each repetition, the fourth would be 1.
    CHECK(codes == std::vector<std::int64_t>{0, 1, 0, 0});
    // A known language takes one row more than "auto" did, ten instead of nine, and stands in the
    // sixth row.
    CHECK(talker.read[0].size() == 2 * 10);
    CHECK(talker.read[0][10] == 103);
    CHECK(talker.read[0][11] == LANGUAGE);
    // The text has only one piece, which the prompt used up. The token for the end of the text
    // follows once, then padding.
    CHECK(talker.read[1][0] == 102);
    CHECK(talker.read[2][0] == 103); // nothing is left to say
    CHECK(talker.speak("x", "de", 0)->frames.empty());

    CHECK(talker.speak("", "de", 4).error() == "Text tokenized too short for assistant template");
    // A single number is less than one row of width 2, so even code 0 has no embedding in this
    // table.
    talker.sessions.cp_codec_embeddings[4].values.resize(1);
    CHECK(talker.speak("x", "de", 4).error().starts_with("No embedding for code "));
}

TEST_CASE("codes are drawn among the fifty likeliest")
{
    SeededRng rng = seeded_rng(7);
    for (int draw = 0; draw < 20; draw++) {
        // The copy shows which number will be drawn without using it up. Two equal logits share
        // the range in halves, so a number above 0.5 means the second.
        SeededRng same = rng;
        const bool second = rng_next_f64(same) > 0.5;
        CHECK(sample_code(std::vector<double>{3, 3}, rng) == (second ? 1 : 0));
    }
    std::vector<double> logits(60, 1); // alike, but for the last
    logits.back() = 2;
    std::vector<int> drawn(60);
    for (int draw = 0; draw < 5000; draw++)
        drawn[sample_code(logits, rng)]++;
    // Fifty of the sixty are kept: the last, which is likelier, and of the equal ones the first
    // 49, from 0 to 48. The ten from 49 to 58 are not drawn at all, and 5000 draws leave hardly a
    // chance that a kept one is missed.
    CHECK(std::ranges::count(drawn, 0) == 10);
    CHECK(drawn[48] > 0);
    CHECK(drawn[49] == 0);
    CHECK(drawn[59] > drawn[0]);
    logits[3] = std::numeric_limits<double>::quiet_NaN();
    // A logit that is not a number still yields a code from the list, and an empty list yields 0.
    CHECK(sample_code(logits, rng) == 49);
    CHECK(sample_code({}, rng) == 0);
}

TEST_CASE("frames become sound without a seam")
{
    // Each sample says which frame it belongs to and how many were heard before it. Like the real decoder's,
    // a window's sound ends 555 samples early.
    ScriptedTalker talker;
    talker.sessions.tok_decoder = script([&](const Inputs& inputs) {
        const Tensor& codes = inputs.at("audio_codes");
        // The decoder gets 25 frames at a time, even when the text has only one.
        CHECK(codes.shape() == Shape{1, 25, 16});
        std::vector<float> samples;
        for (std::size_t frame = 0; frame < 25; frame++) {
            const auto code = static_cast<float>(codes.values<std::int64_t>()[frame * 16]);
            // A frame from 9 on that lies among the first nine of its window was decoded with too
            // little before it and becomes -1. If any such sound got into the result, the
            // comparison below would fail. Frames 0 to 8 have nothing earlier to hear.
            samples.insert(samples.end(), 1920, frame < 9 && code >= 9 ? -1 : code);
        }
        samples.resize(25 * 1920 - 555);
        return Outputs{{"waveform", tensor<float>({1, 1, 25 * 1920 - 555}, std::move(samples))}};
    });
    // One frame needs filling up, 25 fill a window exactly, 26 need a second one for a single
    // frame, and 60 need several.
    for (std::size_t count : {1, 25, 26, 60}) {
        CAPTURE(count);
        std::vector<CodeFrame> frames;
        std::vector<float> expected;
        for (std::size_t frame = 0; frame < count; frame++) {
            frames.push_back({static_cast<std::int64_t>(frame)});
            expected.insert(expected.end(), 1920, static_cast<float>(frame));
        }
        // The joined sound lacks the same 555 samples at its end as a single window does: one
        // frame gives 1920 - 555 = 1365 samples.
        expected.resize(expected.size() - 555);
        CHECK(decode_codes_to_audio(talker.sessions, frames, {}).value() == expected);
    }
}

TEST_CASE("the time that Qwen3 gets for a text, and what it makes of it")
{
    auto text = [](int count, std::string_view character) {
        std::string all;
        for (int index = 0; index < count; index++)
            all += character;
        return all;
    };
    CHECK(frame_budget(text(30, "a")) == 76);
    CHECK(frame_budget(text(30, "\u4F60")) == 161);
    CHECK(frame_budget(text(30, "\u4E00")) == 76); // the very first ideograph does not count
    // In proportion to the 161 for thirty characters this would be 1073, but the budget is held at
    // 512.
    CHECK(frame_budget(text(200, "\u4F60")) == 512);

    struct Case {
        Attempt attempt;
        const char* complaint;
    };
    // Half the window, 1.25 s, is just enough, and two and a half times the window, 6.25 s, is the
    // most. The trimmed length counts: 9 s spoken in the first row bring no complaint. The third
    // attempt, number 2, is accepted as it is, and a negative window sets no limits.
    for (const auto& [attempt, complaint] : {
             Case{{.number = 0, .window = 2.5, .spoken = 9, .trimmed = 1.25}, ""},
             Case{{.number = 1, .window = 2.5, .spoken = 9, .trimmed = 1.2}, "too short (1.20s < 1.25s)"},
             Case{{.number = 1, .window = 2.5, .trimmed = 6.3},
                  "too long (6.30s > 6.25s, runaway repetition?)"},
             Case{{.number = 2, .window = 2.5, .trimmed = 6.3}, ""},
             Case{{.number = 0, .window = -1, .trimmed = 6.3}, ""},
         })
        CHECK(judge_qwen3_segment(attempt).complaint == complaint);

    // A talker that fails may do better with another seed, a decoder that fails will not.
    ScriptedTalker talker;
    auto speak = [&](std::string_view line) {
        talker.read.clear();
        return synthesize_segment(talker.sessions, talker.tokenizer, {{0, 50}, "de"}, {.text = line}, {});
    };
    // The talker's failure arrives as `trouble` inside a successful result, while the decoder's
    // below is an error of the call itself.
    CHECK(speak("")->trouble.starts_with("generate_codes failed: "));
    talker.length = 0;
    CHECK(speak("x")->trouble == "produced no codes");
    // The talker now goes on until its frames run out, so that how it is stopped can be told apart
    // below.
    talker.length = 9999;
    talker.sessions.tok_decoder = script([&](const Inputs&) {
        return Outputs{{"waveform", tensor<std::int64_t>({1, 1, 1}, {1})}};
    });
    CHECK(speak("x").error() == "waveform neither f32 nor f16");
    talker.sessions.tok_decoder = script([&](const Inputs&) {
        return Outputs{{"waveform", Tensor::zeros(TensorType::Float32, {1, 1, 48000})}};
    });
    CHECK(speak("x")->end == SpeechEnd::Stopped);
    // The short text runs out of its own small budget and counts as stopped. The long one reaches
    // the ceiling of 512 frames, and its speech counts as cut off.
    CHECK(speak("x" + text(200, "\u4F60"))->end == SpeechEnd::CutOff);
}

TEST_CASE("numbers of half precision")
{
    const Tensor exact = tensor<float>({1, 2, 2}, {1, -0.5f, 65504, 0.1f});
    const Tensor half = with_float_type(exact, TensorType::Float16);
    // -0.5 is the sign bit, the exponent 14 for 2 to the power of -1, and no fraction.
    CHECK(half.values<Float16>()[1].bits == 0xB800);
    // 0.1 has no exact half: the fraction 0x266 is 614, and (1 + 614 / 1024) / 16 =
    // 0.0999755859375. The 65504 beside it is the largest finite half and stays exact.
    CHECK(half.values<Float16>()[3].bits == 0x2E66); // the nearest
    CHECK(read_last_row(half, "x").value() == std::vector<float>{65504, 0.0999755859375f});
    // A tensor that already has the wanted type keeps its memory instead of being copied.
    CHECK(with_float_type(half, TensorType::Float16).data() == half.data());
    CHECK(with_float_type(half, TensorType::Float32).values<float>()[0] == 1);
    // The tensor has the rows 0 and 1. The name that is passed in serves only for the message.
    CHECK(read_row(exact, "x", 2).error() == "x has no row 2");
    CHECK(read_row(tensor<float>({2}, {1, 2}), "x", 0).error() == "x not 3D");
}
