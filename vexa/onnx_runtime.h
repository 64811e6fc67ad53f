#pragma once

// The library that runs neural networks. The program is not linked against it: it
// is opened when a model is first needed, so that Kolva starts and types without it.

#include <string>

namespace vexa {

// Opens the library once per process; it stays open. Any thread may call, and after
// a failure the next call tries again. `error` receives the reason.
bool load_onnx_runtime(std::string* error = nullptr);

std::string onnx_runtime_version();  // empty while it is not loaded

}  // namespace vexa
