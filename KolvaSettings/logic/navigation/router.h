#pragma once

// The pages of the settings window, and which of them is shown. Main thread only.

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "KolvaSettings/logic/state/observable.h"
#include "KolvaSettings/logic/state/scheduler.h"

namespace kolva::settings {

// In the order of the sidebar.
enum class SettingsPage {
  general,
  skin,
  fuzzy,
  keys,
  dictionary,
  wordlists,
  phrases,
  voice,
  learning,
  models,
  advanced,
  privacy,
  update,
  guide,
  about,
};

struct PageInfo {
  SettingsPage page;
  const char* id;        // on the command line and in search results
  const char* titleKey;  // of a text
  const char* symbol;    // name of a line symbol
  bool isShown;          // in the sidebar; a page that isn't can't be selected
};

namespace PageRegistry {
const std::vector<PageInfo>& all();
std::vector<PageInfo> sidebar();
const PageInfo& info(SettingsPage page);
std::optional<SettingsPage> page(std::string_view id);

// For tests that need every page and row, also those that aren't built yet.
void showAllForTest(bool all);
bool showsAllForTest();
}  // namespace PageRegistry

// A row to scroll to and to light up. Each choice has a new serial, so that choosing the
// same row again counts.
struct SearchTarget {
  std::string anchor;
  int serial = 0;
  bool operator==(const SearchTarget&) const = default;
};

class Router : public Observable {
 public:
  static constexpr double targetSeconds = 1.8;

  explicit Router(SettingsPage initial,
                  std::shared_ptr<Scheduler> scheduler = std::make_shared<MainScheduler>());
  ~Router() override;

  SettingsPage selection() const { return selection_; }
  const std::optional<SearchTarget>& target() const { return target_; }

  // False for a page that isn't shown.
  bool select(SettingsPage page);
  bool select(std::string_view id);
  // Also scrolls to a row, unless the anchor is empty.
  bool show(SettingsPage page, const std::string& anchor);

  // From "--page ID".
  static SettingsPage initialPage(const std::vector<std::string>& arguments);

 private:
  const std::shared_ptr<Scheduler> scheduler_;
  SettingsPage selection_;
  std::optional<SearchTarget> target_;
  int targets_ = 0;
  std::shared_ptr<ScheduledWork> clearing_;
};

// The argument after the first `name`.
std::optional<std::string> optionValue(const std::vector<std::string>& arguments,
                                       std::string_view name);

}  // namespace kolva::settings
