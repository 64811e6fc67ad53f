// Pools of an initial hold tens of thousands of words. The last of them are made
// into entries some pages before they are read.

#include "engine/pages/paging_tail.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <string_view>
#include <unordered_set>
#include <utility>

#include "engine/pages/aux_input.h"
#include "engine/pages/later_page_order.h"
#include "engine/pages/later_pages.h"
#include "engine/symbols/symbol_table.h"

namespace mivora {
namespace {

// The most words that one call of read_tail sorts and makes into entries, so a long tail is never
// put in order all at once.
constexpr ptrdiff_t kWordsAtOnce = 256;

// The higher score goes first, and equal scores go by text: 5 "b" stands before 4 "a" but not
// before 5 "a".
bool stands_before(const CandidateEntry& entry, const WordTail::Word& word) {
  const Candidate& candidate = entry.candidate;
  return candidate.score != word.score ? candidate.score > word.score : candidate.text < word.text;
}

}  // namespace

// A pool comes with the followers that its translation happened to give; they are
// taken out and placed anew, behind those that the shown pages had no room for.
void LaterPages::lay_out_followers_of_pool(int shown) {
  const std::vector<CandidateEntry> published = context_.published_candidates(shown);
  size_t words = 0;
  // Missing flags become zero, so that each entry has one to move along with it below.
  pool_.fits_aux.resize(pool_.entries.size());
  for (size_t i = 0; i < pool_.entries.size(); ++i) {
    if (is_follower(pool_.entries[i])) {
      // The emoji leaves the pool, so its text must be free again or it would count as already
      // placed.
      pool_.admission.texts().erase(pool_.entries[i].candidate.text);
      continue;
    }
    // Closes the gaps in place. Entries and flags move by the same index, which keeps them paired.
    if (words != i) {
      pool_.entries[words] = std::move(pool_.entries[i]);
      pool_.fits_aux[words] = pool_.fits_aux[i];
    }
    ++words;
  }
  pool_.entries.erase(pool_.entries.begin() + static_cast<ptrdiff_t>(words), pool_.entries.end());
  pool_.fits_aux.resize(words);

  FollowerLayout layout{.page_size = std::max(setup_.config()->page_size, 1)};
  if (pool_.key.aux_active) {
    size_t split = 0;
    layout.inherit_flag =
        effective_aux_constraint(*setup_.config(), context_.composition, &split).code.empty();
  }
  const FollowerSource source = emoji_source(setup_.runtime.get(), pool_.admission.texts());
  if (source) {
    for (const CandidateEntry& entry : published) {
      if (is_follower(entry)) continue;
      std::vector<CandidateEntry> waiting = source(entry);
      std::move(waiting.begin(), waiting.end(), std::back_inserter(layout.pending));
    }
  }
  pool_.entries =
      lay_out_followers(std::move(pool_.entries), layout, source, !pool_.tail, &pool_.fits_aux);
  if (pool_.tail) {
    // The layout goes on in the tail, so that read_tail continues where this stretch stopped, with
    // the followers still pending. It has to be there before count_tail, which adds those up.
    pool_.tail->layout = std::move(layout);
    pool_.tail_size = count_tail();
  }
}

// Takes out of the pool what stands among these words or behind them.
void LaterPages::set_tail_aside(WordTail words, const ExtensionRange& extensions) {
  std::string text;
  // Words whose text was already shown or placed would be repeats. If none is left after this, the
  // pool stays whole and gets no tail.
  std::erase_if(words.words, [&](const WordTail::Word& word) {
    return pool_.admission.texts().contains(text = word.text);
  });
  if (words.words.empty()) return;

  const auto best = std::min_element(words.words.begin(), words.words.end(), tail_order);
  const auto end = pool_.entries.begin() + static_cast<ptrdiff_t>(extensions.end);
  // The first extension that does not stand before the best word. With extensions scored 9, 7 and
  // 4 and a best word of 6, the first two stay, and 4 goes into the tail with everything behind
  // it.
  const auto cut =
      std::find_if(pool_.entries.begin() + static_cast<ptrdiff_t>(extensions.begin), end,
                   [&](const CandidateEntry& entry) { return !stands_before(entry, *best); });
  auto tail = std::make_shared<PagingTail>();
  tail->dict = setup_.runtime->pinyin_dict;
  for (auto entry = cut; entry != pool_.entries.end(); ++entry) {
    if (is_follower(*entry)) {
      pool_.admission.texts().erase(entry->candidate.text);
      continue;
    }
    // Counts the extensions, which read_tail merges with the words by score. What came from behind
    // them is held back until all words are made.
    tail->among += entry < end;
    tail->others.push_back(std::move(*entry));
  }
  pool_.entries.erase(cut, pool_.entries.end());
  tail->words = std::move(words);
  pool_.tail = std::move(tail);
}

// With the emoji that will join them.
int32_t LaterPages::count_tail() const {
  const PagingTail& tail = *pool_.tail;
  // Counts the whole tail without regard to next_word, so it is right only before read_tail has
  // taken anything; from then on read_tail subtracts what it makes.
  size_t count = tail.words.words.size() + tail.others.size() + tail.layout.pending.size();
  if (!setup_.config()->emoji_candidates || !setup_.runtime->symbols)
    return static_cast<int32_t>(count);
  // A set, because several words may bring the same emoji, which is placed only once.
  std::unordered_set<std::string_view> emoji;
  const auto add = [&](const std::string& word) {
    const std::vector<std::string>* found = setup_.runtime->symbols->emoji_for(word);
    if (!found) return;
    for (const std::string& text : *found) {
      if (!pool_.admission.texts().contains(text)) emoji.insert(text);
    }
  };
  std::string text;
  for (const WordTail::Word& word : tail.words.words) add(text = word.text);
  for (const CandidateEntry& entry : tail.others) {
    if (entry.text_action() && entry.candidate.source == CandidateSource::pinyin) {
      add(entry.candidate.text);
    }
  }
  return static_cast<int32_t>(count + emoji.size());
}

// Moves the next stretch of words into the pool, merged with the entries that belong among them.
// There must be a tail.
void LaterPages::read_tail() {
  PagingTail& tail = *pool_.tail;
  const auto first = tail.words.words.begin() + static_cast<ptrdiff_t>(tail.next_word);
  const auto end = first + std::min(kWordsAtOnce, tail.words.words.end() - first);
  // Puts the best remaining words in order and leaves the others unsorted behind them, so that
  // successive stretches join in order. 600 words are read as 256, 256 and 88.
  std::partial_sort(first, end, tail.words.words.end(), tail_order);

  std::vector<CandidateEntry> entries;
  for (auto word = first; word != end; ++word) {
    while (tail.next_other < tail.among && stands_before(tail.others[tail.next_other], *word)) {
      entries.push_back(std::move(tail.others[tail.next_other++]));
    }
    entries.push_back(tail.words.entry_of(*word));
  }
  tail.next_word += end - first;
  const bool last = end == tail.words.words.end();
  if (last) {
    // No words are left to stand before these, neither the extensions that scored lower nor the
    // entries from behind them.
    std::move(tail.others.begin() + static_cast<ptrdiff_t>(tail.next_other), tail.others.end(),
              std::back_inserter(entries));
  }
  entries = lay_out_followers(std::move(entries), tail.layout,
                              emoji_source(setup_.runtime.get(), pool_.admission.texts()), last);
  // Followers may have joined the entries, so the size is taken after the layout and not from the
  // number of words.
  pool_.tail_size -= static_cast<int32_t>(entries.size());
  std::move(entries.begin(), entries.end(), std::back_inserter(pool_.entries));
  pool_.fits_aux.resize(pool_.entries.size());
  // Must come last, since `tail` refers to the object that this may destroy.
  if (last) pool_.tail.reset();
}

}  // namespace mivora
