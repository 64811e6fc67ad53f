// The speech worker. It holds the speech models in a process of its own: one that
// breaks or eats all memory takes nothing but this program down.

#include <cstdio>
#include <string>
#include <string_view>

#include "platform/crash_report.h"
#include "vexa/onnx_runtime.h"
#include "workers/asr/recognizers.h"
#include "workers/asr/serve.h"

int main(int count, char** arguments) {
  constexpr int kBadUsage = 64;
  if (count == 1) {
    kolva::platform::write_crash_reports("kolva-asr-worker", "");
    static kolva::asr::Recognizers recognizers;
    kolva::asr::serve(recognizers);
  }
  if (count != 2 || std::string_view(arguments[1]) != "--selftest") {
    std::fputs("usage: kolva-asr-worker [--selftest]\n", stderr);
    return kBadUsage;
  }
  if (std::string error; !vexa::load_onnx_runtime(&error)) {
    std::fprintf(stderr, "kolva-asr-worker: %s\n", error.c_str());
    return 1;
  }
  std::puts("kolva-asr-worker: ONNX Runtime opened");
  return 0;
}
