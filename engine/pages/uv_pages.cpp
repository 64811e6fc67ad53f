// The pages of the u and v modes, and the categories of date and time behind "/".

#include <algorithm>
#include <iterator>
#include <string>
#include <unordered_set>
#include <utility>

#include "engine/dict/dict.h"
#include "engine/input/engine.h"
#include "engine/input/symbol_table.h"
#include "engine/phrases/time_phrases.h"
#include "engine/translate/path_filters.h"
#include "engine/uv/u_mode_table.h"
#include "engine/uv/v_mode.h"

namespace mivora {
namespace {

constexpr int32_t kMostSymbols = 1000;

CandidateEntry make_entry(std::string text, const std::string& input, CandidateSource source) {
  Candidate candidate;
  candidate.text = std::move(text);
  candidate.source = source;
  candidate.code = candidate.input_code = input;
  return make_text_candidate_entry(std::move(candidate), input.size());
}

// Choosing one continues in the symbol mode.
std::vector<CandidateEntry> all_symbol_categories(const SymbolTable& symbols) {
  std::vector<CandidateEntry> entries;
  TranslationRequest request;
  request.page_size = kMostSymbols;
  TranslationResult page;
  do {  // the table gives a few at a time
    request.offset = static_cast<int32_t>(entries.size());
    page = symbols.translate(request, {});
    std::move(page.entries.begin(), page.entries.end(), std::back_inserter(entries));
  } while (!page.entries.empty() && page.extent.state == ExtentState::has_more);
  return entries;
}

std::vector<UvCandidate> symbols_of(const SymbolTable& symbols, std::string code) {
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

TranslationResult Engine::translate_uv_mode(const std::string& input, int page, int offset) {
  TranslationResult result;
  result.page = page;
  result.page_size = runtime_state_->config.page_size;
  result.offset = offset < 1 ? page * result.page_size : offset;
  if (input.empty()) return result;

  const std::vector<CandidateEntry>& entries = uv_mode_entries(input);
  const auto count = static_cast<int32_t>(entries.size());
  const int32_t first = std::clamp(result.offset, 0, count);
  const int32_t last = first + std::min(result.page_size, count - first);
  result.entries.assign(entries.begin() + first, entries.begin() + last);
  result.extent = {std::max(count, result.offset),
                   last < count ? ExtentState::has_more : ExtentState::exhausted};
  if (!result.entries.empty()) {
    result.highlight = 0;
    result.letters_choose = input.front() == 'v' && v_mode_letters_choose(input.substr(1));
  }
  return result;
}

const std::vector<CandidateEntry>& Engine::uv_mode_entries(const std::string& input) {
  const std::string typed = input + ' ' + std::to_string(context_.composition.revision);
  if (typed == uv_input_) return uv_entries_;
  uv_input_ = typed;
  uv_entries_.clear();
  const std::string rest = input.substr(1);
  const SymbolTable* symbols = runtime_state_->symbols.get();

  std::vector<UvCandidate> found;
  if (input.front() == 'v') {
    found = v_mode_candidates(rest);
  } else if (rest == "u") {
    if (symbols) uv_entries_ = all_symbol_categories(*symbols);
    return uv_entries_;
  } else if (rest.starts_with('u')) {
    if (symbols) found = symbols_of(*symbols, rest.substr(1));
  } else if (const std::shared_ptr<const UModeTable> table = UModeTable::shared()) {
    found = u_mode_candidates(*table, rest, 500);
  }

  uv_entries_ = letter_words_spelled_in_full(input, 3);
  const size_t letter_words = uv_entries_.size();
  for (UvCandidate& candidate : found) {
    uv_entries_.push_back(make_entry(std::move(candidate.text), input, CandidateSource::symbol));
    uv_entries_.back().comment = std::move(candidate.comment);
  }
  CandidateEntry word;
  int32_t position = 1;
  if (input.size() > 1 && english_candidate(input, {}, &word, &position)) {
    const size_t place = std::min(std::max<size_t>(letter_words, 1), uv_entries_.size());
    uv_entries_.insert(uv_entries_.begin() + static_cast<ptrdiff_t>(place), std::move(word));
  }
  std::vector<CandidateEntry> phrases;  // codes of the user's own come first
  for (SlotRequest& request : phrase_requests(input, false)) {
    phrases.push_back(std::move(request.entry));
  }
  uv_entries_.insert(uv_entries_.begin(), std::make_move_iterator(phrases.begin()),
                     std::make_move_iterator(phrases.end()));
  return uv_entries_;
}

// Words like U盘, whose first letter would otherwise always start the mode.
std::vector<CandidateEntry> Engine::letter_words_spelled_in_full(const std::string& input,
                                                                 int limit) {
  const PinyinResourceSet* pinyin = active_pinyin_resources();
  const bool offered = method_traits_for(scheme_for_mode(input_mode_)).letter_words;
  if (!pinyin || limit <= 0 || !offered) return {};

  const Dict& dict = *runtime_state_->pinyin_dict;
  std::vector<Candidate> words;
  for (const SegmentedPath& path : pinyin->segment(input, nullptr, {.with_details = true}).paths) {
    if (!pinyin_internal::path_consumes_entire_input(input, path) ||
        !pinyin_internal::path_has_letter_unit(path)) {
      continue;
    }
    std::vector<uint32_t> ids;
    for (const std::string& unit : path.syllables) ids.push_back(dict.syllable_to_id(unit));
    if (std::find(ids.begin(), ids.end(), Dict::kUnknownSyllable) != ids.end()) continue;
    for (Candidate& word : dict.lookup_by_ids(ids, limit, nullptr, nullptr, true)) {
      words.push_back(std::move(word));
    }
  }
  dict.filter_disabled_system_candidates(&words);
  std::stable_sort(words.begin(), words.end(),
                   [](const Candidate& a, const Candidate& b) { return a.weight > b.weight; });

  std::vector<CandidateEntry> entries;
  std::unordered_set<std::string> seen;
  for (Candidate& word : words) {
    if (entries.size() == static_cast<size_t>(limit)) break;
    if (!seen.insert(word.text).second) continue;
    word.source = CandidateSource::pinyin;
    word.code = word.input_code = input;
    entries.push_back(make_text_candidate_entry(std::move(word), input.size()));
  }
  return entries;
}

std::vector<SymbolCategory> Engine::time_symbol_categories(const std::string& input) {
  const std::tm& time = phrase_time(input);
  return {{"rq", "日期", builtin_time_phrases(BuiltinTime::date, time)},
          {"sj", "时间", builtin_time_phrases(BuiltinTime::time, time)},
          {"xq", "星期", builtin_time_phrases(BuiltinTime::weekday, time)}};
}

}  // namespace mivora
