/*
 * Walks through the XML tag by tag, without a tree, and keeps a count of the open dictionaries and
 * lists. A key at depth 1 is remembered until its value comes; a string is stored under it,
 * another value drops it. Input that breaks off gives what was collected so far.
 */
#include "formats/info_plist.h"

#include <charconv>
#include <cstdint>

#include "platform/encodings.h"

namespace mivora {
namespace {

// Goes through the text once, so "&amp;lt;" gives "&lt;" and not "<". Unknown names are dropped,
// and an entity without a semicolon takes the rest of the text with it.
std::string unescape(std::string_view text) {
  static constexpr std::pair<std::string_view, char> names[] = {
      {"lt", '<'}, {"gt", '>'}, {"amp", '&'}, {"quot", '"'}, {"apos", '\''}};
  std::string out;
  while (!text.empty()) {
    const size_t start = text.find('&');
    out += text.substr(0, start);
    if (start == text.npos) break;
    text.remove_prefix(start + 1);
    const std::string_view entity = text.substr(0, text.find(';'));
    for (auto [name, character] : names) {
      if (entity == name) out += character;
    }
    if (entity.starts_with('#')) {
      const bool hex = entity.starts_with("#x");
      uint32_t code = 0;
      std::from_chars(entity.data() + (hex ? 2 : 1), entity.data() + entity.size(), code,
                      hex ? 16 : 10);
      kolva::platform::append_utf8(&out, code);
    }
    text.remove_prefix(std::min(entity.size() + 1, text.size()));
  }
  return out;
}

}  // namespace

InfoPlist parse_info_plist(std::string_view xml) {
  InfoPlist values;
  std::string key;
  int depth = 0;  // of open dictionaries and lists
  while (true) {
    const size_t open = xml.find('<');
    if (open == xml.npos) return values;
    xml.remove_prefix(open);
    // Handled before the tags, because a comment may hold tags and ">" of its own.
    if (xml.starts_with("<!--")) {
      const size_t end = xml.find("-->");
      if (end == xml.npos) return values;
      xml.remove_prefix(end);
      continue;
    }
    const size_t close = xml.find('>');
    if (close == xml.npos) return values;
    const std::string_view tag = xml.substr(1, close - 1);
    xml.remove_prefix(close + 1);

    if (tag == "dict" || tag == "array") {
      depth++;
    } else if (tag == "/dict" || tag == "/array") {
      depth--;
    } else if (depth == 1 && tag == "key") {
      key = unescape(xml.substr(0, xml.find('<')));
    } else if (depth == 1 && tag == "string" && !key.empty()) {
      values[key] = unescape(xml.substr(0, xml.find('<')));
      key.clear();
    } else if (depth == 1 && !tag.starts_with('/')) {
      // Closing tags don't get here: the one of the key comes before its string and would make it
      // forget the key.
      key.clear();  // a value of another type
    }
  }
}

}  // namespace mivora
