#pragma once

// One candidate, and the candidate on a page with what choosing it does. Plain
// values: no lock, no reference back into the engine.

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace mivora {

enum class CandidateSource : int32_t { pinyin = 0, wubi = 1, symbol = 2, english = 3, other = 4 };

enum class CompositionScheme : int32_t { pinyin = 0, wubi = 1, symbol = 2, english = 3, uv = 4 };

// How a candidate was made. Candidates of any kind but `word` compare by score
// alone; a sentence is learned as a sentence, never as a word.
enum CandidateKind : int32_t {
  kWord = 0,         // system dictionary or word list
  kUserWord = 1,     // the user's own lexicon
  kLearnedWord = 2,  // offered from learned preferences
  kShortCode = 3,    // the index of short codes
  kSentence = 4,     // composed, a learned sentence, or the typed letters
};

struct Candidate {
  std::string text;
  std::string comment;
  int32_t score = 0;  // higher ranks first
  CandidateSource source = CandidateSource::pinyin;
  std::string code;
  std::string syllables;  // "ni:hao"; empty without a reading
  int32_t kind = kWord;
  int32_t weight = 0;       // the dictionary's frequency weight
  int64_t model_value = 0;  // composition score, for the models
  std::string input_code;   // learned and ordered under this; empty: the typed input
  bool recommended = false;
  bool recommended_by_plugin = false;
  bool learned = false;  // a learned preference placed it
  bool pinned = false;   // the manual order placed it
  bool literal = false;  // the typed letters themselves
  bool bridged = false;  // found through a shuangpin input's full-pinyin readings
  std::string gloss;
};

// One reading under which a chosen text can be learned.
struct CandidateCanonicalVariant {
  int32_t source = 0;
  int32_t kind = 0;
  std::string input_code;
  std::string code;
  std::string syllables;
  int32_t score = 0;
  int32_t weight = 0;
  int32_t learning_store = 0;  // 1 pinyin, 2 wubi, 0 none
};

// Confirms the first `consumed` bytes of the active input with a text.
struct TextSelectionAction {
  std::string text;
  size_t consumed = 0;
  std::vector<CandidateCanonicalVariant> variants;
  size_t variant_index = 0;                 // the variant that a commit learns
  std::vector<size_t> boundaries;           // where syllables start in the input, 0 left out
  std::vector<size_t> corrected_positions;  // bytes that a typing correction changed
  bool space_before = false;
  bool space_after = false;
};

// Turns the active input into another input.
struct ReplaceActiveInputAction {
  CompositionScheme scheme = CompositionScheme::pinyin;
  std::string input;  // ASCII
  size_t cursor = 0;
};

struct CandidateEntry {
  Candidate candidate;
  std::string comment;  // what is shown; starts as the candidate's own
  std::variant<TextSelectionAction, ReplaceActiveInputAction> action;

  TextSelectionAction* text_action() { return std::get_if<TextSelectionAction>(&action); }
  const TextSelectionAction* text_action() const {
    return std::get_if<TextSelectionAction>(&action);
  }
};

enum class ExtentState : int32_t { exhausted = 0, has_more = 1, indeterminate = 2 };

// How many candidates are known, and whether more follow.
struct CandidateExtent {
  int32_t known_count = 0;
  ExtentState state = ExtentState::exhausted;
};

struct CandidatePage {
  int32_t page = 0;
  int32_t offset = 0;  // candidates before this page
  int32_t page_size = 9;
  CandidateExtent extent;
  bool extent_complete = true;
  int32_t highlight = -1;
  std::vector<Candidate> candidates;
};

// English text gets spaces between itself and its neighbours.
bool english_candidate_text(const Candidate& candidate);

CandidateEntry make_text_candidate_entry(Candidate candidate, size_t consumed,
                                         std::string_view input_code_override = {});

}  // namespace mivora
