#include "resources/make/top_n_writer.h"

#include <algorithm>
#include <optional>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/dict/reading.h"
#include "engine/dict/word_keys.h"
#include "platform/files.h"
#include "platform/little_endian.h"
#include "resources/make/double_array.h"

namespace kolva::resources {

using platform::append_little;

namespace {

// Words are found by each of their keys, and by the beginnings of these up to
// four letters: the same rule as for the words of imported lists. But nobody mixes
// syllables and initials for a rare word, and those keys would double the file.
constexpr size_t kLongestPrefix = 4;
constexpr int32_t kRareWeight = 100;
// Whoever types only initials means a word sooner than a run, even one that is said every
// day (去吧).
constexpr int32_t kCommonRunWeight = 1000;
constexpr int32_t kRunDivisor = 5;
constexpr size_t kPostingsPerKey = 64;
constexpr uint32_t kHeaderSize = 64;

struct Posting {
  uint32_t entry;
  int32_t score;
};

struct Key {
  std::vector<Posting> postings;
  std::optional<bool> is_syllables;
};

using Keys = std::unordered_map<std::string, Key>;

// The best words, one of each text.
void keep_best(const mivora::CandidateStoreView& store, std::vector<Posting>* postings) {
  std::sort(postings->begin(), postings->end(), [&store](const Posting& a, const Posting& b) {
    if (a.score != b.score) return a.score > b.score;
    const int texts = store.text(a.entry).compare(store.text(b.entry));
    return texts != 0 ? texts < 0 : a.entry < b.entry;
  });
  std::vector<Posting> best;
  for (const Posting& posting : *postings) {
    if (best.size() == kPostingsPerKey) break;
    const std::string_view text = store.text(posting.entry);
    if (std::none_of(best.begin(), best.end(),
                     [&](const Posting& known) { return store.text(known.entry) == text; })) {
      best.push_back(posting);
    }
  }
  *postings = std::move(best);
}

// The keys while the last syllable is begun: "guangz" and "guangzh" for 广州. By these
// a sentence stays whole from one syllable to the next.
std::vector<std::string> unfinished_keys(const mivora::SpokenWord& word) {
  const std::string& last = word.syllables.back();
  const std::string before = word.letters.substr(0, word.letters.size() - last.size());
  std::vector<std::string> keys{before + last[0]};
  if (last.size() > 2 && last[1] == 'h') keys.push_back(before + last.substr(0, 2));
  return keys;
}

void add_key(const std::string& letters, uint32_t entry, const mivora::SpokenWord& word,
             const mivora::KeyScorer& scorer, Keys* keys) {
  Key& key = (*keys)[letters];
  int32_t score = 0;
  if (scorer.score(letters, word, &key.is_syllables, &score))
    key.postings.push_back({entry, score});
}

// A run of words is found by its syllables already.
void add_run(const mivora::CandidateStoreView& store, uint32_t entry,
             const mivora::KeyScorer& scorer, Keys* keys) {
  if (store.weight(entry) < kCommonRunWeight || mivora::has_letter_unit(store.reading(entry)))
    return;
  const mivora::SpokenWord word = mivora::make_spoken_word(store.text(entry), store.reading(entry),
                                                           store.weight(entry) / kRunDivisor);
  std::string initials;
  for (const std::string& syllable : word.syllables) initials += syllable[0];
  add_key(initials, entry, word, scorer, keys);
}

void add_word(const mivora::CandidateStoreView& store, uint32_t entry,
              const mivora::KeyScorer& scorer, Keys* keys) {
  const mivora::SpokenWord word =
      mivora::make_spoken_word(store.text(entry), store.reading(entry), store.weight(entry));
  std::vector<std::string> typed = mivora::word_keys(word);
  if (word.weight < kRareWeight) {
    std::erase_if(typed, [&word](const std::string& key) {
      return key != word.letters && key.size() != word.syllables.size();
    });
  }
  const auto add = [&typed](std::vector<std::string> keys) {
    for (std::string& key : keys) {
      if (std::find(typed.begin(), typed.end(), key) == typed.end()) {
        typed.push_back(std::move(key));
      }
    }
  };
  if (word.weight >= kRareWeight && word.syllables.size() > 1 &&
      !mivora::has_letter_unit(store.reading(entry))) {
    add(unfinished_keys(word));
  }
  add(mivora::key_prefixes(word, typed, kLongestPrefix));
  for (const std::string& letters : typed) add_key(letters, entry, word, scorer, keys);
}

}  // namespace

bool write_top_n_index(const mivora::Dict& dict, const WordSet& runs, const std::string& path) {
  const mivora::CandidateStoreView& store = dict.candidate_store();
  const mivora::KeyScorer scorer(dict.syllabary());
  std::vector<std::string> keys;
  std::string lists;
  std::string postings;
  uint32_t posting_count = 0;
  // Every key of a word has its first letter, and entries stand in the order of
  // their readings. So letter by letter gives the keys in order, from small tables.
  for (uint32_t entry = 0; entry < store.entry_count;) {
    Keys index;
    const char letter = store.reading(entry)[0];
    for (; entry < store.entry_count && store.reading(entry)[0] == letter; ++entry) {
      const bool is_run = runs.contains(word_id(store.text(entry), store.reading(entry)));
      (is_run ? add_run : add_word)(store, entry, scorer, &index);
    }
    const size_t begin = keys.size();
    for (auto& [letters, key] : index) {
      if (!key.postings.empty()) keys.push_back(letters);
    }
    std::sort(keys.begin() + static_cast<ptrdiff_t>(begin), keys.end());
    for (size_t i = begin; i < keys.size(); ++i) {
      std::vector<Posting>& best = index[keys[i]].postings;
      keep_best(store, &best);
      append_little(lists, posting_count);
      for (const Posting& posting : best) {
        append_little(postings, posting.entry);
        append_little(postings, posting.score);
        ++posting_count;
      }
    }
  }
  const std::vector<uint32_t> units = build_double_array(keys);

  const uint64_t lists_begin = kHeaderSize + uint64_t{4} * units.size();
  const uint64_t postings_begin = lists_begin + lists.size();
  const uint64_t file_size = postings_begin + postings.size();
  if (keys.empty() || file_size > UINT32_MAX) return false;

  std::string file("MVTOPN\4\0", 8);
  for (const uint64_t number :
       {uint64_t{4}, uint64_t{kHeaderSize}, file_size, uint64_t{keys.size()},
        uint64_t{units.size()}, uint64_t{keys.size()}, uint64_t{posting_count},
        uint64_t{store.entry_count}, uint64_t{kHeaderSize}, lists_begin, postings_begin}) {
    append_little(file, static_cast<uint32_t>(number));
  }
  append_little(file, store.fingerprint);
  append_little(file, uint32_t{0});
  file.reserve(file_size);
  for (const uint32_t unit : units) append_little(file, unit);
  file += lists;
  file += postings;
  return platform::write_file_atomically(path, file);
}

}  // namespace kolva::resources
