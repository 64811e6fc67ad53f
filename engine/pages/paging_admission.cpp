#include "engine/pages/paging_admission.h"

#include "engine/pages/page_entries.h"

namespace mivora {

std::string paging_identity(const CandidateEntry& entry) {
  std::string identity;
  if (const TextSelectionAction* action = entry.text_action()) {
    identity = "t" + std::to_string(action->consumed) + ":" + action->text;
  } else {
    const auto& replacement = std::get<ReplaceActiveInputAction>(entry.action);
    identity = "r" + std::to_string(static_cast<int32_t>(replacement.scheme)) + ":" +
               std::to_string(replacement.cursor) + ":" + replacement.input;
  }
  return identity + '\x1f' + entry.candidate.text;
}

void PagingAdmission::see(const CandidateEntry& entry) {
  if (!state_->seen.insert(paging_identity(entry)).second) return;
  if (entry.text_action()) state_->seen_texts.insert(entry.candidate.text);
  if (is_extension_word(entry, input_length_)) ++state_->extension_count;
}

bool PagingAdmission::admit(const CandidateEntry& entry) {
  if (seen(entry)) return false;
  see(entry);
  return true;
}

bool PagingAdmission::seen(const CandidateEntry& entry) const {
  return state_->seen.contains(paging_identity(entry)) ||
         (entry.text_action() && state_->seen_texts.contains(entry.candidate.text));
}

}  // namespace mivora
