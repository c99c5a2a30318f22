// The tiny MOSS model of make_moss_model.py, for tests that hear a dub.
#pragma once

#include <doctest/doctest.h>

#include "base/files.h"
#include "base/process.h"

// Gives the folder that the engine loads; its audio codec lies beside it.
inline fs::path make_moss_model(const fs::path& models_folder)
{
    ProcessResult made =
        run_process({.arguments = {"/usr/bin/python3", SOURCE_FOLDER "/tests/voices/make_moss_model.py",
                                   models_folder},
                     .errors = ChildStream::Pipe})
            .value();
    REQUIRE_MESSAGE(made.exit_code == 0, made.errors);
    return models_folder / "MOSS-TTS-Nano-100M-ONNX";
}
