// Puts the likeliest of the leading candidates, or of English words, first.

#include "vexa/front/ranking.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <limits>
#include <numeric>
#include <utility>

#include "engine/candidates/translation.h"
#include "engine/config/config.h"
#include "engine/config/model_providers.h"
#include "engine/english/english_lexicon.h"
#include "engine/spelling/fuzzy_pinyin.h"
#include "engine/spelling/pinyin_segmentor.h"
#include "vexa/front/models.h"
#include "vexa/utf8.h"

namespace mivora {
namespace {

// ln P that the candidate at each place is the wanted one; later places as the last.
constexpr std::array kRankPriorZh = {-0.2615, -2.3137, -3.1248, -3.5859, -4.0583, -4.4188, -4.694,
                                     -4.9568, -5.0688, -5.2175, -7.1806, -7.2324, -7.7867, -7.7867};
// As ln P, the first place stands for about 0.73 and the second for about 0.12. Words from the
// ninth on use the eighth value.
constexpr std::array kRankPriorEn = {-0.3147, -2.1045, -3.025,  -3.4286,
                                     -3.8235, -4.1113, -3.9639, -4.6219};

// Checked before inserting, so the order memo can reach 4097 entries before both memos are emptied
// together.
constexpr size_t kMaxMemos = 4096;
constexpr size_t kMaxScoredSentences = 8;
// Costs are subtracted from ln scores: one fuzzy unit divides a candidate's likelihood by e^2,
// about 7.4, and a typo divides it by about 10.
constexpr double kFuzzyCost = 2;
constexpr double kTypoCost = 2.3;
constexpr double kLn10 = 2.302585092994046;
// Keeps the logarithm finite when the model gives 0; the lowest possible term is about -20.7.
constexpr float kLeastProbability = 1e-9F;
// The dictionary's weights as ln P beside the scores of composed sentences: both count
// in 10^14.
constexpr double kLnWeightTotal = 18.420680743952367 + 13.815510557964274;

template <size_t count>
double prior(const std::array<double, count>& values, size_t place) {
  return values[std::min(place, count - 1)];
}

// One candidate taking part in a ranking. Its index in the scored list is its place for the prior,
// while its position on the page may be further down, as skipped entries lie between.
struct ScoredEntry {
  size_t at;  // on the page
  double fuzzy = 0;
  bool typo = false;
};

// A negative model_value marks a sentence that already has a score; sentence_priors reads it as ln
// P times 1000.
bool is_scored_sentence(const Candidate& candidate, int min_chars) {
  return candidate.kind == kSentence && candidate.model_value < 0 &&
         vexa::utf8_length(candidate.text) >= static_cast<size_t>(std::max(min_chars, 1));
}

void recommend(CandidateEntry* entry) { entry->candidate.recommended = true; }

// Needs from >= to. The entries between slide down one and keep their order: moving 3 to 1 turns A
// B C D into A D B C.
void move_up(std::vector<CandidateEntry>* entries, size_t from, size_t to) {
  const auto begin = entries->begin();
  std::rotate(begin + static_cast<std::ptrdiff_t>(to), begin + static_cast<std::ptrdiff_t>(from),
              begin + static_cast<std::ptrdiff_t>(from) + 1);
}

// Joins syllables with apostrophes. A typed apostrophe forces a boundary, so the two sides are
// segmented separately. Other characters outside a-z are dropped without a break: in "a1b" the
// letters are segmented as "ab".
std::string pinyin_for_model(const std::string& text) {
  // One per thread, built on first use, so no lock is needed around it.
  static thread_local const PinyinSegmentor segmentor;
  std::string out;
  std::string letters;
  const auto flush = [&] {
    if (letters.empty()) return;
    std::vector<std::string> syllables = segmentor.segment_best(letters);
    // Letters that cannot be segmented are kept as a single piece rather than lost.
    if (syllables.empty()) syllables.push_back(letters);
    for (const std::string& syllable : syllables) {
      if (!out.empty()) out += '\'';
      out += syllable;
    }
    letters.clear();
  };
  for (const char c : text) {
    if (c >= 'a' && c <= 'z') letters += c;
    if (c == '\'') flush();
  }
  flush();
  return out;
}

// Gives an empty list when the model has no vocabulary, the reading is empty, or there are more
// units than slots. A list that is too long is dropped whole, not cut.
std::vector<vexa::Unit> pinyin_units(const vexa::Reranker& model, const std::string& reading,
                                     const std::string& letters) {
  if (!model.vocab() || reading.empty()) return {};
  std::vector<vexa::Unit> units =
      vexa::slot_units(vexa::split_syllables(reading), letters_of(letters), nullptr, 'r');
  return units.size() > model.vocab()->max_slots ? std::vector<vexa::Unit>() : units;
}

// The dictionary's opinion, to be compared with a sentence's.
std::vector<double> sentence_priors(const TranslationResult& page,
                                    const std::vector<ScoredEntry>& scored) {
  // Marks entries without a usable weight until the end, where they take the best known value and
  // so are not punished for lacking one. The caller guarantees a known value, because the first
  // entry is a scored sentence.
  constexpr double kUnknown = -1e300;
  std::vector<double> priors;
  for (const ScoredEntry& entry : scored) {
    const Candidate& candidate = page.entries[entry.at].candidate;
    double value = kUnknown;
    if (candidate.model_value < 0) {
      value = static_cast<double>(candidate.model_value) / 1000;
    } else if (candidate.kind == kWord && candidate.weight >= 1) {
      // Turns a weight into ln P, rounded to thousandths like the sentence scores. A weight of
      // 999999 gives 13.816 - 32.236, stored as -18.421.
      value = std::round((std::log(candidate.weight + 1.0) - kLnWeightTotal) * 1000) / 1000;
    }
    priors.push_back(value);
  }
  const double most = *std::max_element(priors.begin(), priors.end());
  std::replace(priors.begin(), priors.end(), kUnknown, most);
  return priors;
}

// The sort is stable, so ties keep page order: scores -3, -1, -3 give places 1, 0, 2.
std::vector<size_t> best_first(const std::vector<double>& scores) {
  std::vector<size_t> order(scores.size());
  std::iota(order.begin(), order.end(), size_t{0});
  std::stable_sort(order.begin(), order.end(),
                   [&](size_t a, size_t b) { return scores[a] > scores[b]; });
  return order;
}

// What a ranking found, and remembers for the same question.
class RankMemo {
 public:
  // Reads both memos under one lock. An order can be known without scores, as store() keeps scores
  // on request only.
  RankMemo(const ModelsPtr& models, std::string key) : models_(models), key_(std::move(key)) {
    ModelState& state = model_state();
    std::lock_guard lock(state.mutex);
    ++state.stats.calls;
    if (const auto known = state.order_memo.find(key_); known != state.order_memo.end()) {
      order = known->second;
    }
    if (const auto known = state.score_memo.find(key_); known != state.score_memo.end()) {
      scores = known->second;
    }
  }

  // The object's own order and scores are set first, so the caller has its answer even if nothing
  // is remembered. The time covers everything since construction; a memo hit leaves last_ms
  // unchanged.
  void store(std::vector<double> found, bool with_scores) {
    order = best_first(found);
    scores = std::move(found);
    ModelState& state = model_state();
    std::lock_guard lock(state.mutex);
    state.stats.last_ms =
        std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start_)
            .count();
    // The models were switched during the run, so this answer must not enter the memos of the new
    // ones. Holding models_ keeps the old address from being reused, which makes the pointer
    // comparison reliable.
    if (state.models != models_) return;
    if (state.order_memo.size() > kMaxMemos) {
      state.order_memo.clear();
      state.score_memo.clear();
    }
    state.order_memo[key_] = order;
    if (with_scores) state.score_memo[key_] = scores;
  }

  std::vector<size_t> order;  // places, best first; empty when unknown
  std::vector<double> scores;

 private:
  ModelsPtr models_;
  std::string key_;
  std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

// The hook is copied under the lock and called outside it, so it may take its time or use the
// state itself. With no hook set, ranking goes ahead; a hook returning false stops it.
bool capture_allows(const std::string& context, const std::string& input,
                    const std::vector<std::string>& texts) {
  ModelState& state = model_state();
  std::unique_lock lock(state.mutex);
  const VexaCapture hook = state.capture;
  lock.unlock();
  return !hook || hook(context, input, texts);
}

void count_reordered() {
  ModelState& state = model_state();
  std::lock_guard lock(state.mutex);
  ++state.stats.reordered;
}

}  // namespace

// Capitals are dropped, not lowered: "Xi'an" becomes "ian".
std::string letters_of(const std::string& text) {
  std::string letters;
  std::copy_if(text.begin(), text.end(), std::back_inserter(letters),
               [](char c) { return c >= 'a' && c <= 'z'; });
  return letters;
}

// Fixed notation makes equal settings give equal keys: 0.5 becomes "0.500000". Weights that agree
// to six decimals share one.
std::string key_number(double value) {
  char digits[352];  // the largest double has 309 digits before the point
  std::snprintf(digits, sizeof digits, "%.6f", value);
  return digits;
}

bool takes_whole_input(const CandidateEntry& entry, const std::string& input) {
  const TextSelectionAction* action = entry.text_action();
  return action && action->consumed == input.size() && !entry.candidate.text.empty();
}

// Gives 0 when there are no fuzzy rules or the candidate is not a pinyin one with syllables. If
// letters were corrected, the typed prefix does not match the syllables, so the candidate's own
// input code is compared instead.
double fuzzy_units(const FuzzyPinyin* fuzzy, const CandidateEntry& entry,
                   const std::string& input) {
  const TextSelectionAction* action = entry.text_action();
  const Candidate& candidate = entry.candidate;
  if (!fuzzy || !action || action->consumed == 0 || input.size() < action->consumed ||
      candidate.syllables.empty() || candidate.source != CandidateSource::pinyin) {
    return 0;
  }
  return fuzzy->reading_units(action->corrected_positions.empty()
                                  ? input.substr(0, action->consumed)
                                  : candidate.input_code,
                              candidate.syllables);
}

// Returns true only if an entry moved, though an entry may be recommended even when it returns
// false. It picks the candidates covering the whole input, asks the memo or the models for scores,
// and lifts a single winner; the rest keep their order.
bool VexaRerank::apply(const Config& config, const std::string& context, const std::string& input,
                       TranslationResult& result, const std::string& model_pinyin,
                       const VexaApplyOptions& options) {
  const Config::VexaConfig& settings = config.vexa;
  std::vector<CandidateEntry>& entries = result.entries;
  if (!settings.enable || entries.size() < 2 || (!options.rank && !options.compose)) return false;
  const ModelsPtr models = loaded_models(config);
  if (!models) return false;
  const vexa::Ngram* ngram =
      options.pinyin && settings.ngram_weight > 0 ? models->ngram.get() : nullptr;
  // Without context the model has nothing to go on, so ranking continues only if the n-gram is
  // usable and allowed to decide alone.
  if (!has_context(context) && !(ngram && settings.ngram_without_context)) return false;

  // With no limit set, two pages are considered: a page size of 5 gives 10, cut to the entries
  // present.
  const int wanted = settings.max_candidates >= 1 ? settings.max_candidates : 2 * config.page_size;
  const size_t window = std::min(static_cast<size_t>(std::max(wanted, 2)), entries.size());
  const auto whole = [&](const CandidateEntry& entry) {
    return takes_whole_input(entry, input) && !entry.candidate.pinned;
  };
  const auto in_role = [&](const CandidateEntry& entry) {
    return entry.candidate.kind == kSentence ? options.compose : options.rank;
  };
  std::vector<ScoredEntry> scored;
  bool exact_present = false;
  bool first = true;
  for (size_t i = 0; i < window; ++i) {
    if (!whole(entries[i])) continue;
    // The first candidate that takes the whole input decides: if its kind is not to be ranked in
    // this call, the page stays as it is.
    if (std::exchange(first, false) && !in_role(entries[i])) return false;
    if (!in_role(entries[i])) continue;
    scored.push_back({i, 0, false});
    exact_present = exact_present || (options.exact && options.exact(entries[i].candidate));
  }
  if (first) return false;

  // Sentences that arrive already scored need no model run here. The first whole candidate, if it
  // is such a sentence, goes directly behind the pinned ones. When an exact candidate is present,
  // the lead must itself be exact.
  if (options.compose && options.scored && !settings.continuation_rerank) {
    size_t front = 0;
    while (front < entries.size() && entries[front].candidate.pinned) ++front;
    const auto lead =
        std::find_if(entries.begin() + static_cast<std::ptrdiff_t>(front), entries.end(), whole);
    if (lead != entries.end() && is_scored_sentence(lead->candidate, settings.sentence_min_chars) &&
        (!exact_present || options.exact(lead->candidate))) {
      recommend(&*lead);
      const auto at = static_cast<size_t>(lead - entries.begin());
      move_up(&entries, at, front);
      return at != front;
    }
  }
  if (scored.size() < static_cast<size_t>(std::max(settings.min_candidates, 2))) return false;

  const bool sentences =
      settings.sentence_score_weight > 0 &&
      is_scored_sentence(entries[scored[0].at].candidate, settings.sentence_min_chars);
  // Applied before the texts and key are built, so candidates past the eighth neither get a score
  // nor affect the memo.
  if (sentences) scored.resize(std::min(scored.size(), kMaxScoredSentences));
  const std::string pinyin =
      options.pinyin ? pinyin_for_model(model_pinyin.empty() ? input : model_pinyin) : "";
  const std::string tail =
      vexa::utf8_tail(context, static_cast<size_t>(std::max(settings.rank_context_chars, 0)));

  // Whatever can change the scores has to be part of the key, or a stale order would be reused.
  // Control characters separate the fields so that neighbouring texts do not run together.
  std::string key = tail + '\x1F' + pinyin + '\x1F' + key_number(settings.rank_prior_weight) +
                    '\x1F' + (sentences ? key_number(settings.sentence_score_weight) : "") +
                    '\x1F' + (ngram ? key_number(settings.ngram_weight) : "");
  // Tells rankings of sentences alone and words alone apart; a ranking of both adds nothing.
  if (options.rank != options.compose) key += options.compose ? "\x1DS" : "\x1DW";
  std::vector<std::string> texts;
  for (ScoredEntry& entry : scored) {
    const CandidateEntry& on_page = entries[entry.at];
    entry.fuzzy = fuzzy_units(options.fuzzy, on_page, input);
    // The action is not null, because takes_whole_input has already required one.
    entry.typo = !on_page.text_action()->corrected_positions.empty();
    texts.push_back(on_page.candidate.text);
    key += '\x1F' + texts.back();
    if (entry.fuzzy > 0) key += '\x1C' + key_number(entry.fuzzy);
    if (entry.typo) key += "\x1C~";
  }
  if (!capture_allows(tail, input, texts)) return false;

  RankMemo memo(models, std::move(key));
  // An unknown question has an empty order and so differs in size. If the caller wants scores and
  // just the order was remembered, the model runs again.
  if (memo.order.size() != scored.size() ||
      (options.scores_out && memo.scores.size() != scored.size())) {
    try {
      // All texts are scored against one reading. It comes from the first candidate without fuzzy
      // matches or corrections, as that agrees with what was typed; failing that, from the last
      // one.
      const auto plain = std::find_if(scored.begin(), scored.end(), [](const ScoredEntry& entry) {
        return entry.fuzzy <= 0 && !entry.typo;
      });
      const ScoredEntry& read = plain == scored.end() ? scored.back() : *plain;
      std::vector<vexa::Unit> units;
      if (options.pinyin) {
        units = pinyin_units(*models->reranker, entries[read.at].candidate.syllables,
                             model_pinyin.empty() ? input : model_pinyin);
      }
      const std::vector<float> likely = models->reranker->score(tail, texts, units);
      if (likely.size() != texts.size()) return false;
      const std::vector<double> counted =
          ngram ? ngram->score(tail, texts) : std::vector<double>(texts.size());
      const std::vector<double> priors =
          sentences ? sentence_priors(result, scored) : std::vector<double>(texts.size());
      std::vector<double> scores;
      for (size_t i = 0; i < texts.size(); ++i) {
        // With prior weight 1 and no other terms, likelihoods 0.05 and 0.9 give -0.26 - 3.00 =
        // -3.26 and -2.31 - 0.11 = -2.42, so the second wins. With 0.2 and 0.6 the results are
        // -1.87 and -2.82, and the first stays.
        scores.push_back(settings.rank_prior_weight * prior(kRankPriorZh, i) +
                         std::log(std::max(likely[i], kLeastProbability)) +
                         settings.sentence_score_weight * priors[i] +
                         (ngram ? settings.ngram_weight * counted[i] : 0) -
                         kFuzzyCost * scored[i].fuzzy - (scored[i].typo ? kTypoCost : 0));
      }
      memo.store(std::move(scores), options.scores_out != nullptr);
    } catch (const std::exception& error) {
      log_vexa(std::string("inference failed: ") + error.what());
      return false;
    }
  }
  // Filled in the original page order, before the winner moves, and also on a memo hit.
  if (options.scores_out && memo.scores.size() == texts.size()) {
    options.scores_out->clear();
    for (size_t i = 0; i < texts.size(); ++i) {
      options.scores_out->emplace_back(texts[i], memo.scores[i]);
    }
  }

  size_t best = memo.order[0];
  // An exact candidate beats better scores; among several, the best scored one wins. If the cap of
  // eight removed them, the plain winner stands.
  if (exact_present) {
    const auto exact = std::find_if(memo.order.begin(), memo.order.end(), [&](size_t place) {
      return options.exact(entries[scored[place].at].candidate);
    });
    if (exact != memo.order.end()) best = *exact;
  }
  if (best != 0) {
    // Scored positions ascend, so the move always goes upward. The target is the first scored
    // entry's position, not the top of the page, which leaves pinned entries ahead of it in place.
    move_up(&entries, scored[best].at, scored[0].at);
    count_reordered();
  }
  recommend(&entries[scored[0].at]);
  return best != 0;
}

// Unlike apply(), returns true whenever a ranking was made, even if the first word stayed first.
bool VexaRerank::apply_english(const Config& config, const std::string& context,
                               const std::string& input, std::vector<EnglishWord>& words) {
  const Config::VexaConfig& settings = config.vexa;
  if (!settings.enable || !settings.english || words.size() < 2 || input.empty() ||
      !has_context(context) || !vexa_needs(config).rank) {
    return false;
  }
  const std::string tail =
      vexa::utf8_tail(context, static_cast<size_t>(std::max(settings.rank_context_tokens, 0)));
  // English and Chinese rankings share the same memo, hence the mark at the front.
  std::string key = "en\x1F" + tail + '\x1F' + input;
  for (const double weight : {settings.english_rank_prior_weight, settings.english_freq_weight,
                              settings.english_correction_weight}) {
    key += '\x1F' + key_number(weight);
  }
  std::vector<std::string> texts;
  for (const EnglishWord& word : words) {
    texts.push_back(word.text);
    key += '\x1F' + word.text;
    if (word.cost != 0) key += '\x1E' + key_number(word.cost);
  }
  if (!capture_allows(tail, input, texts)) return false;
  const ModelsPtr models = loaded_models(config);
  if (!models) return false;

  RankMemo memo(models, std::move(key));
  if (memo.order.size() != words.size()) {
    try {
      const std::vector<float> likely =
          models->reranker->score(tail, input, texts, vexa::Task::letters);
      if (likely.size() != words.size()) return false;
      std::vector<double> scores;
      for (size_t i = 0; i < words.size(); ++i) {
        // Frequency counts in hundredths of a power of ten: at weight 1, a frequency of 600 adds 6
        // * 2.303 = 13.8. Each unit of cost takes away one power of ten, about 2.3.
        scores.push_back(settings.english_rank_prior_weight * prior(kRankPriorEn, i) +
                         std::log(std::max(likely[i], kLeastProbability)) +
                         settings.english_freq_weight * (words[i].frequency / 100.0) * kLn10 -
                         settings.english_correction_weight * words[i].cost * kLn10);
      }
      memo.store(std::move(scores), false);
    } catch (const std::exception& error) {
      log_vexa(std::string("inference failed: ") + error.what());
      return false;
    }
  }
  const auto best = words.begin() + static_cast<std::ptrdiff_t>(memo.order[0]);
  if (best != words.begin()) {
    // Lifts the winner to the front and shifts the words before it down by one.
    std::rotate(words.begin(), best, best + 1);
    count_reordered();
  }
  return true;
}

}  // namespace mivora
