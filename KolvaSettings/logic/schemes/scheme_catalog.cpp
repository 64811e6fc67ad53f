/*
 * Gathers which input schemes exist and turns that into rows to choose from, a status line for the
 * auxiliary scheme, and the keyboard of a shuangpin scheme. `load` prefers the listing of the
 * helper tool and falls back to looking through the folders; either way the result lands in
 * `found_`, which the choices and the status are made from. The keyboard is fetched separately
 * through the tool. Both kinds of request are numbered, so an answer overtaken by a newer request
 * is dropped.
 */
#include "KolvaSettings/logic/schemes/scheme_catalog.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "KolvaSettings/logic/schemes/scheme_text.h"
#include "KolvaSettings/logic/texts/one_line.h"
#include "formats/scheme_ref.h"
#include "platform/directories.h"
#include "platform/files.h"

namespace kolva::settings {
namespace {

std::vector<ImportedScheme> imported(const std::vector<SchemeEntry>& entries) {
  std::vector<ImportedScheme> schemes;
  for (const SchemeEntry& entry : entries) {
    // Built-in schemes get their rows from `builtInSchemes` in `choices`; here they would appear
    // twice.
    if (entry.builtin || !entry.selectable) continue;
    schemes.push_back({entry.packID, oneLine(entry.name, SchemeText::mostCharacters),
                       oneLine(entry.englishName, SchemeText::mostCharacters), true});
  }
  return schemes;
}

std::string idOf(const std::string& value) {
  mivora::SchemeRef ref;
  // Empty for a built-in reference as well as for one that can't be parsed, so callers take an
  // empty id to mean "not imported".
  return mivora::parse_scheme_ref(value, &ref) && ref.imported ? ref.id : "";
}

const SchemeEntry* find(const std::vector<SchemeEntry>& entries, const std::string& ref) {
  const auto found = std::ranges::find(entries, ref, &SchemeEntry::ref);
  // Points into `entries`, so it is valid only as long as that vector is unchanged.
  return found == entries.end() ? nullptr : &*found;
}

bool isBuiltInAux(const std::string& value) {
  const Strings& all = ConfigSchema::auxSchemes();
  return std::find(all.begin(), all.end(), value) != all.end();
}

}  // namespace

SchemeCatalog::Found SchemeCatalog::readFolders(const std::string& dataFolder,
                                                const std::string& builtInAuxFolder) {
  Found found;
  found.shuangpin = importedSchemes(SchemeKind::shuangpin, dataFolder);
  found.aux = importedSchemes(SchemeKind::aux, dataFolder);
  const std::string own = platform::with_slash(dataFolder) + "auxcode";
  found.hasOwnTable = platform::file_exists(own + "/aux_user.tsv");
  // Without a folder of built-in tables `builtInAux` stays absent, which means "unknown" and not
  // "none"; `auxStatus` then gives no status for a built-in scheme.
  if (!builtInAuxFolder.empty()) {
    found.builtInAux = builtInAuxTables(builtInAuxFolder);
    found.builtInAux->merge(builtInAuxTables(own));
  }
  return found;
}

Task<void> SchemeCatalog::load() {
  const auto self = shared_from_this();
  const int number = ++listing_;
  Found found;
  if (parts_.tool) {
    auto run = parts_.tool->run({"list"});
    const std::optional<HelperOutput> output = co_await run;
    // A tool that doesn't run, exits with an error or prints something that isn't JSON leaves
    // `listed` absent, and the folders are searched instead.
    const auto answer =
        output && output->status == 0 ? JSONValue::parsed(output->output) : std::nullopt;
    if (answer) found.listed = SchemeListing::read(*answer);
  }
  if (found.listed) {
    found.shuangpin = imported(found.listed->shuangpin);
    found.aux = imported(found.listed->aux);
    const SchemeEntry* own = find(found.listed->aux, "user");
    found.hasOwnTable = own && own->state != SchemeEntry::State::noData;
  } else {
    auto locating = parts_.folder->dataFolder();
    const auto folder = co_await locating;
    // What was found earlier stays when the folder can't be located.
    if (!folder) co_return;
    // The lambda holds copies, since it runs on a worker and must not reach into the catalog.
    auto reading = on_worker(
        [data = *folder, builtIn = parts_.builtInAuxFolder] { return readFolders(data, builtIn); });
    found = co_await reading;
  }
  // Observers hear only of the newest request, and only when it found something different.
  if (number != listing_ || found == found_) co_return;
  found_ = std::move(found);
  changed();
}

const std::vector<SchemeEntry>& SchemeCatalog::entries(SchemeKind kind) const {
  // Static, because the function returns a reference and needs something lasting to refer to when
  // there is no listing. The other reference points into `found_` and ends with the next load that
  // replaces it.
  static const std::vector<SchemeEntry> none;
  return found_ && found_->listed ? (*found_->listed)[kind] : none;
}

std::vector<SchemeChoice> SchemeCatalog::choices(SchemeKind kind, const std::string& chosen,
                                                 bool chinese) const {
  std::vector<SchemeChoice> choices;
  for (const std::string& id : builtInSchemes(kind)) {
    choices.push_back({id, LocalText::key(SchemeText::titleKey(kind, id))});
  }
  std::vector<ImportedScheme> own;
  if (found_) own = kind == SchemeKind::aux ? found_->aux : found_->shuangpin;
  // The id decides between schemes with the same name, so their order doesn't depend on how they
  // were found.
  std::ranges::sort(own, {}, [&](const ImportedScheme& scheme) {
    return std::tie(scheme.displayName(chinese), scheme.id);
  });
  const auto title = [](const std::string& name) {
    return LocalText::key("scheme.imported_row", {name});
  };
  for (const ImportedScheme& scheme : own) {
    choices.push_back(
        {mivora::scheme_ref_string({true, scheme.id}), title(scheme.displayName(chinese))});
  }
  // From here on the chosen value has no row of its own and gets one, so the selection can still
  // be shown.
  if (chosen.empty() || std::ranges::count(choices, chosen, &SchemeChoice::value) > 0) {
    return choices;
  }
  const std::string id = idOf(chosen);
  // Before the first load an imported scheme can't be called missing yet, so its row just shows
  // the id. Once something was found, or when the value isn't an imported reference at all, the
  // row says that it is missing and names what is used instead.
  choices.push_back(
      {chosen, !found_ && !id.empty()
                   ? title(id)
                   : LocalText::filled(
                         "scheme.missing_row",
                         {LocalText::literal(id.empty() ? chosen : id),
                          LocalText::key(kind == SchemeKind::aux ? "scheme.no_aux"
                                                                 : "general.shuangpin_xiaohe")})});
  return choices;
}

// The key of the status, with the tool's error for a scheme that failed.
const char* SchemeCatalog::listedStatus(const SchemeListing& listed, const std::string& chosen,
                                        std::string* error) const {
  const bool isImported = !idOf(chosen).empty();
  const bool isKnown = isImported || isBuiltInAux(chosen);
  // A value that is neither imported nor built in is looked up as the fallback scheme, so the
  // status describes that one.
  const SchemeEntry* entry =
      find(listed.aux, isKnown ? chosen : std::string(fallbackRef(SchemeKind::aux)));
  if (!entry || entry->state == SchemeEntry::State::noData) {
    return isImported ? "scheme.data_imported_missing" : "scheme.data_builtin_missing";
  }
  if (entry->state == SchemeEntry::State::failed) {
    *error = entry->error;
    return isImported ? "scheme.data_imported_failed" : "scheme.data_builtin_failed";
  }
  // Only an imported scheme can be reported as changed; a built-in one in the same state counts as
  // ready.
  if (!isImported) return "scheme.data_builtin_ready";
  return entry->state == SchemeEntry::State::changed ? "scheme.changed"
                                                     : "scheme.data_imported_ready";
}

std::optional<LocalText> SchemeCatalog::auxStatus(const std::string& chosen) const {
  if (!found_) return {};
  const auto line = [](LocalText status) {
    return LocalText::filled("scheme.data_line", {std::move(status)});
  };
  // The user's own table comes first: its answer is in `hasOwnTable`, whichever way `load` went.
  if (chosen == "user") {
    return line(LocalText::key(found_->hasOwnTable ? "scheme.data_user_ready"
                                                   : "scheme.data_user_missing"));
  }
  if (found_->listed) {
    std::string error;
    const char* key = listedStatus(*found_->listed, chosen, &error);
    // The ending of the key decides whether the tool's error is filled in, so a new key for a
    // failure must end in "_failed" too.
    return line(std::string_view(key).ends_with("_failed")
                    ? LocalText::filled(key, {SchemeText::error(error)})
                    : LocalText::key(key));
  }
  // No listing from here on: an imported scheme is ready when the folder search found it together
  // with its data.
  if (const std::string id = idOf(chosen); !id.empty()) {
    const bool isReady = std::ranges::any_of(found_->aux, [&](const ImportedScheme& scheme) {
      return scheme.id == id && scheme.hasData;
    });
    return line(
        LocalText::key(isReady ? "scheme.data_imported_ready" : "scheme.data_imported_missing"));
  }
  if (!found_->builtInAux) return {};
  // An unknown value is treated as the first built-in scheme; the list of those must not be empty.
  const std::string& name = isBuiltInAux(chosen) ? chosen : ConfigSchema::auxSchemes().front();
  return line(LocalText::key(found_->builtInAux->contains(name) ? "scheme.data_builtin_ready"
                                                                : "scheme.data_builtin_missing"));
}

Task<std::optional<SchemeKeyboard>> SchemeCatalog::readKeyboard(std::string ref) {
  const auto self = shared_from_this();
  if (ref.empty()) co_return std::nullopt;
  // Uses the tool without a check, so the caller must make sure that there is one.
  auto run = parts_.tool->run({"view", std::string(word(SchemeKind::shuangpin)), ref});
  const std::optional<HelperOutput> output = co_await run;
  const auto answer = output ? JSONValue::parsed(output->output) : std::nullopt;
  co_return answer ? SchemeKeyboard::read(*answer) : std::nullopt;
}

Task<void> SchemeCatalog::showKeyboard(std::string ref) {
  const auto self = shared_from_this();
  if (ref == keyboardRef_ || !parts_.tool) co_return;
  // Set before the first suspension, so asking for the same layout again while it is being read
  // does nothing.
  keyboardRef_ = ref;
  const int number = ++keyboardRequest_;
  auto reading = readKeyboard(ref);
  std::optional<SchemeKeyboard> keyboard = co_await reading;
  // The input method types with the default layout, too, when it can't use this one.
  const std::string otherwise(fallbackRef(SchemeKind::shuangpin));
  if (!keyboard && ref != otherwise) {
    auto again = readKeyboard(otherwise);
    keyboard = co_await again;
  }
  // Another layout was asked for in the meantime, and its own request will set the keyboard.
  if (number != keyboardRequest_) co_return;
  // When the fallback can't be read either, an empty keyboard takes the place of the old one.
  const bool isSame = keyboard.value_or(SchemeKeyboard()) == keyboard_;
  keyboard_ = keyboard.value_or(SchemeKeyboard());
  if (!isSame) changed();
}

void SchemeCatalog::reloadKeyboard() {
  // The stored reference is cleared as it is passed on; otherwise `showKeyboard` would find it
  // equal to the current one and return at once.
  if (!keyboardRef_.empty()) showKeyboard(std::exchange(keyboardRef_, ""));
}

}  // namespace kolva::settings
