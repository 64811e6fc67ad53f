#include "engine/dict/extension_lexicon.h"

#include <algorithm>
#include <numeric>

#include "engine/candidates/candidate_list.h"
#include "engine/dict/reading.h"

namespace mivora {

namespace {

constexpr size_t kLongestPrefix = 4;  // typed letters answered without scoring
constexpr size_t kWordsPerPrefix = 32;
constexpr size_t kWordsPerLookup = 256;  // scored for a longer key
constexpr size_t kWholeKeyLength = 7;    // keys as long as this must be complete

// By weight, the heaviest first, then by text.
bool heavier(const ExtensionLexicon::Word& a, const ExtensionLexicon::Word& b) {
  return a.weight != b.weight ? a.weight > b.weight : a.text < b.text;
}

}  // namespace

std::shared_ptr<const ExtensionLexicon> ExtensionLexicon::build_pinyin(
    std::vector<ExtensionWord> words, const std::vector<std::string>& syllabary,
    std::vector<std::string> switched_off) {
  std::unordered_map<std::string_view, uint32_t> id_of;
  for (uint32_t id = 0; id < syllabary.size(); ++id) id_of.emplace(syllabary[id], id);

  struct Read {
    Word word;
    std::vector<uint32_t> ids;
  };
  std::vector<Read> read;
  read.reserve(words.size());
  for (ExtensionWord& word : words) {
    if (word.text.empty() || word.code.empty()) continue;
    Read added{{make_spoken_word(word.text, word.code, word.weight)}, {}};
    for (const std::string& syllable : added.word.syllables) {
      const auto known = id_of.find(syllable);
      if (known != id_of.end()) added.ids.push_back(known->second);
    }
    if (added.ids.empty() || added.ids.size() != added.word.syllables.size()) continue;
    added.word.code = std::move(word.code);
    read.push_back(std::move(added));
  }
  std::sort(read.begin(), read.end(), [](const Read& a, const Read& b) {
    return a.ids != b.ids ? a.ids < b.ids : heavier(a.word, b.word);
  });

  std::shared_ptr<ExtensionLexicon> lexicon(
      new ExtensionLexicon(syllabary, std::move(switched_off)));
  lexicon->pinyin_ = true;
  lexicon->words_.reserve(read.size());
  for (Read& added : read) {
    added.word.id_offset = static_cast<uint32_t>(lexicon->ids_.size());
    added.word.id_count = static_cast<uint32_t>(added.ids.size());
    lexicon->ids_.insert(lexicon->ids_.end(), added.ids.begin(), added.ids.end());
    lexicon->words_.push_back(std::move(added.word));
  }
  lexicon->index_keys();
  return lexicon;
}

std::shared_ptr<const ExtensionLexicon> ExtensionLexicon::build_wubi(
    std::vector<ExtensionWord> words, std::vector<std::string> switched_off) {
  std::shared_ptr<ExtensionLexicon> lexicon(new ExtensionLexicon({}, std::move(switched_off)));
  for (ExtensionWord& word : words) {
    if (word.text.empty() || word.code.empty()) continue;
    Word& added = lexicon->words_.emplace_back();
    added.text = std::move(word.text);
    added.code = std::move(word.code);
    added.weight = word.weight;
  }
  std::sort(lexicon->words_.begin(), lexicon->words_.end(), [](const Word& a, const Word& b) {
    return a.code != b.code ? a.code < b.code : heavier(a, b);
  });
  return lexicon;
}

void ExtensionLexicon::index_keys() {
  by_reading_.resize(words_.size());
  std::iota(by_reading_.begin(), by_reading_.end(), 0);
  by_letters_ = by_reading_;
  std::ranges::sort(
      by_reading_, {}, [this](uint32_t w) -> const auto& { return words_[w].code; });
  std::ranges::sort(
      by_letters_, {}, [this](uint32_t w) -> const auto& { return words_[w].letters; });

  std::unordered_map<std::string, std::optional<bool>> is_syllables;  // by prefix
  for (uint32_t w = 0; w < words_.size(); ++w) {
    const std::vector<std::string> keys = word_keys(words_[w]);
    for (const std::string& key : keys) {
      keys_.push_back(
          {static_cast<uint32_t>(key_text_.size()), static_cast<uint32_t>(key.size()), w});
      key_text_ += key;
    }
    for (const std::string& prefix : key_prefixes(words_[w], keys, kLongestPrefix)) {
      int32_t score = 0;
      if (scorer_.score(prefix, words_[w], &is_syllables[prefix], &score)) {
        by_prefix_[prefix].push_back({w, score});
      }
    }
  }
  std::sort(keys_.begin(), keys_.end(), [this](const Key& a, const Key& b) {
    const int order = text_of(a).compare(text_of(b));
    if (order != 0) return order < 0;
    const int32_t weight_a = words_[a.word].weight;
    const int32_t weight_b = words_[b.word].weight;
    return weight_a != weight_b ? weight_a > weight_b : a.word < b.word;
  });
  for (auto& [prefix, scored] : by_prefix_) {
    const size_t kept = std::min(scored.size(), kWordsPerPrefix);
    std::partial_sort(scored.begin(), scored.begin() + static_cast<ptrdiff_t>(kept), scored.end(),
                      [this](const Scored& a, const Scored& b) {
                        return a.score != b.score ? a.score > b.score
                                                  : words_[a.word].text < words_[b.word].text;
                      });
    scored.resize(kept);
    scored.shrink_to_fit();
  }
}

bool ExtensionLexicon::has_prefix(std::span<const uint32_t> ids) const {
  return !match_ids(ids, false, 1).empty();
}

ExtensionLexicon::Words ExtensionLexicon::match_ids(std::span<const uint32_t> ids, bool exact,
                                                    size_t limit) const {
  Words found;
  if (!pinyin_ || ids.empty()) return found;
  auto word = std::partition_point(words_.begin(), words_.end(), [&](const Word& w) {
    return std::ranges::lexicographical_compare(ids_of(w), ids);
  });
  for (; word != words_.end() && found.size() < limit; ++word) {
    const auto word_ids = ids_of(*word);
    if (word_ids.size() < ids.size() || !std::ranges::equal(word_ids.first(ids.size()), ids)) break;
    if (exact && word_ids.size() != ids.size()) break;
    found.push_back(&*word);
  }
  return found;
}

ExtensionLexicon::Words ExtensionLexicon::match_syllables(std::string_view reading) const {
  Words found;
  if (!pinyin_ || reading.empty()) return found;
  const auto code = [this](uint32_t w) -> std::string_view { return words_[w].code; };
  for (const uint32_t w : std::ranges::equal_range(by_reading_, reading, {}, code)) {
    found.push_back(&words_[w]);
  }
  return found;
}

std::vector<Candidate> ExtensionLexicon::lookup_key(std::string_view key, int limit,
                                                    int32_t min_score) const {
  std::vector<Candidate> candidates;
  if (!pinyin_ || key.empty() || limit < 1) return candidates;
  const auto most = static_cast<size_t>(limit);
  const auto add = [&](const Word& word, int32_t score) {
    Candidate candidate;
    candidate.text = word.text;
    candidate.code = word.letters;
    candidate.syllables = word.code;
    candidate.score = score;
    candidate.weight = word.weight;
    merge_candidate_by_score(&candidates, std::move(candidate));
  };

  if (key.size() <= kLongestPrefix) {
    const auto found = by_prefix_.find(std::string(key));
    if (found == by_prefix_.end()) return candidates;
    for (const Scored& scored : found->second) {
      if (candidates.size() >= most || scored.score < min_score) break;
      add(words_[scored.word], scored.score);
    }
  } else {
    std::unordered_set<uint32_t> seen;
    std::optional<bool> is_syllables;
    auto at = std::partition_point(keys_.begin(), keys_.end(),
                                   [&](const Key& known) { return text_of(known) < key; });
    for (; at != keys_.end() && seen.size() < kWordsPerLookup; ++at) {
      if (!text_of(*at).starts_with(key)) break;
      const Word& word = words_[at->word];
      const bool complete = at->length == key.size();
      if (!complete && key.size() >= kWholeKeyLength) break;
      if ((!complete && has_letter_unit(word.code)) || !seen.insert(at->word).second) continue;
      int32_t score = 0;
      if (scorer_.score(key, word, &is_syllables, &score) && score >= min_score) add(word, score);
    }
  }
  std::sort(candidates.begin(), candidates.end(), [](const Candidate& a, const Candidate& b) {
    return a.score != b.score ? a.score > b.score : a.text < b.text;
  });
  if (candidates.size() > most) candidates.resize(most);
  return candidates;
}

ExtensionLexicon::Words ExtensionLexicon::match_code_prefix(std::string_view prefix,
                                                            size_t limit) const {
  Words found;
  if (pinyin_ || prefix.empty()) return found;
  auto word = std::partition_point(words_.begin(), words_.end(),
                                   [=](const Word& w) { return w.code < prefix; });
  for (; word != words_.end() && word->code.starts_with(prefix); ++word) found.push_back(&*word);
  std::stable_sort(found.begin(), found.end(), [](const Word* a, const Word* b) {
    return a->code.size() != b->code.size() ? a->code.size() < b->code.size()
                                            : a->weight > b->weight;
  });
  if (found.size() > limit) found.resize(limit);
  return found;
}

bool ExtensionLexicon::contains(std::string_view text, std::string_view code) const {
  const auto has_text = [=](const Word& word) { return word.text == text; };
  if (!pinyin_) {
    const auto code_of = [](const Word& word) -> std::string_view { return word.code; };
    return std::ranges::any_of(std::ranges::equal_range(words_, code, {}, code_of), has_text);
  }
  const auto found = match_syllables(code);
  if (std::ranges::any_of(found, [&](const Word* word) { return has_text(*word); })) return true;
  const auto letters = [this](uint32_t w) -> std::string_view { return words_[w].letters; };
  return std::ranges::any_of(std::ranges::equal_range(by_letters_, code, {}, letters),
                             [&](uint32_t w) { return has_text(words_[w]); });
}

}  // namespace mivora
