/*
 * Remembers which entries were met, so that paging can refuse repeats: admit and seen go by the
 * text for entries with a text action and by identity for the others, while see records both for
 * text entries.
 */
#include "engine/pages/paging_admission.h"

#include "engine/pages/page_entries.h"

namespace mivora {

std::string paging_identity(const CandidateEntry& entry) {
  std::string identity;
  if (const TextSelectionAction* action = entry.text_action()) {
    // Choosing 你好 for five bytes gives "t5:你好", then the separator and the shown text.
    identity = "t" + std::to_string(action->consumed) + ":" + action->text;
  } else {
    const auto& replacement = std::get<ReplaceActiveInputAction>(entry.action);
    identity = "r" + std::to_string(static_cast<int32_t>(replacement.scheme)) + ":" +
               std::to_string(replacement.cursor) + ":" + replacement.input;
  }
  return identity + '\x1f' + entry.candidate.text;
}

void PagingAdmission::see(const CandidateEntry& entry) {
  // Leaving here also keeps an extension word from being counted twice.
  if (!identities_.insert(paging_identity(entry)).second) return;
  if (entry.text_action()) texts_.insert(entry.candidate.text);
  if (is_extension_word(entry, input_length_)) ++extension_count_;
}

// Pools are long, and a text is much cheaper to find than an identity.
bool PagingAdmission::admit(const CandidateEntry& entry) {
  if (!entry.text_action()) return identities_.insert(paging_identity(entry)).second;
  if (!texts_.insert(entry.candidate.text).second) return false;
  if (is_extension_word(entry, input_length_)) ++extension_count_;
  return true;
}

bool PagingAdmission::seen(const CandidateEntry& entry) const {
  // Uses the same keys as admit but records nothing.
  return entry.text_action() ? texts_.contains(entry.candidate.text)
                             : identities_.contains(paging_identity(entry));
}

}  // namespace mivora
