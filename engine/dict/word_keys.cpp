/*
 * Turns a word and its reading into the letter strings that can be typed for it, and rates how
 * well a typed key fits a word. make_spoken_word splits the reading into syllables, word_keys
 * builds the full and shortened keys from them, and key_prefixes cuts those keys into beginnings.
 * KeyScorer::score does not consult these keys: it lays the typed letters along the syllables
 * anew, so a new kind of shortening in abbreviations must also fit the rules there.
 */
#include "engine/dict/word_keys.h"

#include <algorithm>
#include <cmath>
#include <compare>
#include <initializer_list>
#include <numbers>
#include <set>

#include "engine/dict/reading.h"

namespace mivora {

namespace {

constexpr size_t kMaxAbbreviations = 8;
constexpr size_t kMaxAbbreviationLength = 16;
constexpr size_t kLongestSyllable = 6;

// Log scores of what was left out.
constexpr double kInitialOnly = std::numbers::ln2;
constexpr double kUnfinishedSyllable = 2.995732273553991;  // ln 20
// Marks a state that no path has reached; real log scores stay far above it, so a comparison with
// <= is enough.
constexpr double kUnreachable = -1e300;

// Scores: 500,000 for each unit of log score, in bands of 15 million.
constexpr double kScorePerLog = 500'000;
constexpr double kLogBase = 10;
constexpr int32_t kBandTop = 14'999'999;
constexpr int32_t kWholeWord = 60'000'000;
constexpr int32_t kDoubtfulWord = 45'000'000;
constexpr int32_t kBeginningOfWord = 30'000'000;
constexpr int32_t kRareCharacterWeight = 100;

// zh, ch and sh count as one initial.
size_t initial_length(std::string_view syllable) {
  return syllable.starts_with("zh") || syllable.starts_with("ch") || syllable.starts_with("sh") ? 2
                                                                                                : 1;
}

bool is_one_character(std::string_view text) {
  if (text.empty() || text.size() > 4) return false;
  // Bytes of the form 10xxxxxx continue a UTF-8 character, so one of them in each place behind the
  // first means a single character of up to four bytes.
  return std::all_of(text.begin() + 1, text.end(), [](char c) { return (c & 0xC0) == 0x80; });
}

// Some syllables in full or in part, and of the others the first letter.
std::set<std::string> abbreviations(const std::vector<std::string>& syllables) {
  constexpr size_t kFull = std::string::npos;
  std::set<std::string> keys;
  // Takes beginning[i] letters of syllable i and one letter of each syllable past the end of the
  // list. For zhong, guo, {kFull} gives zhongg and {1, kFull} gives zguo.
  const auto add = [&](std::initializer_list<size_t> beginning) {
    std::string key;
    for (size_t i = 0; i < syllables.size(); ++i) {
      key += syllables[i].substr(0, i < beginning.size() ? beginning.begin()[i] : 1);
    }
    keys.insert(std::move(key));
  };
  if (syllables.size() > 4) add({});
  add({kFull});
  // With two syllables this would only give the full letters again.
  if (syllables.size() > 2) add({kFull, kFull});
  add({1, kFull});
  if (syllables[0].size() > 1) add({2});

  std::string initials;  // with zh, ch and sh whole
  for (const std::string& syllable : syllables) {
    initials += syllable.substr(0, initial_length(syllable));
  }
  keys.insert(std::move(initials));
  return keys;
}

}  // namespace

SpokenWord make_spoken_word(std::string_view text, std::string_view reading, int32_t weight) {
  SpokenWord word;
  word.text = text;
  word.weight = weight;
  for_each_syllable(reading, [&word](std::string_view syllable) {
    word.syllables.emplace_back(syllable);
    word.letters += syllable;
  });
  // A lone 儿 is no erhua: the r has to follow another syllable.
  word.erhua = word.syllables.size() > 1 && text.ends_with("儿") && word.syllables.back() == "er";
  return word;
}

std::vector<std::string> word_keys(const SpokenWord& word) {
  std::vector<std::string> keys{word.letters};
  if (std::none_of(word.syllables.begin(), word.syllables.end(), is_letter_unit)) {
    std::string initials;
    for (const std::string& syllable : word.syllables) initials += syllable[0];
    if (initials != word.letters) keys.push_back(initials);
    if (word.syllables.size() > 1) {
      std::set<std::string> shortened = abbreviations(word.syllables);
      // A one-letter last syllable makes {kFull} equal to the full letters, as ji, e gives jie.
      // The copy must go here, because the removal of duplicates below leaves out the first key.
      shortened.erase(word.letters);
      size_t taken = 0;
      for (const std::string& key : shortened) {
        if (taken++ == kMaxAbbreviations) break;
        if (key.size() <= kMaxAbbreviationLength) keys.push_back(key);
      }
    }
  }
  if (word.erhua) {
    // The count is taken before the loop because keys grows inside it. For hua, er this adds huar
    // beside huaer, and hr beside her.
    for (size_t i = 0, count = keys.size(); i < count; ++i) {
      if (keys[i].size() > 2 && keys[i].ends_with("er")) {
        keys.push_back(keys[i].substr(0, keys[i].size() - 2) + 'r');
      }
    }
  }
  // Sorting starts behind the first key so that the full letters keep their place at the front.
  std::sort(keys.begin() + 1, keys.end());
  keys.erase(std::unique(keys.begin() + 1, keys.end()), keys.end());
  return keys;
}

std::vector<std::string> key_prefixes(const SpokenWord& word, const std::vector<std::string>& keys,
                                      size_t longest) {
  const bool whole_keys_only =
      std::any_of(word.syllables.begin(), word.syllables.end(), is_letter_unit);
  std::vector<std::string> prefixes;
  for (const std::string& key : keys) {
    if (whole_keys_only) {
      if (key.size() <= longest) prefixes.push_back(key);
      continue;
    }
    // An empty key gives no prefix, since lengths start at 1.
    for (size_t length = 1; length <= std::min(longest, key.size()); ++length) {
      prefixes.push_back(key.substr(0, length));
    }
  }
  // Different keys share beginnings, as zhongguo and zhg share z and zh; sorting brings the copies
  // together for unique.
  std::sort(prefixes.begin(), prefixes.end());
  prefixes.erase(std::unique(prefixes.begin(), prefixes.end()), prefixes.end());
  return prefixes;
}

bool KeyScorer::reads_as_syllables(std::string_view key) const {
  // reachable[n] is set when the first n letters can be cut into syllables. Every step goes
  // forward, so one pass from left to right settles each place before it is used.
  std::vector<char> reachable(key.size() + 1);
  reachable[0] = 1;
  for (size_t at = 0; at < key.size(); ++at) {
    if (!reachable[at]) continue;
    for (size_t length = 1; length <= std::min(kLongestSyllable, key.size() - at); ++length) {
      const std::string piece(key.substr(at, length));
      if (!is_letter_unit(piece) && syllables_.contains(piece)) reachable[at + length] = 1;
    }
    if (at > 0 && key[at] == 'r') reachable[at + 1] = 1;  // 儿 behind a syllable
  }
  return reachable[key.size()] != 0;
}

// Lays the key along the word's syllables in the best way: `now[n]` is the log
// score of having used up n letters after some whole syllables.
bool KeyScorer::score(std::string_view key, const SpokenWord& word,
                      std::optional<bool>* is_syllables, int32_t* score) const {
  // Kept per thread so that scoring many words reuses the storage; assign resets the contents for
  // each call and each syllable.
  thread_local std::vector<double> now;
  thread_local std::vector<double> next;
  now.assign(key.size() + 1, kUnreachable);
  now[0] = 0;

  // To the end of the word, then to the end of a syllable, then the better score.
  struct Fit {
    bool whole_word = false;
    bool whole_syllable = false;
    double value = kUnreachable;
    auto operator<=>(const Fit&) const = default;
  };
  Fit best;
  for (size_t i = 0; i < word.syllables.size(); ++i) {
    const std::string& syllable = word.syllables[i];
    const bool last = i + 1 == word.syllables.size();
    const size_t initial = syllable.size() > 2 ? initial_length(syllable) : 1;
    next.assign(key.size() + 1, kUnreachable);
    double unfinished = kUnreachable;
    // Each syllable moves on from `now` to `next` by using up letters, so none in the middle of a
    // word can be skipped. An empty key never enters this loop and ends in false.
    for (size_t at = 0; at < key.size(); ++at) {
      const double value = now[at];
      if (value <= kUnreachable) continue;
      const std::string_view rest = key.substr(at);
      const auto use = [&](size_t letters, double cost) {
        next[at + letters] = std::max(next[at + letters], value - cost);
      };
      // A syllable of one letter is left to the full match below, which costs nothing. A letter
      // unit is matched here alone, by its first letter, and pays ln 2.
      if (rest[0] == syllable[0] && (syllable.size() > 1 || is_letter_unit(syllable))) {
        use(1, kInitialOnly);
      }
      if (is_letter_unit(syllable)) continue;
      if (rest.starts_with(syllable)) use(syllable.size(), 0);
      if (initial == 2 && rest.starts_with(std::string_view(syllable).substr(0, 2))) {
        use(2, kInitialOnly);
      }
      // The key ends inside this syllable, beyond its initial. For zhongguo, zhonggu pays ln 20
      // here, while zhongg counts as an initial and pays only ln 2. No letters remain for a later
      // syllable, so this stays out of `next`.
      if (rest.size() > initial && rest.size() < syllable.size() && syllable.starts_with(rest)) {
        unfinished = std::max(unfinished, value - kUnfinishedSyllable);
      }
      if (last && i > 0 && word.erhua && rest[0] == 'r') use(1, 0);
    }
    // The key may run out after any syllable: zhong fits zhongguo as a beginning. Fit compares its
    // members in order, so reaching the last syllable beats any better value that stops earlier.
    if (next[key.size()] > kUnreachable) best = std::max(best, {last, true, next[key.size()]});
    if (unfinished > kUnreachable) best = std::max(best, {last, false, unfinished});
    std::swap(now, next);
  }
  if (best.value <= kUnreachable) return false;

  // Rare single characters get no band and their weight is ignored. A full match gives 10 *
  // 500,000 / 100 = 50,000, far below the lowest band at 30 million.
  if (is_one_character(word.text) && word.weight <= kRareCharacterWeight) {
    *score = static_cast<int32_t>(std::llrint((best.value + kLogBase) * kScorePerLog) / 100);
    return true;
  }
  int32_t band = best.whole_word ? kDoubtfulWord : kBeginningOfWord;
  if (best.whole_word && best.whole_syllable) {
    const bool shortened = best.value < -1e-9;
    // Worked out at most once for a key, and only when a shortened match needs it. With ge in the
    // syllabary, the key ge for gong, er stays in the doubtful band.
    if (shortened && !is_syllables->has_value()) *is_syllables = reads_as_syllables(key);
    if (!shortened || !**is_syllables) band = kWholeWord;
  }
  const double frequency = std::log(std::max(word.weight, 0) + 1.0);
  // A full match with weight 999 gives (0 + 6.9078 + 10) * 500,000, about 8.45 million, so a whole
  // word scores about 68.45 million. Clamping keeps even the largest weights from spilling into
  // the next band.
  const int64_t within_band = std::llrint((best.value + frequency + kLogBase) * kScorePerLog);
  *score = band + static_cast<int32_t>(std::clamp<int64_t>(within_band, 0, kBandTop));
  return true;
}

}  // namespace mivora
