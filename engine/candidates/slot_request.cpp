/*
 * Gives requested candidates fixed places on a page while the page's own entries keep their order
 * in the slots left over, and maps a scheme to constant input method traits. place_slot_requests()
 * first reduces the requests to one per text, then strips the page of entries those requests
 * repeat, and only then merges and cuts. That order matters: a request that needs a page is
 * dropped when the page already shows its text, which can only be seen before stripping.
 */
#include "engine/candidates/slot_request.h"

#include <algorithm>
#include <utility>

namespace mivora {
namespace {

bool has_text(const std::vector<CandidateEntry>& entries, const std::string& text) {
  return std::any_of(entries.begin(), entries.end(),
                     [&](const CandidateEntry& entry) { return entry.candidate.text == text; });
}

// Long phrases may look the same and stand for different texts.
const std::string& committed_text(const SlotRequest& request) {
  // An entry without a text action is compared by the text it shows.
  const TextSelectionAction* action = request.entry.text_action();
  return action ? action->text : request.entry.candidate.text;
}

// Each text once, in the order of placement.
std::vector<SlotRequest> usable(std::vector<SlotRequest> requests,
                                const std::vector<CandidateEntry>& page) {
  // The sort is stable, so requests of equal priority keep the caller's order; the first one
  // placed gets the better slot and wins over its duplicates.
  std::stable_sort(
      requests.begin(), requests.end(),
      [](const SlotRequest& a, const SlotRequest& b) { return a.priority > b.priority; });
  std::vector<SlotRequest> kept;
  for (SlotRequest& request : requests) {
    const std::string& text = request.entry.candidate.text;
    // Both the shown and the committed text must match. Two phrases that look alike but commit
    // different texts both stay.
    const bool known = std::any_of(kept.begin(), kept.end(), [&](const SlotRequest& other) {
      return other.entry.candidate.text == text && committed_text(other) == committed_text(request);
    });
    if (text.empty() || known || (request.needs_page && has_text(page, text))) continue;
    kept.push_back(std::move(request));
  }
  return kept;
}

using Slots = std::vector<SlotRequest*>;  // null: free

// Takes the first free slot at or behind `wanted`, else the nearest free one before it. At least
// one slot must be free, or the last line would wrap below zero; merge() has a slot for every
// request, so this holds.
size_t free_slot_from(const Slots& slots, size_t wanted) {
  const auto at_or_behind = std::find(slots.begin() + wanted, slots.end(), nullptr);
  if (at_or_behind != slots.end()) return at_or_behind - slots.begin();
  return slots.rend() - std::find(slots.rbegin(), slots.rend(), nullptr) - 1;
}

// Slots hold pointers into `requests`, which must not be resized until the entries are moved out.
std::vector<CandidateEntry> merge(std::vector<SlotRequest> requests,
                                  std::vector<CandidateEntry> page) {
  Slots slots(requests.size() + page.size());
  for (SlotRequest& request : requests) {
    // Positions below 1 count as 1 and those past the end as the last slot: position 9 with one
    // request and three entries becomes index 3.
    size_t wanted = std::min<size_t>(std::max(request.position, 1) - 1, slots.size() - 1);
    if (request.needs_page) {  // never first
      // Leaves the first free slot to a page entry. With E in slot 0, the first free slot is 1, so
      // a request for position 2 moves on to index 2, giving ExTyz.
      wanted = std::max(wanted, std::min(free_slot_from(slots, 0) + 1, slots.size() - 1));
    }
    slots[free_slot_from(slots, wanted)] = &request;
  }
  std::vector<CandidateEntry> placed;
  placed.reserve(slots.size());
  auto next = page.begin();
  for (SlotRequest* request : slots) {
    // Free slots number exactly as many as page entries, so `next` never runs past the page.
    placed.push_back(std::move(request ? request->entry : *next++));
  }
  return placed;
}

}  // namespace

void place_slot_requests(std::vector<SlotRequest> requests, std::vector<CandidateEntry>& page,
                         int32_t limit) {
  requests = usable(std::move(requests), page);
  // The request replaces the page's entry of the same text: z asked for at 1 turns xyz into zxy.
  std::erase_if(page, [&](const CandidateEntry& entry) {
    return std::any_of(requests.begin(), requests.end(), [&](const SlotRequest& request) {
      return request.entry.candidate.text == entry.candidate.text;
    });
  });
  // Tested after the removal above, which may have emptied the page.
  if (page.empty()) {
    std::erase_if(requests, [](const SlotRequest& request) { return request.needs_page; });
  }
  if (!requests.empty()) page = merge(std::move(requests), std::move(page));
  // Requests count towards the limit and push page entries off the end: A at 1 before xyz with
  // limit 2 leaves Ax.
  if (limit > 0 && page.size() > static_cast<size_t>(limit)) page.resize(limit);
}

// The shuangpin flag counts only under the pinyin scheme.
InputMethod input_method(CompositionScheme scheme, bool shuangpin) {
  if (scheme == CompositionScheme::wubi) return InputMethod::wubi;
  if (scheme != CompositionScheme::pinyin) return InputMethod::none;
  return shuangpin ? InputMethod::shuangpin : InputMethod::full_pinyin;
}

// The references point to static constants and stay valid. Both pinyin methods carry the same
// name; `model_pinyin` tells them apart.
const MethodTraits& method_traits(InputMethod method) {
  // Traits not named in an initializer keep the defaults of MethodTraits, so a new field is off
  // for each method until it is set here.
  static constexpr MethodTraits kNone;
  static constexpr MethodTraits kFullPinyin{.candidate_pages = true,
                                            .pinyin_family = true,
                                            .model_pinyin = 1,
                                            .name = "pinyin",
                                            .fuzzy_pinyin = true,
                                            .builtin_phrases = true,
                                            .english_word = 1,
                                            .emoji = true,
                                            .letter_words = true};
  static constexpr MethodTraits kShuangpin{.candidate_pages = true,
                                           .pinyin_family = true,
                                           .model_pinyin = 2,
                                           .name = "pinyin",
                                           .builtin_phrases = true,
                                           .english_word = 2,
                                           .emoji = true,
                                           .two_letter_exact = true,
                                           .segment_readings = true};
  static constexpr MethodTraits kWubi{
      .candidate_pages = true, .name = "wubi", .compact_paging = true};
  switch (method) {
    case InputMethod::full_pinyin:
      return kFullPinyin;
    case InputMethod::shuangpin:
      return kShuangpin;
    case InputMethod::wubi:
      return kWubi;
    default:
      return kNone;
  }
}

}  // namespace mivora
