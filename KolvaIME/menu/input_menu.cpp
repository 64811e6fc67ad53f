/*
 * Converts the engine's menu items to entries and sees to the settings line. withSettings works on
 * its own copy of the list: it either drops surplus settings lines or inserts a new one before
 * About, else before Exit.
 */
#include "KolvaIME/menu/input_menu.h"

#include <algorithm>
#include <utility>

#include "KolvaIME/values/engine_values.h"

namespace kolva::InputMethodMenu {
namespace {

auto find(std::vector<InputMethodMenuEntry>& entries, MenuCommand command) {
  return std::ranges::find(entries, static_cast<int64_t>(command), &InputMethodMenuEntry::tag);
}

}  // namespace

std::vector<InputMethodMenuEntry> entries(const std::vector<kvb::KVBMenuItem>& items) {
  std::vector<InputMethodMenuEntry> result;
  for (const kvb::KVBMenuItem& item : items) {
    result.push_back({item.title, item.command, item.checked, item.startsGroup});
  }
  return result;
}

std::string settingsTitle(bool chinese) { return chinese ? "设置…" : "Settings…"; }

std::vector<InputMethodMenuEntry> withSettings(std::vector<InputMethodMenuEntry> entries,
                                               bool chinese) {
  constexpr auto settings = static_cast<int64_t>(MenuCommand::settings);
  if (const auto first = find(entries, MenuCommand::settings); first != entries.end()) {
    // Starting at first + 1 keeps the earliest line where the engine put it.
    entries.erase(std::remove_if(first + 1, entries.end(),
                                 [](const auto& entry) { return entry.tag == settings; }),
                  entries.end());
    return entries;
  }
  InputMethodMenuEntry line{settingsTitle(chinese), settings, false, true};
  auto place = find(entries, MenuCommand::about);
  if (place != entries.end()) {  // the two form one group
    // The group's start moves from About to the new line above it. An About without one passes on
    // false, unless it heads the menu.
    const bool startedGroup = std::exchange(place->startsGroup, false);
    line.startsGroup = startedGroup || place == entries.begin();
  } else {
    place = find(entries, MenuCommand::exit);
  }
  // With neither About nor Exit, place is end() and the line is appended.
  entries.insert(place, std::move(line));
  return entries;
}

}  // namespace kolva::InputMethodMenu
