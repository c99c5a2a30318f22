#include "voices/qwen3/code_predictor.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "voices/float_tensor.h"

std::size_t sample_code(std::span<const double> logits, SeededRng& rng)
{
    constexpr double TEMPERATURE = 0.9;
    constexpr std::size_t CANDIDATES = 50;
    double largest = -std::numeric_limits<double>::infinity();
    for (double logit : logits)
        largest = std::fmax(largest, logit / TEMPERATURE);
    std::vector<double> chances(logits.size());
    double sum = 0;
    for (std::size_t code = 0; code < logits.size(); code++)
        sum += chances[code] = std::exp(logits[code] / TEMPERATURE - largest);
    for (double& chance : chances)
        chance /= sum;

    std::vector<std::size_t> codes(logits.size());
    std::iota(codes.begin(), codes.end(), 0);
    if (codes.size() > CANDIDATES) {
        auto comes_first = [&](std::size_t a, std::size_t b) {
            return chances[a] > chances[b] || (!(chances[b] > chances[a]) && a < b);
        };
        std::ranges::partial_sort(codes, codes.begin() + CANDIDATES, comes_first);
        codes.resize(CANDIDATES);
    }
    double kept = 0;
    for (std::size_t code : codes)
        kept += chances[code];
    const double drawn = rng_next_f64(rng);
    double reached = 0;
    for (std::size_t code : codes)
        if (drawn <= (reached += chances[code] / kept))
            return code;
    return codes.empty() ? 0 : codes.back(); // the sum fell short of 1 by rounding
}

Result<CodeFrame> predict_codes(const Qwen3Sessions& sessions, std::int64_t first_code,
                                const std::vector<float>& talker_hidden, SeededRng& rng, std::stop_token stop)
{
    const Shape shape{1, static_cast<std::int64_t>(talker_hidden.size())};
    const Tensor hidden =
        with_float_type(Tensor::borrow<float>(shape, talker_hidden), sessions.code_predictor_floats);
    CodeFrame frame{first_code};
    for (std::size_t group = 1; group < frame.size(); group++) {
        auto outputs = sessions.code_predictor->run(
            {{"talker_hidden", hidden},
             {"codec_ids", Tensor::borrow<std::int64_t>({1, CODES_OF_A_FRAME}, frame)}},
            {"group_logits"}, stop);
        if (!outputs)
            return failure("code_predictor inference failed: {}", outputs.error());
        const std::vector<float> logits = TRY(read_row(outputs->front(), "group_logits", group - 1));
        frame[group] =
            static_cast<std::int64_t>(sample_code(std::vector<double>(logits.begin(), logits.end()), rng));
    }
    return frame;
}
