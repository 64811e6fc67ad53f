#include "engine/pages/followers.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <unordered_set>
#include <utility>

#include "engine/input/engine.h"
#include "engine/input/symbol_table.h"
#include "engine/pages/aux_input.h"
#include "engine/pages/paging_tail.h"

namespace mivora {

std::vector<CandidateEntry> lay_out_followers(std::vector<CandidateEntry> entries,
                                              FollowerLayout& layout, const FollowerSource& source,
                                              bool flush_all, std::vector<uint8_t>* flags) {
  const int page_size = std::max(layout.page_size, 1);
  std::vector<std::pair<size_t, CandidateEntry>> followers;  // with the place of their word
  for (size_t i = 0; source && i < entries.size(); ++i) {
    for (CandidateEntry& entry : source(entries[i])) followers.emplace_back(i, std::move(entry));
  }
  auto next = followers.begin();

  // Entries are large and pools long: nothing may move twice.
  std::vector<CandidateEntry> out;
  std::vector<uint8_t> out_flags;
  out.reserve(entries.size() + followers.size() + layout.pending.size());
  out_flags.reserve(out.capacity());
  const auto flag_of = [&](size_t i) {
    return flags && i < flags->size() ? (*flags)[i] : uint8_t{0};
  };
  uint8_t last_flag = flag_of(0);

  const auto place = [&](CandidateEntry&& entry, bool follower, uint8_t flag) {
    out.push_back(std::move(entry));
    out_flags.push_back(last_flag = flag);
    layout.followers += follower;
    if (++layout.slot >= page_size) layout.slot = layout.followers = 0;
  };
  const auto flush = [&](bool force) {
    while (!layout.pending.empty() &&
           (force || layout.followers < max_followers_per_page(page_size))) {
      place(std::move(layout.pending.front()), true, layout.inherit_flag ? last_flag : uint8_t{0});
      layout.pending.pop_front();
    }
  };

  for (size_t i = 0; i < entries.size(); ++i) {
    const uint8_t flag = flag_of(i);
    if (flag == 0 || layout.inherit_flag) flush(false);
    place(std::move(entries[i]), false, flag);
    for (; next != followers.end() && next->first == i; ++next) {
      layout.pending.push_back(std::move(next->second));
    }
  }
  flush(flush_all);
  if (flags) *flags = std::move(out_flags);
  return out;
}

// Each emoji is offered once: what the source returns joins `texts`, which must
// outlive it.
FollowerSource Engine::followers_of(std::unordered_set<std::string>& texts) const {
  if (!config() || !config()->emoji_candidates || !runtime_state_->symbols) return {};
  return [&texts, symbols = runtime_state_->symbols](const CandidateEntry& lead) {
    std::vector<CandidateEntry> followers;
    const TextSelectionAction* action = lead.text_action();
    if (!action || lead.candidate.source != CandidateSource::pinyin) return followers;
    const std::vector<std::string>* emoji = symbols->emoji_for(lead.candidate.text);
    if (!emoji) return followers;
    for (const std::string& text : *emoji) {
      if (!texts.insert(text).second) continue;
      Candidate candidate;
      candidate.text = text;
      candidate.source = CandidateSource::symbol;
      followers.push_back(make_text_candidate_entry(std::move(candidate), action->consumed));
    }
    return followers;
  };
}

// A pool comes with the followers that its translation happened to give; they are
// taken out and placed anew, behind those that the shown pages had no room for.
void Engine::lay_out_paging_followers(int shown, int page_size) {
  PagingState& state = context_.paging;
  const std::vector<CandidateEntry> published = context_.published_candidates(shown);
  size_t words = 0;
  state.pool_aux.resize(state.pool.size());
  for (size_t i = 0; i < state.pool.size(); ++i) {
    if (is_follower(state.pool[i])) {
      state.seen_texts.erase(state.pool[i].candidate.text);
      continue;
    }
    if (words != i) {
      state.pool[words] = std::move(state.pool[i]);
      state.pool_aux[words] = state.pool_aux[i];
    }
    ++words;
  }
  state.pool.erase(state.pool.begin() + static_cast<ptrdiff_t>(words), state.pool.end());
  state.pool_aux.resize(words);

  FollowerLayout layout{.page_size = page_size};
  if (state.key.aux_active) {
    size_t split = 0;
    layout.inherit_flag =
        effective_aux_constraint(*config(), context_.composition, &split).code.empty();
  }
  const FollowerSource source = followers_of(state.seen_texts);
  if (source) {
    for (const CandidateEntry& entry : published) {
      if (is_follower(entry)) continue;
      std::vector<CandidateEntry> waiting = source(entry);
      std::move(waiting.begin(), waiting.end(), std::back_inserter(layout.pending));
    }
  }
  state.pool =
      lay_out_followers(std::move(state.pool), layout, source, !state.tail, &state.pool_aux);
  if (state.tail) {
    state.tail->layout = std::move(layout);
    state.tail_size = count_paging_tail();
  }
}

}  // namespace mivora
