/*
 * Works out which skins are shown, which is worn and what the page says of them, from the tool's
 * list, the settings in the model and a status file in the data folder. load() fetches the list,
 * then the status file, then validates the chosen skin; rows() and statusLine() compute their
 * result afresh from that state at each call. Choices run the other way: a patch goes to the model
 * and is flushed, then the status file is read again. Much hangs on inUse(), where no value means
 * one skin for light and one for dark. Coroutines share the fields, so what was read before a wait
 * may be out of date after it.
 */
#include "KolvaSettings/logic/skins/skin_controller.h"

#include <algorithm>

#include "KolvaSettings/logic/texts/one_line.h"
#include "platform/files.h"

namespace kolva::settings {
namespace {

using Object = JSONValue::Object;

// Ids of the two built-in looks. The settings for light and dark hold an empty string instead,
// which modeID() turns into one of these.
constexpr const char* kLight = "@light";
constexpr const char* kDark = "@dark";
constexpr uint64_t kReportLimit = (1 << 20) - 1;

std::optional<JSONValue> answerOf(const std::optional<HelperOutput>& output) {
  return output ? JSONValue::parsed(output->output) : std::nullopt;
}

// A package without an English name uses its other name in both languages. If nothing is left to
// show, the id steps in, so that a row has a name.
std::string shownName(const SkinEntry& entry, const UIStrings& strings) {
  if (entry.isLook()) {
    return strings(entry.id == kDark ? "skin.builtin_dark" : "skin.builtin_light");
  }
  const LocalText name = LocalText::byLanguage(
      LocalText::literal(entry.name),
      LocalText::literal(entry.englishName.empty() ? entry.name : entry.englishName));
  const std::string shown = oneLine(name.resolve(strings));
  return shown.empty() ? entry.id : shown;
}

// Empty parts leave no separator behind: author "A", version "1.2" and no summary give "A · v1.2".
std::string facts(const SkinEntry& entry) {
  std::string line;
  const std::string version = entry.version.empty() ? "" : "v" + entry.version;
  for (const std::string& part : {entry.author, version, entry.summary}) {
    const std::string text = oneLine(part);
    if (!text.empty()) line += (line.empty() ? "" : " · ") + text;
  }
  return line;
}

// inUse() looks at `theme` only when following is off, so without this a chosen built-in look
// would have no effect while the system is followed.
JSONValue withoutFollowing(const JSONValue& patch) {
  const std::string path[] = {"theme_follow_system"};
  return patch.setting(path, false);
}

}  // namespace

// The order decides: a named `skin` wins even when following is switched on, and a `theme` other
// than moon_dark counts as light.
std::optional<std::string> SkinController::inUse() const {
  const std::string skin = parts_.model->string("skin");
  if (!skin.empty()) return skin;
  if (parts_.model->boolean("theme_follow_system")) return {};
  return parts_.model->string("theme") == "moon_dark" ? kDark : kLight;
}

bool SkinController::isFollowing() const { return !inUse(); }

std::string SkinController::modeID(bool dark) const {
  const std::string id = parts_.model->string(dark ? "skin_dark" : "skin_light");
  return !id.empty() ? id : dark ? kDark : kLight;
}

// An entry that the tool reports as missing is shown only while a setting names it. A named skin
// that the tool doesn't list at all gets an entry here, so the user can see what the settings
// point to.
std::vector<SkinEntry> SkinController::listed() const {
  std::vector<std::string> named = {parts_.model->string("skin")};
  if (isFollowing()) {
    named = {parts_.model->string("skin_light"), parts_.model->string("skin_dark")};
  }
  std::vector<SkinEntry> list;
  for (const SkinEntry& entry : entries_) {
    const bool isNamed = std::find(named.begin(), named.end(), entry.id) != named.end();
    if (!entry.missing || isNamed) list.push_back(entry);
  }
  for (const std::string& id : named) {
    const bool isThere = std::any_of(list.begin(), list.end(),
                                     [&](const SkinEntry& entry) { return entry.id == id; });
    // Before the first list every named skin would look missing, hence isLoaded_. If light and
    // dark name the same skin, the second round finds the entry added by the first.
    if (isLoaded_ && !id.empty() && !isThere) list.push_back(SkinEntry::missingSkin(id));
  }
  return list;
}

std::optional<SkinEntry> SkinController::find(const std::string& id) const {
  // listed() returns a fresh copy, so moving out of it leaves entries_ whole.
  for (SkinEntry& entry : listed()) {
    if (entry.id == id) return std::move(entry);
  }
  return {};
}

// The user's selection comes first, then the worn skin, or while following the one for the present
// mode, then the top of the list. A selection that has left the list is passed over, though
// selected_ keeps it.
std::string SkinController::chosen() const {
  const std::vector<SkinEntry> list = listed();
  const std::string used = inUse().value_or(modeID(parts_.systemIsDark && parts_.systemIsDark()));
  for (const std::string& id : {selected_, used}) {
    if (std::any_of(list.begin(), list.end(),
                    [&](const SkinEntry& entry) { return entry.id == id; })) {
      return id;
    }
  }
  return list.empty() ? "" : list[0].id;
}

std::vector<SkinRow> SkinController::rows(const UIStrings& strings) const {
  using Kind = SkinRow::Tag::Kind;
  const std::vector<SkinEntry> list = listed();
  // Counts names as shown in the present language. Two skins called "Ink" with ids a and b become
  // "Ink (a)" and "Ink (b)"; startRename() takes the addition off again.
  std::map<std::string, int> sameName;
  for (const SkinEntry& entry : list) ++sameName[shownName(entry, strings)];
  const std::optional<std::string> used = inUse();

  std::vector<SkinRow> rows;
  for (const SkinEntry& entry : list) {
    SkinRow row;
    row.id = entry.id;
    row.name = shownName(entry, strings);
    if (sameName[row.name] > 1) row.name += " (" + entry.id + ")";
    const auto tag = [&](bool applies, const char* key, Kind kind) {
      if (applies) row.tags.push_back({strings(key), kind});
    };
    // While following, `used` has no value and equals no id, so the tags for light and dark take
    // over. One skin can carry both.
    row.inUse = entry.id == used;
    row.forLight = !used && entry.id == modeID(false);
    row.forDark = !used && entry.id == modeID(true);
    const bool isSound = entry.ok && !entry.missing;
    tag(row.inUse, "skin.tag_in_use", Kind::use);
    tag(row.forLight, "skin.tag_light", Kind::use);
    tag(row.forDark, "skin.tag_dark", Kind::use);
    tag(entry.isLook(), "skin.tag_builtin", Kind::plain);
    tag(entry.origin == "built-in", "skin.tag_packaged", Kind::plain);
    tag(isSound && entry.warnings > 0, "skin.tag_warnings", Kind::plain);
    tag(!isSound, "skin.tag_broken", Kind::error);

    row.isError = !isSound;
    // The order matters: a missing skin must be caught before `ok` is asked, or its facts could be
    // shown as if it were there.
    if (entry.isLook()) {
      row.detail =
          strings(entry.id == kDark ? "skin.builtin_dark_hint" : "skin.builtin_light_hint");
    } else if (entry.missing) {
      row.detail = strings("skin.status_missing");
    } else if (entry.ok) {
      row.detail = facts(entry);
    } else if (entry.problem) {
      row.detail = entry.problem->text().resolve(strings);
    }
    row.canUse = entry.isUsable();
    // The dark look isn't offered for light nor the light one for dark; use() with a mode keeps
    // the same rule.
    row.canLight = row.canUse && entry.id != kDark;
    row.canDark = row.canUse && entry.id != kLight;
    row.canRename = entry.renamable && !entry.missing;
    row.canDelete = entry.deletable && !entry.missing;
    row.look = entry.look;
    rows.push_back(std::move(row));
  }
  return rows;
}

// The first match wins: a note about the last action, then the lack of an entry, built-in looks,
// missing and broken skins, disabled images, warnings, and at last whether the skin is worn.
LocalText SkinController::statusLine() const {
  if (note_) return *note_;
  const std::optional<SkinEntry> entry = find(chosen());
  const bool follows = isFollowing();
  if (!entry) return LocalText::key("skin.status_pick");
  if (entry->isLook()) {
    return LocalText::key(follows ? "skin.status_builtin_mode" : "skin.status_builtin");
  }
  if (entry->missing) return LocalText::key("skin.status_missing");
  const auto known = findings_.find(entry->id);
  const Findings findings = known == findings_.end() ? Findings() : known->second;
  const bool reported = report_ && report_->id == entry->id;
  if (!entry->ok) {
    // Validation knows more than the list, so its first error goes before the list's `problem`.
    const LocalText text = !findings.first.empty() ? findings.first[0].text()
                           : entry->problem        ? entry->problem->text()
                                                   : LocalText();
    // It was sound when the input method read it.
    const bool old = reported && (report_->usingLastGood || report_->ok);
    return LocalText::filled(old ? "skin.status_last_good" : "skin.status_error", {text});
  }
  if (reported && report_->imagesDisabled && report_->lastWarning) {
    return report_->lastWarning->text();
  }
  if (!findings.second.empty()) {
    return LocalText::filled("skin.status_warning", {findings.second[0].text()});
  }
  if (follows) {
    const bool used = entry->id == modeID(false) || entry->id == modeID(true);
    return LocalText::key(used ? "skin.status_mode_in_use" : "skin.status_pick_mode");
  }
  return LocalText::key(entry->id == inUse() ? "skin.status_in_use" : "skin.status_pick");
}

void SkinController::fail(LocalText failure) {
  failure_ = std::move(failure);
  changed();
}

void SkinController::dismissFailure() {
  failure_.reset();
  changed();
}

Task<void> SkinController::load() {
  const auto self = shared_from_this();
  if (!parts_.tool) {
    problem_ = LocalText::key("mac.skin.no_tool");
    changed();
    co_return;
  }
  // A later load() raises listing_, and the older one then drops its answer. If 1 is still waiting
  // when 2 begins, 1 finds listing_ at 2 and returns, so an old list can't replace a newer one.
  const int number = ++listing_;
  auto run = parts_.tool->run({"list", "--json"});
  const std::optional<HelperOutput> output = co_await run;
  if (number != listing_) co_return;
  const std::optional<JSONValue> answer = answerOf(output);
  // On failure the entries of the last good list stay.
  if (!output || output->status != 0 || !answer || !answer->arrayValue()) {
    problem_ = LocalText::key("mac.skin.list_failed", {output ? oneLine(output->message) : ""});
    changed();
    co_return;
  }
  problem_.reset();
  entries_.clear();
  checked_.clear();  // what was found stays on screen until there is something newer
  for (const JSONValue& value : *answer->arrayValue()) {
    auto entry = SkinEntry::read(value);
    if (!entry) continue;
    // A skin now sound and without warnings would otherwise keep showing its old findings.
    if (entry->ok && entry->warnings <= 0) findings_.erase(entry->id);
    entries_.push_back(std::move(*entry));
  }
  isLoaded_ = true;
  // readReport() ends in changed(), which also tells listeners of the new list. readFindings() may
  // return without it, and otherwise waits for the tool once more.
  auto report = readReport();
  co_await report;
  auto findings = readFindings();
  co_await findings;
}

Task<void> SkinController::readReport() {
  const auto self = shared_from_this();
  auto asked = parts_.folder->dataFolder();
  const auto folder = co_await asked;
  std::string text;
  // Cleared only after the wait, so the old report serves until then. Without a folder, a readable
  // file or valid JSON, there is none.
  report_.reset();
  if (folder && platform::read_file(*folder + "/local/skin_status.json", kReportLimit, &text)) {
    if (const auto value = JSONValue::parsed(text)) report_ = SkinReport::read(*value);
  }
  changed();
}

Task<void> SkinController::readFindings() {
  const auto self = shared_from_this();
  const std::optional<SkinEntry> entry = find(chosen());
  // Asks the tool only when there is something to learn: not for built-in looks or missing skins,
  // nor twice for one list, nor for a skin that the list calls sound and free of warnings.
  if (!parts_.tool || !entry || entry->isLook() || entry->missing || checked_.contains(entry->id) ||
      (entry->ok && entry->warnings <= 0)) {
    co_return;
  }
  auto run = parts_.tool->run({"validate", entry->id, "--json"});
  const std::optional<HelperOutput> output = co_await run;
  const std::optional<JSONValue> answer = answerOf(output);
  // The skin stays unchecked, so a later load() or selection asks again. The exit status plays no
  // part here.
  if (!answer) co_return;
  // Stored under the id that was validated, since the user may have selected another skin during
  // the wait.
  checked_.insert(entry->id);
  findings_[entry->id] = {SkinMessage::readAll(answer->member("errors")),
                          SkinMessage::readAll(answer->member("warnings"))};
  changed();
}

Task<void> SkinController::select(std::string id) {
  const auto self = shared_from_this();
  if (selected_ == id) co_return;
  note_.reset();
  selected_ = id;
  changed();
  auto findings = readFindings();
  co_await findings;
}

Task<void> SkinController::choose(JSONValue patch) {
  const auto self = shared_from_this();
  // statusLine() puts a note before everything else, so an old one would hide the state of the new
  // choice.
  note_.reset();
  parts_.model->chooseSkin(patch);
  changed();
  auto saved = parts_.model->flush();
  co_await saved;
  auto report = readReport();
  co_await report;
}

// Applies the patch from the skin's list entry and ends following. A skin already worn isn't saved
// again.
Task<void> SkinController::use(std::string id) {
  const std::optional<SkinEntry> entry = find(id);
  if (!entry || !entry->isUsable() || inUse() == id) co_return;
  selected_ = id;
  auto chosen = choose(withoutFollowing(*entry->patch));
  co_await chosen;
}

Task<void> SkinController::use(std::string id, bool dark) {
  const std::optional<SkinEntry> entry = find(id);
  if (!entry || !entry->ok || entry->missing || id == (dark ? kLight : kDark)) co_return;
  selected_ = id;
  // A built-in look is stored as an empty string: choosing @dark for dark clears `skin_dark`, and
  // modeID(true) then gives @dark.
  const std::string value = entry->isLook() ? "" : id;
  auto chosen = choose(Object{{dark ? "skin_dark" : "skin_light", value}});
  co_await chosen;
}

Task<void> SkinController::setFollowing(bool isOn) {
  if (isOn == isFollowing()) co_return;
  // `skin` must be emptied, as inUse() would let it win over following.
  JSONValue patch = Object{{"skin", ""}, {"theme_follow_system", true}};
  if (!isOn) {
    const bool dark = parts_.systemIsDark && parts_.systemIsDark();
    patch = Object{
        {"skin", ""}, {"theme", dark ? "moon_dark" : "moon_light"}, {"theme_follow_system", false}};
    // Turning following off keeps what is worn at the moment: in dark mode with `skin_dark` set to
    // "a", the patch of "a" is used. The plain theme remains for when that skin can't be used.
    const std::optional<SkinEntry> worn = find(modeID(dark));
    if (worn && worn->isUsable()) patch = withoutFollowing(*worn->patch);
  }
  auto chosen = choose(patch);
  co_await chosen;
}

Task<void> SkinController::openSkinsFolder() {
  const auto self = shared_from_this();
  std::string folder;
  if (parts_.tool) {
    auto run = parts_.tool->run({"where"});
    const std::optional<HelperOutput> output = co_await run;
    if (output && output->status == 0) folder = oneLine(output->output);
  }
  // An empty folder, from a missing or failed tool, stops at the first test, so no folder is
  // created or opened for it.
  if (!folder.starts_with('/') || !platform::create_directories(folder) ||
      !parts_.openFolder(folder)) {
    fail(LocalText::key("mac.skin.folder_failed"));
  }
}

// Looks at all three keys, also those that have no effect at present. An empty id names nothing;
// otherwise it would match each key that is unset.
std::vector<std::string> SkinController::keysNaming(const std::string& id) const {
  std::vector<std::string> keys;
  for (const char* key : {"skin", "skin_light", "skin_dark"}) {
    if (!id.empty() && parts_.model->string(key) == id) keys.emplace_back(key);
  }
  return keys;
}

}  // namespace kolva::settings
