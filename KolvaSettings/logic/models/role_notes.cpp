// What the pages say about the choice of a role.

#include <algorithm>
#include <utility>

#include "KolvaSettings/logic/models/models_controller.h"

namespace kolva::settings {
namespace {

// Builds keys from a prefix and the role's name, so a new role needs matching texts and settings
// under that name.
std::string named(const char* start, ModelRole role) { return start + std::string(roleName(role)); }

// How much of the text before the caret a built-in model can take in, in characters.
constexpr int64_t builtinContext(ModelRole role) {
  return role == ModelRole::compose ? 200 : role == ModelRole::translate ? 120 : 170;
}

// A plugin is told the length that is set, or that it gets no context when this is below 1. For a
// built-in model there is a note only if the setting exceeds what it takes in: 150 for translation
// gives a note with 120, while 120 gives none.
std::optional<LocalText> contextNote(ModelRole role, int64_t length, bool hasPlugin) {
  if (role == ModelRole::voice) return {};
  if (hasPlugin && length < 1) return LocalText::key("models.context_plugin_none");
  if (hasPlugin) return LocalText::key("models.context_plugin", {std::to_string(length)});
  const int64_t most = builtinContext(role);
  if (length <= most) return {};
  return LocalText::key("models.context_builtin_cap", {std::to_string(most)});
}

}  // namespace

std::vector<LocalText> ModelsController::rowNotes(ModelRole role) const {
  std::vector<LocalText> notes = {LocalText::key(named("models.", role) + "_hint")};
  if (!runs(role)) {
    notes.push_back(LocalText::key(role == ModelRole::voice ? "mac.voice.no_recognizer"
                                                            : "mac.learning.no_translator"));
  }
  // Voice has no context setting, so none is read; `contextNote` returns nothing for it anyway.
  const int64_t length =
      role == ModelRole::voice ? 0 : parts_.model->integer(named("context.", role));
  if (const auto note = contextNote(role, length, RoleValue::plugin(shown(role)).has_value())) {
    notes.push_back(*note);
  }
  return notes;
}

std::vector<RoleNote> ModelsController::rowWarnings(ModelRole role) const {
  std::vector<RoleNote> notes;
  for (const ModelFeature feature : allModelFeatures) {
    if (roleOf(feature) != role) continue;
    const bool isVoice = role == ModelRole::voice;
    const SettingsPage page = isVoice ? SettingsPage::voice : SettingsPage::learning;
    const RoleNote::Place models{page, isVoice ? "voice-models" : "translator-builtin"};
    const RoleNote::Place onSwitch{page, isVoice ? "voice-enable" : "translator-switch"};
    const RoleRow now = row(role);
    // Only the gravest state is told: a choice that is gone, then no usable choice at all, then a
    // built-in model that is not downloaded.
    if (now.isGone) {
      notes.push_back({LocalText::key("models.gone_hint"), {}, true});
    } else if (now.usableCount == 0) {
      notes.push_back({LocalText::key(named("models.none_usable_", role)), models});
    } else if (now.isMissing) {
      notes.push_back({LocalText::key("models.builtin_not_downloaded"), models});
    }
    // The hint about the switch is held back while nothing is usable, as turning the feature on
    // would not help yet. A choice that is gone gets it even then.
    if (!now.isOn && (now.isGone || now.usableCount > 0)) {
      notes.push_back({LocalText::key(named("models.feature_off_", role)), onSwitch});
    }
    for (RoleNote& note : featureNotes(role)) notes.push_back(std::move(note));
  }
  return notes;
}

// A stored note belongs to the choice and the switch position it was made for. If either has
// changed since, the note is passed over here but not deleted, so it can show again when both
// match.
std::vector<RoleNote> ModelsController::featureNotes(ModelRole role) const {
  std::vector<RoleNote> notes;
  for (const auto& [feature, said] : featureNotes_) {
    if (roleOf(feature) == role && said.value == shown(role) &&
        said.isOn == ModelRules::featureOn(feature, parts_.model->document())) {
      notes.push_back(said.note);
    }
  }
  return notes;
}

// A choice that is gone has its own label, since it can no longer be looked up among the choices
// of the role.
LocalText ModelsController::usingText(ModelRole role) const {
  const RoleRow now = row(role);
  std::vector<LocalText> texts = {LocalText::filled(
      "models.now_using", {now.isGone ? unusableLabel(now.value) : choiceLabel(role, now.value)})};
  if (now.isMissing) texts.push_back(LocalText::key("models.not_downloaded_mark"));
  return LocalText::joined(std::move(texts), "");
}

std::vector<RoleNote> ModelsController::usingHints(ModelRole role) const {
  const RoleRow now = row(role);
  std::vector<RoleNote> notes;
  if (now.isGone) {
    notes.push_back({LocalText::key("models.gone_hint"), {}, true});
  } else {
    // If something else is usable, the hint is about this model only; with nothing usable it says
    // that a download is needed.
    if (!usable(role, now.value)) {
      notes.push_back({LocalText::key(now.usableCount > 0 ? "models.builtin_not_downloaded"
                                                          : named("models.need_download_", role))});
    }
    if (RoleValue::plugin(now.value)) {
      notes.push_back({LocalText::key(named("models.plugin_private_", role))});
    }
  }
  for (RoleNote& note : featureNotes(role)) notes.push_back(std::move(note));
  return notes;
}

// Names what happens for each role that a plugin holds, and is empty when none does. The separator
// is added before every part but the first, so two such roles give part, separator, part.
std::optional<LocalText> ModelsController::fallbackText() const {
  std::vector<LocalText> ends;
  for (const ModelRole role : allModelRoles) {
    if (!ModelRules::plugin(role, parts_.model->document())) continue;
    if (!ends.empty()) ends.push_back(LocalText::key("models.fallback_sep"));
    ends.push_back(LocalText::key(named("models.fallback_", role)));
  }
  if (ends.empty()) return {};
  return LocalText::filled("models.fallback", {LocalText::joined(std::move(ends), "")});
}

}  // namespace kolva::settings
