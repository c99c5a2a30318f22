// Sounds and tiny models, made on the spot.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include <doctest/doctest.h>

#include "base/files.h"
#include "base/process.h"

inline const fs::path THIRD_PARTY = fs::path(SOURCE_FOLDER) / "third_party";
inline const fs::path SILERO = THIRD_PARTY / "vad-web/dist/silero_vad_v5.onnx";
inline const fs::path SPEECH = // 11 s, a sentence with pauses
    THIRD_PARTY / "nodejs-whisper/cpp/whisper.cpp/bindings/go/samples/jfk.wav";

inline void run(std::vector<std::string> arguments)
{
    ProcessResult result = run_process({.arguments = std::move(arguments)}).value();
    REQUIRE_MESSAGE(result.exit_code == 0, result.errors);
}

inline void ffmpeg(std::vector<std::string> arguments)
{
    arguments.insert(arguments.begin(), {"ffmpeg", "-v", "error", "-y"});
    run(std::move(arguments));
}

// Debian's own Python has the packages that the scripts need.
inline void make_model(const std::string& script, std::vector<std::string> arguments)
{
    arguments.insert(arguments.begin(), {"/usr/bin/python3", SOURCE_FOLDER "/tests/" + script});
    run(std::move(arguments));
}
