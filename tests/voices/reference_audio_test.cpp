#include "voices/reference_audio.h"

#include <cmath>
#include <numbers>

#include <doctest/doctest.h>

#include "speech/fixtures.h"
#include "support/temporary_folder.h"
#include "voices/chatterbox/codec.h"
#include "voices/qwen3/codec.h"
#include "voices/scripted_session.h"

namespace {

double level_at(double hertz, std::span<const float> samples, double rate)
{
    double real = 0, imaginary = 0;
    for (std::size_t index = 0; index < samples.size(); index++) {
        const double angle = 2 * std::numbers::pi * hertz * static_cast<double>(index) / rate;
        real += samples[index] * std::cos(angle);
        imaginary += samples[index] * std::sin(angle);
    }
    return 2 * std::hypot(real, imaginary) / static_cast<double>(samples.size());
}

}

TEST_CASE("the hiss of a recording is not folded into the voice")
{
    TemporaryFolder folder;
    const fs::path hiss = folder / "hiss.wav";
    ffmpeg({"-f", "lavfi", "-i", "aevalsrc=0.3*sin(2*PI*300*t)+0.3*sin(2*PI*15000*t):s=44100:d=1", hiss});
    std::vector<float> heard;
    auto listen = [&](const char* input) {
        return script([&heard, input](const Inputs& inputs) {
            std::span<const float> samples = inputs.at(input).values<float>();
            heard.assign(samples.begin(), samples.end());
            return Outputs{{"speaker_embedding", tensor<float>({1}, {0})},
                           {"audio_features", tensor<float>({1, 1, 1}, {0})},
                           {"audio_tokens", tensor<std::int64_t>({1, 1}, {0})},
                           {"speaker_embeddings", tensor<float>({1, 1}, {0})},
                           {"speaker_features", tensor<float>({1, 1, 1}, {0})}};
        });
    };
    auto check = [&] {
        const std::span<const float> middle = std::span(heard).subspan(2400, 19200);
        CHECK(level_at(300, middle, 24000) > 0.6);
        CHECK(level_at(9000, middle, 24000) < 1e-4);
    };
    Qwen3Sessions qwen3;
    qwen3.speaker_encoder = listen("audio");
    REQUIRE(extract_speaker_embedding(qwen3, hiss, {}));
    check();
    ChatterboxSessions chatterbox;
    chatterbox.speech_encoder = listen("audio_values");
    REQUIRE(encode_reference(chatterbox, hiss, {}));
    check();
}
