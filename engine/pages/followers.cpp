/*
 * Puts emoji behind the words they belong to, within a limit for each page. A source is asked for
 * the followers of each entry, and the layout then releases them from a queue as room allows. The
 * queue and the page counters live in the caller's FollowerLayout, so a later call can go on where
 * the last one stopped. Using one layout for unrelated lists would mix their waiting followers.
 */
#include "engine/pages/followers.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <unordered_set>
#include <utility>

#include "engine/pages/runtime_state.h"
#include "engine/symbols/symbol_table.h"

namespace mivora {

std::vector<CandidateEntry> lay_out_followers(std::vector<CandidateEntry> entries,
                                              FollowerLayout& layout, const FollowerSource& source,
                                              bool flush_all, std::vector<uint8_t>* flags) {
  const int page_size = std::max(layout.page_size, 1);
  std::vector<std::pair<size_t, CandidateEntry>> followers;  // with the place of their word
  // An empty source must not be called, so it yields no followers. All sources are asked before
  // any entry is moved away.
  for (size_t i = 0; source && i < entries.size(); ++i) {
    for (CandidateEntry& entry : source(entries[i])) followers.emplace_back(i, std::move(entry));
  }
  auto next = followers.begin();

  // Entries are large and pools long: nothing may move twice.
  std::vector<CandidateEntry> out;
  std::vector<uint8_t> out_flags;
  out.reserve(entries.size() + followers.size() + layout.pending.size());
  out_flags.reserve(out.capacity());
  // Without flags, or past their end, an entry counts as unflagged.
  const auto flag_of = [&](size_t i) {
    return flags && i < flags->size() ? (*flags)[i] : uint8_t{0};
  };
  uint8_t last_flag = flag_of(0);

  const auto place = [&](CandidateEntry&& entry, bool follower, uint8_t flag) {
    out.push_back(std::move(entry));
    out_flags.push_back(last_flag = flag);
    layout.followers += follower;
    // A full page starts the next one with a fresh allowance for followers.
    if (++layout.slot >= page_size) layout.slot = layout.followers = 0;
  };
  const auto flush = [&](bool force) {
    // A page of one allows 1 / 2 = 0 followers, so they leave the queue only when forced.
    while (!layout.pending.empty() &&
           (force || layout.followers < max_followers_per_page(page_size))) {
      place(std::move(layout.pending.front()), true, layout.inherit_flag ? last_flag : uint8_t{0});
      layout.pending.pop_front();
    }
  };

  for (size_t i = 0; i < entries.size(); ++i) {
    const uint8_t flag = flag_of(i);
    // Waiting followers go in before the next word. A flagged word holds them back unless they may
    // inherit its flag.
    if (flag == 0 || layout.inherit_flag) flush(false);
    place(std::move(entries[i]), false, flag);
    for (; next != followers.end() && next->first == i; ++next) {
      layout.pending.push_back(std::move(next->second));
    }
  }
  // Even without flush_all, the last word's followers are placed here as far as the page allows.
  flush(flush_all);
  // The flags now match the longer output, not the entries passed in.
  if (flags) *flags = std::move(out_flags);
  return out;
}

FollowerSource emoji_source(const EngineRuntimeState* runtime,
                            std::unordered_set<std::string>& texts) {
  if (!runtime || !runtime->config.emoji_candidates || !runtime->symbols) return {};
  // The set is held by reference, so that several calls share what was already offered; the
  // symbols are held by value.
  return [&texts, symbols = runtime->symbols](const CandidateEntry& lead) {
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
      // An emoji uses up as much input as its word, so choosing either leaves the same rest.
      followers.push_back(make_text_candidate_entry(std::move(candidate), action->consumed));
    }
    return followers;
  };
}

}  // namespace mivora
