// Collects the pool of one or two typed initials. Nearly all of it is words that are
// far longer than what was typed, and they go to the tail.

#include "engine/translate/word_tail.h"

#include <algorithm>
#include <deque>
#include <functional>
#include <limits>
#include <memory_resource>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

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
constexpr size_t kUsualWords = 1 << 15;

// One of each text, with its best score over all paths. Of one path, the first counts.
class PoolWords : public Dict::WordVisitor {
 public:
  struct Found : WordTail::Word {
    const Candidate* ready = nullptr;  // when it is no dictionary entry
    size_t path = 0;                   // the last that led to it
    bool stays = false;
  };
  using Score = std::function<std::optional<int32_t>(std::string_view text,
                                                     std::string_view reading, int32_t weight)>;

  explicit PoolWords(const CandidateStoreView& store) : store_(store) {
    found_.reserve(kUsualWords);
    places_.reserve(kUsualWords);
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
        known->ready = nullptr;
      }
    }
  }
  void list_word(Candidate candidate) override {
    const auto score = score_(candidate.text, candidate.syllables, candidate.weight);
    if (score) candidate.score = *score;
    add(std::move(candidate), score.has_value());
  }
  void add(Candidate candidate, bool wanted) {
    const Candidate& ready = ready_.emplace_back(std::move(candidate));
    Found* known = place(ready.text);
    if (known != nullptr && wanted && ready.score > known->score) {
      known->score = ready.score;
      known->ready = &ready;
    }
  }
  void keep(const std::string& text) {
    if (const auto found = places_.find(text); found != places_.end()) {
      found_[found->second].stays = true;
    }
  }
  std::vector<Found>& found() { return found_; }

 private:
  static constexpr int32_t kUnwanted = std::numeric_limits<int32_t>::min();

  // Null when this path led to the text before.
  Found* place(std::string_view text) {
    const auto [known, added] = places_.try_emplace(text, static_cast<uint32_t>(found_.size()));
    if (added) {
      found_.emplace_back().text = text;
      found_.back().score = kUnwanted;
    }
    Found& found = found_[known->second];
    if (!added && found.path == path_) return nullptr;
    found.path = path_;
    return &found;
  }

  const CandidateStoreView& store_;
  std::vector<Found> found_;
  std::pmr::monotonic_buffer_resource memory_{size_t{1} << 20};
  std::pmr::unordered_map<std::string_view, uint32_t> places_{&memory_};
  std::deque<Candidate> ready_;
  Score score_;
  size_t path_ = 0;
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
  std::vector<bool> looked_up(paths.size());  // by `same_ids`
  for (const size_t i : scratch.live_paths) {
    const Path& path = paths[i];
    if (looked_up[path.same_ids]) continue;
    looked_up[path.same_ids] = true;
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
  std::erase_if(
      found, [](const auto& word) { return word.score < 0 || word.text.size() > kMaxTextBytes; });
  const auto tail = std::partition(found.begin(), found.end(), [](const auto& word) {
    return word.stays || word.ready != nullptr || !in_extension_band(word.score);
  });
  const auto rest = tail + std::min<ptrdiff_t>(kBestWords, found.end() - tail);
  std::partial_sort(tail, rest, found.end(), tail_order);
  std::sort(found.begin(), rest, tail_order);
  list.reserve(rest - found.begin());
  for (auto word = found.begin(); word != rest; ++word) {
    if (word->ready != nullptr) {
      list.push_back(*word->ready);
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
