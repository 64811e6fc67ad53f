#pragma once

// What the search of the settings finds: the pages and their rows.

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "KolvaSettings/logic/keys/switch_keys.h"
#include "KolvaSettings/logic/navigation/router.h"

namespace kolva::settings {

struct SearchEntry {
  SettingsPage page;
  std::string anchor;  // of the row; empty for the page itself
  std::string title;   // this and the next two are keys of texts
  std::optional<std::string> desc;
  std::vector<std::string> options;
  std::optional<std::string> path;  // of the setting that the row edits
  std::string keywords;             // in Chinese and English, as they stand

  bool isPage() const { return anchor.empty(); }
};

namespace SettingsSearch {

constexpr size_t mostResults = 12;

const std::vector<SearchEntry>& rows();

// Each page of the sidebar, followed by the rows that it has.
std::vector<SearchEntry> entries();

// Rows that a page may hide, and the row that leads to them.
const std::map<std::string, std::string>& standIn();

}  // namespace SettingsSearch

// The row in which a switch key is chosen.
std::string_view searchAnchor(SwitchSlot slot);

}  // namespace kolva::settings
