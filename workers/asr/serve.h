#pragma once

// Answers requests on standard input until the client goes away. Whatever does not
// read as a request ends the program: the client starts a new one.

#include <span>
#include <string>
#include <vector>

#include "protocols/speech_frame.h"

namespace kolva::asr {

class Backend {
 public:
  virtual ~Backend() = default;
  virtual Result load(uint32_t model, int32_t threads, int32_t device,
                      const std::vector<std::string>& paths) = 0;
  virtual Result transcribe(uint32_t language, bool itn, const std::vector<float>& samples) = 0;
  virtual Result start(uint32_t language) = 0;
  virtual Result partial(const std::vector<float>& samples) = 0;
  virtual Result finish(const std::vector<float>& samples) = 0;
};

[[noreturn]] void serve(Backend& backend);

// Where the answers go; -1 before serve(). Standard output leads nowhere from then on.
int reply_descriptor();

}  // namespace kolva::asr
