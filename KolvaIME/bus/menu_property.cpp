/*
 * Turns a menu into an IBus menu property with one line for each entry, and finds the entry again
 * when the panel names a line. The two functions agree on the key: an entry's tag written in
 * decimal.
 */
#include "KolvaIME/bus/menu_property.h"

#include <ibus.h>

#include <string>

#include "KolvaIME/bus/component.h"

namespace kolva {
namespace {

IBusText* newText(const std::string& text) { return ibus_text_new_from_string(text.c_str()); }

}  // namespace

IBusProperty* menuProperty(const BusMenu& menu) {
  IBusPropList* lines = ibus_prop_list_new();
  for (const InputMethodMenuEntry& entry : menu.entries) {
    // Compares addresses, not contents, so the first entry alone goes without a separator, even if
    // a later one equals it. This needs the loop to go by reference.
    if (entry.startsGroup && &entry != &menu.entries.front()) {
      const std::string key = "separator." + std::to_string(entry.tag);
      ibus_prop_list_append(
          lines, ibus_property_new(key.c_str(), PROP_TYPE_SEPARATOR, nullptr, nullptr, nullptr,
                                   true, true, PROP_STATE_UNCHECKED, nullptr));
    }
    ibus_prop_list_append(
        lines,
        ibus_property_new(std::to_string(entry.tag).c_str(),
                          entry.checked ? PROP_TYPE_TOGGLE : PROP_TYPE_NORMAL, newText(entry.title),
                          nullptr, nullptr, true, true,
                          entry.checked ? PROP_STATE_CHECKED : PROP_STATE_UNCHECKED, nullptr));
  }
  IBusProperty* property = ibus_property_new(
      component::modeProperty, PROP_TYPE_MENU, newText(menu.tooltip + " (" + menu.face + ")"),
      nullptr, newText(menu.tooltip), true, true, PROP_STATE_UNCHECKED, lines);
  ibus_property_set_symbol(property, newText(menu.face));
  return property;
}

// Compares text instead of parsing it, so a key such as "separator.5", or a tag that this menu
// does not hold, answers nothing.
std::optional<int64_t> chosenTag(const BusMenu& menu, std::string_view line) {
  for (const InputMethodMenuEntry& entry : menu.entries) {
    if (line == std::to_string(entry.tag)) return entry.tag;
  }
  return {};
}

}  // namespace kolva
