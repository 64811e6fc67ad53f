#pragma once

// The headers of ONNX Runtime, for the two files that call it. KOLVA_ONNX_RUNTIME is
// set when they were there at build time.

#if __has_include(<onnxruntime_cxx_api.h>)
#define KOLVA_ONNX_RUNTIME
// Nothing may be called before load_onnx_runtime() has handed the library's table over.
#define ORT_API_MANUAL_INIT
#include <onnxruntime_cxx_api.h>
#endif
