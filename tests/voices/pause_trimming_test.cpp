#include "voices/pause_trimming.h"

#include <doctest/doctest.h>

namespace {

constexpr std::uint32_t RATE = 24000;
constexpr std::size_t FRAME = 240; // 10 ms

struct Stretch {
    std::size_t frames;
    float level;
};

std::vector<float> sound(std::vector<Stretch> stretches)
{
    std::vector<float> samples;
    for (Stretch stretch : stretches)
        samples.insert(samples.end(), stretch.frames * FRAME, stretch.level);
    return samples;
}

}

// A window of 20 ms reaches into the next frame: the last frame before speech is not silent.
TEST_CASE("pauses between speech are shortened")
{
    constexpr float SPEECH = 0.5f;
    struct Case {
        std::vector<Stretch> sound;
        std::size_t removed; // samples
    };
    for (const auto& [stretches, removed] : {
             Case{{{50, SPEECH}, {28, 0}, {50, SPEECH}}, 0},
             Case{{{50, SPEECH}, {29, 0}, {50, SPEECH}}, 6720 - 4800},
             Case{{{50, SPEECH}, {101, 0}, {50, SPEECH}}, 24000 - 4800},
             Case{{{50, 0}, {50, SPEECH}, {100, 0}}, 0}, // at the ends they stay
             // A click of 40 ms does not end a pause. Its window begins in the frame before it.
             Case{{{50, SPEECH}, {20, 0}, {3, SPEECH}, {21, 0}, {50, SPEECH}}, 43 * 240 - 4800},
             Case{{{50, SPEECH}, {20, 0}, {4, SPEECH}, {21, 0}, {50, SPEECH}}, 0},
         }) {
        std::vector<float> samples = sound(stretches);
        TrimmedSpeech trimmed = trim_long_pauses(samples, RATE);
        CHECK(samples.size() - trimmed.samples.size() == removed);
        CHECK(trimmed.removed_seconds == static_cast<double>(removed) / RATE);
    }
    CHECK(trim_long_pauses(sound({{50, SPEECH}, {99, 0}, {50, SPEECH}}), 0).removed_seconds == 0);
}
