// The copy of the inference runtime that all sessions use. The program is linked with one that knows the
// processor alone; on a machine with an NVIDIA driver tools/setup lays a second one beside it, which takes
// its place and knows the card as well.
//
// Include this in place of the runtime's own header: until the copy is chosen, its functions have no table.
#pragma once

#define ORT_API_MANUAL_INIT
#include <onnxruntime_cxx_api.h>

#include "base/result.h"

// Never destroyed: a task may still run a model while the program ends.
Ort::Env& onnx_runtime();

// Ends the loading of a session with these options; from any thread.
void cancel_loading(Ort::SessionOptions& options);

// Makes sessions with these options run on the card. Fails with the reason why they cannot.
Result<> use_cuda(Ort::SessionOptions& options);
