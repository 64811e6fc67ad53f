#pragma once

// Types key scripts through a real input adapter, into a text field, a candidate
// window and an indicator that only remember. Main thread; waits run its queue.

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "KolvaIME/adapter/active_adapter_registry.h"
#include "KolvaIME/adapter/input_adapter.h"
#include "KolvaIME/headless/doubles.h"
#include "KolvaIME/headless/headless_voice.h"
#include "KolvaIME/headless/key_script.h"

namespace kolva {

// How often the engine has announced new settings. Who starts the engine counts.
extern int settingsApplied;
// Until it differs from `before` and the news has reached the adapters, or the
// time is up.
void waitForSettings(int before, double seconds);

// A script's wait for translations, and what stood in the window before it.
struct GlossWait {
  std::optional<CandidateWindowContent> before;
  int milliseconds = 0;
};

class ScriptPlayer {
 public:
  // Window, indicator, registry and modifier state of the parts are the player's.
  explicit ScriptPlayer(InputAdapterParts parts, HeadlessVoice* voice = nullptr);
  ~ScriptPlayer();
  ScriptPlayer(const ScriptPlayer&) = delete;
  ScriptPlayer& operator=(const ScriptPlayer&) = delete;

  void play(const std::vector<ScriptStep>& steps);

  const std::shared_ptr<FieldClient> field = std::make_shared<FieldClient>();
  RecordingWindow window;
  RecordingIndicator indicator;
  std::vector<std::string> passed;   // the keys that went on to the application
  std::optional<std::string> error;  // of the last step that went wrong

  std::optional<GlossWait> glossWait;

  InputAdapter& adapter() { return *adapter_; }
  const InputAdapter& adapter() const { return *adapter_; }
  HeadlessVoice* voice() const { return voice_; }

 private:
  void operator()(const Step::Key& key);
  void operator()(const Step::ModifierTap& tap);
  void operator()(const Step::Click& click);
  void operator()(const Step::Menu& menu);
  void operator()(const Step::Idle& idle);
  void operator()(const Step::Modifier& modifier);
  void operator()(const Step::LoseModifier& modifier);
  void operator()(const Step::Secure& secure);
  void operator()(const Step::Voice& voice);
  void operator()(Step::Simple step);

  void press(uint16_t keyCode, bool isRepeat, const std::string& label);
  void setModifier(uint16_t keyCode, bool down);
  void tellFlags(uint16_t keyCode);
  void waitForGlosses();
  void waitForVoice();

  ActiveAdapterRegistry registry_;
  ModifierFlags down_ = ModifierFlags::none;
  HeadlessVoice* voice_;
  std::shared_ptr<InputAdapter> adapter_;
};

}  // namespace kolva
