#pragma once

// Finds out how fast a speech model is here: a worker of its own loads it and hears a
// sound of five seconds a few times.

#include <optional>
#include <stop_token>
#include <string>

namespace kolva::settings {

struct SpeechTrial {
  std::string worker;  // paths
  std::string model;
  std::string tokens;

  // The milliseconds that one hearing takes; absent when the model doesn't work, or
  // `stop` is requested. Blocks.
  std::optional<double> run(const std::stop_token& stop) const;
};

}  // namespace kolva::settings
