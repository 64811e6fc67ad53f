#pragma once

// Turns a finished recording into text with a SenseVoice model. One caller at a time.

#include <memory>
#include <span>
#include <string>

#include "protocols/speech_frame.h"

namespace mivora::voice {

class SpeechRecognizer {
 public:
  SpeechRecognizer();
  ~SpeechRecognizer();

  // `device` 0 and more asks for a graphics card, which there is none of. After a
  // failure no model is loaded.
  bool load(const std::string& model, const std::string& tokens, int device, int threads,
            std::string* error);
  bool loaded() const { return impl_ != nullptr; }

  // With `itn` the text has numbers and marks in their written form.
  bool transcribe(std::span<const float> samples, Language language, bool itn, std::string* text,
                  std::string* error);

 private:
  struct Impl;
  std::unique_ptr<Impl> impl_;
};

// The texts of tokens by number, from lines of "text number".
std::vector<std::string> parse_sense_tokens(std::string_view text);

// `scores` holds `frames` rows of as many scores as there are kinds of tokens; the best
// of each row counts, runs once, token 0 as a pause.
std::string best_path(std::span<const float> scores, size_t frames,
                      const std::vector<std::string>& tokens);

}  // namespace mivora::voice
