#pragma once

#include <memory>

#include "workers/asr/qwen_recognizer.h"
#include "workers/asr/serve.h"
#include "workers/asr/speech_recognizer.h"

namespace kolva::asr {

// The speech models; at most one is loaded.
class Recognizers : public Backend {
 public:
  Result load(uint32_t model, int32_t threads, int32_t device,
              const std::vector<std::string>& paths) override;
  Result transcribe(uint32_t language, bool itn, const std::vector<float>& samples) override;
  // Text while people speak is for Qwen3-ASR only.
  Result start(uint32_t language) override;
  Result partial(const std::vector<float>& samples) override;
  Result finish(const std::vector<float>& samples) override;

 private:
  std::unique_ptr<mivora::voice::SpeechRecognizer> sense_;
  std::unique_ptr<mivora::voice::QwenRecognizer> qwen_;
};

}  // namespace kolva::asr
