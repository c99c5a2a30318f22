/*
 * Speaks a text as frames of codes, one frame at a time. build_prompt lays out the rows that the
 * model reads at once and those it gets later, one after each frame. run_talker then repeats a
 * cycle: choose the first code from the logits, let predict_codes add the others from the hidden
 * state, sum the frame's embeddings with the next text row in next_input, and read that row for a
 * new state. The cache and the random generator live for one run and carry its state from step to
 * step, so the order of the calls matters.
 */
#include "voices/qwen3/talker.h"

#include <algorithm>
#include <limits>
#include <set>

#include "base/log.h"
#include "voices/float_tensor.h"
#include "voices/qwen3/code_predictor.h"
#include "voices/qwen3/talker_cache.h"

namespace {

constexpr const char* LOG = "lumastra_lib::services::tts_qwen3::talker";

Result<EmbeddingRows> embed_text_ids(const Qwen3Sessions& sessions, std::span<const std::int64_t> ids,
                                     std::stop_token stop)
{
    // One batch of as many positions as there are ids. The tensor borrows the ids, which must
    // therefore live until the run is over; the rows returned are copies.
    const Shape shape{1, static_cast<std::int64_t>(ids.size())};
    auto outputs =
        sessions.text_embed->run({{"text_ids", Tensor::borrow(shape, ids)}}, {"text_embeds"}, stop);
    if (!outputs)
        return failure("text_embed inference failed: {}", outputs.error());
    EmbeddingRows rows;
    for (std::size_t index = 0; index < ids.size(); index++) {
        const std::vector<float> row = TRY(read_row(outputs->front(), "text_embeds", index));
        TRY(append_row(rows, row));
    }
    return rows;
}

std::string_view language_name(std::string_view code)
{
    constexpr std::pair<std::string_view, std::string_view> NAMES[] = {
        {"en", "english"}, {"zh", "chinese"},  {"cn", "chinese"},    {"de", "german"},
        {"it", "italian"}, {"ja", "japanese"}, {"pt", "portuguese"}, {"es", "spanish"},
        {"ko", "korean"},  {"fr", "french"},   {"ru", "russian"},
    };
    // An unknown code is returned as it came, so a full name such as "german" also works. The view
    // points to a literal or to the caller's own text.
    const auto* found = std::ranges::find(NAMES, code, &std::pair<std::string_view, std::string_view>::first);
    return found == std::end(NAMES) ? code : found->second;
}

std::vector<std::int64_t> codec_prefix(const Qwen3TalkerConfig& config, std::string_view language)
{
    auto known = config.codec_language_id.find(std::string(language_name(language)));
    // "de" becomes "german" and, if the config has an id for it, gives four codes with that id in
    // third place. "auto" or a language without an id gives three codes that name no language.
    if (known == config.codec_language_id.end() || language == "auto")
        return {config.codec_nothink_id, config.codec_think_bos_id, config.codec_think_eos_id};
    return {config.codec_think_id, config.codec_think_bos_id, known->second, config.codec_think_eos_id};
}

// The text comes to the model a word at a time, while it speaks.
struct Prompt {
    EmbeddingRows start;     // read at once
    EmbeddingRows trailing;  // one more after each frame
    std::vector<float> rest; // when these are used up
};

// Each row is the sum of a text token and a code; where one has nothing to say, it is a filler.
Result<Prompt> build_prompt(const Qwen3Sessions& sessions, const Qwen3Tokenizer& tokenizer,
                            const TalkerTask& task, std::stop_token stop)
{
    // These must match the template below as the tokenizer splits it: start mark, role and line
    // break before the text; end mark, line break and the three opening tokens again behind it. A
    // change to the template needs a change here.
    constexpr std::size_t ROLE_IDS = 3, CLOSING_IDS = 5; // of the template around the text
    const std::vector<std::int64_t> ids = encode(
        tokenizer, fmt::format("<|im_start|>assistant\n{}<|im_end|>\n<|im_start|>assistant\n", task.text));
    // Eight ids or fewer mean that the text gave no token. Past this check text.row(ROLE_IDS)
    // exists, which the last row of the start needs.
    if (ids.size() <= ROLE_IDS + CLOSING_IDS)
        return failure("Text tokenized too short for assistant template");
    // The closing ids are left out, as the row for the end of the text is added by hand below. A
    // text of 4 tokens gives 12 ids and 7 rows here.
    const EmbeddingRows text =
        TRY(embed_text_ids(sessions, std::span(ids).first(ids.size() - CLOSING_IDS), stop));
    const Qwen3Config& config = sessions.config;
    const EmbeddingRows marks = TRY(embed_text_ids(
        sessions, std::array{config.tts_bos_token_id, config.tts_eos_token_id, config.tts_pad_token_id},
        stop));
    // Views into marks, which has to stay alive while they are used; what the prompt keeps is
    // copied.
    const std::span<const float> begin = marks.row(0), end = marks.row(1), pad = marks.row(2);

    Prompt prompt;
    for (std::size_t row = 0; row < ROLE_IDS; row++)
        TRY(append_row(prompt.start, text.row(row)));
    auto add_sum = [&](std::span<const float> token, std::int64_t code) -> Result<> {
        // A copy, because add_code_to adds in place and pad is used again for the next code.
        std::vector<float> sum(token.begin(), token.end());
        TRY(add_code_to(sum, sessions.talker_codec_embedding, code));
        return append_row(prompt.start, sum);
    };
    const std::vector<std::int64_t> prefix = codec_prefix(config.talker, task.language);
    for (std::int64_t code : prefix)
        TRY(add_sum(pad, code));
    std::vector<float> voice(pad.begin(), pad.end());
    // The speaker takes the place of a code in this row, so its embedding must be as wide as a
    // text row, or the prompt fails.
    TRY(add_to(voice, task.speaker));
    TRY(append_row(prompt.start, voice));
    TRY(add_sum(begin, config.talker.codec_pad_id));
    // The first text token closes the start, so the logits behind this row are those of the first
    // frame. With a known language the start has 3 + 4 + 1 + 2 = 10 rows, otherwise 9.
    TRY(add_sum(text.row(ROLE_IDS), config.talker.codec_bos_id));

    // With 4 text tokens, rows 4 to 6 go here and the end row makes four. The end row is there
    // even when the text had a single token.
    for (std::size_t row = ROLE_IDS + 1; row < text.count(); row++)
        TRY(append_row(prompt.trailing, text.row(row)));
    TRY(append_row(prompt.trailing, end));
    prompt.rest.assign(pad.begin(), pad.end());
    log_info(LOG, "[TtsQwen3] talker_in: lang={}, codec_prefill=[{}], {} rows, trailing={} token(s) + eos",
             task.language, fmt::join(prefix, ", "), prompt.start.count(), prompt.trailing.count() - 1);
    return prompt;
}

// All codes of the frame as one row, and what there is to say next.
Result<EmbeddingRows> next_input(const Qwen3Sessions& sessions, const Prompt& prompt, const CodeFrame& frame,
                                 std::size_t step)
{
    std::vector<float> sum(sessions.talker_codec_embedding.width);
    TRY(add_code_to(sum, sessions.talker_codec_embedding, frame[0]));
    // Group 1 uses table 0, because the first code was looked up in the talker's table above.
    for (std::size_t group = 1; group < frame.size(); group++)
        TRY(add_code_to(sum, sessions.cp_codec_embeddings[group - 1], frame[group]));
    // With four trailing rows, steps 0 to 3 take one each and step 4 onwards gets the padding row,
    // while the model speaks on to its end.
    TRY(add_to(sum, step < prompt.trailing.count() ? prompt.trailing.row(step) : prompt.rest));
    // The width is read before the move, since members are initialised in the order written.
    return EmbeddingRows{.width = sum.size(), .values = std::move(sum)};
}

// Says how sure the model is, for those who look for what went wrong with a line.
void log_logits(std::string_view when, const Qwen3TalkerConfig& config, std::span<const float> logits)
{
    if (!log_enabled(LogLevel::Info, LOG))
        return;
    std::vector<std::pair<float, std::size_t>> best;
    // Negated, so that an ascending sort puts the likeliest code first; the sign is turned back
    // for the log.
    for (std::size_t code = 0; code < logits.size(); code++)
        best.emplace_back(-logits[code], code);
    const std::size_t shown = std::min<std::size_t>(best.size(), 5);
    std::ranges::partial_sort(best, best.begin() + static_cast<std::ptrdiff_t>(shown));
    std::string top;
    for (const auto& [negated, code] : std::span(best).first(shown))
        top += fmt::format(" {}={:.4f}", code, -negated);
    log_info(LOG, "[TtsQwen3] {} logits: EOS={:.4f}, top{}:{}", when,
             logits[static_cast<std::size_t>(config.codec_eos_token_id)], shown, top);
}

// The last codes of the vocabulary are marks, of which speech only holds its end. What was said before is
// less likely.
std::int64_t choose_first_code(const Qwen3TalkerConfig& config, std::span<const float> logits,
                               const std::set<std::int64_t>& earlier, SeededRng& rng)
{
    constexpr std::size_t MARKS = 1024;
    constexpr double REPETITION_PENALTY = 1.1;
    std::vector<double> allowed(logits.begin(), logits.end());
    // The min keeps the subtraction from wrapping below zero for a small vocabulary. With 3072
    // codes, 2048 to 3071 are barred except for the end code. The logits must be at least
    // vocab_size long, which run_talker checks.
    for (std::size_t code = config.vocab_size - std::min(config.vocab_size, MARKS); code < config.vocab_size;
         code++)
        if (static_cast<std::int64_t>(code) != config.codec_eos_token_id)
            allowed[code] = -std::numeric_limits<double>::infinity();
    for (std::int64_t code : earlier) {
        double& logit = allowed[static_cast<std::size_t>(code)];
        // Both branches push the logit down: 2.2 becomes 2.0 and -2.0 becomes -2.2. Dividing a
        // negative one would raise it instead. As earlier is a set, a code is held back once per
        // choice, however often it was spoken.
        logit = logit < 0 ? logit * REPETITION_PENALTY : logit / REPETITION_PENALTY;
    }
    return static_cast<std::int64_t>(sample_code(allowed, rng));
}

}

Result<SpokenCodes> run_talker(const Qwen3Sessions& sessions, const Qwen3Tokenizer& tokenizer,
                               const TalkerTask& task, std::stop_token stop)
{
    const Qwen3TalkerConfig& config = sessions.config.talker;
    const Prompt prompt = TRY(build_prompt(sessions, tokenizer, task, stop));
    TalkerCache talker(sessions);
    TalkerState state = TRY(talker.read(prompt.start, stop));
    const auto end_code = static_cast<std::size_t>(config.codec_eos_token_id);
    // Needed before log_logits and choose_first_code, which index the logits with the end code and
    // up to vocab_size.
    if (state.logits.size() < config.vocab_size || state.logits.size() <= end_code) // so is a negative one
        return failure("The talker chooses among {} codes, too few", state.logits.size());
    log_logits("Prefill", config, state.logits);

    SpokenCodes spoken;
    // One generator serves both the first codes and predict_codes, so an added or moved draw
    // changes all that follows for the same seed.
    SeededRng rng = seeded_rng(task.seed);
    std::set<std::int64_t> earlier;
    while (spoken.frames.size() < task.max_new_frames) {
        const std::size_t step = spoken.frames.size();
        const std::int64_t first = choose_first_code(config, state.logits, earlier, rng);
        // The end code is neither stored nor put into earlier, so the frames hold speech alone and
        // the end is never penalised. If the limit is reached first, is_over stays false.
        if (first == config.codec_eos_token_id) {
            log_info(LOG, "[TtsQwen3] Generated EOS at step {}", step);
            spoken.is_over = true;
            break;
        }
        earlier.insert(first);
        // Uses the hidden state from which the first code was chosen, so it must run before the
        // state is replaced below.
        const CodeFrame frame = TRY(predict_codes(sessions, first, state.hidden, rng, stop));
        spoken.frames.push_back(frame);
        if (step < 3)
            log_info(LOG, "[TtsQwen3] Step {} codes: [{}]", step, fmt::join(frame, ", "));
        // step was taken before the frame was added, so frame 0 brings the first trailing row.
        const EmbeddingRows input = TRY(next_input(sessions, prompt, frame, step));
        state = TRY(talker.read(input, stop));
        if (spoken.frames.size() % 25 == 0)
            log_info(LOG, "[TtsQwen3] ... {} frames (cached)", spoken.frames.size());
    }
    return spoken;
}
