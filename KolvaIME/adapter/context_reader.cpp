/*
 * Fetches a bounded piece of text before the caret and tells terminals and fields apart by what
 * the client says of itself. read() refuses secure fields and terminals before it asks for
 * selection or text, so the order of its first checks matters.
 */
#include "KolvaIME/adapter/context_reader.h"

#include <algorithm>

namespace kolva::ContextReader {

const std::set<std::string>& terminalBundleIdentifiers() {
  static const std::set<std::string> programs = {
      "alacritty",  "deepin-terminal", "foot",    "ghostty",     "gnome-terminal-server",
      "kgx",        "kitty",           "konsole", "ptyxis",      "qterminal",
      "terminator", "tilix",           "urxvt",   "wezterm-gui", "xfce4-terminal",
      "xterm",      "yakuake",
  };
  return programs;
}

bool isTerminal(const TextClient& client) {
  if (client.isTerminal()) return true;
  const auto program = client.bundleIdentifier();
  return program && terminalBundleIdentifiers().contains(*program);
}

std::optional<std::string> identity(const TextClient& client) {
  auto field = client.clientIdentifier();
  return field ? field : client.bundleIdentifier();
}

Result read(TextClient& client, int maximum) {
  if (client.isSecureInputActive() || isTerminal(client)) return {Result::Kind::skipped};
  if (maximum < 1) return {Result::Kind::text};
  const int64_t caret = client.selectedRange().location;
  if (caret == notFound || caret < 0) return {Result::Kind::unavailable};
  // At the start of a field there is nothing to read, which is a success with empty text, not
  // unavailable.
  if (caret == 0) return {Result::Kind::text};

  // With a caret at 300 and a maximum of 256 this asks for {44, 256}; with a caret at 4, for {0,
  // 4}.
  const int64_t start = std::max<int64_t>(caret - maximum, 0);
  auto text = client.text({start, caret - start});
  if (!text) return {Result::Kind::unavailable};
  // What a client gives for the second half of a character that was cut.
  if (start > 0 && text->starts_with(u'\uFFFD')) text->erase(0, 1);
  // Some clients answer with more than they were asked for.
  const int64_t excess = static_cast<int64_t>(text->size()) - maximum;
  // The surplus goes from the front, as the text nearest the caret counts.
  if (excess > 0) text->erase(0, Utf16Offsets::boundary(excess, *text));
  return {Result::Kind::text, std::move(*text)};
}

}  // namespace kolva::ContextReader
