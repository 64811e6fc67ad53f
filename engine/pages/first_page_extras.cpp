// What a first page offers beside the translator's candidates: phrases, an English
// word, emoji and readings with English words in them.

#include <algorithm>
#include <iterator>
#include <unordered_set>
#include <utility>

#include "engine/candidates/candidate_list.h"
#include "engine/english/english_lane_entries.h"
#include "engine/pages/english_entries.h"
#include "engine/pages/followers.h"
#include "engine/pages/page_assembly.h"
#include "engine/pages/page_maker.h"
#include "engine/translate/page_cutting.h"

namespace mivora {
namespace {

// Places the requests; what the page cannot hold waits for the later pages.
void place_on_page(std::vector<SlotRequest> requests, PageAssembly& work) {
  TranslationResult& page = work.page;
  place_slot_requests(std::move(requests), page.entries, 0);
  // The placed requests may have made the page longer than the count it came with.
  page.extent.known_count = std::max(page.extent.known_count, work.entry_count());
  // Only a full first page is cut. With a page size of 5 and 7 entries, two are set aside and the
  // extent reports more.
  if (!work.full_first || work.entry_count() <= work.page_size()) return;
  cut_to_later_entries(static_cast<size_t>(work.page_size()), page);
  page.extent.state = ExtentState::has_more;
}

}  // namespace

// Emoji join the page right behind their words. The first `marked` entries are a
// group that they don't break up. A limit of 0 cuts nothing.
void PageMaker::add_emoji_candidates(int limit, TranslationResult& result, int marked) {
  std::vector<CandidateEntry>& entries = result.entries;
  std::unordered_set<std::string> texts;
  // Seeded with what the page already shows, so that an emoji standing there as a candidate is not
  // offered again. The source adds to this set through a reference.
  for (const CandidateEntry& entry : entries) texts.insert(entry.candidate.text);
  const FollowerSource source = emoji_source(setup_.runtime.get(), texts);
  if (!source) return;

  std::vector<uint8_t> flags(entries.size());
  // The clamp keeps the fill inside the flags when fewer entries exist than were marked.
  std::fill_n(flags.begin(), std::clamp(marked, 0, static_cast<int>(flags.size())), uint8_t{1});
  FollowerLayout layout{.page_size = setup_.runtime->config.page_size};
  entries = lay_out_followers(std::move(entries), layout, source, false, &flags);
  const bool cut = limit > 0 && entries.size() > static_cast<size_t>(limit);
  if (cut) cut_to_later_entries(static_cast<size_t>(limit), result);
  // Emoji still pending are not placed here; they only make the page report that more follows.
  if (!cut && layout.pending.empty()) return;
  // One more than the entries at hand is enough to announce a further page: 5 entries give a known
  // count of at least 6.
  result.extent.known_count =
      std::max(result.extent.known_count, static_cast<int32_t>(entries.size()) + 1);
  result.extent.state = ExtentState::has_more;
}

// Collects the requests first and places them last, because the English lane looks at the page and
// at the requests gathered so far. Emoji come in before the placing on the ordinary path, while
// input with an aux code leaves all placing to place_extras_by_aux.
void PageMaker::add_first_page_extras(PageAssembly& work) {
  const std::string& input = work.input();
  TranslationResult& page = work.page;
  std::vector<SlotRequest> requests =
      phrases_.requests(input, work.state.revision, work.config, work.method.builtin_phrases);
  for (SlotRequest& request : page.slot_requests) {
    // A request from the translator may name a place beyond this page; on a page of 5, position 9
    // becomes 5.
    request.position = std::min(request.position, work.page_size());
    requests.push_back(std::move(request));
  }
  page.slot_requests.clear();
  std::optional<SlotRequest> word;
  if (work.method.english_word != 0) word = english_word_request(input, page, setup_);
  if (word) requests.push_back(*word);
  // With an aux code active the emoji must wait until the matching group is known, so the other
  // path adds them.
  if (work.full_first && work.method.emoji && !work.aux.active) {
    add_emoji_candidates(work.page_size(), page, 0);
  }

  std::optional<EnglishLaneEntries> lane;
  if (work.full_first && work.method.pinyin_family) {
    lane = english_lane_for_page(input, work.config, setup_.pinyin().get(),
                                 *setup_.runtime->pinyin_dict, setup_.partial_capability, page,
                                 requests);
  }
  if (work.aux.active) {
    place_extras_by_aux(work, std::move(requests), std::move(lane));
  } else if (lane) {
    // The typed text is shown only if no phrase, translator request or English word asks for a
    // place.
    if (requests.empty() && typed_text_due(work.state, page)) show_typed_text(input, page);
    place_with_english_lane(std::move(requests), std::move(*lane), work.page_size(), page);
  } else {
    place_on_page(std::move(requests), work);
  }
  // Runs after the placing, since a request may have landed between a word and its emoji.
  keep_followers_with_their_word(page.entries, word ? word->entry.candidate.text : "");
  if (page.highlight < 0 && !page.entries.empty()) page.highlight = 0;
}

// The entries that fit the typed aux code stay together at the top, and everything
// that joins the page goes to the part where it belongs.
void PageMaker::place_extras_by_aux(PageAssembly& work, std::vector<SlotRequest> requests,
                                    std::optional<EnglishLaneEntries> lane) {
  TranslationResult& page = work.page;
  // Taken before anything joins, so that the number of additions can be worked out below.
  const int32_t before = work.entry_count();
  int32_t matches = std::clamp(page.aux_match_count, 0, before);
  if (work.full_first && work.method.emoji) {
    // A limit of 0 because the cut comes at the end, when the phrases and the lane have joined
    // too. Without a typed code there is no group to protect.
    add_emoji_candidates(0, page, work.aux.code.empty() ? 0 : matches);
  }
  auto fitting = page.entries.begin();
  // Followers are stepped over without counting. For two matches in the order word, emoji, word,
  // the head takes all three entries.
  for (; matches > 0 && fitting != page.entries.end(); ++fitting) matches -= !is_follower(*fitting);
  std::vector<CandidateEntry> head(std::make_move_iterator(page.entries.begin()),
                                   std::make_move_iterator(fitting));
  std::vector<CandidateEntry> rest(std::make_move_iterator(fitting),
                                   std::make_move_iterator(page.entries.end()));

  std::string lane_word;
  if (lane && lane->lead) {
    lane_word = lane->lead->candidate.text;
    // As a request, the lead of the lane goes through the same test against the aux code as the
    // phrases.
    requests.push_back(english_lane_request(*lane));
  }
  // Stable, so requests on the same side keep the order in which they were collected.
  const auto misfits = std::stable_partition(
      requests.begin(), requests.end(),
      [&](const SlotRequest& request) { return work.fits_aux(request.entry); });
  // Each part is filled on its own, so a request that does not fit the code cannot get in among
  // the matches.
  place_slot_requests({requests.begin(), misfits}, head, 0);
  place_slot_requests({misfits, requests.end()}, rest, 0);
  keep_followers_with_their_word(head, lane_word);
  keep_followers_with_their_word(rest, lane_word);

  page.entries = std::move(head);
  std::move(rest.begin(), rest.end(), std::back_inserter(page.entries));
  // What joined is added to the count the translator reported: 5 entries growing to 8 with 20
  // known gives 23.
  int32_t known =
      std::max(work.entry_count(), page.extent.known_count + work.entry_count() - before);
  // Zero stands for no cut, as the page is then not a full first page.
  const int32_t room = work.full_first ? work.page_size() : 0;
  if (lane) known += set_aside_english_lane(std::move(lane->followers), lane_word, room, page);
  if (room > 0 && room < work.entry_count()) {
    cut_to_later_entries(static_cast<size_t>(room), page);
  }
  // The entry count is read again after the cut, while the known count still includes what was set
  // aside.
  pinyin_internal::set_extent(std::max(known, work.entry_count()), work.entry_count(), &page);
}

}  // namespace mivora
