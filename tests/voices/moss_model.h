// The tiny MOSS model of make_moss_model.py, for tests that hear a dub.
#pragma once

#include "speech/fixtures.h"

// Gives the folder that the engine loads; its audio codec lies beside it.
inline fs::path make_moss_model(const fs::path& models_folder)
{
    make_model("voices/make_moss_model.py", {models_folder});
    return models_folder / "MOSS-TTS-Nano-100M-ONNX";
}
