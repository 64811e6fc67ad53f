#pragma once

// A phrase that somebody is writing, and whether it can be saved so that it reads back as
// it was. Plain values.

#include <optional>
#include <string>
#include <string_view>

#include "KolvaSettings/logic/phrases/phrase_store.h"

namespace kolva::settings {

// A phrase of the list, and where it stood when the user saw it.
struct PhraseTarget {
  size_t index = 0;
  CustomPhrase phrase;
  std::optional<size_t> findIn(const std::vector<CustomPhrase>& phrases) const;
  bool operator==(const PhraseTarget&) const = default;
};

struct PhraseDraft {
  std::optional<PhraseTarget> original;  // absent for a new phrase
  std::string code;
  int32_t position = 1;
  std::string text;
  std::optional<LocalText> failure;  // of the last attempt to save it

  PhraseDraft() = default;
  explicit PhraseDraft(const PhraseTarget& original);

  // What the field of the code makes of a change: small letters, and only as many as fit.
  static std::string edited(std::string_view before, std::string_view after);
  // "u" and "v" begin other things.
  static bool isAllowedCode(std::string_view code);
  static std::string fileText(std::string_view text);

  bool canSave() const { return isAllowedCode(code) && !fileText(text).empty(); }
  Result<CustomPhrase, PhraseProblem> phrase() const;
};

namespace PhraseMessages {
// One line of the list.
LocalText row(const CustomPhrase& phrase);
LocalText failure(const char* what, const PhraseProblem& why);
}  // namespace PhraseMessages

}  // namespace kolva::settings
