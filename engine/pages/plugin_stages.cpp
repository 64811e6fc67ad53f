/*
 * Applies plugin answers to a page without waiting for a plugin. Composing and ranking each drop
 * what they applied before, collect the positions a plugin may touch, build a query and look for a
 * cached answer. A hit reorders the page and is remembered under the composition's key. A miss
 * leaves the query pending and replays the earlier answer if it belongs to the same composition.
 * English words use the rank plugin and its pending query too, but nothing is replayed for them.
 */
#include "engine/pages/plugin_stages.h"

#include <algorithm>
#include <memory>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "engine/dict/dict.h"
#include "engine/english/english_lexicon.h"
#include "engine/pages/aux_input.h"
#include "engine/pages/page_entries.h"
#include "engine/pages/plugin_order.h"
#include "engine/pages/plugin_sentences.h"
#include "engine/translate/ranking.h"
#include "platform/characters.h"

namespace mivora {
namespace {

constexpr size_t kMostSentences = 16;  // of the page and the plugin together
constexpr size_t kLongestInput = 128;

// Takes the answer that the memory holds for this composition, and empties it.
PluginPageMemory take_answer(PluginPageMemory& memory, const std::string& key) {
  PluginPageMemory taken;
  if (memory.applied_key == key) {
    taken.applied_texts = std::move(memory.applied_texts);
    taken.applied_entries = std::move(memory.applied_entries);
  }
  // The memory is emptied even when the key differs, so a stage that returns early leaves no old
  // answer marked as applied.
  memory.forget_answer();
  return taken;
}

std::vector<std::string> texts_at(const TranslationResult& page,
                                  const std::vector<size_t>& positions) {
  std::vector<std::string> texts;
  for (const size_t position : positions) texts.push_back(page.entries[position].candidate.text);
  return texts;
}

bool on_page(const TranslationResult& page, const std::string& text) {
  return std::any_of(page.entries.begin(), page.entries.end(),
                     [&](const CandidateEntry& entry) { return entry.candidate.text == text; });
}

// Puts the entry behind the last position, which it extends.
void insert_sentence(const CandidateEntry& entry, TranslationResult& page,
                     std::vector<size_t>* positions) {
  // The list must not be empty and its last position must be the highest; then no listed position
  // shifts when the entry goes in. The known count grows along with the entries.
  const size_t place = positions->back() + 1;
  page.entries.insert(page.entries.begin() + static_cast<ptrdiff_t>(place), entry);
  ++page.extent.known_count;
  positions->push_back(place);
}

// Builds an entry that covers the whole input. Score and codes are borrowed from the model, a
// sentence already on the page, because the plugin supplies none of them on the page's own terms.
CandidateEntry sentence_entry(const ReadSentence& sentence, const Candidate& model,
                              size_t input_length) {
  Candidate candidate;
  candidate.text = sentence.text;
  candidate.syllables = sentence.reading;
  candidate.kind = kSentence;
  candidate.score = model.score;
  candidate.code = model.code;
  candidate.input_code = model.input_code;
  candidate.model_value = -1;
  return make_text_candidate_entry(std::move(candidate), input_length, model.input_code);
}

// Asks the dictionary once for each syllable.
CharacterCheck character_check(const Dict& dict) {
  constexpr int kMostWords = 4096;
  using Characters = std::unordered_set<std::string>;
  // The cache is shared because a std::function may be copied, and the copies should not ask
  // again. The dictionary is only referenced and must outlive the check.
  auto known = std::make_shared<std::unordered_map<std::string, Characters>>();
  return [&dict, known](std::string_view character, std::string_view syllable) {
    const char letter = character.front();
    if (character.size() == 1 &&
        ((letter >= 'a' && letter <= 'z') || (letter >= 'A' && letter <= 'Z'))) {
      // Setting bit 0x20 makes an ASCII letter lower case, so "A" is read as the syllable "a". A
      // letter in a sentence thus matches only a syllable of that one letter.
      return syllable.size() == 1 && syllable.front() == (letter | 0x20);
    }
    const auto [found, added] = known->try_emplace(std::string(syllable));
    // The set is stored before the lookup, so a syllable without any single characters is not
    // looked up twice either.
    if (added) {
      for (Candidate& word : dict.lookup_by_syllables({std::string(syllable)}, kMostWords)) {
        if (pinyin_internal::is_single_character(word.text)) {
          found->second.insert(std::move(word.text));
        }
      }
    }
    return found->second.contains(std::string(character));
  };
}

}  // namespace

// Answers no while there are no settings, during private input, or when no plugin is chosen for
// the scenario. Composing also needs a method of the pinyin family. The stages use the plugin
// pointers unchecked, so this must hold before they run.
bool PluginStages::active(ModelScenario scenario, CompositionScheme scheme) const {
  const Config* settings = setup_.config();
  if (!settings || memory_.private_input() || !plugin_chosen(*settings, scenario)) return false;
  if (scenario == ModelScenario::rank) return rank_plugin && rank_plugin->active();
  return scenario == ModelScenario::compose && setup_.method_for(scheme).pinyin_family &&
         compose_plugin && compose_plugin->active();
}

bool PluginStages::page_applied(const CompositionState& state) const {
  const std::string key = state.is_composing() ? memory_.continuation_key(state) : std::string();
  const auto applied = [&](const PluginPageMemory& memory, ModelScenario scenario) {
    // Without a composition the key is empty, and so is that of a memory with nothing applied; the
    // first test keeps those two from matching. An applied order also stops counting once its
    // plugin is inactive.
    return !memory.applied_key.empty() && memory.applied_key == key &&
           active(scenario, state.scheme);
  };
  return applied(compose_page_memory, ModelScenario::compose) ||
         applied(rank_page_memory, ModelScenario::rank);
}

void PluginStages::forget() {
  rank_page_memory = {};
  compose_page_memory = {};
}

// Candidates are added in the order of the indices, so score i of an answer belongs to the entry
// at indices[i]. The pinyin stays empty for methods that do not ask for it, and the context is cut
// to its last characters, as many as the role allows.
std::shared_ptr<const PluginRankQuery> PluginStages::make_query(const CompositionState& state,
                                                                const TranslationResult& page,
                                                                const std::vector<size_t>& indices,
                                                                ContextRole role) const {
  const MethodTraits& method = setup_.method_for(state.scheme);
  auto query = std::make_shared<PluginRankQuery>();
  query->scheme = method.name;
  query->input = state.input;
  if (method.model_pinyin != 0) query->pinyin = model_pinyin(state.input, page.entries);
  const std::string context = memory_.vexa_context(state);
  query->context =
      last_characters(context, static_cast<size_t>(role_chars(setup_.runtime->config, role)));
  for (const size_t index : indices) {
    const Candidate& candidate = page.entries[index].candidate;
    query->candidates.push_back({candidate.text, candidate.kind == kSentence});
  }
  return query;
}

// Lets the plugin order the page's sentences and add its own. The query is built before anything
// is inserted, so added sentences do not change what is looked up in the cache.
void PluginStages::compose_with_plugin(const CompositionState& state, TranslationResult& page,
                                       const ExactSpelling& exact, const AuxConstraint& aux) {
  const std::string& input = state.input;
  PluginPageMemory& memory = compose_page_memory;
  const std::string key = memory_.continuation_key(state);
  const PluginPageMemory last = take_answer(memory, key);
  std::vector<size_t> positions = plugin_compose_entries(page, input);
  const size_t existing = positions.size();
  // A plugin that only scores needs two sentences to order, while one that proposes its own needs
  // a single one as model. The count comes first because front() on an empty list is undefined. If
  // something other than the first sentence leads the page, nothing is changed.
  if (existing < (compose_plugin->generates() ? 1u : 2u) || input.size() > kLongestInput ||
      plugin_lead_entry(page, input) != positions.front()) {
    return;
  }
  // Reads the texts through the positions at the time of the call, so it must run after sentences
  // are inserted and put in order.
  const auto remember = [&](std::vector<CandidateEntry> added) {
    memory.applied_key = key;
    memory.applied_texts = texts_at(page, positions);
    memory.applied_entries = std::move(added);
  };

  const std::shared_ptr<const PluginRankQuery> query =
      make_query(state, page, positions, ContextRole::compose);
  const std::optional<PluginRankAnswer> answer = compose_plugin->cached(*query);
  if (!answer) {
    memory.pending_query = query;
    memory.pending_key = key;
    if (last.applied_texts.empty()) return;
    // Brings back sentences the plugin added earlier, unless the page now has the same text, so
    // that the remembered order can place them.
    for (const CandidateEntry& entry : last.applied_entries) {
      if (positions.size() >= kMostSentences) break;
      if (!on_page(page, entry.candidate.text)) insert_sentence(entry, page, &positions);
    }
    const std::vector<std::string> shown = texts_at(page, positions);
    const auto is_shown = [&shown](const std::string& text) {
      return std::find(shown.begin(), shown.end(), text) != shown.end();
    };
    if (std::none_of(last.applied_texts.begin(), last.applied_texts.end(), is_shown)) return;
    put_plugin_order(page, positions, plugin_order_by_texts(page, positions, last.applied_texts));
    std::vector<CandidateEntry> added = last.applied_entries;
    // Sentences that did not fit under the limit are dropped from the memory as well.
    std::erase_if(added, [&](const CandidateEntry& e) { return !is_shown(e.candidate.text); });
    remember(std::move(added));
    return;
  }

  PluginScores scores = answer->scores;
  // Scores that do not match the query's candidates cannot be assigned, so the page's sentences
  // count as unscored. The proposed sentences are still used.
  if (scores.size() != existing) scores.assign(existing, std::nullopt);
  std::vector<CandidateEntry> added;
  std::vector<double> added_scores;
  if (const std::shared_ptr<const PinyinResourceSet> pinyin = setup_.pinyin()) {
    const std::vector<std::string> texts = texts_at(page, positions);
    // This refers into the page's entries, and an insertion could leave it dangling. New sentences
    // are therefore gathered first and inserted after the loop.
    const Candidate& model = page.entries[positions.front()].candidate;
    for (const ReadSentence& sentence : read_plugin_sentences(
             *pinyin, setup_.runtime->query_policy, character_check(*setup_.runtime->pinyin_dict),
             input, answer->sentences)) {
      const size_t known = std::find(texts.begin(), texts.end(), sentence.text) - texts.begin();
      if (known < existing) {
        // A value that differs from itself is NaN. A proposal that is already on the page only
        // fills in a score that is missing or NaN and does not replace a real one.
        if (!scores[known] || *scores[known] != *scores[known]) scores[known] = sentence.score;
      } else if (!on_page(page, sentence.text) && fits_aux(aux, sentence.text) &&
                 existing + added.size() < kMostSentences) {
        added.push_back(sentence_entry(sentence, model, input.size()));
        added_scores.push_back(sentence.score);
      }
    }
  }
  for (const CandidateEntry& entry : added) insert_sentence(entry, page, &positions);
  std::vector<bool> allowed;
  if (exact) {
    // Runs after the insertions, so the flags cover the page's sentences first and the added ones
    // behind them, just as the scores do. Without an exact check the list stays empty.
    for (const size_t position : positions) {
      allowed.push_back(exact(page.entries[position].candidate));
    }
  }
  put_plugin_order(page, positions,
                   order_plugin_sentences(std::move(scores), existing, added_scores, allowed));
  remember(std::move(added));
}

// Lets the plugin move one word to the front of those it may rank. Unlike composing, it adds
// nothing and leaves the other words in their relative order.
void PluginStages::rank_with_plugin(const CompositionState& state, TranslationResult& page,
                                    const ExactSpelling& exact) {
  const std::string& input = state.input;
  const Config& settings = setup_.runtime->config;
  // Without a configured maximum the limit is two pages: a page size of 5 gives 10. It is raised
  // to at least 2 below, since a choice needs two candidates.
  const int limit =
      settings.vexa.max_candidates >= 1 ? settings.vexa.max_candidates : 2 * settings.page_size;
  PluginPageMemory& memory = rank_page_memory;
  const std::string key = memory_.continuation_key(state);
  const PluginPageMemory last = take_answer(memory, key);
  const size_t lead = plugin_lead_entry(page, input);
  const std::vector<size_t> positions =
      plugin_rank_entries(page, input, static_cast<size_t>(std::max(limit, 2)));
  // A leading sentence is left alone here. The lead equals the number of entries when none
  // qualifies, so the bound is tested before the access.
  if ((lead < page.entries.size() && page.entries[lead].candidate.kind == kSentence) ||
      positions.size() < 2) {
    return;
  }
  const auto choose = [&](size_t position) {
    memory.applied_key = key;
    // The text is saved before the move, because afterwards the position may hold another entry.
    memory.applied_texts = {page.entries[position].candidate.text};
    put_plugin_pick_first(page, positions, position);
  };

  const std::shared_ptr<const PluginRankQuery> query =
      make_query(state, page, positions, ContextRole::rank);
  if (const std::optional<PluginRankAnswer> answer = rank_plugin->cached(*query)) {
    // A wrong number of scores makes the whole answer useless here. It is not asked again, and the
    // earlier pick is not replayed.
    if (answer->scores.size() != positions.size()) return;
    std::vector<bool> allowed;
    for (const size_t position : positions) {
      allowed.push_back(exact && exact(page.entries[position].candidate));
    }
    const std::optional<size_t> pick = pick_plugin_candidate(*answer, allowed);
    // The pick is an index into the positions, not into the page.
    if (pick) choose(positions[*pick]);
    return;
  }
  memory.pending_query = query;
  memory.pending_key = key;
  if (last.applied_texts.empty()) return;
  // The earlier choice is found by its text, since its position may have changed. If it is no
  // longer among the words, the page keeps its own order.
  const auto same = std::find_if(positions.begin(), positions.end(), [&](size_t position) {
    return page.entries[position].candidate.text == last.applied_texts.front();
  });
  if (same != positions.end()) choose(*same);
}

// Reorders English words by a cached answer. It checks for an active plugin itself, and it stores
// nothing as applied, so until an answer arrives the words stay as they are.
bool PluginStages::rank_english_with_plugin(const CompositionState& state,
                                            std::vector<EnglishWord>& words) {
  if (words.size() < 2 || state.input.empty() || !active(ModelScenario::rank, state.scheme)) {
    return false;
  }
  const std::string context = memory_.vexa_context(state);
  auto query = std::make_shared<PluginRankQuery>();
  query->scheme = "english";
  query->input = state.input;
  query->context = last_characters(
      context, static_cast<size_t>(role_chars(setup_.runtime->config, ContextRole::rank)));
  for (const EnglishWord& word : words) query->candidates.push_back({word.text, false});

  const std::optional<PluginRankAnswer> answer = rank_plugin->cached(*query);
  if (!answer) {
    rank_page_memory.pending_query = std::move(query);
    rank_page_memory.pending_key = memory_.continuation_key(state);
    return false;
  }
  const std::vector<size_t> order = order_plugin_english(*answer, words.size());
  // The order is empty when the answer does not fit the number of words.
  if (order.empty()) return false;
  std::vector<EnglishWord> ordered;
  // Each word is moved out of the old list, so the order must name every index exactly once; a
  // repeated one would yield a moved-from word.
  for (const size_t i : order) ordered.push_back(std::move(words[i]));
  words = std::move(ordered);
  return true;
}

}  // namespace mivora
