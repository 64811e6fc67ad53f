// Collects the pool of one or two typed initials. Nearly all of it is words that are
// far longer than what was typed, and they go to the tail.

#include "engine/translate/word_tail.h"

#include <algorithm>
#include <deque>
#include <functional>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/candidates/text_limit.h"
#include "engine/dict/dict.h"
#include "engine/translate/page_grouping.h"
#include "engine/translate/page_query.h"
#include "platform/query_trace.h"

namespace mivora {

namespace {

using namespace pinyin_internal;

// More than the shown pages may hold, so that those with a place of their own among
// the first candidates are never in the tail.
constexpr size_t kBestWords = 128;
constexpr size_t kUsualWords = 1 << 16;

// One of each text, with its best score over all paths. Of one path, the first counts.
// Fresh memory costs more than the search itself, so everything here is small.
class PoolWords : public Dict::WordVisitor {
 public:
  struct Found : WordTail::Word {
    uint32_t ready = 0;  // its place in `ready`, from 1 on, when it is no dictionary entry
    uint16_t path = 0;   // the last that led to it
    bool stays = false;
  };
  using Score = std::function<std::optional<int32_t>(std::string_view text,
                                                     std::string_view reading, int32_t weight)>;

  explicit PoolWords(const CandidateStoreView& store) : store_(store), table_(2 * kUsualWords) {
    found_.reserve(kUsualWords);
  }

  void start_path(Score score) {
    ++path_;
    score_ = std::move(score);
  }
  void system_word(uint32_t entry) override {
    const std::string_view text = store_.text(entry);
    if (Found* known = place(text)) {
      const auto score = score_(text, store_.reading(entry), store_.weight(entry));
      if (score && *score > known->score) {
        known->text = text;  // a ready candidate's goes with the list
        known->score = *score;
        known->entry = entry;
        known->ready = 0;
      }
    }
  }
  void list_word(Candidate candidate) override {
    const auto score = score_(candidate.text, candidate.syllables, candidate.weight);
    if (score) candidate.score = *score;
    add(std::move(candidate), score.has_value());
  }
  void add(Candidate candidate, bool wanted) {
    const Candidate& added = ready_.emplace_back(std::move(candidate));
    Found* known = place(added.text);
    if (known != nullptr && wanted && added.score > known->score) {
      known->score = added.score;
      known->ready = static_cast<uint32_t>(ready_.size());
    }
  }
  void keep(const std::string& text) {
    if (const uint32_t number = slot(text)) found_[number - 1].stays = true;
  }
  std::vector<Found>& found() { return found_; }
  const Candidate& ready(const Found& word) const { return ready_[word.ready - 1]; }

 private:
  static constexpr int32_t kUnwanted = std::numeric_limits<int32_t>::min();

  // Null when this path led to the text before.
  Found* place(std::string_view text) {
    uint32_t& number = slot(text);
    if (number != 0) {
      Found& known = found_[number - 1];
      if (known.path == path_) return nullptr;
      known.path = path_;
      return &known;
    }
    Found& added = found_.emplace_back();
    added.text = text;
    added.score = kUnwanted;
    added.path = path_;
    number = static_cast<uint32_t>(found_.size());
    if (2 * found_.size() > table_.size()) enlarge_table();
    return &added;
  }

  // Where the number of the word with this text is, or belongs.
  uint32_t& slot(std::string_view text) {
    size_t at = std::hash<std::string_view>()(text) % table_.size();
    while (table_[at] != 0 && found_[table_[at] - 1].text != text) at = (at + 1) % table_.size();
    return table_[at];
  }
  void enlarge_table() {
    table_.assign(2 * table_.size(), 0);
    for (size_t i = 0; i < found_.size(); ++i) slot(found_[i].text) = static_cast<uint32_t>(i + 1);
  }

  const CandidateStoreView& store_;
  std::vector<Found> found_;
  std::vector<uint32_t> table_;  // numbers of words, from 1 on; at most half full
  std::deque<Candidate> ready_;
  Score score_;
  uint16_t path_ = 0;
};

}  // namespace

// Whole syllables get sentences, which have to know all words.
bool PinyinTranslator::PageQuery::has_tail() const {
  return options.tail_out != nullptr && to_compose.empty() &&
         std::none_of(scratch.live_paths.begin(), scratch.live_paths.end(),
                      [this](size_t path) { return paths[path].erhua_mask != 0; });
}

void PinyinTranslator::PageQuery::collect_with_tail(const IndexedFastResult& fast) {
  PoolWords words(dict.candidate_store());
  for (const Candidate& candidate : fast.candidates) words.add(candidate, true);
  for (const size_t i : paths_to_look_up()) {
    const Path& path = paths[i];
    if (past_deadline()) {
      note_deadline();
      break;
    }
    words.start_path([&, syllables = ids(i).size()](std::string_view text, std::string_view reading,
                                                    int32_t weight) {
      return fallback_score(text, reading, weight, path.tier, syllables, path.score,
                            reads_as_syllables, path.has_partial, path.has_fuzzy);
    });
    dict.visit_by_ids(ids(i), trace, budget, &words);
  }

  // The user's choices, also those for the input's front, may move a word to any place.
  for (size_t length = 1; length <= input.size(); ++length) {
    const std::string key = input.substr(0, length);
    for (const auto& ordered : dict.manual_candidate_order(key)) words.keep(ordered.text);
    if (!translator.candidate_learning_enabled_) continue;
    for (const Candidate& chosen : dict.preferred_candidates(key, CandidateSource::pinyin)) {
      words.keep(chosen.text);
    }
  }

  std::vector<PoolWords::Found>& found = words.found();
  std::erase_if(found, [](const auto& word) {
    return word.score < 0 || word.text.size() > kMaxCandidateText;
  });
  const auto tail = std::partition(found.begin(), found.end(), [](const auto& word) {
    return word.stays || word.ready != 0 || !in_extension_band(word.score);
  });
  const auto rest = tail + std::min<ptrdiff_t>(kBestWords, found.end() - tail);
  std::partial_sort(tail, rest, found.end(), tail_order);
  std::sort(found.begin(), rest, tail_order);
  list.reserve(rest - found.begin());
  for (auto word = found.begin(); word != rest; ++word) {
    if (word->ready != 0) {
      list.push_back(words.ready(*word));
    } else {
      dict.fill_system_candidate(word->entry, &list.emplace_back(), 0);
      list.back().score = word->score;
    }
  }
  options.tail_out->words.assign(rest, found.end());
  options.tail_out->entry_of = [&dict = dict, input = input,
                                pinyin = translator.annotates_fuzzy_matches()
                                             ? translator.pinyin_
                                             : nullptr](const WordTail::Word& word) {
    Candidate candidate;
    dict.fill_system_candidate(word.entry, &candidate, 0);
    candidate.score = word.score;
    CandidateEntry entry = make_text_candidate_entry(std::move(candidate), input.size());
    if (pinyin != nullptr) annotate_fuzzy_match(*pinyin, input, &entry);
    return entry;
  };
}

}  // namespace mivora
