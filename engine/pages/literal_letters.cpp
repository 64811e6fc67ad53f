// Pages for input with capitals in it: "woaiUSA" offers 我爱USA.

#include <algorithm>
#include <iterator>
#include <string_view>
#include <utility>

#include "engine/english/english_lexicon.h"
#include "engine/pages/aux_input.h"
#include "engine/pages/page_assembly.h"
#include "engine/pages/page_entries.h"
#include "engine/pages/page_maker.h"
#include "engine/spelling/pinyin_resource_set.h"
#include "engine/translate/path_filters.h"
#include "engine/translate/query_scratch.h"
#include "platform/ascii.h"

namespace mivora {
namespace {

using kolva::platform::is_ascii_capital;

CandidateEntry literal_letters_entry(std::string text, size_t consumed) {
  Candidate candidate;
  candidate.text = std::move(text);
  candidate.source = CandidateSource::other;
  candidate.kind = kSentence;
  candidate.literal = true;
  return make_text_candidate_entry(std::move(candidate), consumed);
}

// The page's first text for exactly that many typed bytes.
const Candidate* best_for(const TranslationResult& page, size_t consumed) {
  const auto found =
      std::find_if(page.entries.begin(), page.entries.end(),
                   [consumed](const auto& entry) { return selects_whole_input(entry, consumed); });
  return found == page.entries.end() ? nullptr : &found->candidate;
}

void append_candidate(const Candidate& candidate, SpacedText& out) {
  const bool english = english_candidate_text(candidate);
  out.append(candidate.text, english, english);
}

void insert_literal(CandidateEntry entry, bool first, int32_t page_size, TranslationResult& page) {
  ++page.extent.known_count;
  if (page.entries.size() >= static_cast<size_t>(page_size)) {
    cut_to_later_entries(static_cast<size_t>(page_size) - 1, page);
    page.extent.state = ExtentState::has_more;
  }
  page.entries.insert(first ? page.entries.begin() : page.entries.end(), std::move(entry));
}

struct Stretch {
  size_t start = std::string_view::npos;
  size_t length = 0;
};

bool reads_as_pinyin(const PinyinResourceSet* pinyin, std::string_view letters) {
  if (letters.empty()) return true;
  if (pinyin == nullptr) return false;
  const std::string input(letters);
  const SegmentResult found = pinyin->segment(input, nullptr, {.with_details = true});
  return std::any_of(found.paths.begin(), found.paths.end(), [&input](const SegmentedPath& path) {
    return pinyin_internal::path_consumes_entire_input(input, path) &&
           !pinyin_internal::path_has_letter_unit(path);
  });
}

// The English word around the first capital: written as we know it, like "iPhone", or
// with its first letter alone in capitals, like "Hello". The longest one behind which
// the letters can be read.
Stretch english_word_at_capital(std::string_view letters, const PinyinResourceSet* pinyin) {
  constexpr size_t kMostBefore = 4;
  constexpr size_t kShortest = 3;  // "Up" in "Upan" is none
  constexpr size_t kLongest = 40;
  const std::shared_ptr<const EnglishLexicon> lexicon = EnglishLexicon::shared();
  const size_t capital =
      std::find_if(letters.begin(), letters.end(), is_ascii_capital) - letters.begin();
  if (lexicon == nullptr || capital == letters.size()) return {};
  Stretch unread;
  for (size_t start = capital - std::min(capital, kMostBefore); start <= capital; ++start) {
    for (size_t length = std::min(letters.size() - start, kLongest);
         length >= kShortest && start + length > capital; --length) {
      const std::string_view typed = letters.substr(start, length);
      const std::string code = english_word_code(typed);
      std::string text;
      if (code.size() != length || !lexicon->sentence_word(code, &text, nullptr, false)) continue;
      const bool capitalised =
          start == capital && std::none_of(typed.begin() + 1, typed.end(), is_ascii_capital);
      if (text != typed && !capitalised) continue;
      std::string_view rest = letters.substr(start + length);
      rest =
          rest.substr(0, std::find_if(rest.begin(), rest.end(), is_ascii_capital) - rest.begin());
      if (reads_as_pinyin(pinyin, rest)) return {start, length};
      if (unread.length == 0) unread = {start, length};
    }
  }
  return unread;
}

}  // namespace

TranslationResult PageMaker::translate_literal_letters(const CompositionState& state,
                                                       const PageRequest& request) {
  PageRequest inner = request;
  inner.among_capitals = true;
  const std::string& input = state.input;
  const int32_t page_size = setup_.runtime->config.page_size;
  const size_t capitals =
      std::find_if(input.begin(), input.end(), is_ascii_capital) - input.begin();
  const bool first_page = request.first_page();
  TranslationResult result;
  if (capitals == 0) {
    result.page = request.page;
    result.offset = request.offset;
    result.page_size = page_size;
    if (first_page) {
      result.entries.push_back(literal_letters_entry(input.substr(0, 1), 1));
      result.highlight = 0;
    }
    result.extent.known_count = request.offset + static_cast<int32_t>(result.entries.size());
    return result;
  }

  SpacedText text{.spacing = {.enabled = request.words_spaced, .edge = {}}, .text = {}};
  CompositionState read;
  size_t split = 0;
  if (uppercase_aux_state(setup_.runtime->config, state, &read, &split)) {
    result = translate_composition(read, inner);
    // Choosing a word takes the capitals that selected it along.
    for (std::vector<CandidateEntry>* entries : {&result.entries, &result.later_entries}) {
      for (CandidateEntry& entry : *entries) {
        if (selects_whole_input(entry, split)) entry.text_action()->consumed = input.size();
      }
    }
    result.sentence = false;
    if (first_page && result.status != TranslationStatus::nothing) {
      append_literal_letters(text, state.scheme, input, request.deadline);
      insert_literal(literal_letters_entry(text.text, input.size()), false, page_size, result);
    }
    return result;
  }

  const Stretch word = english_word_at_capital(input, setup_.pinyin().get());
  const size_t front = word.start == 0 ? capitals : std::min(capitals, word.start);
  read = state;
  if (!read.set_active_input(input.substr(0, front), std::min(front, state.cursor))) {
    return result;
  }
  result = translate_composition(read, inner);
  result.sentence = false;
  if (first_page && result.status != TranslationStatus::nothing) {
    const Candidate* best = word.start == 0 ? nullptr : best_for(result, front);
    if (best != nullptr) append_candidate(*best, text);
    append_literal_letters(text, state.scheme,
                           std::string_view(input).substr(best != nullptr ? front : 0),
                           request.deadline);
    insert_literal(literal_letters_entry(text.text, input.size()), true, page_size, result);
    result.highlight = 0;
    result.literal_page = false;
  }
  return result;
}

// Capitals and the English words around them stay as they are; everything between
// them becomes the best word for it.
void PageMaker::append_literal_letters(SpacedText& out, CompositionScheme scheme,
                                       std::string_view letters, const QueryDeadline& deadline) {
  while (!letters.empty()) {
    const Stretch word = english_word_at_capital(letters, setup_.pinyin().get());
    const bool english = word.start == 0;
    const bool capitals = is_ascii_capital(letters.front());
    const size_t same_case =
        std::find_if(letters.begin(), letters.end(),
                     [capitals](char c) { return is_ascii_capital(c) != capitals; }) -
        letters.begin();
    const std::string run(
        letters.substr(0, english ? word.length : std::min(same_case, word.start)));
    letters.remove_prefix(run.size());
    if (english || capitals) {
      out.append(run, true, true);
      continue;
    }
    const QueryBudget budget = typing_budget(run.size(), deadline);
    scratch_->clear();
    TranslationRequest asked;
    asked.scheme = scheme;
    asked.input = run;
    asked.page_size = setup_.runtime->config.page_size;
    asked.trace = trace;
    asked.budget = &budget;
    asked.scratch = scratch_.get();
    const TranslationResult page = translator_->translate(asked);
    if (const Candidate* best = best_for(page, run.size())) {
      append_candidate(*best, out);
    } else {
      out.append_as_typed(run);
    }
  }
}

}  // namespace mivora
