/*
 * Turns mixed readings into candidates and finds their places on the first page. The score of the
 * best reading is compared with that of the Chinese reading, which decides whether it becomes the
 * lead with a slot of its own or one of the followers. Texts that the page or its requests already
 * have are left out. When the page is put together, the lead is placed along with the other
 * requests, and what does not fit goes, followed by the lane's followers, in front of the later
 * entries.
 */
#include "engine/english/english_lane_entries.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/candidates/candidate_list.h"
#include "engine/english/english_lexicon.h"
#include "engine/spelling/pinyin_resource_set.h"

namespace mivora {
namespace {

// How much better than a Chinese reading that is complete a mixed one must be to
// come first.
constexpr double kClearlyBetter = 0.5;

// `typed` is the part of the input that the candidate stands for: the whole input for a sentence,
// just its own letters for a first word offered alone.
CandidateEntry lane_entry(std::string text, double score, std::string_view typed,
                          const std::vector<size_t>& boundaries, bool begins_english,
                          bool ends_english) {
  Candidate candidate;
  candidate.text = std::move(text);
  candidate.source = CandidateSource::english;
  candidate.kind = kSentence;
  candidate.code = candidate.input_code = typed;
  // A score of -23.0256 becomes -23026. The upper bound of -1 keeps the value negative even if the
  // score rounds to 0 or is above it.
  candidate.model_value = std::min<int64_t>(std::llround(score * 1000), -1);
  CandidateEntry entry = make_text_candidate_entry(std::move(candidate), typed.size());
  // Refers into `entry`, so the fields are set before the entry is handed on.
  TextSelectionAction& action = *entry.text_action();
  action.boundaries = boundaries;
  action.space_before = begins_english;
  action.space_after = ends_english;
  return entry;
}

bool begins_english(const EnglishLaneSentence& sentence) {
  // Spans are added from left to right, so the first one is the earliest.
  return !sentence.english_spans.empty() && sentence.english_spans[0].first == 0;
}

CandidateEntry sentence_entry(const EnglishLaneSentence& sentence, const std::string& input) {
  return lane_entry(sentence.text, sentence.score, input, sentence.boundaries,
                    begins_english(sentence), sentence.final_english_length != 0);
}

// "he" or "is" alone could as well begin a Chinese word.
bool is_two_letter_word(const std::string& input, const EnglishLaneSentence& sentence) {
  return input.size() == 2 && !sentence.has_chinese && sentence.english_spans.size() == 1;
}

// The lane's word where it stands from `first` on.
std::vector<CandidateEntry>::iterator find_word(std::vector<CandidateEntry>& entries, size_t first,
                                                std::string_view word) {
  // Without a lead the word is empty and must match nothing. The size is checked because begin() +
  // first must not go past the end.
  if (word.empty() || entries.size() <= first) return entries.end();
  return std::find_if(entries.begin() + static_cast<ptrdiff_t>(first), entries.end(),
                      [&](const CandidateEntry& entry) {
                        // A candidate from another source may have the same text, so the source is
                        // compared too.
                        return entry.candidate.text == word &&
                               entry.candidate.source == CandidateSource::english;
                      });
}

void move_to_front(std::vector<CandidateEntry> entries, std::vector<CandidateEntry>& list) {
  list.insert(list.begin(), std::make_move_iterator(entries.begin()),
              std::make_move_iterator(entries.end()));
}

}  // namespace

bool same_words(std::string_view a, std::string_view b) {
  return english_word_code(a) == english_word_code(b);
}

// Scores are logarithms, so a lead of 0.5 means about 1.65 times as probable. With a margin of 2,
// a lead of 1 is enough for first place against a complete Chinese reading but is ambiguous
// against an unfinished one, and a lead of -3 makes a follower in both cases.
EnglishLanePlace english_lane_place(const EnglishLaneResult& result, double margin) {
  if (result.sentences.empty()) return EnglishLanePlace::none;
  if (!result.has_chinese) return EnglishLanePlace::first;
  const EnglishLaneSentence& best = result.sentences[0];
  const double lead = best.score - result.chinese_score;
  if (result.chinese_unfinished) {
    // A short word at the end may be the beginning of the next syllable.
    const bool short_end = best.final_english_length >= 2 && best.final_english_length <= 4;
    // A short word at the end only loses first place: with a large lead it falls through to the
    // last line and is ambiguous.
    if (lead > margin && !short_end) return EnglishLanePlace::first;
  } else if (lead > kClearlyBetter) {
    return EnglishLanePlace::first;
  }
  return lead < -margin ? EnglishLanePlace::follower : EnglishLanePlace::ambiguous;
}

EnglishLaneEntries english_lane_entries(const EnglishLaneResult& result, const std::string& input,
                                        const Config::EnglishConfig& english,
                                        const EnglishLexicon& lexicon, bool word_requested,
                                        bool offer_first_word,
                                        const std::function<bool(const std::string&)>& present,
                                        bool spaced) {
  EnglishLaneEntries lane;
  std::vector<EnglishLaneSentence> sentences = result.sentences;
  EnglishLanePlace place = english_lane_place(result, english.sentence_progress_margin);
  // The typed word has its place already, so readings that are English alone are dropped, and the
  // best of the rest may not claim a slot. This can leave no readings, hence the check below comes
  // after it.
  if (word_requested) {
    std::erase_if(sentences, [](const EnglishLaneSentence& s) { return !s.has_chinese; });
    place = EnglishLanePlace::follower;
  }
  if (sentences.empty()) return lane;
  const EnglishLaneSentence& first = sentences[0];
  // Only first place is lowered; a word that is a follower stays one.
  if (place == EnglishLanePlace::first && is_two_letter_word(input, first)) {
    place = EnglishLanePlace::ambiguous;
  }

  // An empty function means that nothing is present.
  const auto is_present = [&](const std::string& text) { return present && present(text); };
  // If the best reading is on the page already, there is no lead and the slot stays 0, but the
  // other readings are still offered.
  if (!is_present(first.text)) {
    if (place == EnglishLanePlace::follower) {
      lane.followers.push_back(sentence_entry(first, input));
    } else {
      lane.lead = sentence_entry(first, input);
      lane.slot =
          place == EnglishLanePlace::first ? 1 : std::max(english.sentence_ambiguous_position, 1);
    }
  }

  // For "applewoxihuan" this offers "apple" alone, for its five letters. The word must end before
  // the input does, or it would be the whole reading again.
  if (offer_first_word && begins_english(first) && first.english_spans[0].second < input.size()) {
    const std::string typed = input.substr(0, first.english_spans[0].second);
    std::string word;
    // The order matters: sentence_word fills `word`, which the next two checks read.
    if (lexicon.sentence_word(typed, &word, nullptr, spaced) && !is_present(word) &&
        (!lane.lead || lane.lead->candidate.text != word)) {
      lane.followers.push_back(
          lane_entry(std::move(word), first.score, typed, first.boundaries, true, true));
    }
  }
  for (size_t i = 1; i < sentences.size(); ++i) {
    if (!is_present(sentences[i].text))
      lane.followers.push_back(sentence_entry(sentences[i], input));
  }
  return lane;
}

std::optional<EnglishLaneEntries> english_lane_for_page(const std::string& input,
                                                        const Config& config,
                                                        const PinyinResourceSet* resources,
                                                        const Dict& dict, bool offer_first_word,
                                                        const TranslationResult& page,
                                                        const std::vector<SlotRequest>& requests) {
  const Config::EnglishConfig& english = config.english;
  // The null check has to come first, as the last condition uses the pointer.
  if (resources == nullptr || !english.mixed_in_sentence || !resources->index().has_spellings()) {
    return std::nullopt;
  }
  EnglishLaneOptions options;
  options.sentence_weight = english.sentence_weight;
  // Raised to 1 before the cast, because a negative setting would become a huge unsigned number.
  options.max_paths = static_cast<size_t>(std::max(english.sentence_max_paths, 1));
  // At least 1, because 0 would switch the deadline off.
  options.deadline_ms = static_cast<uint32_t>(std::max(english.sentence_deadline_ms, 1));
  options.shuangpin = resources->kind() == PinyinSchemeKind::shuangpin;
  options.spaced = config.english_spaced();
  if (!english_lane_input(input, options.shuangpin)) return std::nullopt;
  // The local pointer keeps the lexicon alive until the entries are made.
  const std::shared_ptr<const EnglishLexicon> lexicon = EnglishLexicon::shared();
  if (!lexicon) return std::nullopt;
  const EnglishLaneResult result = run_english_lane(input, *resources, dict, *lexicon, options);
  // Also the way out when the time was up, since the result is then empty.
  if (result.sentences.empty()) return std::nullopt;

  const bool word_requested =
      std::any_of(requests.begin(), requests.end(), [](const SlotRequest& request) {
        return request.priority == PlacementPriority::english_word;
      });
  // Looks at the requests as well as the page, because their entries are not on the page yet.
  // Texts that differ only in case or spaces count as the same.
  const auto present = [&](const std::string& text) {
    const auto same = [&](const CandidateEntry& entry) {
      return same_words(entry.candidate.text, text);
    };
    return std::any_of(page.entries.begin(), page.entries.end(), same) ||
           std::any_of(requests.begin(), requests.end(),
                       [&](const SlotRequest& request) { return same(request.entry); });
  };
  return english_lane_entries(result, input, english, *lexicon, word_requested, offer_first_word,
                              present, options.spaced);
}

SlotRequest english_lane_request(EnglishLaneEntries& lane) {
  SlotRequest request;
  request.position = lane.slot;
  request.priority = PlacementPriority::english_lane;
  if (lane.lead) request.entry = std::move(*lane.lead);
  // Moving the entry out leaves the optional with a value, so without the reset the lane would
  // still seem to have a lead.
  lane.lead.reset();
  return request;
}

void place_with_english_lane(std::vector<SlotRequest> requests, EnglishLaneEntries lane,
                             int32_t page_size, TranslationResult& page) {
  // Copied before the request takes the lead away, because the word is needed to find the entry
  // again after placing.
  std::string word;
  if (lane.lead) {
    word = lane.lead->candidate.text;
    requests.push_back(english_lane_request(lane));
  }
  std::vector<CandidateEntry>& entries = page.entries;
  place_slot_requests(std::move(requests), entries, 0);
  keep_followers_with_their_word(entries, word);

  std::vector<CandidateEntry> later;
  // With a page size of 5 and 7 entries, the last two move to `later`. A size of 0 or less means
  // no limit.
  if (page_size > 0 && entries.size() > static_cast<size_t>(page_size)) {
    const auto cut = entries.begin() + page_size;
    later.assign(std::make_move_iterator(cut), std::make_move_iterator(entries.end()));
    entries.erase(cut, entries.end());
  }
  std::move(lane.followers.begin(), lane.followers.end(), std::back_inserter(later));
  if (!later.empty()) {
    move_to_front(std::move(later), page.later_entries);
    // Counts at least one candidate beyond the page, to agree with the state has_more.
    page.extent.known_count =
        std::max(page.extent.known_count, static_cast<int32_t>(entries.size()) + 1);
    page.extent.state = ExtentState::has_more;
  }
  // Checked after the page is cut, so a lead that was pushed off the page does not change the
  // status.
  const bool shows_word =
      !word.empty() && std::any_of(entries.begin(), entries.end(),
                                   [&](auto& e) { return e.candidate.text == word; });
  if (page.status == TranslationStatus::nothing && shows_word) {
    page.status = TranslationStatus::partial;
  }
}

void keep_followers_with_their_word(std::vector<CandidateEntry>& entries, std::string_view word) {
  // The search starts at 1, so a lead in front of the whole page stays where it is.
  auto entry = find_word(entries, 1, word);
  if (entry == entries.end()) return;
  const auto behind = std::find_if_not(entry + 1, entries.end(), is_follower);
  // Followers belong to the entry before them, and a lead placed between would part them. The page
  // A, lead, f1, f2, B becomes A, f1, f2, lead, B; without followers behind the lead nothing
  // moves.
  std::rotate(entry, entry + 1, behind);
}

int32_t set_aside_english_lane(std::vector<CandidateEntry> followers, std::string_view word,
                               int32_t index, TranslationResult& page) {
  // With an index of 0 the lead is not looked for and keeps its place.
  if (index > 0) {
    const auto entry = find_word(page.entries, static_cast<size_t>(index), word);
    if (entry != page.entries.end()) {
      // The lead goes before the followers. Its entry is erased only after its content was moved
      // out.
      followers.insert(followers.begin(), std::move(*entry));
      page.entries.erase(entry);
    }
  }
  // Taken before the vector is moved away, and includes the lead if it was put in front.
  const auto count = static_cast<int32_t>(followers.size());
  move_to_front(std::move(followers), page.later_entries);
  return count;
}

}  // namespace mivora
