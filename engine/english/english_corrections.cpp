// Which words may mistyped letters have been meant for? An edit distance that
// knows the keyboard, and the search of the whole lexicon with it.

#include <algorithm>
#include <array>
#include <cstdlib>
#include <unordered_set>

#include "engine/english/english_lexicon.h"
#include "platform/ascii.h"

namespace mivora {
namespace {

constexpr float kNoMatch = 1e9F;

constexpr float kWrongLetter = 1.0F;
constexpr float kNeighbouringKey = 0.5F;
constexpr float kMissingLetter = 1.0F;
constexpr float kAdditionalLetter = 1.0F;
constexpr float kDoubledLetter = 0.5F;  // one of a pair too few or too many
constexpr float kSwappedLetters = 0.75F;
constexpr float kFirstLetter = 0.5F;     // on top: people rarely miss the first letter
constexpr float kUnfinishedWord = 0.5F;  // on top, for a word that goes on behind the letters

bool is_letter(char c) { return c >= 'a' && c <= 'z'; }

struct KeyPosition {
  int row;
  int quarters;  // of a key's width, from the left edge of the first row
};

KeyPosition key_position(char letter) {
  constexpr std::string_view rows[] = {"qwertyuiop", "asdfghjkl", "zxcvbnm"};
  constexpr int offsets[] = {0, 1, 3};
  for (int row = 0; row < 3; ++row) {
    const size_t at = rows[row].find(letter);
    if (at != std::string_view::npos) return {row, offsets[row] + 4 * static_cast<int>(at)};
  }
  return {};
}

float substitution_cost(char a, char b) {
  static const auto costs = [] {
    std::array<std::array<float, 26>, 26> table{};
    for (char x = 'a'; x <= 'z'; ++x) {
      for (char y = 'a'; y <= 'z'; ++y) {
        const KeyPosition p = key_position(x);
        const KeyPosition q = key_position(y);
        const bool near = std::abs(p.row - q.row) <= 1 && std::abs(p.quarters - q.quarters) <= 4;
        table[x - 'a'][y - 'a'] = x == y ? 0 : near ? kNeighbouringKey : kWrongLetter;
      }
    }
    return table;
  }();
  if (a == b) return 0;
  return is_letter(a) && is_letter(b) ? costs[a - 'a'][b - 'a'] : kWrongLetter;
}

// The table of the edit distance, a row for each letter of the word. Words that
// begin alike share their first rows.
class TypingCosts {
 public:
  explicit TypingCosts(std::string_view typed) : typed_(typed), width_(typed.size() + 1) {
    cells_.resize(width_);
    for (size_t j = 1; j < width_; ++j) cells_[j] = cells_[j - 1] + additional(j);
    lowest_ = {0};
    best_prefix_ = {kNoMatch};
  }

  // Fills row i >= 1; the rows before it must belong to the same word.
  void step_row(std::string_view word, size_t i) {
    if (lowest_.size() <= i) {
      cells_.resize((i + 1) * width_);
      lowest_.resize(i + 1);
      best_prefix_.resize(i + 1);
    }
    const char letter = word[i - 1];
    const char before = i > 1 ? word[i - 2] : '\0';
    const float first = i == 1 ? kFirstLetter : 0;
    const float missing = (letter == before ? kDoubledLetter : kMissingLetter) + first;
    float* row = &cells_[i * width_];
    const float* above = row - width_;
    row[0] = above[0] + missing;
    float lowest = row[0];
    for (size_t j = 1; j < width_; ++j) {
      const char typed = typed_[j - 1];
      float wrong = substitution_cost(letter, typed);
      if (j == 1 && wrong > 0) wrong += first;
      float cost = std::min({above[j] + missing, above[j - 1] + wrong, row[j - 1] + additional(j)});
      if (i > 1 && j > 1 && typed != letter && typed_[j - 2] == letter && typed == before) {
        cost = std::min(cost, above[j - 2 - width_] + kSwappedLetters);
      }
      row[j] = cost;
      lowest = std::min(lowest, cost);
    }
    lowest_[i] = lowest;
    best_prefix_[i] = std::min(i == 1 ? kNoMatch : best_prefix_[i - 1], whole(i));
  }

  // Of all typed letters against the word's first i letters, and against the best
  // beginning of these.
  float whole(size_t i) const { return cells_[(i + 1) * width_ - 1]; }
  float best_prefix(size_t i) const { return best_prefix_[i]; }
  // No longer word gets below the lowest cost of two rows in a row.
  bool hopeless(size_t i, float limit) const {
    return lowest_[i] > limit && lowest_[i - 1] > limit;
  }

 private:
  float additional(size_t j) const {
    if (j == 1) return kAdditionalLetter + kFirstLetter;
    return typed_[j - 1] == typed_[j - 2] ? kDoubledLetter : kAdditionalLetter;
  }

  std::string_view typed_;
  size_t width_;
  std::vector<float> cells_;
  std::vector<float> lowest_;
  std::vector<float> best_prefix_;
};

// The key spells the word: what is left out of it are apostrophes at most.
bool spelled_by_key(const EnglishLexicon::Entry& entry) {
  if (!std::all_of(entry.key.begin(), entry.key.end(), is_letter)) return false;
  std::string text = kolva::platform::ascii_lower(entry.text);
  std::erase(text, '\'');
  return text == entry.key;
}

}  // namespace

float english_correction_limit(size_t length) {
  if (length < 3) return 0;
  return length < 5 ? 1.0F : length < 8 ? 1.5F : 2.0F;
}

float english_typing_cost(std::string_view typed, std::string_view word, bool best_prefix) {
  TypingCosts costs(typed);
  for (size_t i = 1; i <= word.size(); ++i) costs.step_row(word, i);
  return best_prefix ? costs.best_prefix(word.size()) : costs.whole(word.size());
}

std::vector<EnglishWord> EnglishLexicon::corrections(std::string_view typed, int max_count,
                                                     int min_frequency,
                                                     bool allow_completions) const {
  const std::string letters = kolva::platform::ascii_lower(std::string(typed));
  if (letters.size() < 3 || max_count < 1 ||
      !std::all_of(letters.begin(), letters.end(), is_letter)) {
    return {};
  }
  const float limit = english_correction_limit(letters.size());

  struct Hit {
    float rank;
    float cost;
    const Entry* entry;
  };
  std::vector<Hit> hits;
  const auto offer = [&](const Entry& entry, float cost, bool completion) {
    if (cost <= 0 || cost > limit || entry.frequency < min_frequency || entry.extension) return;
    if (!spelled_by_key(entry)) return;
    if (completion) cost += kUnfinishedWord;
    hits.push_back({english_rank({{}, entry.frequency, false, cost, true}), cost, &entry});
  };

  TypingCosts costs(letters);
  std::string_view previous;
  size_t valid = 0;  // rows of `costs` that belong to `previous`
  for (Position entry = entries_.begin(); entry != entries_.end();) {
    const std::string_view key = entry->key;
    const size_t comparable = std::min({valid, key.size(), previous.size()});
    size_t row = std::mismatch(key.begin(), key.begin() + static_cast<ptrdiff_t>(comparable),
                               previous.begin())
                     .first -
                 key.begin();
    bool hopeless = false;
    while (row < key.size() && !hopeless) {
      costs.step_row(key, ++row);
      hopeless = costs.hopeless(row, limit);
    }
    previous = key;
    valid = row;
    if (!hopeless) {
      const float whole = costs.whole(row);
      if (whole <= limit) {
        offer(*entry, whole, false);
      } else if (allow_completions) {
        offer(*entry, costs.best_prefix(row), true);
      }
      ++entry;
      continue;
    }
    // Nothing that begins like this can fit any more.
    const std::string_view start = key.substr(0, row);
    const bool completes = allow_completions && costs.best_prefix(row) <= limit;
    while (entry != entries_.end() && entry->key.starts_with(start)) {
      if (completes) offer(*entry, costs.best_prefix(row), true);
      ++entry;
    }
  }

  std::sort(hits.begin(), hits.end(), [](const Hit& a, const Hit& b) {
    return a.rank != b.rank ? a.rank > b.rank : a.entry < b.entry;
  });
  std::vector<EnglishWord> words;
  std::unordered_set<std::string_view> texts;
  for (const Hit& hit : hits) {
    if (!texts.insert(hit.entry->text).second) continue;
    words.push_back({hit.entry->text, hit.entry->frequency, false, hit.cost, true});
    if (words.size() == static_cast<size_t>(max_count)) break;
  }
  return words;
}

}  // namespace mivora
