/*
 * Keeps the state of the scheme manager (tab, selection per kind, last answer, message) and
 * derives rows and details from it, the catalog and the settings whenever they are asked for.
 * Changes to that state end in changed(), upon which listeners ask again. Actions that need the
 * tool refuse to start while isWorking_ is set, send their command through run(), and clear the
 * flag at the end. After a command that may alter a scheme, load() refreshes the catalog before
 * the result is shown.
 */
#include "KolvaSettings/logic/schemes/scheme_controller.h"

#include <algorithm>

#include "KolvaSettings/logic/schemes/scheme_text.h"
#include "KolvaSettings/logic/texts/one_line.h"

namespace kolva::settings {
namespace {

constexpr size_t kLongestFact = 60;

// A scheme that wasn't checked is no cause for alarm and stays plain. The default covers warnings,
// changed and noData.
SchemeRow::Tone toneOf(SchemeEntry::State state) {
  switch (state) {
    case SchemeEntry::State::ok:
    case SchemeEntry::State::notChecked:
      return SchemeRow::Tone::plain;
    case SchemeEntry::State::failed:
      return SchemeRow::Tone::error;
    default:
      return SchemeRow::Tone::warning;
  }
}

// Empty facts leave no gap: version "1.2", no author and licence "MIT" give two labelled parts
// with one " · " between them.
std::string factsOf(const SchemeEntry& entry, const UIStrings& strings) {
  std::string facts;
  const std::pair<const char*, const std::string&> all[] = {{"scheme.col_version", entry.version},
                                                            {"scheme.col_author", entry.author},
                                                            {"scheme.col_license", entry.license}};
  for (const auto& [label, value] : all) {
    if (value.empty()) continue;
    facts += (facts.empty() ? "" : " · ") + strings(label) + " " + oneLine(value, kLongestFact);
  }
  return facts;
}

}  // namespace

// Changes of the catalog are passed on to this object's own listeners. parts_ is declared before
// watching_ and so is filled first; the argument has been moved from by then.
SchemeController::SchemeController(Parts parts)
    : parts_(std::move(parts)), watching_(parts_.catalog->subscribe([this] { changed(); })) {}

std::string SchemeController::inUse(SchemeKind kind) const {
  return parts_.model->string(settingOf(kind));
}

// The result points into the catalog's list and may not outlast a reload. Callers finish with it
// before a co_await or pass on a copy.
const SchemeEntry* SchemeController::find(SchemeKind kind, const std::string& ref) const {
  const auto& entries = catalog().entries(kind);
  const auto found = std::ranges::find(entries, ref, &SchemeEntry::ref);
  return found == entries.end() ? nullptr : &*found;
}

// Whoever sets this must clear it on the way out, or the actions that check isWorking_ stay
// blocked.
void SchemeController::setWorking(bool isWorking) {
  isWorking_ = isWorking;
  changed();
}

void SchemeController::tell(LocalText message) {
  message_ = std::move(message);
  changed();
}

void SchemeController::dismissMessage() {
  message_.reset();
  changed();
}

Task<void> SchemeController::load() {
  const auto self = shared_from_this();
  auto loaded = parts_.catalog->load();
  co_await loaded;
  parts_.catalog->reloadKeyboard();
}

// Tries the selected row, then the scheme in use, then the first of the list. A selection whose
// scheme has vanished falls through to the next step. It returns a copy, which callers may keep
// over a reload.
std::optional<SchemeEntry> SchemeController::chosen() const {
  const auto selected = selected_.find(tab_);
  const SchemeEntry* entry = selected == selected_.end() ? nullptr : find(tab_, selected->second);
  if (!entry) entry = find(tab_, inUse(tab_));
  if (entry) return *entry;
  const auto& all = catalog().entries(tab_);
  return all.empty() ? std::nullopt : std::optional(all.front());
}

std::vector<SchemeRow> SchemeController::rows(const UIStrings& strings) const {
  std::vector<SchemeRow> rows;
  const std::string used = inUse(tab_);
  for (const SchemeEntry& entry : catalog().entries(tab_)) {
    rows.push_back({entry.ref, SchemeText::name(entry).resolve(strings),
                    SchemeText::source(entry).resolve(strings), factsOf(entry, strings),
                    SchemeText::state(entry).resolve(strings), toneOf(entry.state),
                    entry.ref == used});
  }
  return rows;
}

SchemeController::Details SchemeController::details(const UIStrings& strings) const {
  const auto entry = chosen();
  if (!entry) return {strings("scheme.details_none")};
  // An answer counts only for the scheme it was given for; with another one chosen, the general
  // details appear instead.
  if (shown_ && shown_->ref == entry->ref) return {shown_->text.resolve(strings), shown_->isTable};
  return {SchemeText::details(*entry).resolve(strings)};
}

std::string SchemeController::exportName() const {
  const auto entry = chosen();
  return (entry ? entry->packID : "scheme") + ".zip";
}

Task<void> SchemeController::open(SchemeKind kind) {
  const auto self = shared_from_this();
  selected_.clear();
  isManaging_ = true;
  // Before load(), so that the manager appears at once with the entries known so far.
  show(kind);
  auto loaded = load();
  co_await loaded;
}

void SchemeController::close() {
  isManaging_ = false;
  changed();
}

// The selection of the other tab stays in selected_ and is found again on return.
void SchemeController::show(SchemeKind tab) {
  tab_ = tab;
  shown_.reset();
  changed();
}

void SchemeController::select(const std::string& ref) {
  selected_[tab_] = ref;
  shown_.reset();
  changed();
}

// An answer is JSON with a member "ok", whatever its value: a refusal by the tool also comes back,
// and the caller has to tell its reason. Only when there is no such answer is a message set here.
Task<std::optional<JSONValue>> SchemeController::run(std::vector<std::string> arguments) {
  const auto self = shared_from_this();
  auto running = parts_.tool->run(std::move(arguments));
  const std::optional<HelperOutput> output = co_await running;
  auto answer = output ? JSONValue::parsed(output->output) : std::nullopt;
  if (answer && answer->member("ok")) co_return answer;
  const std::string said = output ? oneLine(output->message, SchemeText::mostCharacters) : "";
  tell(LocalText::key("mac.scheme.tool_failed", {said.empty() ? "?" : said}));
  co_return std::nullopt;
}

Task<void> SchemeController::recheck() {
  const auto self = shared_from_this();
  const auto entry = chosen();
  if (!parts_.tool || !entry || entry->builtin || isWorking_) co_return;
  // Kept because the user may switch tabs while the tool runs.
  const SchemeKind kind = tab_;
  setWorking(true);
  auto checking = run({"check", std::string(word(kind)), entry->ref});
  const auto answer = co_await checking;
  auto loaded = load();
  co_await loaded;
  if (answer) {
    // Selects the scheme again, since details() shows the answer only while its ref is the chosen
    // one.
    selected_[kind] = entry->ref;
    shown_ = {entry->ref, SchemeText::recheck(*answer), false};
  }
  setWorking(false);
}

// Unlike recheck() this also serves built-in schemes, and it doesn't reload the list, as it only
// asks for the content.
Task<void> SchemeController::view() {
  const auto self = shared_from_this();
  const auto entry = chosen();
  if (!parts_.tool || !entry || isWorking_) co_return;
  const SchemeKind kind = tab_;
  setWorking(true);
  auto viewing = run({"view", std::string(word(kind)), entry->ref});
  const auto answer = co_await viewing;
  if (answer) {
    selected_[kind] = entry->ref;
    shown_ = {entry->ref,
              kind == SchemeKind::aux ? SchemeText::table(*answer) : SchemeText::keyMap(*answer),
              true};
  }
  setWorking(false);
}

void SchemeController::openChosenFolder() {
  const auto entry = chosen();
  // An empty or relative folder is passed over without a message.
  if (!entry || !entry->folder.starts_with('/')) return;
  if (!parts_.openFolder(entry->folder)) {
    tell(LocalText::key("mac.scheme.folder_failed", {entry->folder}));
  }
}

}  // namespace kolva::settings
