/*
 * Writes the XML that describes the input method to the daemon: one component holding one engine,
 * filled from the constants in component.h and from the given command and version. The values pass
 * through element, which escapes them and closes the tag.
 */
#include "KolvaIME/bus/component.h"

#include <string_view>

namespace kolva::component {
namespace {

std::string element(std::string_view tag, std::string_view text) {
  std::string escaped;
  for (const char c : text) {
    // Going character by character keeps the & of an inserted entity from being escaped again.
    // Tags are written as they are.
    switch (c) {
      case '&':
        escaped += "&amp;";
        break;
      case '<':
        escaped += "&lt;";
        break;
      case '>':
        escaped += "&gt;";
        break;
      default:
        escaped += c;
    }
  }
  return "<" + std::string(tag) + ">" + escaped + "</" + std::string(tag) + ">\n";
}

}  // namespace

std::string file(const std::string& command, const std::string& version) {
  return "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n<component>\n" + element("name", name) +
         element("description", description) + element("exec", command) +
         element("version", version) + element("textdomain", "kolva") + "<engines>\n<engine>\n" +
         element("name", engine) + element("longname", engineTitle) +
         element("description", description) + element("language", language) +
         element("layout", layout) + element("symbol", symbol) +
         element("icon_prop_key", modeProperty) + element("rank", "50") +
         "</engine>\n</engines>\n</component>\n";
}

}  // namespace kolva::component
