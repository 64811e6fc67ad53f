/*
 * Decides what becomes of words on their way into the user's lists: which are stored, with what
 * reading, code and weight, and which are invalid, repeated or known already. There are two ways
 * in. A whole source is resolved into a list with counts, its weights following those of the
 * source; single lines of the user get fixed weights, and each line keeps its own status and
 * problem. Both share the text checks, the completion from the dictionaries, keep_new and the key
 * that tells words apart.
 */
#include "engine/wordlists/word_list_resolution.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>
#include <utility>

#include "engine/candidates/candidate.h"
#include "engine/candidates/entry_checks.h"
#include "engine/candidates/text_limit.h"
#include "engine/english/english_lexicon.h"
#include "engine/wordlists/list_text.h"
#include "engine/wordlists/word_completion.h"

namespace mivora {
namespace {

constexpr int32_t kEnglishWeight = 400;
constexpr double kEnglishWeightSpread = 100;
constexpr double kNoRank = -1;
constexpr size_t kMaxEnglishLength = 64;

// A line that begins with "#" is a remark in the file of a list.
bool storable(std::string_view text) { return is_ordinary_candidate_text(text) && text[0] != '#'; }

bool storable_english(std::string_view text) {
  return is_english_word_text(text) && text[0] != '#';
}

// Counts characters, not bytes.
int32_t chinese_weight(std::string_view text) {
  const size_t characters = character_count(text);
  if (characters == 1) return 100;
  return characters == 2 ? 1000 : 500;
}

// From 0 for the heaviest word to 1 for the lightest, equal weights in the middle
// of their places. No ranks when fewer than half of the words have a weight.
std::vector<double> weight_ranks(const std::vector<WordListWord>& words) {
  std::vector<double> ranks(words.size(), kNoRank);
  std::vector<size_t> weighted;
  for (size_t i = 0; i < words.size(); ++i) {
    // A negative weight stands for none.
    if (words[i].weight >= 0) weighted.push_back(i);
  }
  // With a single weight the division below would be by zero. Exactly half of the words is enough:
  // 2 of 4 give ranks, 2 of 5 do not.
  if (weighted.size() < 2 || 2 * weighted.size() < words.size()) return ranks;
  std::stable_sort(weighted.begin(), weighted.end(),
                   [&](size_t a, size_t b) { return words[a].weight > words[b].weight; });
  // Each round takes one run of equal weights. Of 9, 5, 5 and 1 the two fives hold places 1 and 2,
  // their middle is 1.5, and divided by 3 that gives 0.5; 9 gets 0 and 1 gets 1.
  for (size_t begin = 0, end = 0; begin < weighted.size(); begin = end) {
    while (end < weighted.size() && words[weighted[end]].weight == words[weighted[begin]].weight) {
      ++end;
    }
    const double middle = static_cast<double>(begin + end - 1) / 2;
    for (size_t i = begin; i < end; ++i) {
      ranks[weighted[i]] = middle / static_cast<double>(weighted.size() - 1);
    }
  }
  return ranks;
}

// Takes over the reading and the code as far as the dictionaries lack them. False
// when they have the word under both, or under the only one there is.
bool keep_new(const WordCompletion& completion, std::string reading, std::string wubi,
              WordListEntry* entry, bool* reading_known, bool* wubi_known) {
  *reading_known = !reading.empty() && completion.has_reading(entry->text, reading);
  *wubi_known = !wubi.empty() && completion.has_wubi(entry->text);
  // The two halves are judged apart and differently. A reading is known only if the dictionary has
  // this very reading for the text, a code as soon as the text has any code there. So a word with
  // a new reading and a known code is stored with the reading alone.
  if (!*reading_known) entry->syllables = std::move(reading);
  if (!*wubi_known) entry->wubi = std::move(wubi);
  return !entry->syllables.empty() || !entry->wubi.empty();
}

void resolve_chinese(const WordListSource& source, const WordListDictionaries& dictionaries,
                     ResolvedWordList* list) {
  const WordCompletion completion(dictionaries.pinyin, dictionaries.wubi);
  const std::vector<double> ranks = weight_ranks(source.words);
  std::unordered_set<std::string> seen;
  for (size_t i = 0; i < source.words.size(); ++i) {
    const WordListWord& word = source.words[i];
    if (!storable(word.text)) {
      ++list->invalid;
      continue;
    }
    WordListEntry entry;
    entry.text = word.text;
    const bool guess = word.syllables.empty();
    std::string reading = guess ? completion.guess_reading(word.text) : word.syllables;
    // A given reading that does not fit is dropped and not replaced by a guess. The word can still
    // be kept for its code.
    if (!completion.reading_fits(reading, word.text)) reading.clear();
    std::string wubi = word.wubi.empty() ? completion.wubi_code(word.text) : word.wubi;
    bool reading_known = false;
    bool wubi_known = false;
    if (!keep_new(completion, std::move(reading), std::move(wubi), &entry, &reading_known,
                  &wubi_known)) {
      // Nothing new is left. If a dictionary has the word it exists already; if not, there was
      // neither a reading nor a code to store it under.
      ++(reading_known || wubi_known ? list->existing : list->invalid);
      continue;
    }
    // Comes after keep_new, since the key is made of what will be stored. The same text with
    // another reading is another word, and a full repetition counts as invalid.
    if (!seen.insert(my_word_key(entry, WordListLanguage::zh)).second) {
      ++list->invalid;
      continue;
    }
    // The guess may have turned out to be known, and then no reading is stored that could be
    // marked.
    entry.guessed = guess && !entry.syllables.empty();
    entry.weight = chinese_weight(word.text);
    if (ranks[i] != kNoRank && character_count(word.text) > 1) {
      // The heaviest word gets twice the usual weight, the middle one just that, the lightest
      // half: 2000, 1000 and 500 for two characters. Single characters keep their 100.
      entry.weight = static_cast<int32_t>(std::lround(std::exp2(1 - 2 * ranks[i]) * entry.weight));
    }
    list->pinyin += !entry.syllables.empty();
    list->wubi += !entry.wubi.empty();
    list->guessed += entry.guessed;
    list->words.push_back(std::move(entry));
  }
}

void resolve_english(const WordListSource& source, const WordListDictionaries& dictionaries,
                     ResolvedWordList* list) {
  const std::vector<double> ranks = weight_ranks(source.words);
  // The views point into the source, which stays unchanged. The text in `entry` would not do, as
  // it is moved away below.
  std::unordered_set<std::string_view> seen;
  for (size_t i = 0; i < source.words.size(); ++i) {
    WordListEntry entry;
    entry.text = source.words[i].text;
    // Repeated words are found before the lexicon is asked, so each text is counted as existing at
    // most once.
    if (!storable_english(entry.text) || !seen.insert(source.words[i].text).second) {
      ++list->invalid;
      continue;
    }
    entry.weight = kEnglishWeight;
    if (ranks[i] != kNoRank) {
      // From 500 for the heaviest to 300 for the lightest.
      entry.weight += static_cast<int32_t>(std::lround((1 - 2 * ranks[i]) * kEnglishWeightSpread));
    }
    // Calling an empty std::function would throw, hence the first test.
    if (dictionaries.has_english && dictionaries.has_english(entry.text)) {
      ++list->existing;
      list->existing_words.push_back(std::move(entry));
    } else {
      list->words.push_back(std::move(entry));
    }
  }
}

MyWordProblem text_problem(const MyWordLine& line) {
  const bool english = line.language == WordListLanguage::en;
  if (english ? storable_english(line.text) : storable(line.text)) return MyWordProblem::none;
  const size_t limit = english ? kMaxEnglishLength : kMaxCandidateText;
  // The limit is in bytes. A text within it was refused for what it contains, such as a "#" at its
  // start.
  return line.text.size() > limit ? MyWordProblem::too_long : MyWordProblem::not_text;
}

// The user's own words of one request, and those that they have already.
class MyWords {
 public:
  MyWords(const WordListDictionaries& dictionaries, const ResolvedWordList* zh_list,
          const ResolvedWordList* en_list)
      : dictionaries_(dictionaries),
        completion_(dictionaries.pinyin, dictionaries.wubi),
        zh_list_(zh_list),
        en_list_(en_list) {}

  // Works once for each object, because the result is moved out at the end.
  ResolvedMyWords resolve(std::vector<MyWordLine> lines) {
    // Must come first: the lines below are compared with the keys that it collects.
    remember_known(lines);
    for (MyWordLine& line : lines) {
      // Stands until a later step sets something better, so the early returns need not set it.
      line.status = MyWordStatus::invalid;
      // A problem that the line came with is kept.
      if (line.problem == MyWordProblem::none) line.problem = text_problem(line);
      if (line.problem != MyWordProblem::none) continue;
      if (line.language == WordListLanguage::en) {
        resolve_english_line(&line);
      } else {
        resolve_chinese_line(&line);
      }
    }
    result_.lines = std::move(lines);
    return std::move(result_);
  }

 private:
  // Of a long list only what these lines could repeat.
  void remember_known(const std::vector<MyWordLine>& lines) {
    // Views into the lines, gone before resolve changes any of them.
    std::unordered_set<std::string_view> texts;
    for (const MyWordLine& line : lines) texts.insert(line.text);
    const auto remember = [&](const std::vector<WordListEntry>& words, WordListLanguage language) {
      for (const WordListEntry& word : words) {
        if (texts.contains(word.text)) known_.insert(my_word_key(word, language));
      }
    };
    if (zh_list_ != nullptr) remember(zh_list_->words, WordListLanguage::zh);
    if (en_list_ != nullptr) remember(en_list_->words, WordListLanguage::en);
    if (en_list_ != nullptr) remember(en_list_->existing_words, WordListLanguage::en);
  }

  MyWordStatus status_of(const WordListEntry& word, WordListLanguage language) {
    const std::string key = my_word_key(word, language);
    // Records the word as well as testing it, so it may be called only once for a line. A second
    // line with a word from the stored list is therefore repeated, not in_list.
    if (!seen_.insert(key).second) return MyWordStatus::repeated;
    return known_.contains(key) ? MyWordStatus::in_list : MyWordStatus::added;
  }

  void resolve_english_line(MyWordLine* line) {
    WordListEntry entry;
    entry.text = line->text;
    entry.weight = kEnglishWeight;
    line->code = english_word_code(line->text);
    line->status = status_of(entry, WordListLanguage::en);
    // The lexicon is asked last: a second "hello" is repeated, while the first one is existing.
    if (line->status != MyWordStatus::added) return;
    if (dictionaries_.has_english && dictionaries_.has_english(line->text)) {
      line->status = MyWordStatus::existing;
      result_.en_existing_words.push_back(std::move(entry));
    } else {
      result_.en_words.push_back(std::move(entry));
    }
  }

  void resolve_chinese_line(MyWordLine* line) {
    WordListEntry entry;
    entry.text = line->text;
    entry.weight = chinese_weight(line->text);
    if (line->syllables.empty()) {
      line->syllables = completion_.guess_reading(line->text);
      line->guessed = !line->syllables.empty();
    }
    if (!completion_.reading_fits(line->syllables, line->text)) {
      // A reading that came with the line and does not fit is an error to report. A guess that
      // fails is just taken back, and the wubi code may still carry the word.
      if (!line->reading.empty()) {
        line->problem = MyWordProblem::not_pinyin;
        return;
      }
      line->syllables.clear();
      line->guessed = false;
    }
    line->wubi = completion_.wubi_code(line->text);
    // Passes copies, so that the line keeps its full reading and code to show even when the entry
    // takes over neither.
    if (!keep_new(completion_, line->syllables, line->wubi, &entry, &line->pinyin_known,
                  &line->wubi_known)) {
      // Returns before status_of, so unlike in English a known Chinese word is existing each time
      // it is repeated.
      if (line->pinyin_known || line->wubi_known) {
        line->status = MyWordStatus::existing;
      } else {
        line->problem = MyWordProblem::no_reading;
      }
      return;
    }
    entry.guessed = line->guessed && !entry.syllables.empty();
    // The key holds only what keep_new left, as do the keys of words stored earlier through it.
    line->status = status_of(entry, WordListLanguage::zh);
    if (line->status == MyWordStatus::added) result_.zh_words.push_back(std::move(entry));
  }

  // A reference: the dictionaries must outlive this object.
  const WordListDictionaries& dictionaries_;
  const WordCompletion completion_;
  const ResolvedWordList* const zh_list_;
  const ResolvedWordList* const en_list_;
  std::unordered_set<std::string> known_;
  std::unordered_set<std::string> seen_;
  ResolvedMyWords result_;
};

}  // namespace

ResolvedWordList resolve_word_list(const WordListSource& source,
                                   const WordListDictionaries& dictionaries) {
  ResolvedWordList list;
  list.language = source.language;
  list.name = source.name;
  list.read = source.words.size();
  if (source.language == WordListLanguage::en) {
    resolve_english(source, dictionaries, &list);
  } else {
    resolve_chinese(source, dictionaries, &list);
  }
  list.added = list.words.size();
  return list;
}

ResolvedMyWords resolve_my_words(std::vector<MyWordLine> lines,
                                 const WordListDictionaries& dictionaries,
                                 const ResolvedWordList* zh_list, const ResolvedWordList* en_list) {
  return MyWords(dictionaries, zh_list, en_list).resolve(std::move(lines));
}

std::string my_word_key(const WordListEntry& word, WordListLanguage language) {
  // The separator keeps the parts of a key from running together. Weight and guess are left out,
  // so words that differ only in these are the same.
  if (language == WordListLanguage::en) return "en\x1f" + word.text;
  return word.text + '\x1f' + word.syllables + '\x1f' + word.wubi;
}

}  // namespace mivora
