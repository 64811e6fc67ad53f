/*
 * Finds out what stands beside the caret for the key being typed. For a symbol, caretText() reads
 * both sides, if mayReadCaret() finds that the application lets the caret be moved; for a letter
 * it needs only the character before, from the context it is given or else from the client. A
 * character of 0 means none or one that cannot be told. The knowledge about applications lies in
 * the registry, where shiftCaret() also writes to it.
 */
#include <algorithm>

#include "KolvaIME/adapter/input_adapter.h"

namespace kolva {
namespace {

constexpr char16_t objectReplacement = 0xFFFC;  // a picture in the text
constexpr char16_t replacement = 0xFFFD;

// Both placeholders say nothing about the real character, so they become 0.
uint32_t known(uint32_t character) {
  return character == objectReplacement || character == replacement ? 0 : character;
}

bool isSurrogate(char16_t unit) { return (unit & 0xF800) == 0xD800; }

uint32_t lastScalar(const std::u16string& text) {
  if (text.empty()) return 0;
  const char16_t last = text.back();
  if (text.size() > 1 && (last & 0xFC00) == 0xDC00) {
    const char16_t first = text[text.size() - 2];
    // The halves D83D and DE00 give 0x10000 + 0xF400 + 0x200 = 0x1F600.
    if ((first & 0xFC00) == 0xD800) return 0x10000 + ((first - 0xD800) << 10) + (last - 0xDC00);
  }
  // Half a pair alone is no character.
  return isSurrogate(last) ? 0 : last;
}

// The text of the two units before a place.
std::optional<std::u16string> textBefore(int64_t location, TextClient& client) {
  // Two units are enough for a surrogate pair. At place 1 the range is cut to one unit.
  const int64_t start = std::max<int64_t>(0, location - 2);
  return client.text({start, location - start});
}

// None when the client does not tell.
std::optional<uint32_t> characterBeforeSelection(TextClient& client) {
  const int64_t location = client.selectedRange().location;
  if (location == notFound || location < 0) return {};
  // A known start of the text, unlike the empty result above, which means that the client did not
  // tell.
  if (location == 0) return 0;
  const auto text = textBefore(location, client);
  return text ? std::optional(known(lastScalar(*text))) : std::nullopt;
}

bool holdsShortcutKey(EngineModifiers modifiers) {
  return intersects(modifiers, EngineModifiers::control | EngineModifiers::alt);
}

bool isLetter(uint32_t virtualKey) { return virtualKey >= 'A' && virtualKey <= 'Z'; }
bool isDigit(uint32_t virtualKey) { return virtualKey >= '0' && virtualKey <= '9'; }

bool isSymbolKey(uint32_t virtualKey) {
  constexpr uint32_t oem8 = 223;
  return (virtualKey >= VK::oem1 && virtualKey <= VK::oem3) ||
         (virtualKey >= VK::oem4 && virtualKey <= oem8) || virtualKey == VK::oem102;
}

}  // namespace

bool InputAdapter::startsTextInput(uint32_t virtualKey, EngineModifiers modifiers) {
  return !holdsShortcutKey(modifiers) && (isLetter(virtualKey) || isDigit(virtualKey) ||
                                          virtualKey == VK::space || isSymbolKey(virtualKey));
}

bool InputAdapter::typesSymbol(uint32_t virtualKey, EngineModifiers modifiers) {
  if (holdsShortcutKey(modifiers)) return false;
  return isSymbolKey(virtualKey) ||
         (isDigit(virtualKey) && contains(modifiers, EngineModifiers::shift));
}

CaretText InputAdapter::caretText(uint32_t virtualKey, EngineModifiers modifiers,
                                  const std::optional<ContextReader::Result>& context,
                                  TextClient& client) {
  if (voicePoll_ || client.isSecureInputActive() || ContextReader::isTerminal(client)) return {};
  const AdapterSettings settings = parts_.settings();
  if (settings.autoPairWanted && typesSymbol(virtualKey, modifiers)) {
    return mayReadCaret(client) ? readAroundCaret(client) : CaretText();
  }

  // Before the first status the mode is taken to be Chinese.
  const bool typesChinese = !lastImeStatus_ || lastImeStatus_->chineseMode;
  if (!settings.caretBeforeWanted || !isLetter(virtualKey) || isComposing_ ||
      holdsShortcutKey(modifiers) || !typesChinese) {
    return {};
  }
  using Kind = ContextReader::Result::Kind;
  std::optional<uint32_t> before;
  // A context that was skipped leaves `before` empty, and the client is not asked either.
  if (!context || context->kind == Kind::unavailable) {
    before = characterBeforeSelection(client);
  } else if (context->kind == Kind::text) {
    before = known(lastScalar(context->text));
  }
  if (!before) return {};
  return {.beforeOnly = true, .before = *before};
}

// A pair is only worth making where the caret can be put inside it. Whether it can
// is tried once for each application, one step and back.
bool InputAdapter::mayReadCaret(TextClient& client) {
  const auto application = client.bundleIdentifier();
  if (!application) return false;
  auto& caretMoves = parts_.registry->caretMoves;
  if (const auto known = caretMoves.find(*application); known != caretMoves.end()) {
    return known->second;
  }
  if (isComposing_) return false;

  const TextRange caret = client.selectedRange();
  const auto length = client.documentLength();
  // An empty field has nothing to step over. The answer is yes, but it is not stored, so the trial
  // still takes place once there is text.
  if (caret == TextRange{0, 0} && length == 0) return true;
  if (caret.location == notFound || caret.location < 0 || caret.length != 0) return false;
  if (caret.location == 0 && length.value_or(0) <= 0) return false;
  // The unit that the trial steps over: with the caret at 5 it is unit 4, at 0 it is unit 0. Half
  // a surrogate pair rules the trial out, since the caret would land inside a character.
  const int64_t besides = std::max<int64_t>(caret.location - 1, 0);
  const auto unit = client.text({besides, 1});
  if (!unit || unit->empty() || unit->front() == replacement || isSurrogate(unit->front())) {
    return false;
  }
  const bool went = client.moveCaret(caret.location == 0 ? 1 : caret.location - 1);
  // Run even if the first move reported failure, so that the caret is put back in either case.
  const bool cameBack = client.moveCaret(caret.location);
  return caretMoves[*application] = went && cameBack;
}

CaretText InputAdapter::readAroundCaret(TextClient& client) {
  const TextRange anchor = isComposing_ ? client.markedRange() : client.selectedRange();
  // While composing, the anchor must be marked text with some length; otherwise it must be a caret
  // with nothing selected.
  if (!anchor.isReal() || anchor.location < 0 || (anchor.length > 0) != isComposing_) return {};

  CaretText result{.readable = true};
  if (anchor.location > 0) {
    const auto text = textBefore(anchor.location, client);
    if (!text || text->empty()) return {};
    result.before = known(text->back());
  }
  const int64_t end = anchor.location + anchor.length;
  const auto length = client.documentLength();
  if (!length || end < *length) {
    // With an unknown length two units are asked for; with one unit left, just that one. At the
    // end of the text nothing is asked and `after` keeps its default.
    const auto text = client.text({end, length ? std::min<int64_t>(2, *length - end) : 2});
    if (!text) return {};
    if (!text->empty()) result.after = known(text->front());
  }
  return result;
}

ContextReader::Result InputAdapter::sendContext(TextClient& client, BridgeSession& session) {
  using Kind = ContextReader::Result::Kind;
  auto result = ContextReader::read(client, parts_.settings().contextReadUnits);
  if (result.kind == Kind::skipped) return result;
  auto identity = ContextReader::identity(client);
  const bool isRead = result.kind == Kind::text;
  // A new input box is reported only if no text was read and the client differs from the last one.
  // The comparison has to come before the identity is stored below.
  session.setContext(result.text, isRead, !isRead && identity != contextClientIdentifier_);
  contextClientIdentifier_ = std::move(identity);
  return result;
}

}  // namespace kolva
