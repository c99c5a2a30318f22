// The tiny Chatterbox model of make_chatterbox_model.py, for tests that hear a dub.
#pragma once

#include "speech/fixtures.h"

// Gives the folder that the engine loads. `precision` is "q4f16" or "fp16".
inline fs::path make_chatterbox_model(const fs::path& models_folder, const std::string& precision = "q4f16")
{
    make_model("voices/make_chatterbox_model.py", {models_folder, precision});
    return models_folder / "Chatterbox-Multilingual-ONNX";
}
