// Films of which the truth is known: synthetic voices that take turns.
#pragma once

#include <string>
#include <vector>

#include "media/wav.h"
#include "speakers/speaker.h"
#include "speech/fixtures.h"

enum class Actor { Man, Woman, Child }; // far enough apart in pitch for the tiny models

inline std::vector<float> speak(Actor actor, const std::string& text, const fs::path& folder)
{
    const std::string spoken = folder / "spoken.wav", file = folder / "voice.wav";
    if (actor == Actor::Child)
        run({"espeak-ng", "-v", "en+f4", "-p", "99", "-w", spoken, text});
    else
        run({"flite", "-voice", actor == Actor::Man ? "rms" : "slt", "-o", spoken, "-t", text});
    ffmpeg({"-i", spoken, "-ar", "16000", "-ac", "1", file});
    const WavReader wav = WavReader::open(file).value();
    std::vector<float> samples = wav.read_mono(0, wav.frames()).value();
    auto is_loud = [](float sample) { return std::abs(sample) > 0.01F; };
    samples.erase(samples.begin(), std::ranges::find_if(samples, is_loud));
    samples.erase(std::find_if(samples.rbegin(), samples.rend(), is_loud).base(), samples.end());
    return samples;
}

struct Scene {
    std::vector<float> samples;     // 16 kHz
    std::vector<SpeakerTurn> turns; // labelled by the actor's number

    void add(Actor actor, const std::vector<float>& voice, double pause)
    {
        samples.resize(samples.size() + static_cast<std::size_t>(pause * 16000));
        const double start = static_cast<double>(samples.size()) / 16000;
        samples.insert(samples.end(), voice.begin(), voice.end());
        turns.push_back(
            {start, static_cast<double>(samples.size()) / 16000, std::to_string(static_cast<int>(actor))});
    }
    void write(const fs::path& file) const
    {
        std::vector<std::int16_t> whole;
        for (float sample : samples)
            whole.push_back(to_sample16(sample));
        REQUIRE(write_wav(file, whole, 16000));
    }
};
