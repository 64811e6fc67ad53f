/*
 * Holds the table of settings pages and the router that moves between them. An id from the command
 * line or from a caller is looked up in the table, and a hidden page is turned down before the
 * selection changes. A row to light up is kept as a target until a scheduled task clears it, and
 * changed() follows both steps.
 */
#include "KolvaSettings/logic/navigation/router.h"

#include <algorithm>

namespace kolva::settings {
namespace {

// Read by the sidebar and by the router's checks, so that both agree on which pages can be
// reached.
bool showsAll = false;

}  // namespace

namespace PageRegistry {

const std::vector<PageInfo>& all() {
  using enum SettingsPage;
  // A page that isn't built yet is hidden.
  static const std::vector<PageInfo> pages = {
      {general, "general", "nav.general", "settings", true},
      {skin, "skin", "nav.skin", "palette", true},
      {fuzzy, "fuzzy", "nav.fuzzy", "audio-lines", true},
      {keys, "keys", "nav.keys", "keyboard", true},
      {dictionary, "dictionary", "nav.dictionary", "library", true},
      {wordlists, "wordlists", "nav.wordlists", "list", true},
      {phrases, "phrases", "nav.phrases", "text-quote", true},
      {voice, "voice", "nav.voice", "mic", true},
      {learning, "learning", "nav.learning", "graduation-cap", true},
      {models, "models", "nav.models", "cpu", true},
      {advanced, "advanced", "nav.advanced", "sliders-horizontal", true},
      {privacy, "privacy", "nav.privacy", "hand", true},
      {update, "update", "nav.update", "circle-arrow-down", true},
      {guide, "guide", "mac.guide.title", "circle-question-mark", true},
      {about, "about", "nav.about", "info", true},
  };
  return pages;
}

void showAllForTest(bool all) { showsAll = all; }
bool showsAllForTest() { return showsAll; }

// The number of the page is its index, so the table needs a row for each page in the order of the
// enum: `keys` is 3 and finds the fourth row.
const PageInfo& info(SettingsPage page) { return all()[static_cast<size_t>(page)]; }

std::vector<PageInfo> sidebar() {
  std::vector<PageInfo> shown;
  for (const PageInfo& page : all()) {
    if (page.isShown || showsAll) shown.push_back(page);
  }
  return shown;
}

std::optional<SettingsPage> page(std::string_view id) {
  for (const PageInfo& page : all()) {
    if (page.id == id) return page.page;
  }
  return {};
}

}  // namespace PageRegistry

namespace {

bool isShown(SettingsPage page) { return PageRegistry::info(page).isShown || showsAll; }

}  // namespace

std::optional<std::string> optionValue(const std::vector<std::string>& arguments,
                                       std::string_view name) {
  const auto found = std::find(arguments.begin(), arguments.end(), name);
  // A name that comes last has no value. What follows is taken as it is, even if it looks like
  // another option.
  if (found == arguments.end() || found + 1 == arguments.end()) return {};
  return *(found + 1);
}

Router::Router(SettingsPage initial, std::shared_ptr<Scheduler> scheduler)
    : scheduler_(std::move(scheduler)),
      selection_(isShown(initial) ? initial : SettingsPage::general) {}

Router::~Router() {
  // The task holds `this` and would otherwise run on a router that is gone.
  if (clearing_) clearing_->cancel();
}

bool Router::select(SettingsPage page) {
  if (!isShown(page)) return false;
  selection_ = page;
  changed();
  return true;
}

bool Router::select(std::string_view id) {
  const auto page = PageRegistry::page(id);
  return page && select(*page);
}

bool Router::show(SettingsPage page, const std::string& anchor) {
  if (!isShown(page)) return false;
  selection_ = page;
  // Counts calls without an anchor too, so serials may skip a number but don't repeat.
  ++targets_;
  // The older task would clear the new target too early: after calls at 0 s and 1 s it would fire
  // at 1.8 s instead of 2.8 s.
  if (clearing_) clearing_->cancel();
  clearing_.reset();
  target_.reset();
  if (!anchor.empty()) {
    target_ = SearchTarget{anchor, targets_};
    clearing_ = scheduler_->schedule(targetSeconds, [this] {
      target_.reset();
      changed();
    });
  }
  changed();
  return true;
}

SettingsPage Router::initialPage(const std::vector<std::string>& arguments) {
  const auto id = optionValue(arguments, "--page");
  // No option, an unknown id and a hidden page all lead to `general`.
  const auto page = id ? PageRegistry::page(*id) : std::nullopt;
  return page && isShown(*page) ? *page : SettingsPage::general;
}

}  // namespace kolva::settings
