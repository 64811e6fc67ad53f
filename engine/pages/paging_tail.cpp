// Pools of an initial hold tens of thousands of words. The last of them are made
// into entries some pages before they are read.

#include "engine/pages/paging_tail.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <string_view>
#include <unordered_set>
#include <utility>

#include "engine/input/engine.h"
#include "engine/input/symbol_table.h"
#include "engine/pages/later_page_order.h"

namespace mivora {
namespace {

constexpr ptrdiff_t kWordsAtOnce = 256;

bool stands_before(const CandidateEntry& entry, const WordTail::Word& word) {
  const Candidate& candidate = entry.candidate;
  return candidate.score != word.score ? candidate.score > word.score : candidate.text < word.text;
}

}  // namespace

// Takes out of the pool what stands among these words or behind them.
void Engine::set_paging_tail_aside(WordTail words, const ExtensionRange& extensions) {
  PagingState& state = context_.paging;
  std::string text;
  std::erase_if(words.words, [&](const WordTail::Word& word) {
    return state.seen_texts.contains(text = word.text);
  });
  if (words.words.empty()) return;

  const auto best = std::min_element(words.words.begin(), words.words.end(), tail_order);
  const auto end = state.pool.begin() + static_cast<ptrdiff_t>(extensions.end);
  const auto cut =
      std::find_if(state.pool.begin() + static_cast<ptrdiff_t>(extensions.begin), end,
                   [&](const CandidateEntry& entry) { return !stands_before(entry, *best); });
  auto tail = std::make_shared<PagingTail>();
  tail->dict = runtime_state_->pinyin_dict;
  for (auto entry = cut; entry != state.pool.end(); ++entry) {
    if (is_follower(*entry)) {
      state.seen_texts.erase(entry->candidate.text);
      continue;
    }
    tail->among += entry < end;
    tail->others.push_back(std::move(*entry));
  }
  state.pool.erase(cut, state.pool.end());
  tail->words = std::move(words);
  state.tail = std::move(tail);
}

// With the emoji that will join them.
int32_t Engine::count_paging_tail() const {
  const PagingTail& tail = *context_.paging.tail;
  size_t count = tail.words.words.size() + tail.others.size() + tail.layout.pending.size();
  if (!config()->emoji_candidates || !runtime_state_->symbols) return static_cast<int32_t>(count);
  std::unordered_set<std::string_view> emoji;
  const auto add = [&](const std::string& word) {
    const std::vector<std::string>* found = runtime_state_->symbols->emoji_for(word);
    if (!found) return;
    for (const std::string& text : *found) {
      if (!context_.paging.seen_texts.contains(text)) emoji.insert(text);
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

void Engine::read_paging_tail() {
  PagingState& state = context_.paging;
  PagingTail& tail = *state.tail;
  const auto first = tail.words.words.begin() + static_cast<ptrdiff_t>(tail.next_word);
  const auto end = first + std::min(kWordsAtOnce, tail.words.words.end() - first);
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
    std::move(tail.others.begin() + static_cast<ptrdiff_t>(tail.next_other), tail.others.end(),
              std::back_inserter(entries));
  }
  entries =
      lay_out_followers(std::move(entries), tail.layout, followers_of(state.seen_texts), last);
  state.tail_size -= static_cast<int32_t>(entries.size());
  std::move(entries.begin(), entries.end(), std::back_inserter(state.pool));
  state.pool_aux.resize(state.pool.size());
  if (last) state.tail.reset();
}

}  // namespace mivora
