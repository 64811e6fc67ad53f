#include "engine/phrases/custom_phrases.h"

#include <mutex>
#include <utility>

#include "platform/encodings.h"

namespace mivora {
namespace {

struct SharedPhrases {
  std::mutex mutex;
  std::shared_ptr<const CustomPhraseTable> table;
};

SharedPhrases& shared_phrases() {
  static SharedPhrases shared;
  return shared;
}

}  // namespace

CustomPhraseTable::CustomPhraseTable(std::vector<CustomPhrase> phrases) {
  for (CustomPhrase& phrase : phrases) {
    if (!is_valid_custom_phrase_code(phrase.code) || phrase.text.empty()) continue;
    // Applications get the text as it is, so a damaged file must not reach them.
    phrase.text = kolva::platform::utf16_to_utf8(kolva::platform::utf8_to_utf16(phrase.text));
    std::vector<CustomPhrase>& same_code = phrases_[phrase.code];
    same_code.push_back(std::move(phrase));
  }
}

std::shared_ptr<const CustomPhraseTable> CustomPhraseTable::shared() {
  const std::lock_guard lock(shared_phrases().mutex);
  return shared_phrases().table;
}

void CustomPhraseTable::set_shared(std::shared_ptr<const CustomPhraseTable> table) {
  // The old table is freed by the argument, after the lock.
  const std::lock_guard lock(shared_phrases().mutex);
  shared_phrases().table.swap(table);
}

const std::vector<CustomPhrase>* CustomPhraseTable::lookup(const std::string& code) const {
  const auto found = phrases_.find(code);
  return found == phrases_.end() ? nullptr : &found->second;
}

}  // namespace mivora
