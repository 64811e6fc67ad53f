/*
 * Turns the state of packs into the texts and buttons of a page, and manifests into plans for an
 * install. Rows and cards share the choice of the button and the text of a transfer, but differ in
 * how they show sizes and a running check. The functions keep no state of their own: they work out
 * each answer from the fields as they are now. Texts are built from keys and values, not from
 * finished sentences.
 */
#include "KolvaSettings/logic/packs/pack_values.h"

#include <array>
#include <cstdio>

#include "KolvaSettings/logic/packs/release_version.h"

namespace kolva::settings {
namespace {

// In the order of `PackImportPlace`, because the index is cast to and from it: "voice" is at 2, as
// `voice` is in the enum. A new place needs its name at the same position.
constexpr std::array placeNames = {"glossary", "translator", "voice", "learning"};
const std::string between = " · ";

// Counts 1048576 bytes as one: 1572864 becomes "1.5".
std::string megabytes(uint64_t bytes) {
  char text[32];
  std::snprintf(text, sizeof text, "%.1f", static_cast<double>(bytes) / 1048576);
  return text;
}

// The shift rounds down, so 1048575 bytes are still "0".
std::string wholeMegabytes(uint64_t bytes) { return std::to_string(bytes >> 20); }

// `amount` writes both numbers, so done and total have the same precision.
LocalText transfer(const PackActivity& activity, std::string (*amount)(uint64_t)) {
  return LocalText::key(activity.kind == PackActivity::Kind::importing ? "learning.importing"
                                                                       : "learning.downloading",
                        {amount(activity.done), amount(activity.total)});
}

// The order decides: a transfer can be cancelled whatever is installed, and a running check hides
// download and update. `update` counts only for something installed.
PackButton buttonFor(const PackActivity& activity, bool isInstalled,
                     const std::optional<std::string>& update) {
  if (activity.isTransfer()) return {PackButton::Kind::cancel, {}};
  if (activity.kind == PackActivity::Kind::checking) return {PackButton::Kind::checking, {}};
  if (!isInstalled) return {PackButton::Kind::download, {}};
  if (update) return {PackButton::Kind::update, *update};
  return {PackButton::Kind::check, {}};
}

}  // namespace

std::string_view placeName(PackImportPlace place) { return placeNames[static_cast<size_t>(place)]; }

std::optional<PackImportPlace> importPlace(std::string_view name) {
  for (size_t i = 0; i < placeNames.size(); ++i) {
    if (name == placeNames[i]) return static_cast<PackImportPlace>(i);
  }
  return {};
}

// `learning` takes glossaries, translators and its own packages, but not voices. Every other place
// takes just its own kind.
bool takes(PackImportPlace place, PackImportPlace other) {
  return place == other || (place == PackImportPlace::learning && other != PackImportPlace::voice);
}

LocalText PackButton::title() const {
  switch (kind) {
    case Kind::update:
      return LocalText::key("learning.update_to", {version});
    case Kind::download:
      return LocalText::key("learning.download");
    case Kind::cancel:
      return LocalText::key("learning.cancel");
    case Kind::check:
      return LocalText::key("learning.check");
    // Leaves the switch for the return below, which also gives the function a value after its last
    // case.
    case Kind::checking:
      break;
  }
  return LocalText::key("learning.checking");
}

LocalText PackRow::languageName() const { return LocalText::key("lang." + target); }

PackButton PackRow::button() const {
  // `hasUpdate` implies that `remote` is set, so it is read only then.
  return buttonFor(activity, installed.has_value(),
                   hasUpdate() ? std::optional(std::to_string(remote->version)) : std::nullopt);
}

// A running check does not show here; the row keeps its last state, and only the button changes.
LocalText PackRow::detail() const {
  if (activity.isTransfer()) return transfer(activity, megabytes);
  if (installed) {
    return LocalText::key("learning.status_installed",
                          {std::to_string(installed->version), megabytes(installed->size),
                           std::to_string(installed->entries)});
  }
  if (remote) return LocalText::key("learning.status_absent_size", {megabytes(remote->size)});
  return LocalText::key("learning.status_absent");
}

// The note is hidden during a transfer, not deleted, and shows again afterwards if it is still
// set.
std::optional<LocalText> PackRow::shownNote() const {
  return activity.isTransfer() ? std::nullopt : note;
}

LocalText PackRow::status() const {
  const auto shown = shownNote();
  return shown ? LocalText::joined({detail(), *shown}, between) : detail();
}

// A name given by the remote side goes before the bare number.
std::string ModelCard::shownRemote() const {
  return remoteName.empty() ? std::to_string(remoteVersion.value_or(0)) : remoteName;
}

PackButton ModelCard::button() const {
  return buttonFor(activity, installed.has_value(),
                   hasUpdate() ? std::optional(shownRemote()) : std::nullopt);
}

// A transfer or a check replaces the whole text, note included. Otherwise the pieces are joined in
// this order: what is installed or missing, then the update or the leftovers, then the note.
LocalText ModelCard::status() const {
  if (activity.isTransfer()) return transfer(activity, wholeMegabytes);
  if (activity.kind == PackActivity::Kind::checking) return LocalText::key("learning.checking");
  const bool isVoice = subject.kind == PackSubject::Kind::voice;
  std::vector<LocalText> texts;
  if (installed) {
    texts.push_back(LocalText::key(isVoice ? "voice.installed" : "learning.translator_installed",
                                   {installed->shownVersion()}));
    if (hasUpdate()) {
      texts.push_back(LocalText::key("learning.has_update", {shownRemote()}));
    } else if (remoteVersion) {
      // Said only once a remote version is known. Installed 3 with remote 3 is the latest; without
      // a remote version nothing is claimed.
      texts.push_back(LocalText::key("learning.latest"));
    }
  } else {
    texts.push_back(LocalText::key(!isVoice ? "learning.translator_missing"
                                   : subject.model == VoiceModelKind::qwen ? "voice.missing_qwen"
                                                                           : "voice.missing"));
    if (hasLeftovers) texts.push_back(LocalText::key("mac.packs.partial"));
  }
  if (note) texts.push_back(*note);
  return LocalText::joined(std::move(texts), between);
}

// A manifest without a prompt is supported; one that names a prompt must name the one this program
// knows. The record gets the prompt and the name only when they are not empty.
ModelPlan::ModelPlan(const TranslatorManifest& manifest)
    : version(manifest.version),
      shownVersion(manifest.shownVersion()),
      minApp(manifest.minApp),
      files{manifest.model},
      extra{{"model", manifest.model.file}},
      unsupported(!manifest.prompt.empty() && manifest.prompt != ModelStore::knownPrompt),
      checkedFrom(manifest.checkedFrom) {
  if (!manifest.prompt.empty()) extra["prompt"] = manifest.prompt;
  if (!manifest.name.empty()) extra["name"] = manifest.name;
}

// `extra` stays empty and `unsupported` false, so only `minApp` can refuse a voice.
ModelPlan::ModelPlan(const VoiceManifest& manifest)
    : version(manifest.version),
      shownVersion(std::to_string(manifest.version)),
      minApp(manifest.minApp),
      files(manifest.files),
      checkedFrom(manifest.checkedFrom) {}

// An equal version is enough. When both reasons hold, the need for a newer application is the one
// reported. A `minApp` that cannot be read as a version, such as an empty one, sets no limit.
std::optional<PackError> ModelPlan::refusal(std::string_view appVersion) const {
  if (ReleaseVersion::isNewerRelease(minApp, appVersion)) return PackError::needsApp(minApp);
  if (unsupported) return PackError::unsupportedModel();
  return {};
}

uint64_t ModelPlan::totalSize() const {
  uint64_t total = 0;
  for (const PackFile& file : files) total += file.size;
  return total;
}

}  // namespace kolva::settings
