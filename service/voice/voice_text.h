#pragma once

#include <memory>
#include <string>

namespace mivora {

struct PunctMapping;

// The marks that the text field of a dictation uses.
struct VoicePunctuation {
  bool chinese = true;
  bool full_shape = false;
  std::shared_ptr<const PunctMapping> table;  // may be null: the text stays as it is
};

// Recognised text as it is shown and inserted: with the person's own marks, and not
// longer than a text field of the front end takes.
std::string tidy_voice_text(std::string text, const VoicePunctuation& punctuation);

}  // namespace mivora
