/*
 * Builds the candidate pages for input that starts in the u or v mode. `page` cuts a slice from a
 * list that `entries_for` keeps until the input or its revision changes. `make_entries` fills that
 * list in order: phrases first, then Latin-letter words spelled in full, then symbols, characters
 * or v results, with an English word put in between. Input must not be empty when the list is
 * made, which `page` ensures.
 */
#include "engine/pages/uv_pages.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <unordered_set>
#include <utility>

#include "engine/dict/dict.h"
#include "engine/pages/english_entries.h"
#include "engine/symbols/symbol_table.h"
#include "engine/translate/path_filters.h"
#include "engine/uv/u_mode_table.h"
#include "engine/uv/v_mode.h"

namespace mivora {
namespace {

constexpr int32_t kMostSymbols = 1000;
constexpr size_t kMostCharacters = 500;  // of the u mode

CandidateEntry make_entry(std::string text, const std::string& input, CandidateSource source) {
  Candidate candidate;
  candidate.text = std::move(text);
  candidate.source = source;
  // The code is the whole input including the mode letter, and choosing the entry uses up all of
  // it.
  candidate.code = candidate.input_code = input;
  return make_text_candidate_entry(std::move(candidate), input.size());
}

// Choosing one continues in the symbol mode.
std::vector<CandidateEntry> all_symbol_categories(const SymbolTable& symbols) {
  std::vector<CandidateEntry> entries;
  TranslationRequest request;
  request.page_size = kMostSymbols;
  TranslationResult page;
  // The number gathered so far is the next offset. An empty page ends the loop even if the table
  // still reports more, since the offset would no longer advance.
  do {  // the table gives a few at a time
    request.offset = static_cast<int32_t>(entries.size());
    page = symbols.translate(request, {});
    std::move(page.entries.begin(), page.entries.end(), std::back_inserter(entries));
  } while (!page.entries.empty() && page.extent.state == ExtentState::has_more);
  return entries;
}

std::vector<UvCandidate> symbols_of(const SymbolTable& symbols, std::string code) {
  // The other names are swapped only when the whole code equals one of them: typing uuxh leaves xh
  // here, which is looked up as sz.
  constexpr std::pair<std::string_view, std::string_view> kOtherNames[] = {
      {"xh", "sz"}, {"zm", "xl"}, {"jh", "ts"}};
  for (const auto& [other, name] : kOtherNames) {
    if (code == other) {
      code = name;
      break;
    }
  }
  std::vector<UvCandidate> found;
  for (Candidate& symbol : symbols.translate_page(code, 0, kMostSymbols, 0, {}).candidates) {
    found.push_back({std::move(symbol.text), {}});
  }
  return found;
}

}  // namespace

TranslationResult UvPages::page(const CompositionState& state, int page, int offset) {
  TranslationResult result;
  result.page = page;
  result.page_size = setup_.runtime->config.page_size;
  // An offset below 1 is worked out from the page number: page 2 with a page size of 5 starts at
  // 10.
  result.offset = offset < 1 ? page * result.page_size : offset;
  if (state.input.empty()) return result;

  const std::vector<CandidateEntry>& entries = entries_for(state);
  const auto count = static_cast<int32_t>(entries.size());
  // The start is held inside the list, so an offset past the end gives an empty page and not a
  // range out of bounds.
  const int32_t first = std::clamp(result.offset, 0, count);
  const int32_t last = first + std::min(result.page_size, count - first);
  result.entries.assign(entries.begin() + first, entries.begin() + last);
  // The reported count is never below the requested offset: 12 entries with offset 20 report 20
  // and exhausted.
  result.extent = {std::max(count, result.offset),
                   last < count ? ExtentState::has_more : ExtentState::exhausted};
  if (!result.entries.empty()) {
    result.highlight = 0;
    result.letters_choose =
        state.input.front() == 'v' && v_mode_letters_choose(state.input.substr(1));
  }
  return result;
}

// An empty `input_` makes the next page build its list anew, because `page` returns before the
// lookup when the input is empty.
void UvPages::clear() {
  input_.clear();
  entries_ = {};
}

// The reference points into `entries_` and holds only until the next rebuild or `clear`. The
// revision is compared too, as the same letters may come back in a later state of the composition.
const std::vector<CandidateEntry>& UvPages::entries_for(const CompositionState& state) {
  if (state.input != input_ || state.revision != revision_) {
    entries_ = make_entries(state);
    input_ = state.input;
    revision_ = state.revision;
  }
  return entries_;
}

std::vector<CandidateEntry> UvPages::make_entries(const CompositionState& state) {
  const std::string& input = state.input;
  const std::string rest = input.substr(1);
  std::vector<CandidateEntry> entries;  // codes of the user's own come first
  for (SlotRequest& request :
       phrases_.requests(input, state.revision, setup_.runtime->config, false)) {
    entries.push_back(std::move(request.entry));
  }

  const SymbolTable* symbols = setup_.runtime->symbols.get();
  std::vector<UvCandidate> found;
  if (input.front() == 'v') {
    found = v_mode_candidates(rest);
  } else if (rest == "u") {
    if (symbols) std::ranges::move(all_symbol_categories(*symbols), std::back_inserter(entries));
    return entries;
  } else if (rest.starts_with('u')) {
    if (symbols) found = symbols_of(*symbols, rest.substr(1));
  } else if (const std::shared_ptr<const UModeTable> table = UModeTable::shared()) {
    found = u_mode_candidates(*table, rest, kMostCharacters);
  }

  const size_t phrases = entries.size();
  std::vector<CandidateEntry> letter_words = letter_words_spelled_in_full(input, 3);
  // The English word goes behind the letter words, or behind the first other result if there are
  // none. Two phrases and no letter words give place 3; two phrases and two letter words give
  // place 4.
  const size_t word_place = phrases + std::max<size_t>(letter_words.size(), 1);
  std::move(letter_words.begin(), letter_words.end(), std::back_inserter(entries));
  for (UvCandidate& candidate : found) {
    entries.push_back(make_entry(std::move(candidate.text), input, CandidateSource::symbol));
    entries.back().comment = std::move(candidate.comment);
  }
  if (input.size() > 1) {
    if (std::optional<SlotRequest> word = english_word_request(input, {}, setup_)) {
      // With nothing found the computed place may lie one past the end, so it is held to the size
      // of the list.
      const size_t place = std::min(word_place, entries.size());
      entries.insert(entries.begin() + static_cast<ptrdiff_t>(place), std::move(word->entry));
    }
  }
  return entries;
}

// Words like U盘, whose first letter would otherwise always start the mode.
std::vector<CandidateEntry> UvPages::letter_words_spelled_in_full(const std::string& input,
                                                                  int limit) const {
  const std::shared_ptr<const PinyinResourceSet> pinyin = setup_.pinyin();
  const bool offered =
      setup_.method_for(TypingSetup::scheme_for_mode(setup_.input_mode)).letter_words;
  // A null `pinyin` also covers a missing runtime, so the dictionary may be used below.
  if (!pinyin || limit <= 0 || !offered) return {};

  const Dict& dict = *setup_.runtime->pinyin_dict;
  std::vector<Candidate> words;
  for (const SegmentedPath& path : pinyin->segment(input, nullptr, {.with_details = true}).paths) {
    // A path must use all the letters and contain a unit that is a plain letter; ordinary pinyin
    // readings are left out.
    if (!pinyin_internal::path_consumes_entire_input(input, path) ||
        !pinyin_internal::path_has_letter_unit(path)) {
      continue;
    }
    std::vector<uint32_t> ids;
    for (const std::string& unit : path.syllables) ids.push_back(dict.syllable_to_id(unit));
    // One unit without an id rules out the whole path, since the lookup needs an id for each of
    // them.
    if (std::find(ids.begin(), ids.end(), Dict::kUnknownSyllable) != ids.end()) continue;
    for (Candidate& word : dict.lookup_by_ids(ids, limit, nullptr, nullptr, true)) {
      words.push_back(std::move(word));
    }
  }
  dict.filter_disabled_system_candidates(&words);
  // Words of several paths are merged by weight. The sort is stable, so equal weights keep the
  // order of the paths.
  std::stable_sort(words.begin(), words.end(),
                   [](const Candidate& a, const Candidate& b) { return a.weight > b.weight; });

  std::vector<CandidateEntry> entries;
  std::unordered_set<std::string> seen;
  for (Candidate& word : words) {
    // The limit counts distinct texts. As duplicates are dropped after sorting, the copy with the
    // highest weight is the one that stays.
    if (entries.size() == static_cast<size_t>(limit)) break;
    if (!seen.insert(word.text).second) continue;
    word.source = CandidateSource::pinyin;
    word.code = word.input_code = input;
    entries.push_back(make_text_candidate_entry(std::move(word), input.size()));
  }
  return entries;
}

}  // namespace mivora
