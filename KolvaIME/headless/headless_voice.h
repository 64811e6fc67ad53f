#pragma once

#include <memory>
#include <nlohmann/json_fwd.hpp>
#include <string>

namespace kvb {
class KVBVoiceDevices;
}

namespace kolva {

// Acts the speaker and the microphone for scripts with voice steps. The program
// itself has none: there such steps fail.
class HeadlessVoice {
 public:
  virtual ~HeadlessVoice() = default;

  virtual std::shared_ptr<kvb::KVBVoiceDevices> makeVoiceDevices() = 0;  // before the start
  virtual void begin() = 0;                                              // the engine runs
  virtual bool perform(const std::string& step) = 0;                     // false: it could not
  virtual nlohmann::json results() = 0;  // an object, added to the case's report
};

}  // namespace kolva
