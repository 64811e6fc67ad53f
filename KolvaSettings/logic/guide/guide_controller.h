#pragma once

// How far the user has come on the way to typing: is the input method among the
// desktop's input sources, and selected? Main thread only.

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "KolvaSettings/logic/channel/input_method_host.h"
#include "KolvaSettings/logic/navigation/router.h"
#include "KolvaSettings/logic/state/observable.h"

namespace kolva::settings {

enum class InputSourceState { unknown, notListed, notEnabled, enabled, selected };
const char* messageKey(InputSourceState state);
const char* symbol(InputSourceState state);
inline bool isAdded(InputSourceState state) { return state >= InputSourceState::enabled; }

// What the desktop says of one input source.
struct InputSource {
  bool enabled = false;
  bool selected = false;
};
InputSourceState inputSourceState(const std::vector<InputSource>& sources);

// Remembers that the user finished the guide.
class GuideMemory {
 public:
  virtual ~GuideMemory() = default;
  virtual bool finished() const = 0;
  virtual void setFinished(bool finished) = 0;
};

class InMemoryGuideMemory : public GuideMemory {
 public:
  explicit InMemoryGuideMemory(bool finished = false) : finished_(finished) {}
  bool finished() const override { return finished_; }
  void setFinished(bool finished) override { finished_ = finished; }

 private:
  bool finished_;
};

class DefaultsGuideMemory : public GuideMemory {
 public:
  static constexpr const char* key = "guide.finished";
  explicit DefaultsGuideMemory(std::string domain) : domain_(std::move(domain)) {}
  bool finished() const override;
  void setFinished(bool finished) override;

 private:
  const std::string domain_;  // of the preferences
};

class GuideController : public Observable {
 public:
  struct Parts {
    // Absent when there is no input method to ask about.
    std::function<InputSourceState()> query;
    std::function<bool()> openKeyboardSettings = [] { return false; };
    std::function<std::optional<std::string>(const std::string& language)> name;
    std::shared_ptr<GuideMemory> memory = std::make_shared<InMemoryGuideMemory>();
    std::shared_ptr<InputMethodStarter> starter;  // may be null
  };

  explicit GuideController(Parts parts) : parts_(std::move(parts)) {}

  InputSourceState state() const { return state_; }
  bool paneFailed() const { return paneFailed_; }
  const std::shared_ptr<InputMethodStarter>& starter() const { return parts_.starter; }
  std::string inputMethodName(const std::string& language, const std::string& fallback) const;

  void refresh();
  void openKeyboardSettings();
  void finish() { parts_.memory->setFinished(true); }

  bool isFirstRun() const { return parts_.query && !parts_.memory->finished(); }
  // The guide until it was finished, unless the command line names a page.
  SettingsPage initialPage(const std::vector<std::string>& arguments) const;

 private:
  const Parts parts_;
  InputSourceState state_ = InputSourceState::unknown;
  bool paneFailed_ = false;
};

namespace InputMethodNames {
// As the input method's application folder has it; absent when it has none.
std::optional<std::string> displayName(const std::string& bundle, const std::string& language);
}  // namespace InputMethodNames

}  // namespace kolva::settings
