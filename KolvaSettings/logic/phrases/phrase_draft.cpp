/*
 * Turns what somebody types into a phrase that the file can hold, and phrases into texts for the
 * list. edited() limits the code on each change, while fileText() brings the text into its stored
 * form. phrase() then builds the result and parses its own file entry, so a draft passes only if
 * the same single phrase comes back. PhraseTarget finds the phrase again in a list that may have
 * changed meanwhile.
 */
#include "KolvaSettings/logic/phrases/phrase_draft.h"

#include <algorithm>

#include "platform/ascii.h"
#include "platform/encodings.h"
#include "platform/graphemes.h"

namespace kolva::settings {
namespace {

constexpr size_t previewCharacters = 40;

}  // namespace

std::optional<size_t> PhraseTarget::findIn(const std::vector<CustomPhrase>& phrases) const {
  // The old place is tried first, so that among equal phrases the one the user chose is taken.
  if (index < phrases.size() && phrases[index] == phrase) return index;
  const auto found = std::find(phrases.begin(), phrases.end(), phrase);
  if (found == phrases.end()) return {};
  return found - phrases.begin();
}

PhraseDraft::PhraseDraft(const PhraseTarget& target)
    : original(target),
      code(target.phrase.code),
      position(target.phrase.position),
      text(target.phrase.text) {}

std::string PhraseDraft::edited(std::string_view before, std::string_view after) {
  const std::wstring old = platform::utf8_to_wide(before);
  const std::wstring now = platform::utf8_to_wide(platform::ascii_lower(std::string(after)));
  constexpr size_t most = mivora::kMaxPhraseCodeBytes;
  if (now.size() <= most) return platform::wide_to_utf8(now);
  // What was inserted is cut, not what was there.
  const size_t shorter = std::min(old.size(), now.size());
  size_t head = 0;
  while (head < shorter && old[head] == now[head]) ++head;
  // The tail may not reach into the head, or letters would count twice. With room for 5, "abcd"
  // changed to "abxycd" has head 2 and tail 2, which leaves 1: "abxcd".
  size_t tail = 0;
  while (tail < shorter - head && old[old.size() - 1 - tail] == now[now.size() - 1 - tail]) ++tail;
  const size_t room = head + tail < most ? most - head - tail : 0;
  const std::wstring fits = now.substr(0, head) +
                            now.substr(head, std::min(room, now.size() - head - tail)) +
                            now.substr(now.size() - tail);
  // Cuts once more for an old code that was too long by itself, where head and tail alone exceed
  // the limit.
  return platform::wide_to_utf8(fits.substr(0, most));
}

bool PhraseDraft::isAllowedCode(std::string_view code) {
  return mivora::is_valid_custom_phrase_code(code) && code[0] != 'u' && code[0] != 'v';
}

std::string PhraseDraft::fileText(std::string_view text) {
  std::string stored;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] != '\r') {
      stored += text[i];
    } else if (i + 1 == text.size() || text[i + 1] != '\n') {
      stored += '\n';
    }
  }
  // Without any other character the search gives npos, and min() turns that into the whole length.
  // Spaces at the start stay.
  stored.erase(0, std::min(stored.find_first_not_of('\n'), stored.size()));
  // When nothing is left npos + 1 is 0, which clears the text.
  stored.erase(stored.find_last_not_of(" \n") + 1);
  return stored;
}

Result<CustomPhrase, PhraseProblem> PhraseDraft::phrase() const {
  const CustomPhrase phrase{code, std::clamp(position, 1, 9), fileText(text)};
  if (phrase.text.size() > mivora::kMaxPhraseBytes) {
    return PhraseProblem::of("mac.phrases.too_long");
  }
  const bool readsBack = mivora::parse_custom_phrases(
                             "\xEF\xBB\xBF" + mivora::phrase_entry(phrase)) == std::vector{phrase};
  if (!canSave() || !readsBack) return PhraseProblem::of("mac.phrases.unstorable");
  // An unchanged text is let through, so that the code or position of a phrase already in the file
  // can still be edited.
  const bool isOld = original && original->phrase.text == phrase.text;
  if (!isOld && mivora::first_phrase_line_needs_head(phrase.text)) {
    return PhraseProblem::of("mac.phrases.first_line");
  }
  return phrase;
}

LocalText PhraseMessages::row(const CustomPhrase& phrase) {
  const size_t end = phrase.text.find('\n');
  std::string preview = phrase.text.substr(0, end);
  // Enough for the longest preview, however long the phrase is.
  preview = preview.substr(0, 4000);
  const auto characters = platform::graphemes(preview);
  if (characters.size() > previewCharacters) {
    // The characters are views into `preview`, so the distance to the 41st is the number of bytes
    // in the first 40.
    preview.resize(characters[previewCharacters].data() - preview.data());
    preview += "…";
  } else if (end != std::string::npos) {
    preview += "…";
  }
  return LocalText::joined(
      {LocalText::literal(phrase.code),
       LocalText::key("phrases.position_n", {},
                      {{"n", LocalText::literal(std::to_string(phrase.position))}}),
       LocalText::literal(preview)},
      "    ");
}

LocalText PhraseMessages::failure(const char* what, const PhraseProblem& why) {
  return LocalText::lines({LocalText::key(what), why.reason});
}

}  // namespace kolva::settings
