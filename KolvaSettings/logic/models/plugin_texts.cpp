/*
 * Picks the text for a failed plugin operation from its error code and the operation's name.
 * Settings errors bring their own text, and a decision of the user gives none. The other refusals
 * are looked up in a table that is read from the top, where the first row that fits wins. A row
 * also says whether its text takes the plugin's name, the detail of the error, both or neither.
 */
#include "KolvaSettings/logic/models/plugin_texts.h"

#include <string>

namespace kolva::settings::PluginTexts {
namespace {

enum class Fills { nothing, detail, name, both };

struct Message {
  std::string_view code;
  std::string_view operation;  // empty: any
  const char* key;
  Fills fills = Fills::nothing;
};

// Order matters: a row for one operation has to stand above the row for the same code with any
// operation. "invalid" during "import" gives the text about the manifest, during "confirm" the one
// about an unusable plugin. The last row has no code and catches whatever else an import runs
// into, so it must stay last.
constexpr Message kMessages[] = {
    {"busy", "", "mac.models.err_busy"},
    {"bad_file", "", "mac.models.err_file"},
    {"zip", "", "models.import_zip_error", Fills::detail},
    {"no_manifest", "", "models.import_no_manifest"},
    {"invalid", "import", "models.import_bad_manifest", Fills::detail},
    {"invalid", "", "plugins.unusable", Fills::both},
    {"unusable", "", "plugins.unusable", Fills::both},
    {"io", "", "models.import_io", Fills::detail},
    {"not_found", "", "models.folder_gone", Fills::name},
    {"bad_id", "", "models.folder_gone", Fills::name},
    {"unreadable", "", "models.package_unreadable", Fills::both},
    {"too_long", "", "models.consent_too_long", Fills::name},
    {"changed", "", "models.package_changed"},
    {"no_confirmation", "", "mac.models.err_no_confirmation"},
    {"not_saved", "", "plugins.consent_failed"},
    {"needs_consent", "", "models.voice_ack_failed"},
    {"not_voice", "", "models.voice_ack_failed"},
    {"replace_failed", "", "models.replace_failed", Fills::both},
    {"trash_failed", "", "models.delete_failed", Fills::both},
    {"patch_failed", "delete", "models.delete_patch_failed", Fills::name},
    {"patch_failed", "", "mac.models.err_patch"},
    {"stopped", "", "mac.models.err_stopped"},
    {"no_job", "", "mac.models.err_no_job"},
    {"", "import", "models.import_unexpected"},
};

}  // namespace

std::optional<LocalText> problem(const PluginFailure& failure, std::string_view operation,
                                 const LocalText& name) {
  // The failure holds one of two kinds. Once this one is ruled out, the refusal below can be read
  // without a null check.
  if (const SettingsError* error = failure.error()) return LocalText::failure(*error);
  const auto& [code, detail] = *failure.refusal();
  if (code == "declined" || code == "cancelled") return {};
  if (code == "unavailable") return unavailable(detail);
  // The bare code stands in for a missing detail, so a text with a gap for it is never left blank.
  const LocalText said = LocalText::literal(detail.empty() ? code : detail);
  for (const Message& message : kMessages) {
    if (!message.code.empty() && message.code != code) continue;
    if (!message.operation.empty() && message.operation != operation) continue;
    switch (message.fills) {
      case Fills::nothing:
        return LocalText::key(message.key);
      case Fills::detail:
        return LocalText::filled(message.key, {said});
      case Fills::name:
        return LocalText::filled(message.key, {name});
      case Fills::both:
        return LocalText::filled(message.key, {name, said});
    }
  }
  // Reached only by unlisted codes outside an import. The code itself is shown, so that it can
  // still be told apart.
  return LocalText::key("mac.models.err_other", {code});
}

// One reason has its own text; any other is put into the general one as it came.
LocalText unavailable(const std::string& reason) {
  if (reason == "guard_missing") return LocalText::key("mac.models.unavailable_guard");
  return LocalText::key("mac.models.unavailable_other", {reason});
}

std::vector<LocalText> signature(const PluginDetails& details) {
  const bool isOfSystem = details.signatureState == "apple";
  return {
      LocalText::key(isOfSystem ? "mac.models.signature_apple" : "mac.models.signature_unsigned"),
      LocalText::key("mac.models.signature_scope")};
}

}  // namespace kolva::settings::PluginTexts
