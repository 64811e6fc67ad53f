#pragma once

// What pages show about packs: plain values, and the rules that make texts and buttons
// of them.

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "KolvaSettings/logic/packs/glossary_store.h"
#include "KolvaSettings/logic/packs/model_store.h"
#include "KolvaSettings/logic/packs/pack_error.h"
#include "KolvaSettings/logic/packs/pack_manifests.h"
#include "KolvaSettings/logic/texts/local_text.h"

namespace kolva::settings {

// What a task, a question or an event is about.
struct PackSubject {
  enum class Kind { glossary, translator, voice };
  Kind kind = Kind::translator;
  std::string pair;                                   // of `glossary`: "zh-en"
  VoiceModelKind model = VoiceModelKind::senseVoice;  // of `voice`

  static PackSubject glossary(std::string pair) { return {Kind::glossary, std::move(pair)}; }
  static PackSubject translator() { return {}; }
  static PackSubject voice(VoiceModelKind model) { return {Kind::voice, {}, model}; }

  bool isModel() const { return kind != Kind::glossary; }
  auto operator<=>(const PackSubject&) const = default;
};

// Where an import was started.
enum class PackImportPlace { glossary, translator, voice, learning };
std::string_view placeName(PackImportPlace place);
std::optional<PackImportPlace> importPlace(std::string_view name);
// Whether packages whose home is `other` are welcome at `place`.
bool takes(PackImportPlace place, PackImportPlace other);

struct PackActivity {
  enum class Kind { idle, checking, downloading, importing };
  Kind kind = Kind::idle;
  uint64_t done = 0;  // bytes, of the last two
  uint64_t total = 0;

  bool isIdle() const { return kind == Kind::idle; }
  bool isTransfer() const { return kind == Kind::downloading || kind == Kind::importing; }
  bool operator==(const PackActivity&) const = default;
};

// The one button of a row or card.
struct PackButton {
  enum class Kind { update, download, cancel, check, checking };
  Kind kind = Kind::check;
  std::string version;  // of `update`

  LocalText title() const;
  bool operator==(const PackButton&) const = default;
};

// One pair of languages.
struct PackRow {
  std::string source;
  std::string target;
  std::optional<InstalledGlossary> installed;
  std::optional<uint32_t> builtinVersion;  // of the copy that is shipped
  std::optional<GlossaryPackInfo> remote;  // known after a check
  PackActivity activity;
  std::optional<LocalText> note;  // left by the last action
  bool noteIsGood = false;

  std::string id() const { return source + "-" + target; }
  PackSubject subject() const { return PackSubject::glossary(id()); }
  LocalText languageName() const;
  bool canRemove() const { return installed && activity.isIdle(); }
  bool hasUpdate() const { return installed && remote && installed->version < remote->version; }
  PackButton button() const;
  LocalText detail() const;
  std::optional<LocalText> shownNote() const;
  LocalText status() const;  // detail and note

  bool operator==(const PackRow&) const = default;
};

// The translator, or one model for speech.
struct ModelCard {
  PackSubject subject;
  std::optional<InstalledModelRecord> installed;
  std::optional<uint32_t> remoteVersion;  // known after a check
  std::string remoteName;
  PackActivity activity;
  std::optional<LocalText> note;
  bool hasLeftovers = false;

  bool canRemove() const { return (installed || hasLeftovers) && activity.isIdle(); }
  bool hasUpdate() const {
    return installed && remoteVersion && installed->version < *remoteVersion;
  }
  std::string shownRemote() const;
  PackButton button() const;
  LocalText status() const;

  bool operator==(const ModelCard&) const = default;
};

struct PackQuestion {
  enum class Kind { remove, removeLeftovers, importOlder };
  uint64_t id = 0;  // one for each question
  Kind kind = Kind::remove;
  PackSubject subject;
  LocalText text;
  bool operator==(const PackQuestion&) const = default;
};

// What became of something that the user started.
struct PackNotice {
  uint64_t id = 0;  // one for each notice
  LocalText text;
  bool operator==(const PackNotice&) const = default;
};

// For other pages.
struct PackEvent {
  enum class Kind { installed, removed };
  Kind kind = Kind::installed;
  PackSubject subject;
  bool operator==(const PackEvent&) const = default;
};

// What installing one version of a model needs.
struct ModelPlan {
  uint32_t version = 0;
  std::string shownVersion;
  std::string minApp;
  std::vector<PackFile> files;
  JSONValue::Object extra;  // for the model's record
  bool unsupported = false;
  std::optional<PackSource> checkedFrom;

  ModelPlan() = default;
  explicit ModelPlan(const TranslatorManifest& manifest);
  explicit ModelPlan(const VoiceManifest& manifest);

  // Why this version of the application must not install it.
  std::optional<PackError> refusal(std::string_view appVersion) const;
  uint64_t totalSize() const;
};

}  // namespace kolva::settings
