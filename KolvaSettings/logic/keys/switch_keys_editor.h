#pragma once

// Changes the switch keys of one page, and remembers what the page has to say about it.
// Main thread only; made with std::make_shared.

#include <memory>
#include <optional>
#include <vector>

#include "KolvaSettings/logic/keys/switch_keys.h"
#include "KolvaSettings/logic/navigation/router.h"
#include "KolvaSettings/logic/settings/config_model.h"
#include "KolvaSettings/logic/state/observable.h"

namespace kolva::settings {

SettingsPage pageOf(SwitchSlot slot);
std::vector<SwitchSlot> slotsOn(SettingsPage page);

class SwitchKeysEditor : public Observable, public std::enable_shared_from_this<SwitchKeysEditor> {
 public:
  struct Refused {
    SwitchSlot slot;
    SwitchKeys::Refusal reason;
    bool operator==(const Refused&) const = default;
  };

  explicit SwitchKeysEditor(std::shared_ptr<ConfigModel> model) : model_(std::move(model)) {}

  SwitchKeys keys() const { return SwitchKeys(model_->document()); }
  const std::optional<Refused>& refused() const { return refused_; }
  // Of the other page, which the last restore took their keys from.
  const std::vector<SwitchSlot>& cleared() const { return cleared_; }
  // The input method made something else of the last change.
  bool notKept() const { return notKept_; }

  // False when the key was refused, or the settings aren't loaded.
  bool choose(SwitchSlot slot, const KeyChoice& choice);
  bool restoreDefaults(SettingsPage on);
  void dismissRefusal();
  // A new visit of the page.
  void forget();

 private:
  bool write(const SwitchKeys& keys, const SwitchKeys& old);
  Task<void> check(std::vector<KeyChoice> written, int generation, int failedSaves);

  const std::shared_ptr<ConfigModel> model_;
  std::optional<Refused> refused_;
  std::vector<SwitchSlot> cleared_;
  bool notKept_ = false;
  int generation_ = 0;  // only the check of the latest change counts
};

}  // namespace kolva::settings
