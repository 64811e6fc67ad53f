#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <vector>

#include "vexa/session.h"

namespace mivora::voice {

inline constexpr size_t kDetectorWindow = 512;

// Tells speech from other sound. One thread at a time.
class SpeechDetector {
 public:
  bool load(const std::string& path, std::string* error);
  bool loaded() const { return session_ != nullptr; }
  void reset();

  // A window of kDetectorWindow samples. Speech goes on for a moment after its end.
  bool accept(const float* window);
  bool heard() const { return heard_; }  // a quarter of a second of it at a stretch

 private:
  std::unique_ptr<vexa::Session> session_;
  std::vector<float> h_;
  std::vector<float> c_;
  int speech_run_ = 0;
  int silence_run_ = 0;
  bool heard_ = false;
};

}  // namespace mivora::voice
