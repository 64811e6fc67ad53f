// Sentences that the model composes by itself: for which readings, and whether the best
// one takes the first place of the page.

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "engine/candidates/translation.h"
#include "engine/config/config.h"
#include "engine/config/model_providers.h"
#include "vexa/front/ranking.h"
#include "vexa/front/sentence_scorers.h"
#include "vexa/utf8.h"

namespace mivora {
namespace {

// Points of ln P taken off for each fuzzy unit: a sentence with 1.5 units loses 6.
constexpr double kFuzzyCost = 4;

// Only an entry that reads the whole input as typed, without corrected letters or fuzzy sounds,
// may lend its syllables to a path.
bool is_path_source(const CandidateEntry& entry, const std::string& input,
                    const FuzzyPinyin* fuzzy) {
  return takes_whole_input(entry, input) && !entry.candidate.syllables.empty() &&
         entry.text_action()->corrected_positions.empty() && fuzzy_units(fuzzy, entry, input) <= 0;
}

// Composed sentences, or row-by-row ones, or none.
bool can_help(const Models& models) {
  const vexa::ModelFacts& facts = models.reranker->facts();
  return models.reranker->vocab() &&
         (facts.has_char_logits || facts.step_decoding || facts.compose_decoder);
}

}  // namespace

ComposeScorer::ComposeScorer(const Config& config, ModelsPtr models, const std::string& context,
                             char erhua_letter, bool background)
    : ModelScorer(config, std::move(models), context, erhua_letter, background),
      settings_(config),
      page_width_(static_cast<size_t>(std::max(
          config.vexa.max_candidates >= 1 ? config.vexa.max_candidates : 2 * config.page_size,
          2))) {}

// Too few syllables are not worth a path, and more than max_slots would be cut off when the
// sequence is built.
bool ComposeScorer::fits(const std::vector<std::string>& syllables) const {
  return syllables.size() >= min_syllables_ && syllables.size() <= vocab().max_slots;
}

// The page's texts are gathered first, because add_path picks from them those to be scored beside
// the model's own sentences. Typed paths come before those of the page, and keys_ keeps a reading
// that both supply from being added twice.
void ComposeScorer::prepare_sentences(const std::string& input, const std::string& model_pinyin,
                                      const TranslationResult& page, const FuzzyPinyin* fuzzy) {
  page_texts_.clear();
  for (size_t i = 0; i < std::min(page.entries.size(), page_width_); ++i) {
    const CandidateEntry& entry = page.entries[i];
    if (takes_whole_input(entry, input) && !entry.candidate.pinned &&
        std::find(page_texts_.begin(), page_texts_.end(), entry.candidate.text) ==
            page_texts_.end()) {
      page_texts_.push_back(entry.candidate.text);
    }
  }
  keys_.clear();
  path_count_ = 0;
  if (fuzzy) add_typed_paths(input, page, *fuzzy);
  add_page_paths(input, model_pinyin, page, fuzzy);
}

// Adds what was typed as a path of its own only if no entry on the page spells it exactly;
// otherwise add_page_paths can take it from that entry. The fuzzy path is tried in both cases.
void ComposeScorer::add_typed_paths(const std::string& input, const TranslationResult& page,
                                    const FuzzyPinyin& fuzzy) {
  const std::string letters = letters_of(input);
  std::vector<std::string> spelled;  // by some candidate, exactly
  for (const CandidateEntry& entry : page.entries) {
    if (!is_path_source(entry, input, &fuzzy)) continue;
    std::vector<std::string> syllables = vexa::split_syllables(entry.candidate.syllables);
    // No units means that these syllables do not match the typed letters.
    if (vexa::slot_units(syllables, letters, nullptr, erhua_letter_).empty()) continue;
    spelled = std::move(syllables);
    break;
  }
  const std::vector<std::string> typed = fuzzy.typed_syllables(letters);
  if (spelled.empty() && fits(typed)) {
    uint32_t mask = 0;
    const std::vector<vexa::Unit> units = vexa::slot_units(typed, letters, &mask, erhua_letter_);
    if (!units.empty() && keys_.insert(compose_key(context_, units, mask, settings_)).second) {
      add_path(units, mask, {.reading = join_syllables(typed), .code = input});
      // Takes one of the max_paths_ places, and also keeps add_page_paths from trying the last
      // unit as a prefix, which it does only while the count is 0.
      path_count_ = 1;
    }
  }
  add_fuzzy_path(input, typed.empty() ? spelled : typed, fuzzy);
}

// Builds one path in which a slot may accept the characters of several syllables. Its readings are
// kept with it, so that fuzzy_units can later tell which syllable a character stands for and what
// that costs.
void ComposeScorer::add_fuzzy_path(const std::string& input,
                                   const std::vector<std::string>& syllables,
                                   const FuzzyPinyin& fuzzy) {
  if (!fits(syllables)) return;
  uint32_t mask = 0;
  std::vector<vexa::Unit> units =
      vexa::slot_units(syllables, letters_of(input), &mask, erhua_letter_);
  PathSentences path{.reading = join_syllables(syllables), .code = input};
  bool alternatives = false;
  for (size_t i = 0; i < units.size(); ++i) {
    const std::string& syllable = syllables[i];
    std::vector<FuzzyReading> readings = {{.syllable = syllable}};
    const bool erhua = i < 32 && (mask >> i & 1) != 0;
    // Only fully typed syllables are widened; a prefix or an erhua slot keeps its single reading.
    if (units[i].kind == 'f' && !erhua) readings = fuzzy.readings(syllable);
    if (readings.size() > 1) {
      const vexa::Unit initial{'p', syllable.substr(0, 1), {}};
      const bool same_initial = std::all_of(
          readings.begin(), readings.end(),
          [&](const FuzzyReading& reading) { return reading.syllable.starts_with(syllable[0]); });
      // The model is given one unit for all readings. "zan" with "zhan" share their first letter
      // and become the initial "z", if the vocabulary has that unit; "lan" with "nan" do not, and
      // stay "lan". The alternatives still hold the slot to the listed syllables.
      units[i] =
          same_initial && vocab().unit_id(initial) != 0 ? initial : vexa::Unit{'f', syllable, {}};
      for (const FuzzyReading& reading : readings) {
        units[i].alternatives.push_back(reading.syllable);
      }
      alternatives = true;
    }
    path.readings.push_back(std::move(readings));
  }
  // Without alternatives this would be the plain reading, which the other paths cover. A fuzzy
  // path is not counted in path_count_.
  if (alternatives && keys_.insert(compose_key(context_, units, mask, settings_)).second) {
    add_path(units, mask, std::move(path));
  }
}

// Takes readings from the page in its order until max_paths_ are counted. Entries with a reading
// already seen are skipped and use up no place.
void ComposeScorer::add_page_paths(const std::string& input, const std::string& model_pinyin,
                                   const TranslationResult& page, const FuzzyPinyin* fuzzy) {
  for (const CandidateEntry& entry : page.entries) {
    if (path_count_ >= max_paths_) return;
    if (!is_path_source(entry, input, fuzzy)) continue;
    const Candidate& candidate = entry.candidate;
    const std::vector<std::string> syllables = vexa::split_syllables(candidate.syllables);
    if (!fits(syllables)) continue;
    // The letters decide how much of each syllable was typed. The candidate's own code comes
    // first, then the model's pinyin, then the raw input.
    const std::string& letters = !candidate.input_code.empty() ? candidate.input_code
                                 : !model_pinyin.empty()       ? model_pinyin
                                                               : input;
    uint32_t mask = 0;
    std::vector<vexa::Unit> units =
        units_or_full(syllables, letters_of(letters), &mask, erhua_letter_);
    if (!keys_.insert(compose_key(context_, units, mask, settings_)).second) continue;
    const PathSentences path{.reading = join_syllables(syllables),
                             .code = candidate.code.empty() ? input : candidate.code,
                             .typed_text = candidate.input_code};
    add_path(units, mask, path);
    const size_t last = units.size() - 1;
    const bool erhua = last < 32 && (mask >> last & 1) != 0;
    // For the first path only, the last syllable is also tried as the beginning of a longer one.
    // This second path shares the place of the first in path_count_, so there can be more paths
    // than max_paths_.
    if (path_count_ == 0 && model_pinyin.empty() && !erhua &&
        read_last_as_prefix(vocab(), &units) &&
        keys_.insert(compose_key(context_, units, mask, settings_)).second) {
      add_path(units, mask, path);
    }
    ++path_count_;
  }
}

// Gets the sentences for one path from the cache or the model, and the scores of the page's texts
// on that same path. In background mode it runs no model: what is missing goes into pending_, and
// a path without cached sentences is left out for now.
void ComposeScorer::add_path(const std::vector<vexa::Unit>& units, uint32_t mask,
                             PathSentences path) {
  const std::string key = compose_key(context_, units, mask, settings_);
  std::vector<std::string> texts;
  for (const std::string& text : page_texts_) {
    // A slot holds one character, so a text of another length cannot be scored on this path.
    if (vexa::utf8_length(text) == units.size()) texts.push_back(text);
  }
  const auto later = [&](std::vector<std::string> waiting) {
    // Each key is queued once, even if later calls still find its result missing.
    if (!queued_.insert(key).second) return;
    pending_.paths.push_back(units);
    pending_.masks.push_back(mask);
    pending_.texts.push_back(std::move(waiting));
  };
  std::shared_ptr<const ComposedRows> rows = cached(&ModelState::composed_cache, key);
  if (!rows && background_) return later(std::move(texts));
  try {
    if (!rows) rows = composed_rows(models_, context_, key, units, mask, settings_, {});
    if (!rows || rows->sentences.empty()) return;
    std::vector<std::string> missing = unscored(key, *rows, texts);
    // The sentences are there and only some scores are missing. Those are queued, and the path is
    // still added below with what is known.
    if (!missing.empty() && background_) {
      later(std::move(missing));
    } else if (!missing.empty()) {
      score_and_cache(models_, context_, key, units, mask, settings_, missing);
    }
  } catch (const std::exception& error) {
    // A failure costs only this path; the others are still tried.
    log_vexa(std::string("composition failed: ") + error.what());
    return;
  }
  for (const std::string& text : texts) {
    // A text without a cached score gets no entry in `forced`, so that it is not mistaken for one
    // with a score of 0.
    if (const auto score = cached(&ModelState::forced_cache, forced_key(key, text))) {
      path.forced[text] = score->score;
    }
  }
  path.sentences = rows->sentences;
  paths_.push_back(std::move(path));
}

// For each slot, takes the cheapest reading that allows the character there and adds its units. If
// "zan" costs 0 and "zhan" 0.5, a character read only "zhan" adds 0.5. `reading`, if given,
// receives the syllables chosen; for a path without readings that would be nothing, so callers
// check for readings first.
double ComposeScorer::fuzzy_units(const PathSentences& path, const std::string& text,
                                  std::string* reading) const {
  const std::vector<std::string> characters = vexa::utf8_chars(text);
  std::vector<std::string> syllables;
  double total = 0;
  for (size_t i = 0; i < path.readings.size(); ++i) {
    const std::vector<FuzzyReading>& readings = path.readings[i];
    const int32_t character = i < characters.size() ? vocab().char_index(characters[i]) : -1;
    const FuzzyReading* chosen = nullptr;
    for (const FuzzyReading& candidate : readings) {
      const std::vector<uint8_t>& allowed =
          vocab().allowed(vocab().unit_id({'f', candidate.syllable, {}}));
      // With equal units the earlier reading stays.
      if (character >= 0 && allowed[static_cast<size_t>(character)] != 0 &&
          (!chosen || candidate.units < chosen->units)) {
        chosen = &candidate;
      }
    }
    const bool several = readings.size() > 1;
    // A known character that no reading allows costs 1. A slot with a single reading, or a
    // character outside the vocabulary, costs nothing.
    if (several && character >= 0) total += chosen ? chosen->units : 1;
    syllables.push_back(several && chosen ? chosen->syllable : readings[0].syllable);
  }
  if (reading) *reading = join_syllables(syllables);
  return total;
}

// Picks the scorer by what the model can do, and returns null where it could not help. Composition
// comes first, and it alone works without context.
std::unique_ptr<SpanScorer> VexaRerank::span_scorer(const Config& config,
                                                    const std::string& context, char erhua_key) {
  const Config::VexaConfig& settings = config.vexa;
  if (!settings.enable || !settings.continuation || !vexa_needs(config).compose) return nullptr;
  ModelsPtr models = loaded_models(config);
  if (!models || !can_help(*models)) return nullptr;
  bool background = false;
  {
    // The lock covers just the reading of the flag; the scorer keeps its own copy, so a later
    // change does not reach it.
    std::lock_guard lock(model_state().mutex);
    background = model_state().continuation_in_background;
  }
  const vexa::ModelFacts& facts = models->reranker->facts();
  if (facts.compose_decoder) {
    if (!models->composer || settings.model_sentences < 1) return nullptr;
    return std::make_unique<ComposeScorer>(config, std::move(models), context, erhua_key,
                                           background);
  }
  if (!has_context(context)) return nullptr;
  if (facts.step_decoding) {
    return std::make_unique<DecoderScorer>(config, std::move(models), context, erhua_key,
                                           background);
  }
  return std::make_unique<ContinuationScorer>(config, std::move(models), context, erhua_key,
                                              background);
}

// False when the scorer is of another kind or composing is switched off; nothing has been prepared
// then.
bool VexaRerank::prepare_sentences(const Config& config, const std::string& input,
                                   const std::string& model_pinyin, const TranslationResult& result,
                                   SpanScorer& scorer, const FuzzyPinyin* fuzzy) {
  auto* composer = dynamic_cast<ComposeScorer*>(&scorer);
  if (!composer || !config.vexa.enable || !vexa_needs(config).compose) return false;
  composer->prepare_sentences(input, model_pinyin, result, fuzzy);
  return true;
}

void VexaRerank::set_continuation_in_background(bool on) {
  std::lock_guard lock(model_state().mutex);
  model_state().continuation_in_background = on;
}

std::shared_ptr<ContinuationWork> VexaRerank::take_continuation_work(SpanScorer& scorer) {
  auto* model = dynamic_cast<ModelScorer*>(&scorer);
  return model ? model->take_work() : nullptr;
}

// Does the work that a background scorer queued, storing results under the keys that scorer looks
// up. False when composing is off, the model is not there, the work was stopped or a call threw.
bool VexaRerank::compute_continuation(const Config& config, const ContinuationWork& work,
                                      const std::function<bool()>& stop) {
  if (!vexa_needs(config).compose) return false;
  const ModelsPtr models = loaded_models(config);
  if (!models || !can_help(*models)) return false;
  const vexa::ModelFacts& facts = models->reranker->facts();
  if (facts.compose_decoder && !models->composer) return false;
  const ComposeSettings settings(config);

  const auto compose = [&](size_t i) {
    const std::vector<vexa::Unit>& units = work.paths[i];
    // Masks and texts may be shorter than paths: a missing mask means no erhua slots, and missing
    // texts mean that only sentences are composed.
    const uint32_t mask = i < work.masks.size() ? work.masks[i] : 0;
    const std::string key = compose_key(work.context, units, mask, settings);
    const std::shared_ptr<const ComposedRows> rows =
        composed_rows(models, work.context, key, units, mask, settings, stop);
    if (!rows) return false;
    if (rows->sentences.empty() || i >= work.texts.size()) return true;
    const std::vector<std::string> missing = unscored(key, *rows, work.texts[i]);
    if (missing.empty()) return true;
    // Asked again between the two costly stages. The sentences are already done, so only the
    // scores of the page's texts are given up.
    if (stop && stop()) return false;
    score_and_cache(models, work.context, key, units, mask, settings, missing);
    return true;
  };
  const auto read = [&](size_t i) {
    const std::string key = continuation_key(work.context, work.paths[i]);
    if (facts.step_decoding) {
      encoded_path(models, work.context, key, work.paths[i]);
    } else {
      continuation_rows(models, work.context, key, work.paths[i]);
    }
    return true;
  };
  try {
    return facts.compose_decoder ? vexa::run_until_stale(work.paths.size(), stop, compose)
                                 : vexa::run_until_stale(work.paths.size(), stop, read);
  } catch (const std::exception& error) {
    log_vexa(std::string("continuation failed: ") + error.what());
    return false;
  }
}

// Puts the best composed sentence in front of the first ordinary candidate if it scores enough
// better. The steps are to find that lead, choose the best sentence over all paths, score the lead
// on the same scale, compare, and then insert the sentence or move it up. A false return leaves
// the page as it was.
bool VexaRerank::promote_model_sentence(const Config& config, const std::string& input,
                                        TranslationResult& result, SpanScorer& scorer,
                                        const std::function<bool(const Candidate&)>& exact) {
  const auto* model = dynamic_cast<const ModelScorer*>(&scorer);
  const auto* composer = dynamic_cast<const ComposeScorer*>(&scorer);
  const auto* rows = dynamic_cast<const ContinuationScorer*>(&scorer);
  // Only these two kinds of scorer can promote. The test of both pointers must come first, since
  // `model` is used without a check of its own.
  if ((!composer && !rows) || !config.vexa.enable || config.vexa.model_sentences < 1 ||
      model->paths().empty() || !vexa_needs(config).compose) {
    return false;
  }
  std::vector<CandidateEntry>& entries = result.entries;
  // Skips the pinned entries at the front, then goes on to the first one that takes the whole
  // input.
  auto lead = std::find_if(entries.begin(), entries.end(),
                           [](const CandidateEntry& entry) { return !entry.candidate.pinned; });
  lead = std::find_if(lead, entries.end(),
                      [&](const CandidateEntry& entry) { return takes_whole_input(entry, input); });
  if (lead == entries.end()) return false;
  const std::string lead_text = lead->candidate.text;

  // Charged to the model's sentences and to the lead alike, so that both are compared on one
  // scale. Paths without readings cost nothing.
  const auto fuzzy_cost = [&](const PathSentences& path, const std::string& text) {
    return composer && !path.readings.empty()
               ? kFuzzyCost * composer->fuzzy_units(path, text, nullptr)
               : 0;
  };
  struct Choice {
    std::string text;
    double score;
    const PathSentences* path;
  };
  std::vector<Choice> choices;
  for (const PathSentences& path : model->paths()) {
    for (const vexa::ScoredSentence& sentence : path.sentences) {
      const double score = sentence.score - fuzzy_cost(path, sentence.text);
      // The same text can come from several paths. The best score after the fuzzy cost wins, and
      // its path is kept with it, because code and reading are taken from there.
      const auto known = std::find_if(choices.begin(), choices.end(), [&](const Choice& choice) {
        return choice.text == sentence.text;
      });
      if (known == choices.end()) {
        choices.push_back({sentence.text, score, &path});
      } else if (score > known->score) {
        *known = {sentence.text, score, &path};
      }
    }
  }
  if (choices.empty()) return false;

  const ModelsPtr models = loaded_models(config);
  const double weight = models && models->ngram ? config.vexa.model_sentence_ngram_weight : 0;
  // One value for each choice and a last one for the lead. They stay 0 without an n-gram model or
  // weight, which leaves the model's score alone.
  std::vector<double> counted(choices.size() + 1);
  if (weight != 0) {
    std::vector<std::string> texts;
    for (const Choice& choice : choices) texts.push_back(choice.text);
    texts.push_back(lead_text);
    counted = models->ngram->score(model->context(), texts);
  }
  size_t best = 0;
  const auto total = [&](size_t i) { return choices[i].score + weight * counted[i]; };
  for (size_t i = 1; i < choices.size(); ++i) {
    // On a tie the earlier choice stays.
    if (total(i) > total(best)) best = i;
  }
  const Choice& chosen = choices[best];
  // The model agrees with the page, so there is nothing to move.
  if (chosen.text == lead_text) return false;

  double lead_score = std::numeric_limits<double>::quiet_NaN();
  if (rows) {
    if (!rows->row_ln_p(*chosen.path, lead_text, &lead_score)) return false;
  } else {
    // The summed scores are compared only between texts with the same number of characters.
    if (vexa::utf8_length(lead_text) != vexa::utf8_length(chosen.text)) return false;
    for (const PathSentences& path : model->paths()) {
      const double score =
          vexa::path_ln_p(path.sentences, path.forced, lead_text) - fuzzy_cost(path, lead_text);
      // Written as a negation because lead_score starts as NaN, for which `score > lead_score`
      // would be false. Scores of -12, -15 and -9 in turn leave -12, -12 and -9.
      if (std::isfinite(score) && !(score <= lead_score)) lead_score = score;
    }
  }
  // counted.back() belongs to the lead. lead_score may still be NaN here, when no path had a
  // finite score for the lead.
  if (!vexa::replaces_lead(total(best), lead_score + weight * counted.back(),
                           config.vexa.model_sentence_margin)) {
    return false;
  }

  Candidate candidate;
  candidate.text = chosen.text;
  candidate.code = chosen.path->code;
  candidate.input_code = chosen.path->typed_text;
  candidate.syllables = chosen.path->reading;
  if (composer && !chosen.path->readings.empty()) {
    // Replaces the typed reading with the syllables that the chosen characters have, which can
    // differ on a fuzzy path.
    composer->fuzzy_units(*chosen.path, chosen.text, &candidate.syllables);
  }
  candidate.score = lead->candidate.score;
  candidate.kind = kSentence;
  // At most -1: a lead with 5 gives -1, one with -3 gives -3.
  candidate.model_value = std::min<int64_t>(lead->candidate.model_value, -1);
  candidate.recommended = true;
  // A lead that counts as exact gives way only to a sentence that does too.
  if (exact && exact(lead->candidate) && !exact(candidate)) return false;
  // The same text already stands before the lead, for instance pinned, and would show twice.
  if (std::any_of(entries.begin(), lead, [&](const CandidateEntry& entry) {
        return entry.candidate.text == candidate.text;
      })) {
    return false;
  }
  // The page changes only from here on, after the last test that can refuse.
  lead->candidate.recommended = false;
  const auto known = std::find_if(lead, entries.end(), [&](const CandidateEntry& entry) {
    return takes_whole_input(entry, input) && entry.candidate.text == candidate.text;
  });
  if (known == entries.end()) {
    // Inserting may move the entries in memory, so neither `lead` nor `known` may be used after
    // this.
    entries.insert(lead, make_text_candidate_entry(std::move(candidate), input.size()));
  } else {
    known->candidate.recommended = true;
    // Moves the entry to the lead's place and the ones between back by one, keeping their order:
    // A, B, C with C known becomes C, A, B.
    std::rotate(lead, known, known + 1);
  }
  return true;
}

}  // namespace mivora
