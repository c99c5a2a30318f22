#include "voices/sampling.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include <doctest/doctest.h>

TEST_CASE("the generator's first numbers are fixed")
{
    SeededRng zero = seeded_rng(0);
    CHECK((zero.key[0] & 0xff) == 0xec);
    CHECK(rng_next_f64(zero) == 0.7311134158637046);
    CHECK(rng_next_f64(zero) == 0.7734601843532382);
    SeededRng rng = seeded_rng(42);
    CHECK(rng_next_f64(rng) == 0.5265574090027738);
    CHECK(rng_next_f64(rng) == 0.5427252099031439);
    for (int i = 3; i < 33; ++i)
        rng_next_f64(rng);
    CHECK(rng_next_f64(rng) == 0.9219680840455122); // the 33rd, out of the next four blocks
}

TEST_CASE("earlier tokens become less likely, each once")
{
    std::vector<float> logits = {2.4f, -2.4f, 0, 5};
    const std::vector<std::int32_t> earlier = {0, 0, 0, 1, 2, -1, 99};
    apply_repetition_penalty(logits, earlier, 1.2f);
    CHECK(logits[0] == doctest::Approx(2.0));
    CHECK(logits[1] == doctest::Approx(-2.88));
    CHECK(logits[2] == 0);
    CHECK(logits[3] == 5);
}

TEST_CASE("filters leave the tokens that may be drawn")
{
    constexpr float NONE = -INFINITY;
    auto log = [](double chance) { return static_cast<float>(std::log(chance)); };
    struct Case {
        std::vector<float> logits;
        Sampling sampling;
        std::vector<std::size_t> drawn;
    };
    for (const auto& [logits, sampling, drawn] : {
             Case{{1, 3, 3}, {.do_sample = false}, {1}},
             Case{{NONE, NONE}, {.do_sample = false}, {0}},
             Case{{NONE, NONE}, {}, {0}},
             Case{{5, 4, 4, 3}, {.top_k = 2}, {0, 1, 2}}, // equals of the last stay
             Case{{1, 1, 1, 1}, {.top_k = 4}, {0, 1, 2, 3}},
             Case{{log(0.2), log(0.5), log(0.3)}, {.top_p = 0.4f}, {1}},
             Case{{log(0.2), log(0.5), log(0.3)}, {.top_p = 0.6f}, {1, 2}},
             Case{{log(0.9), log(0.06), log(0.04)}, {.min_p = 0.05f}, {0, 1}},
         }) {
        CAPTURE(logits);
        std::vector<bool> seen(logits.size());
        for (std::uint64_t seed = 0; seed < 500; ++seed) {
            SeededRng rng = seeded_rng(seed);
            Result<std::size_t> token = sample_token(logits, sampling, rng);
            REQUIRE(token);
            seen[*token] = true;
        }
        for (std::size_t i = 0; i < seen.size(); ++i)
            CHECK(seen[i] == (std::ranges::count(drawn, i) == 1));
    }
    SeededRng rng = seeded_rng(1);
    for (float temperature : {0.f, -1.f, NAN})
        CHECK_FALSE(sample_token(std::vector<float>{1, 2}, {.temperature = temperature}, rng));
    CHECK(rng.next == 64); // nothing was drawn
}
