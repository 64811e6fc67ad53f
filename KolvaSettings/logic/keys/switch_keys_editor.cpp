/*
 * Applies a choice or a restore to the model's document and keeps what there is to say about it.
 * Both go through write(), which starts check() to compare the keys after saving with those sent.
 * `generation_` ties a check to its change, so a later change or forget() makes its result void.
 */
#include "KolvaSettings/logic/keys/switch_keys_editor.h"

namespace kolva::settings {

SettingsPage pageOf(SwitchSlot slot) {
  return slot == SwitchSlot::voice ? SettingsPage::voice : SettingsPage::keys;
}

std::vector<SwitchSlot> slotsOn(SettingsPage page) {
  std::vector<SwitchSlot> slots;
  for (const SwitchSlot slot : allSwitchSlots) {
    if (pageOf(slot) == page) slots.push_back(slot);
  }
  return slots;
}

bool SwitchKeysEditor::choose(SwitchSlot slot, const KeyChoice& choice) {
  const SwitchKeys old = keys();
  refused_.reset();
  cleared_.clear();
  const auto refusal = old.refusal(slot, choice);
  if (refusal) refused_ = Refused{slot, *refusal};
  const bool isWritten = !refusal && write(old.setting(slot, choice), old);
  changed();
  return isWritten;
}

bool SwitchKeysEditor::restoreDefaults(SettingsPage on) {
  const SwitchKeys old = keys();
  refused_.reset();
  const SwitchKeys::Restored restored = old.restoringDefaults(slotsOn(on));
  const bool isWritten = write(restored.keys, old);
  // Also true if the keys were at their defaults already, so the voice key's mode is still reset.
  if (isWritten) {
    cleared_ = restored.cleared;
    if (on == SettingsPage::voice) model_->reset(VoiceKeys::keyMode);
  }
  changed();
  return isWritten;
}

void SwitchKeysEditor::dismissRefusal() {
  refused_.reset();
  changed();
}

void SwitchKeysEditor::forget() {
  ++generation_;
  refused_.reset();
  cleared_.clear();
  notKept_ = false;
  changed();
}

bool SwitchKeysEditor::write(const SwitchKeys& keys, const SwitchKeys& old) {
  // Nothing to write is a success and leaves a running check valid.
  if (keys == old) return true;
  ++generation_;
  notKept_ = false;
  // Taken before the change, so that a save failing from here on shows up in check().
  const int failedSaves = model_->failedSaves();
  if (!model_->setSwitchKeys(keys)) return false;
  check(keys.choices(), generation_, failedSaves);
  return true;
}

Task<void> SwitchKeysEditor::check(std::vector<KeyChoice> written, int generation,
                                   int failedSaves) {
  // Held weakly, so a pending save doesn't keep the editor alive.
  const std::weak_ptr<SwitchKeysEditor> weak = weak_from_this();
  auto saving = model_->flush();
  co_await saving;
  const auto self = weak.lock();
  // After a failed save the document says nothing about what was kept. Choices are compared, not
  // texts, so another spelling of the same key passes.
  if (!self || self->generation_ != generation || self->model_->failedSaves() != failedSaves ||
      self->keys().choices() == written) {
    co_return;
  }
  self->notKept_ = true;
  self->changed();
}

}  // namespace kolva::settings
