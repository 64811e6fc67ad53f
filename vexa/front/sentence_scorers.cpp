/*
 * Turns a path of pinyin units into cache keys, model runs and log-probabilities of characters for
 * the composer. The free functions build the keys, run the models and keep the results in the
 * shared ModelState caches; the scorers add maps of their own, filled from those caches. A
 * scorer's prepare comes first, since it picks the path that later calls to score, or to step and
 * then char_ln_p, read. With a background worker, a path not found in the caches is queued and
 * prepare answers false; take_work then hands the queue over.
 */
#include "vexa/front/sentence_scorers.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "engine/config/config.h"
#include "engine/config/model_providers.h"
#include "vexa/front/ranking.h"
#include "vexa/utf8.h"

namespace mivora {
namespace {

constexpr size_t kCharactersPerSlot = 3;
// Finite, so that sums with it remain ordinary numbers, yet far below what kUnlikely costs.
constexpr float kForbidden = -10000;
// The score of a character that has no column in a row. It weighs a text down without ruling it
// out: two such characters cost -40.
constexpr double kUnlikely = -20;

// The clamp has to come before the cast: -3 gives 1, while a negative number cast to size_t would
// become a huge one.
size_t at_least_one(int value) { return static_cast<size_t>(std::max(value, 1)); }

// Takes one byte only, so "ab" and every multi-byte UTF-8 character answer false.
bool is_letter(std::string_view text) {
  return text.size() == 1 &&
         ((text[0] >= 'a' && text[0] <= 'z') || (text[0] >= 'A' && text[0] <= 'Z'));
}

}  // namespace

// The beam, the number of sentences and the weight come from the config and are therefore part of
// compose_key. max_steps is fixed here and is not in the key; it would have to go in if it became
// a setting.
ComposeSettings::ComposeSettings(const Config& config)
    : search{.beam_width = at_least_one(config.vexa.compose_beam),
             .max_sentences = at_least_one(config.vexa.compose_sentences),
             .max_steps = 21},
      lm_weight(config.vexa.compose_lm_weight) {}

// Context "A" with the units f "ni" and p "h" gives "A", the byte 1F, then "fni:ph:". The kind
// goes in because the same letters as a full syllable and as a prefix are different questions to
// the model.
std::string continuation_key(const std::string& context, const std::vector<vexa::Unit>& units) {
  std::string key = context + '\x1F';
  for (const vexa::Unit& unit : units) {
    key += unit.kind + unit.text;
    // Alternatives go in as they are ordered, so the same ones in another order make another key.
    for (const std::string& reading : unit.alternatives) key += "|" + reading;
    key += ':';
  }
  return key;
}

// Adds to the continuation key what else changes a composed result. Mask 2, beam 8 and 5 sentences
// append the byte 1E, "2", the byte 1D, "8,5," and the weight; a mask of 0 adds nothing.
std::string compose_key(const std::string& context, const std::vector<vexa::Unit>& units,
                        uint32_t mask, const ComposeSettings& settings) {
  std::string key = continuation_key(context, units);
  if (mask != 0) key += '\x1E' + std::to_string(mask);
  return key + '\x1D' + std::to_string(settings.search.beam_width) + ',' +
         std::to_string(settings.search.max_sentences) + ',' + key_number(settings.lm_weight);
}

// Builds on the whole compose key, because a text's score depends on the same context, units, mask
// and settings.
std::string forced_key(const std::string& compose_key, const std::string& text) {
  return compose_key + '\x1C' + text;
}

// When slot_units finds no units, the letters are ignored and the syllables alone count: "ni" and
// "hao" become two 'f' units without alternatives. The result is empty only if there are no
// syllables either.
std::vector<vexa::Unit> units_or_full(const std::vector<std::string>& syllables,
                                      const std::string& letters, uint32_t* mask,
                                      char erhua_letter) {
  std::vector<vexa::Unit> units = vexa::slot_units(syllables, letters, mask, erhua_letter);
  if (!units.empty()) return units;
  for (const std::string& syllable : syllables) units.push_back({'f', syllable, {}});
  return units;
}

// Changes nothing but the kind of the last unit, and leaves the units as they were when it answers
// false. Callers that built a key before must build it again after a true.
bool read_last_as_prefix(const vexa::UnifiedVocab& vocab, std::vector<vexa::Unit>* units) {
  if (units->empty() || units->back().kind != 'f') return false;
  const std::string& text = units->back().text;
  const int64_t full = vocab.unit_id({'f', text, {}});
  const int64_t prefix = vocab.unit_id({'p', text, {}});
  // An id of 0 counts as a unit the vocabulary lacks. If both kinds allow the same characters, a
  // second run could not tell them apart, so it is not worth making.
  if (full == 0 || prefix == 0 || vocab.allowed(full) == vocab.allowed(prefix)) return false;
  units->back().kind = 'p';
  return true;
}

// The key must be the compose_key of these same arguments: a hit is returned without comparing
// anything else.
std::shared_ptr<const ComposedRows> composed_rows(const ModelsPtr& models,
                                                  const std::string& context,
                                                  const std::string& key,
                                                  const std::vector<vexa::Unit>& units,
                                                  uint32_t mask, const ComposeSettings& settings,
                                                  const vexa::Stale& stale) {
  if (auto known = cached(&ModelState::composed_cache, key)) return known;
  vexa::ComposeInput input =
      models->composer->sequence(context, units, vexa::ComposeLang::Simplified);
  // The mask is set by hand because sequence() is not given it.
  input.erhua_bits = mask;
  auto sentences =
      models->composer->compose_scored(context, input, settings.search, settings.lm_weight, stale);
  // A run given up as stale is not kept, so a later call with the same key composes afresh.
  if (!sentences) return nullptr;
  std::shared_ptr<const ComposedRows> rows =
      std::make_shared<ComposedRows>(ComposedRows{std::move(*sentences)});
  keep(models, &ModelState::composed_cache, key, rows);
  return rows;
}

// Leaves out texts that the model composed itself and those with a kept forced score. The key has
// to be the one the rows were composed under, or the forced scores of another path would be looked
// up. Order and duplicates of the texts are preserved.
std::vector<std::string> unscored(const std::string& key, const ComposedRows& rows,
                                  const std::vector<std::string>& texts) {
  std::vector<std::string> missing;
  for (const std::string& text : texts) {
    const bool composed =
        std::any_of(rows.sentences.begin(), rows.sentences.end(),
                    [&](const vexa::ScoredSentence& sentence) { return sentence.text == text; });
    if (!composed && !cached(&ModelState::forced_cache, forced_key(key, text))) {
      missing.push_back(text);
    }
  }
  return missing;
}

void score_and_cache(const ModelsPtr& models, const std::string& context, const std::string& key,
                     const std::vector<vexa::Unit>& units, uint32_t mask,
                     const ComposeSettings& settings, const std::vector<std::string>& texts) {
  vexa::ComposeInput input =
      models->composer->sequence(context, units, vexa::ComposeLang::Simplified);
  input.erhua_bits = mask;
  std::vector<double> scores =
      models->composer->score_texts(context, input, texts, settings.search, settings.lm_weight);
  // Every text gets an entry even if fewer scores come back: with three texts and two scores, the
  // third is kept as NaN. That keeps the index below in range and lets unscored find the text next
  // time. Readers have to test for NaN, as it compares false with everything.
  scores.resize(texts.size(), std::numeric_limits<double>::quiet_NaN());
  for (size_t i = 0; i < texts.size(); ++i) {
    keep(models, &ModelState::forced_cache, forced_key(key, texts[i]),
         std::shared_ptr<const ForcedScore>(std::make_shared<ForcedScore>(ForcedScore{scores[i]})));
  }
}

// Callers notice a failed run by the number of rows, which then differs from the number of units.
std::shared_ptr<const vexa::Rows> continuation_rows(const ModelsPtr& models,
                                                    const std::string& context,
                                                    const std::string& key,
                                                    const std::vector<vexa::Unit>& units) {
  if (auto known = cached(&ModelState::continuation_cache, key)) return known;
  auto rows = std::make_shared<vexa::Rows>();
  try {
    *rows = models->reranker->continuation(context, units);
  } catch (const std::exception& error) {
    log_vexa(std::string("continuation failed: ") + error.what());
  }
  // Const from here on, since the cache and several scorers may share the rows. Whoever wants to
  // alter them makes a copy, as add_model_sentences does.
  std::shared_ptr<const vexa::Rows> kept = std::move(rows);
  keep(models, &ModelState::continuation_cache, key, kept);
  return kept;
}

std::shared_ptr<const vexa::Encoded> encoded_path(const ModelsPtr& models,
                                                  const std::string& context,
                                                  const std::string& key,
                                                  const std::vector<vexa::Unit>& units) {
  if (auto known = cached(&ModelState::encoded_cache, key)) return known;
  std::shared_ptr<const vexa::Encoded> encoded;
  try {
    encoded = models->reranker->encode(context, units);
  } catch (const std::exception& error) {
    log_vexa(std::string("encode failed: ") + error.what());
  }
  // Covers both an exception and a null answer; DecoderScorer::prepare reads the slots without
  // testing the pointer.
  if (!encoded) encoded = std::make_shared<vexa::Encoded>();
  keep(models, &ModelState::encoded_cache, key, encoded);
  return encoded;
}

// The context is cut to its tail before it enters any key of units_of, so contexts that differ
// only further back share cache entries. A negative length counts as 0.
ModelScorer::ModelScorer(const Config& config, ModelsPtr models, const std::string& context,
                         char erhua_letter, bool background)
    : models_(std::move(models)),
      context_(vexa::utf8_tail(
          context, static_cast<size_t>(std::max(config.vexa.compose_context_chars, 0)))),
      min_syllables_(at_least_one(config.vexa.continuation_min_syllables)),
      max_paths_(at_least_one(config.vexa.continuation_paths)),
      erhua_letter_(erhua_letter),
      background_(background) {}

// Empty units in the result mean that the model is not asked: the path has no segmentation, or its
// syllables are fewer than the minimum or more than the model has slots.
ModelScorer::PathUnits ModelScorer::units_of(const CompositionPath& path,
                                             std::string_view input) const {
  PathUnits out;
  if (!path.segmented) return out;
  const std::vector<std::string>& syllables = path.segmented->syllables;
  if (syllables.empty() || syllables.size() < min_syllables_ ||
      syllables.size() > vocab().max_slots) {
    return out;
  }
  out.units = units_or_full(syllables, letters_of(path.code ? *path.code : std::string(input)),
                            &out.mask, erhua_letter_);
  // The mask is left out of the key because the rows and encodings are made from context and units
  // alone. ContinuationScorer applies it afterwards, to a copy.
  out.key = continuation_key(context_, out.units);
  return out;
}

// The set of keys keeps a path that is prepared twice from being queued twice. prepare also counts
// it against max_paths_.
void ModelScorer::queue(const std::string& key, const std::vector<vexa::Unit>& units) {
  if (queued_.insert(key).second) pending_.paths.push_back(units);
}

// Null when nothing waits. The exchange leaves pending_ empty for the next round, and clearing the
// keys allows a path to be queued again.
std::shared_ptr<ContinuationWork> ModelScorer::take_work() {
  if (pending_.paths.empty()) return nullptr;
  auto work = std::make_shared<ContinuationWork>(std::exchange(pending_, {}));
  work->context = context_;
  queued_.clear();
  return work;
}

// Unlike the settings that go through at_least_one, model_sentences may be 0, which turns off the
// model's own sentences and the prefix reading with them.
ContinuationScorer::ContinuationScorer(const Config& config, ModelsPtr models,
                                       const std::string& context, char erhua_letter,
                                       bool background)
    : ModelScorer(config, std::move(models), context, erhua_letter, background),
      word_weight_(config.vexa.continuation_weight),
      model_sentences_(static_cast<size_t>(std::max(config.vexa.model_sentences, 0))) {}

std::shared_ptr<ContinuationWork> ContinuationScorer::take_work() {
  std::shared_ptr<ContinuationWork> work = ModelScorer::take_work();
  if (work) prefix_queued_ = false;
  return work;
}

// Looks in rows_, then in the shared cache, and only then runs the model or queues the path.
// current_ is dropped first, so after a false answer score refuses too instead of reading the
// previous path.
bool ContinuationScorer::prepare(const CompositionPath& path, std::string_view input) {
  current_.reset();
  const PathUnits units = units_of(path, input);
  if (units.units.empty()) return false;
  auto found = rows_.find(units.key);
  if (found == rows_.end()) {
    // Limits new paths only. With a maximum of 4, three known and one queued, a fifth is refused,
    // while those four can still be prepared.
    if (rows_.size() + queued_.size() >= max_paths_ && !queued_.contains(units.key)) return false;
    std::shared_ptr<const vexa::Rows> rows = cached(&ModelState::continuation_cache, units.key);
    const bool add_prefix = model_sentences_ != 0 && !prefix_added_;
    if (!rows && background_) {
      // Queued in the same round as the path itself, so that the worker need not be called once
      // more for it.
      if (add_prefix) add_prefix_reading(path, input, units);
      queue(units.key, units.units);
      return false;
    }
    if (!rows) rows = continuation_rows(models_, context_, units.key, units.units);
    // Rows of a failed run are stored as well; they fail the size test below each time without
    // another run.
    found = rows_.emplace(units.key, rows).first;
    if (model_sentences_ != 0 && rows->size() == units.units.size()) {
      add_model_sentences(path, input, rows, units.mask);
      if (add_prefix) add_prefix_reading(path, input, units);
    }
  }
  if (found->second->size() != units.units.size()) return false;
  current_ = found->second;
  return scored_ = true;
}

void ContinuationScorer::add_prefix_reading(const CompositionPath& path, std::string_view input,
                                            PathUnits units) {
  // Set before anything can fail, so a scorer tries this for one path only, whatever comes of it.
  prefix_added_ = true;
  if (!read_last_as_prefix(vocab(), &units.units)) return;
  units.key = continuation_key(context_, units.units);
  std::shared_ptr<const vexa::Rows> rows = cached(&ModelState::continuation_cache, units.key);
  if (!rows && background_) {
    // Goes straight to pending_ and not through queue(), so the extra reading does not use up one
    // of the max_paths_.
    if (!prefix_queued_ && !queued_.contains(units.key)) pending_.paths.push_back(units.units);
    prefix_queued_ = true;
    return;
  }
  if (!rows) rows = continuation_rows(models_, context_, units.key, units.units);
  if (rows->size() == units.units.size()) add_model_sentences(path, input, rows, units.mask);
}

// Bit i of the mask demands 儿 in slot i: mask 4 binds slot 2. In such a row every other column
// becomes kForbidden, so best_sentences has just one sensible choice there.
void ContinuationScorer::add_model_sentences(const CompositionPath& path, std::string_view input,
                                             const std::shared_ptr<const vexa::Rows>& rows,
                                             uint32_t mask) {
  std::shared_ptr<const vexa::Rows> used = rows;
  if (mask != 0) {
    const int32_t er = vocab().char_index("儿");
    auto forced = std::make_shared<vexa::Rows>(*rows);
    // The mask has 32 bits, and shifting by 32 or more would be undefined.
    for (size_t i = 0; i < std::min<size_t>(forced->size(), 32); ++i) {
      if ((mask >> i & 1) == 0) continue;
      std::vector<float>& row = (*forced)[i];
      // Without a column for 儿 the mask cannot be honoured, so the path gets no sentences at all.
      if (er < 0 || static_cast<size_t>(er) >= row.size()) return;
      const float value = row[static_cast<size_t>(er)];
      std::fill(row.begin(), row.end(), kForbidden);
      row[static_cast<size_t>(er)] = value;
    }
    used = std::move(forced);
  }
  PathSentences record;
  record.reading = join_syllables(path.segmented->syllables);
  record.code = path.code ? *path.code : std::string(input);
  if (path.code) record.typed_text = *path.code;
  record.sentences =
      vexa::best_sentences(*used, vocab().chars, kCharactersPerSlot, model_sentences_);
  // The record keeps the masked rows, so row_ln_p judges other texts by the same rule, while
  // current_ still holds the unmasked ones. The move must follow best_sentences, which reads them.
  record.rows = std::move(used);
  if (!record.sentences.empty()) paths_.push_back(std::move(record));
}

// All Latin letters share one marker in place of a column; latin_letter_ln_p works out their score
// from the row.
std::vector<int32_t> ContinuationScorer::columns(std::string_view text) const {
  std::vector<int32_t> out;
  for (const std::string& character : vexa::utf8_chars(text)) {
    out.push_back(is_letter(character) ? vexa::kLatinLetter : vocab().char_index(character));
  }
  return out;
}

// The slots run from `from` up to but not including `to`, with one character for each: from 1 to 3
// takes two characters, scored on rows 1 and 2. Any other length answers false and leaves *ln_p
// alone.
bool ContinuationScorer::score(std::string_view text, size_t from, size_t to, double* ln_p) const {
  if (!current_ || from >= to || to > current_->size()) return false;
  const std::vector<int32_t> characters = columns(text);
  if (characters.size() != to - from) return false;
  *ln_p = 0;
  for (size_t i = 0; i < characters.size(); ++i) {
    const std::vector<float>& row = (*current_)[from + i];
    const int32_t column = characters[i];
    // A negative column turns into a huge index here, which does no harm as the sign is tested
    // before the index is used.
    const auto index = static_cast<size_t>(column);
    *ln_p += column == vexa::kLatinLetter        ? vexa::latin_letter_ln_p(row)
             : column >= 0 && index < row.size() ? row[index]
                                                 : kUnlikely;
  }
  return true;
}

// Reads the rows of the record and not current_, so it does not depend on which path was prepared
// last.
bool ContinuationScorer::row_ln_p(const PathSentences& path, const std::string& text,
                                  double* ln_p) const {
  return path.rows && vexa::sentence_ln_p(*path.rows, columns(text), ln_p);
}

// The cache needs both the setting and a model that can decode with one. models_ is asked because
// the parameter has already been moved from.
DecoderScorer::DecoderScorer(const Config& config, ModelsPtr models, const std::string& context,
                             char erhua_letter, bool background)
    : ModelScorer(config, std::move(models), context, erhua_letter, background),
      word_weight_(config.vexa.decoder_weight),
      beam_(at_least_one(config.vexa.decoder_beam)),
      use_cache_(config.vexa.decoder_cache && models_->reranker->facts().cached_decoding) {}

// Goes through the same stages as ContinuationScorer::prepare, but with encodings. The rows of the
// last step are dropped as well, since they belong to the path before.
bool DecoderScorer::prepare(const CompositionPath& path, std::string_view input) {
  current_.reset();
  current_cache_ = nullptr;
  step_rows_.clear();
  const PathUnits units = units_of(path, input);
  if (units.units.empty()) return false;
  auto found = encoded_.find(units.key);
  if (found == encoded_.end()) {
    if (encoded_.size() + queued_.size() >= max_paths_ && !queued_.contains(units.key)) {
      return false;
    }
    std::shared_ptr<const vexa::Encoded> encoded = cached(&ModelState::encoded_cache, units.key);
    if (!encoded && background_) {
      queue(units.key, units.units);
      return false;
    }
    if (!encoded) encoded = encoded_path(models_, context_, units.key, units.units);
    found = encoded_.emplace(units.key, std::move(encoded)).first;
  }
  if (found->second->slots != units.units.size()) return false;
  current_ = found->second;
  // Each path has its own decoder cache, as its contents fit one encoding only. The pointer
  // survives later insertions, because an unordered_map does not move its elements when it grows.
  if (use_cache_) current_cache_ = &caches_[units.key];
  return scored_ = true;
}

// Decodes all prefixes in one run; row i answers for prefix i, which is the number char_ln_p
// takes.
bool DecoderScorer::step(const std::vector<std::string_view>& prefixes, size_t position) {
  step_rows_.clear();
  if (!current_) return false;
  std::vector<std::vector<int32_t>> ids;
  for (const std::string_view prefix : prefixes) {
    std::vector<int32_t>& characters = ids.emplace_back();
    for (const std::string& character : vexa::utf8_chars(prefix)) {
      characters.push_back(vocab().char_index(character));
    }
  }
  try {
    step_rows_ = models_->reranker->decode(*current_, ids, position, current_cache_);
  } catch (const std::exception& error) {
    log_vexa(std::string("decode failed: ") + error.what());
  }
  // With another number of rows the numbering would no longer match the prefixes, so none are
  // used. A failed decode ends here too and answers false.
  if (step_rows_.size() != prefixes.size()) step_rows_.clear();
  return !step_rows_.empty();
}

// Reads the rows of the latest successful step, so it has to be called before the next step or
// prepare. A prefix number beyond them answers false.
bool DecoderScorer::char_ln_p(size_t prefix, std::string_view character, double* ln_p) const {
  if (prefix >= step_rows_.size()) return false;
  const std::vector<float>& row = step_rows_[prefix];
  const int32_t column = vocab().char_index(character);
  const auto index = static_cast<size_t>(column);
  *ln_p = is_letter(character)                ? vexa::latin_letter_ln_p(row)
          : column >= 0 && index < row.size() ? row[index]
                                              : kUnlikely;
  return true;
}

}  // namespace mivora
