// What a first page offers beside the translator's candidates: phrases, an English
// word, emoji and readings with English words in them.

#include <algorithm>
#include <iterator>
#include <unordered_set>
#include <utility>

#include "engine/candidates/candidate_list.h"
#include "engine/english/english_lane_entries.h"
#include "engine/input/engine.h"
#include "engine/pages/page_assembly.h"
#include "engine/phrases/custom_phrases.h"
#include "engine/phrases/time_phrases.h"
#include "engine/translate/page_cutting.h"
#include "platform/system_facts.h"

namespace mivora {
namespace {

constexpr size_t kMostPhrases = 99;    // of one code; a page has nine places for them
constexpr size_t kLongestShown = 252;  // bytes, without the dots behind them

// The first line, or as much of it as a candidate can show.
std::string shown_beginning(const std::string& text) {
  size_t end = std::min(text.find('\n'), text.size());
  if (end > kLongestShown) {
    end = kLongestShown;
    while (end > 0 && (text[end] & 0xC0) == 0x80) --end;
  }
  return end == text.size() ? text : text.substr(0, end) + "…";
}

// What is shown of a phrase is its beginning; all of it is committed.
SlotRequest phrase_request(const std::string& code, size_t input_length, const std::string& text,
                           int32_t position, PlacementPriority priority) {
  Candidate candidate;
  candidate.source = CandidateSource::other;
  candidate.code = candidate.input_code = code;
  candidate.text = shown_beginning(text);

  SlotRequest request{.position = position, .priority = priority};
  request.entry = make_text_candidate_entry(std::move(candidate), input_length);
  std::string& committed = request.entry.text_action()->text;
  committed.clear();
  for (const char c : text) {
    if (c == '\n') committed += '\r';
    committed += c;
  }
  return request;
}

bool builtin_time_enabled(BuiltinTime kind, const Config& settings) {
  switch (kind) {
    case BuiltinTime::date:
      return settings.builtin_date;
    case BuiltinTime::time:
      return settings.builtin_time;
    case BuiltinTime::weekday:
      return settings.builtin_week;
    case BuiltinTime::none:
      break;
  }
  return false;
}

// Places the requests; what the page cannot hold waits for the later pages.
void place_on_page(std::vector<SlotRequest> requests, PageAssembly& work) {
  TranslationResult& page = work.page;
  place_slot_requests(std::move(requests), page.entries, 0);
  page.extent.known_count = std::max(page.extent.known_count, work.entry_count());
  if (!work.full_first || work.entry_count() <= work.page_size()) return;
  cut_to_later_entries(static_cast<size_t>(work.page_size()), page);
  page.extent.state = ExtentState::has_more;
}

}  // namespace

// The time is taken once for what is typed, so that its phrases stay as they are while
// somebody looks at them. The same letters typed again have a time of their own.
const std::tm& Engine::phrase_time(const std::string& input) {
  const std::string typed = input + ' ' + std::to_string(context_.composition.revision);
  if (typed != phrase_time_input_) {
    phrase_time_ = kolva::platform::local_time(
        static_cast<int64_t>(kolva::platform::unix_time_ns() / 1'000'000'000));
    phrase_time_input_ = typed;
  }
  return phrase_time_;
}

std::vector<SlotRequest> Engine::phrase_requests(const std::string& input, bool builtin_allowed) {
  std::vector<SlotRequest> requests;
  const Config& settings = runtime_state_->config;
  std::string code = input;
  std::erase(code, '\'');
  if (!settings.phrases_enable || !is_valid_custom_phrase_code(code)) return requests;

  const std::shared_ptr<const CustomPhraseTable> table = CustomPhraseTable::shared();
  const std::vector<CustomPhrase>* own = table ? table->lookup(code) : nullptr;
  if (own && !own->empty()) {
    const std::tm& time = phrase_time(input);
    for (const CustomPhrase& phrase : *own) {
      if (requests.size() == kMostPhrases) break;
      requests.push_back(phrase_request(code, input.size(), expand_custom_phrase(phrase.text, time),
                                        phrase.position, PlacementPriority::custom_phrase));
    }
    return requests;
  }
  const BuiltinTime kind = builtin_allowed ? builtin_time_for(code) : BuiltinTime::none;
  if (!builtin_time_enabled(kind, settings)) return requests;
  int32_t position = 2;
  for (const std::string& text : builtin_time_phrases(kind, phrase_time(input))) {
    requests.push_back(
        phrase_request(code, input.size(), text, position++, PlacementPriority::builtin_phrase));
  }
  return requests;
}

// Emoji join the page right behind their words. The first `marked` entries are a
// group that they don't break up. A limit of 0 cuts nothing.
void Engine::add_emoji_candidates(int limit, TranslationResult& result, int marked) {
  std::vector<CandidateEntry>& entries = result.entries;
  std::unordered_set<std::string> texts;
  for (const CandidateEntry& entry : entries) texts.insert(entry.candidate.text);
  const FollowerSource source = followers_of(texts);
  if (!source) return;

  std::vector<uint8_t> flags(entries.size());
  std::fill_n(flags.begin(), std::clamp(marked, 0, static_cast<int>(flags.size())), uint8_t{1});
  FollowerLayout layout{.page_size = runtime_state_->config.page_size};
  entries = lay_out_followers(std::move(entries), layout, source, false, &flags);
  const bool cut = limit > 0 && entries.size() > static_cast<size_t>(limit);
  if (cut) cut_to_later_entries(static_cast<size_t>(limit), result);
  if (!cut && layout.pending.empty()) return;
  result.extent.known_count =
      std::max(result.extent.known_count, static_cast<int32_t>(entries.size()) + 1);
  result.extent.state = ExtentState::has_more;
}

void Engine::add_first_page_extras(PageAssembly& work) {
  const std::string& input = work.input();
  TranslationResult& page = work.page;
  std::vector<SlotRequest> requests = phrase_requests(input, work.method.builtin_phrases);
  std::move(page.slot_requests.begin(), page.slot_requests.end(), std::back_inserter(requests));
  page.slot_requests.clear();
  SlotRequest word{.priority = PlacementPriority::english_word};
  if (work.method.english_word != 0 &&
      english_candidate(input, page, &word.entry, &word.position)) {
    requests.push_back(word);
  }
  if (work.full_first && work.method.emoji && !work.aux.active) {
    add_emoji_candidates(work.page_size(), page, 0);
  }

  std::optional<EnglishLaneEntries> lane;
  if (work.full_first && work.method.pinyin_family) {
    lane = english_lane_for_page(input, work.config, active_pinyin_resources(),
                                 *runtime_state_->pinyin_dict, partial_capability, page, requests);
  }
  if (work.aux.active) {
    place_extras_by_aux(work, std::move(requests), std::move(lane));
  } else if (lane) {
    if (requests.empty() && typed_text_due(work.state, page)) show_typed_text(input, page);
    place_with_english_lane(std::move(requests), std::move(*lane), work.page_size(), page);
  } else {
    place_on_page(std::move(requests), work);
  }
  keep_followers_with_their_word(page.entries, word.entry.candidate.text);
  if (page.highlight < 0 && !page.entries.empty()) page.highlight = 0;
}

// The entries that fit the typed aux code stay together at the top, and everything
// that joins the page goes to the part where it belongs.
void Engine::place_extras_by_aux(PageAssembly& work, std::vector<SlotRequest> requests,
                                 std::optional<EnglishLaneEntries> lane) {
  TranslationResult& page = work.page;
  const int32_t before = work.entry_count();
  int32_t matches = std::clamp(page.aux_match_count, 0, before);
  if (work.full_first && work.method.emoji) {
    add_emoji_candidates(0, page, work.aux.code.empty() ? 0 : matches);
  }
  auto fitting = page.entries.begin();
  for (; matches > 0 && fitting != page.entries.end(); ++fitting) matches -= !is_follower(*fitting);
  std::vector<CandidateEntry> head(std::make_move_iterator(page.entries.begin()),
                                   std::make_move_iterator(fitting));
  std::vector<CandidateEntry> rest(std::make_move_iterator(fitting),
                                   std::make_move_iterator(page.entries.end()));

  std::string lane_word;
  if (lane && lane->lead) {
    lane_word = lane->lead->candidate.text;
    requests.push_back(english_lane_request(*lane));
  }
  const auto misfits = std::stable_partition(
      requests.begin(), requests.end(),
      [&](const SlotRequest& request) { return work.fits_aux(request.entry); });
  place_slot_requests({requests.begin(), misfits}, head, 0);
  place_slot_requests({misfits, requests.end()}, rest, 0);
  keep_followers_with_their_word(head, lane_word);
  keep_followers_with_their_word(rest, lane_word);

  page.entries = std::move(head);
  std::move(rest.begin(), rest.end(), std::back_inserter(page.entries));
  int32_t known =
      std::max(work.entry_count(), page.extent.known_count + work.entry_count() - before);
  const int32_t room = work.full_first ? work.page_size() : 0;
  if (lane) known += set_aside_english_lane(std::move(lane->followers), lane_word, room, page);
  if (room > 0 && room < work.entry_count()) {
    cut_to_later_entries(static_cast<size_t>(room), page);
  }
  pinyin_internal::set_extent(std::max(known, work.entry_count()), work.entry_count(), &page);
}

}  // namespace mivora
