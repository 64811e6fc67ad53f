#pragma once

// Which entries of a page a plugin may order, and how its scores become an order.
// Plain functions on one page; "positions" are indices into its entries.

#include <cstddef>
#include <optional>
#include <string>
#include <vector>

#include "engine/candidates/translation.h"
#include "engine/pages/plugin_ranking.h"

namespace mivora {

using PluginScores = std::vector<std::optional<double>>;

// Indices into `scores`: allowed ones first, and of those the scored ones by their
// score. Nothing marked in `allowed` means that all are.
std::vector<size_t> order_plugin_scores(const PluginScores& scores,
                                        const std::vector<bool>& allowed);

// The best allowed candidate of the query, if it has a score.
std::optional<size_t> pick_plugin_candidate(const PluginRankAnswer& answer,
                                            const std::vector<bool>& allowed);

// Empty when the answer does not fit the number of words.
std::vector<size_t> order_plugin_english(const PluginRankAnswer& answer, size_t words);

// For `existing` sentences of the page followed by those that the plugin added.
std::vector<size_t> order_plugin_sentences(PluginScores scores, size_t existing,
                                           const std::vector<double>& added,
                                           const std::vector<bool>& allowed);

// Words for the whole input among the first `limit` entries.
std::vector<size_t> plugin_rank_entries(const TranslationResult& page, const std::string& input,
                                        size_t limit);
// Composed sentences for the whole input, no text twice.
std::vector<size_t> plugin_compose_entries(const TranslationResult& page, const std::string& input);
// The first entry for the whole input, or the number of entries.
size_t plugin_lead_entry(const TranslationResult& page, const std::string& input);

// Both put the entry at positions[0] first and mark it as the plugin's choice.
void put_plugin_pick_first(TranslationResult& page, const std::vector<size_t>& positions,
                           size_t pick);
void put_plugin_order(TranslationResult& page, const std::vector<size_t>& positions,
                      const std::vector<size_t>& order);

// The order in which the positions hold these texts; the others follow.
std::vector<size_t> plugin_order_by_texts(const TranslationResult& page,
                                          const std::vector<size_t>& positions,
                                          const std::vector<std::string>& texts);

}  // namespace mivora
