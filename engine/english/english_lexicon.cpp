/*
 * Keeps words in a vector sorted by key, so that a binary search finds the first match and the
 * others follow it directly. Loading and extending both restore that order before they return, and
 * the lookups rely on it. The process shares one lexicon read from the data folder; user lists go
 * into a copy that then replaces the current pointer. Readers that hold the earlier pointer keep a
 * lexicon that stays as it was.
 */
#include "engine/english/english_lexicon.h"

#include <algorithm>
#include <mutex>
#include <unordered_set>

#include "platform/ascii.h"
#include "platform/data_folders.h"
#include "platform/files.h"
#include "platform/leading_integer.h"
#include "platform/text_lines.h"

namespace mivora {
namespace {

constexpr uint64_t kFileLimit = 64 << 20;

// `builtin` is set once and serves as the base of each extension, while `current` is what callers
// get. The lock covers copying and swapping the pointers, not reading the words behind them.
struct SharedEnglish {
  std::once_flag loaded;
  std::mutex mutex;  // guards the pointers
  std::shared_ptr<const EnglishLexicon> builtin;
  std::shared_ptr<const EnglishLexicon> current;
};

SharedEnglish& shared_english() {
  static SharedEnglish shared;
  // A failed or empty load returns normally, which call_once counts as done: both pointers stay
  // null and the file is not tried again.
  std::call_once(shared.loaded, [] {
    auto lexicon = std::make_shared<EnglishLexicon>();
    if (!lexicon->load(data_path("english.words.tsv")) || lexicon->entries().empty()) return;
    const std::lock_guard lock(shared.mutex);
    shared.builtin = lexicon;
    shared.current = lexicon;
  });
  return shared;
}

std::string lower(std::string_view text) { return kolva::platform::ascii_lower(std::string(text)); }

// True for an empty text too, so callers must rule that out themselves.
bool all_letters(std::string_view text) {
  return std::all_of(text.begin(), text.end(), [](char c) { return c >= 'a' && c <= 'z'; });
}

std::string without(std::string text, char c) {
  std::erase(text, c);
  return text;
}

// Takes items out by rank, best first, without sorting those that nobody asks for.
template <typename Item, typename Better, typename Take>
void take_best(std::vector<Item> items, Better better, Take take) {
  // The standard heap keeps its greatest item in front, so the order is reversed to have the best
  // one there. Building the heap takes linear time and each item taken a logarithmic one. `take`
  // returns false to stop, after it has used the item.
  const auto worse = [&](const Item& a, const Item& b) { return better(b, a); };
  std::make_heap(items.begin(), items.end(), worse);
  while (!items.empty()) {
    std::pop_heap(items.begin(), items.end(), worse);
    if (!take(items.back())) return;
    items.pop_back();
  }
}

// Collects words up to a number, each text once.
class Words {
 public:
  // A negative number would become a huge size_t without the lower bound of 0.
  explicit Words(int max_count) : max_count_(static_cast<size_t>(std::max(max_count, 0))) {}

  // False when there is no room for another one.
  bool add(EnglishWord word) {
    // The set gets its own copy of the text before the word is moved away. The word is stored
    // first and the room checked afterwards, so calling this on a full collection would exceed the
    // number.
    if (texts_.insert(word.text).second) words_.push_back(std::move(word));
    return words_.size() < max_count_;
  }
  bool full() const { return words_.size() >= max_count_; }
  std::vector<EnglishWord> take() { return std::move(words_); }

 private:
  size_t max_count_;
  std::unordered_set<std::string> texts_;
  std::vector<EnglishWord> words_;
};

}  // namespace

std::string english_word_code(std::string_view text) { return without(lower(text), ' '); }

// One unit of cost weighs as much as 300 of frequency: 750 at cost 0.5 gives 7.5 - 1.5 = 6.0, the
// same as 600 at cost 0.
float english_rank(const EnglishWord& word) {
  return static_cast<float>(word.frequency) / 100.0F - 3.0F * word.cost;
}

std::shared_ptr<const EnglishLexicon> EnglishLexicon::shared() {
  SharedEnglish& shared = shared_english();
  const std::lock_guard lock(shared.mutex);
  return shared.current;
}

std::shared_ptr<const EnglishLexicon> EnglishLexicon::builtin() {
  SharedEnglish& shared = shared_english();
  const std::lock_guard lock(shared.mutex);
  return shared.builtin;
}

// Starts from the builtin words each time, so new lists replace earlier ones, and two empty lists
// bring back the builtin lexicon itself. The copy is made outside the lock, so readers wait for no
// more than the swap. Without builtin words the call does nothing.
void EnglishLexicon::set_extension(WeightedWords new_words, WeightedWords known_words) {
  std::shared_ptr<const EnglishLexicon> next = builtin();
  if (!next) return;
  if (!new_words.empty() || !known_words.empty()) {
    auto extended = std::make_shared<EnglishLexicon>(*next);
    extended->extend(std::move(new_words), std::move(known_words));
    next = std::move(extended);
  }
  SharedEnglish& shared = shared_english();
  // The old lexicon is freed after the lock.
  const std::lock_guard lock(shared.mutex);
  // The swap leaves the old pointer in `next`, which was declared before the lock and is therefore
  // destroyed after it.
  shared.current.swap(next);
}

// Words already loaded survive a failed read, but a successful one replaces them, even with none.
bool EnglishLexicon::load(const std::string& path) {
  std::string text;
  if (!kolva::platform::read_file(path, kFileLimit, &text)) return false;
  entries_.clear();
  entries_.reserve(static_cast<size_t>(std::count(text.begin(), text.end(), '\n')) + 1);
  std::string_view rest = text;
  std::string_view line;
  while (kolva::platform::next_line(&rest, &line)) {
    const size_t first = line.find('\t');
    const size_t second = first == line.npos ? first : line.find('\t', first + 1);
    // Skips rows with fewer than two tabs, with an empty key or with an empty text.
    if (second == line.npos || first == 0 || second == first + 1) continue;
    Entry entry;
    entry.key = lower(line.substr(0, first));
    entry.text = line.substr(first + 1, second - first - 1);
    entry.frequency = kolva::platform::leading_integer(line.substr(second + 1));
    entries_.push_back(std::move(entry));
  }
  // A file already in byte order of its lower-case keys costs just one pass. Otherwise the stable
  // sort keeps rows of equal key in file order, which later decides between equal frequencies.
  if (!std::is_sorted(entries_.begin(), entries_.end(), by_key)) {
    std::stable_sort(entries_.begin(), entries_.end(), by_key);
  }
  return true;
}

// Known words are marked where they stand, and those not found are added as new words. Only then
// does the vector grow, since `entry` would not survive a reallocation.
void EnglishLexicon::extend(WeightedWords new_words, WeightedWords known_words) {
  for (auto& [text, weight] : known_words) {
    const std::string key = english_word_code(text);
    bool found = false;
    // The search yields a const position; going through its offset gives one that can be written
    // to.
    for (auto entry = entries_.begin() + (first_from(key) - entries_.cbegin());
         entry != entries_.end() && entry->key == key; ++entry) {
      if (entry->extension || entry->text != text) continue;
      entry->listed = true;
      entry->list_weight = std::max(entry->list_weight, weight);
      found = true;
    }
    if (!found) new_words.emplace_back(std::move(text), weight);
  }
  const auto ours = static_cast<ptrdiff_t>(entries_.size());
  for (auto& [text, weight] : new_words) {
    std::string key = english_word_code(text);
    // A text of nothing but spaces has no key and could not be typed.
    if (!key.empty()) entries_.push_back({std::move(key), std::move(text), weight, true, false, 0});
  }
  // Sorting just the added part and merging it is enough, as the first `ours` entries are in
  // order. Both steps are stable, so at equal keys the earlier entries stay in front of the added
  // ones.
  std::stable_sort(entries_.begin() + ours, entries_.end(), by_key);
  std::inplace_merge(entries_.begin(), entries_.begin() + ours, entries_.end(), by_key);
}

bool EnglishLexicon::by_key(const Entry& a, const Entry& b) { return a.key < b.key; }

// Gives the end or a greater key when there is no match, so callers must compare the key
// themselves.
EnglishLexicon::Position EnglishLexicon::first_from(std::string_view key) const {
  return std::lower_bound(entries_.begin(), entries_.end(), key,
                          [](const Entry& entry, std::string_view k) { return entry.key < k; });
}

std::vector<EnglishWord> EnglishLexicon::lookup(std::string_view typed, int max_count,
                                                int min_frequency, bool keep_exact) const {
  if (max_count < 1 || typed.empty()) return {};
  const std::string key = lower(typed);
  std::vector<const Entry*> exact;
  std::vector<const Entry*> longer;
  for (Position entry = first_from(key); entry != entries_.end() && entry->key.starts_with(key);
       ++entry) {
    const bool whole = entry->key.size() == key.size();
    if (entry->frequency < min_frequency && !(whole && keep_exact)) continue;
    (whole ? exact : longer).push_back(&*entry);
  }

  Words words(max_count);
  const auto better = [](const Entry* a, const Entry* b) {
    // Both pointers lead into entries_, so at equal frequency the entry that stands first wins.
    return a->frequency != b->frequency ? a->frequency > b->frequency : a < b;
  };
  take_best(std::move(exact), better, [&](const Entry* entry) {
    return words.add({entry->text, entry->frequency, true, 0, false});
  });
  // Needed because add() stores a word before it reports a lack of room: going on would return one
  // word too many.
  if (words.full()) return words.take();
  take_best(std::move(longer), better, [&](const Entry* entry) {
    return words.add({entry->text, entry->frequency, false, 0, false});
  });
  return words.take();
}

bool EnglishLexicon::contains(std::string_view typed) const {
  const std::string key = lower(typed);
  const Position entry = first_from(key);
  return entry != entries_.end() && entry->key == key;
}

bool EnglishLexicon::has_prefix(std::string_view typed) const {
  const std::string key = lower(typed);
  const Position entry = first_from(key);
  return entry != entries_.end() && entry->key.starts_with(key);
}

// Chooses among the entries of exactly this key: a listed word beats an unlisted one whatever the
// weights, then the greater weight wins, and at equal weight the first stays.
bool EnglishLexicon::sentence_word(std::string_view key, std::string* text, int32_t* weight,
                                   bool keep_spaces) const {
  if (key.empty() || !all_letters(key)) return false;
  const Entry* best = nullptr;
  bool best_listed = false;
  int32_t best_weight = 0;
  for (Position entry = first_from(key); entry != entries_.end() && entry->key == key; ++entry) {
    // The user's lists may have words with spaces in them; ours are not offered.
    const bool listed = entry->extension || entry->listed;
    // The text must spell the key. "don't" under "dont" is passed over, and so is an unlisted "new
    // york" under "newyork", while a listed "New York" passes because its spaces are dropped
    // first.
    if ((listed ? english_word_code(entry->text) : lower(entry->text)) != key) continue;
    const int32_t entry_weight =
        entry->listed ? std::max(entry->frequency, entry->list_weight) : entry->frequency;
    if (best != nullptr && (listed != best_listed ? best_listed : entry_weight <= best_weight)) {
      continue;
    }
    best = &*entry;
    best_listed = listed;
    best_weight = entry_weight;
  }
  if (best == nullptr) return false;
  if (text != nullptr) *text = keep_spaces ? best->text : without(best->text, ' ');
  if (weight != nullptr) *weight = best_weight;
  return true;
}

}  // namespace mivora
