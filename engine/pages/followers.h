#pragma once

// Emoji stand right behind the word that they belong to, on half of a page at most.

#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <string>
#include <unordered_set>
#include <vector>

#include "engine/candidates/candidate.h"
#include "engine/candidates/candidate_list.h"  // is_follower

namespace mivora {

struct EngineRuntimeState;

// The followers of one entry. May be empty.
using FollowerSource = std::function<std::vector<CandidateEntry>(const CandidateEntry&)>;

// The emoji that follow words. Each is offered once: what the source returns joins
// `texts`, which must outlive it. Empty when the settings want none.
FollowerSource emoji_source(const EngineRuntimeState* runtime,
                            std::unordered_set<std::string>& texts);

constexpr int max_followers_per_page(int page_size) { return page_size > 0 ? page_size / 2 : 0; }

// How far a layout has come.
struct FollowerLayout {
  int32_t page_size = 1;
  int32_t slot = 0;       // entries on the current page so far
  int32_t followers = 0;  // and how many of them are followers
  std::deque<CandidateEntry> pending;
  bool inherit_flag = false;  // waiting followers may stand among flagged entries, and are flagged
};

// Places the entries, which hold no followers yet, and theirs. What finds no room
// waits for later entries; at the end `flush_all` places it anyway.
//
// `flags`, one for each entry, mark a group that waiting followers do not enter.
std::vector<CandidateEntry> lay_out_followers(std::vector<CandidateEntry> entries,
                                              FollowerLayout& layout, const FollowerSource& source,
                                              bool flush_all,
                                              std::vector<uint8_t>* flags = nullptr);

}  // namespace mivora
