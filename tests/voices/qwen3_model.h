// The tiny Qwen3 model of make_qwen3_model.py, for tests that hear a dub.
#pragma once

#include "speech/fixtures.h"

// Gives the folder that the engine loads. `precision` is the folder of its graphs there.
inline fs::path make_qwen3_model(const fs::path& models_folder, const std::string& precision = "cpu_int4")
{
    make_model("voices/make_qwen3_model.py", {models_folder, precision});
    return models_folder / "Qwen3-TTS-ONNX";
}
