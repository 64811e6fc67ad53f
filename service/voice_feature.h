#pragma once

// What the service and the bridge ask of voice input. The feature itself comes
// with the devices that the application brings; without them all of it is absent.

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

namespace mivora {
struct Config;
class SessionManager;
namespace plugin {
class Host;
}
}  // namespace mivora

namespace kolva::mac {

// Every operation names the session that it is about.
class VoiceHooks {
 public:
  virtual ~VoiceHooks() = default;
  virtual void toggle(uint32_t session) = 0;
  virtual void finish(uint32_t session) = 0;
  virtual void cancel(uint32_t session) = 0;
  virtual uint32_t state(uint32_t session) = 0;
  virtual void focus_in(uint32_t session) = 0;
  virtual void focus_out(uint32_t session) = 0;
  virtual void session_ended(uint32_t session) = 0;
};

}  // namespace kolva::mac

namespace kvb {

// Tells the voice key from other keys. Times are milliseconds. `send` takes 151
// press, 152 release or 153 cancel and returns the voice state.
class VoiceKeys {
 public:
  using Send = std::function<uint32_t(uint32_t code)>;
  using Held = std::function<bool(uint32_t key_code)>;

  virtual ~VoiceKeys() = default;
  virtual void configure(const mivora::Config& config) = 0;
  virtual bool key_down(uint32_t key_code, uint32_t modifiers, bool repeat, uint64_t time,
                        const Send& send) = 0;
  virtual void modifier(uint32_t key_code, bool down, uint32_t modifiers, bool spoiled,
                        uint64_t time, const Send& send) = 0;
  virtual void other_key(uint64_t time, const Send& send) = 0;
  virtual void tick(uint64_t time, const Held& held, const Send& send) = 0;
  virtual void focus_lost(const Send& send) = 0;
  virtual bool needs_ticks() const = 0;
};

class VoiceFeature : public kolva::mac::VoiceHooks {
 public:
  virtual void start(mivora::SessionManager& sessions, std::shared_ptr<const mivora::Config> config,
                     mivora::plugin::Host* host) = 0;
  virtual void stop() = 0;
  virtual void update_config(std::shared_ptr<const mivora::Config> config) = 0;
  // The state; `text` receives what was recognised and waits to be inserted.
  virtual uint32_t take_status(uint32_t session, std::string* text) = 0;
  virtual void set_anchor(double x, double y, double width, double height,
                          int32_t window_level) = 0;
  virtual std::unique_ptr<VoiceKeys> make_keys() = 0;
};

}  // namespace kvb
