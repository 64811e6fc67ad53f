// Adds composed sentences to a page: over whole syllables, with a model's help
// when there is one, and over the bare letters where they are shortened.

#include <algorithm>
#include <chrono>
#include <utility>

#include "engine/dict/dict.h"
#include "engine/spelling/fuzzy_picks.h"
#include "engine/spelling/fuzzy_pinyin.h"
#include "engine/translate/page_query.h"
#include "engine/translate/path_filters.h"
#include "engine/translate/ranking.h"
#include "engine/translate/span_scorer.h"
#include "engine/translate/word_tail.h"
#include "platform/query_trace.h"

namespace mivora {

using namespace pinyin_internal;

namespace {

constexpr size_t kLongInput = 4;      // syllables
constexpr size_t kLeastAsked = 2;     // sentences, where no word has just the typed syllables
constexpr size_t kMinAsked = 64;      // sentences, where later queries use them
constexpr size_t kMaxFirstPaths = 8;  // before an aux code has narrowed the words
constexpr size_t kFewSentences = 4;   // of a scorer; others are added
constexpr size_t kTypedSentences = 12;
// A span of its own, counted from the start of the second attempt, because the first may have used
// up the request's time.
constexpr auto kSecondTime = std::chrono::milliseconds(30);

size_t longest_path(const std::vector<CompositionPath>& paths) {
  size_t longest = 0;
  for (const CompositionPath& path : paths) {
    longest = std::max(longest, path.syllable_ids->size());
  }
  return longest;
}

// After "gg" typed for 哥哥 nobody means 哥哥们.
void remove_repeated_short_extensions(std::vector<Candidate>* list,
                                      const std::vector<Candidate>& composed) {
  // Only strictly longer texts go, so a word that equals a composed sentence stays.
  std::erase_if(*list, [&composed](const Candidate& candidate) {
    return std::any_of(composed.begin(), composed.end(), [&](const Candidate& sentence) {
      return candidate.text.size() > sentence.text.size() &&
             candidate.text.starts_with(sentence.text);
    });
  });
}

// Both blocks may apply. The second then overrides what they share, so per_span ends at 64 and not
// at 8, while sentence_pool, max_sentences and follow_tolerance keep the values for long input.
// With neither, the defaults stand.
CompositionLimits composition_limits(bool scored, bool long_input) {
  CompositionLimits limits;
  if (long_input) {
    limits.max_queries = 512;
    limits.max_scans = 16384;
    limits.per_span = 8;
    limits.weight_ratio = 0;
    limits.max_edges = 2048;
    limits.states_per_position = 64;
    limits.max_states = 4096;
    limits.sentence_pool = 64;
    limits.max_sentences = 8;
    limits.follow_tolerance = 1e9;
  }
  if (scored) {
    limits.max_paths = 64;
    limits.max_queries = 1024;
    limits.max_scans = 65536;
    limits.per_span = 64;
    limits.weight_ratio = 0;
    limits.max_edges = 8192;
    limits.states_per_position = 64;
    limits.max_states = 16384;
  }
  return limits;
}

// A scorer that found little, or used up the time, is helped out without one.
void add_unscored(std::vector<Candidate> unscored, SpanScorer* scorer,
                  std::vector<Candidate>* sentences) {
  // With nothing to line up with, the unscored sentences keep their own scores, and the scorer is
  // told to forget its work.
  if (sentences->empty()) {
    scorer->discard();
    *sentences = std::move(unscored);
    return;
  }
  const auto lowest =
      std::min_element(sentences->begin(), sentences->end(),
                       [](const Candidate& a, const Candidate& b) { return a.score < b.score; });
  // The two kinds of score cannot be compared, so the added sentences count down from the lowest
  // scored one: after 500 come 499 and 498, in the order they arrived.
  int32_t score = lowest->score;
  const size_t scored = sentences->size();
  for (Candidate& sentence : unscored) {
    // Taken anew each time, because push_back() may move the elements. Only the sentences of the
    // scorer are searched.
    const auto end = sentences->begin() + static_cast<ptrdiff_t>(scored);
    const bool known = std::any_of(sentences->begin(), end, [&sentence](const Candidate& other) {
      return other.text == sentence.text;
    });
    if (known) continue;
    sentence.score = --score;
    sentences->push_back(std::move(sentence));
  }
}

// Relies on the best candidate being in front. No candidates count as 0.
int32_t top_score(const std::vector<Candidate>& candidates) {
  return candidates.empty() ? 0 : candidates.front().score;
}

}  // namespace

// For "ggg": one path in which every g is the syllable that repeats best.
void PinyinTranslator::PageQuery::add_repeated_short_code() {
  const SegmentedPath& typed = *repeated->segment;
  // Searches from the back for the last syllable that is not partial. `run` is the index behind
  // it: for kinds full, partial, partial it is 1, for partial ones only it is 0, and when the last
  // syllable is full it equals the size, so that nothing is replaced.
  const auto full = std::find_if(typed.kinds.rbegin(), typed.kinds.rend(),
                                 [](uint8_t kind) { return kind != kPartialSpelling; });
  const auto run = static_cast<size_t>(typed.kinds.rend() - full);

  std::string best;
  std::pair<int32_t, int32_t> best_scores{-1, -1};
  // Reads just the last letter, with all fuzzy groups on.
  const SegmentResult readings =
      translator.pinyin_->segment(std::string_view(input).substr(input.size() - 1), nullptr,
                                  {.fuzzy = true, .fuzzy_groups = kAllFuzzyGroups});
  for (const SegmentedPath& reading : readings.paths) {
    if (reading.syllables.size() != 1) continue;
    const std::string& syllable = reading.syllables[0];
    const std::pair scores{top_score(dict.lookup_by_syllables({syllable, syllable, syllable}, 1)),
                           top_score(dict.lookup_by_syllables({syllable, syllable}, 1))};
    // Pairs compare by the word of three syllables first and by that of two only on a tie. An
    // equal pair does not replace the earlier reading. As the start is -1 and no word counts as 0,
    // the first reading of one syllable is taken even if it has no words.
    if (scores <= best_scores) continue;
    best = syllable;
    best_scores = scores;
  }

  if (!best.empty() && run < typed.syllables.size() && typed.syllables[run] != best) {
    SegmentedPath& spelled = spelled_repeat;
    spelled = typed;
    // Syllables in front of the run stay as typed; only the partial ones at the end are replaced.
    std::fill(spelled.syllables.begin() + run, spelled.syllables.end(), best);
    const bool added = add_path(spelled.syllables, {.tier = classify_path(spelled),
                                                    .score = spelled.score,
                                                    .has_partial = true,
                                                    .has_fuzzy = path_uses_fuzzy(spelled)});
    if (added) {
      // Points to the path just added. The spelling it refers to is a member of the query and so
      // outlives this function. The ordinal is one past those of the real segments, so it collides
      // with none of them.
      repeated = {paths.size() - 1, &spelled, true, static_cast<uint16_t>(segments->size())};
    }
  }
  to_compose.push_back(*repeated);
}

// The results only borrow ids, spans and codes from the query, so they must not outlive it, nor be
// used after its paths have changed.
std::vector<CompositionPath> PinyinTranslator::PageQuery::composition_paths() const {
  std::vector<CompositionPath> composition;
  // Fuzzy readings cost something only in full pinyin with the fuzzy policy on. In other cases the
  // units are not fetched and the penalty is left alone.
  const bool priced = translator.policy_.fuzzy && !shuangpin && translator.pinyin_ != nullptr;
  const FuzzyUnits units = priced ? dict.fuzzy_picks()->units() : FuzzyUnits{};
  for (const CompositionPathSpec& spec : to_compose) {
    const SegmentedPath& segment = *spec.segment;
    const std::string& code = paths[spec.path].key.code;
    CompositionPath& path = composition.emplace_back();
    path.syllable_ids = &ids(spec.path);
    path.segmented = &segment;
    path.code = code.empty() ? nullptr : &code;
    path.spans = &segment.spans;
    path.repeated = spec.repeated;
    path.ordinal = spec.ordinal;
    if (priced) {
      const FuzzyPinyin fuzzy(*translator.pinyin_, translator.policy_.fuzzy_groups, units);
      path.penalty = fuzzy_path_penalty(fuzzy, input, segment);
    }
  }
  return composition;
}

PinyinTranslator::PageQuery::Composed PinyinTranslator::PageQuery::compose_paths(
    const std::vector<CompositionPath>& composition, size_t count, const QueryDeadline& deadline,
    SpanScorer* scorer, const AuxConstraint* aux) const {
  // Four syllables in the longest path are enough for the wider limits, but beside a strong word
  // only when a scorer takes part.
  const bool long_input = longest_path(composition) >= kLongInput && (scorer != nullptr || !strong);
  Composed composed;
  composed.sentences = PinyinComposer(dict).compose(
      input, composition, count, deadline, composition_limits(scorer != nullptr, long_input),
      &composed.stats, scorer, aux);
  return composed;
}

PinyinTranslator::PageQuery::Composed PinyinTranslator::PageQuery::compose_with_fallback(
    const std::vector<CompositionPath>& first, const std::vector<CompositionPath>& all,
    size_t count, SpanScorer* scorer, const AuxConstraint* aux) const {
  const QueryDeadline deadline = budget != nullptr ? budget->deadline : QueryDeadline{};
  Composed composed = compose_paths(first, count, deadline, scorer, aux);
  // Five sentences from the scorer are enough; with four or fewer the paths are composed again
  // without it.
  if (scorer == nullptr || composed.sentences.size() > kFewSentences) return composed;
  // The second attempt is limited only if the request was. It goes over all paths, even where the
  // first was given just some of them.
  Composed unscored = compose_paths(
      all, count, deadline.enabled ? QueryDeadline::after(kSecondTime) : QueryDeadline{}, nullptr,
      aux);
  // The figures of the second run replace the first ones only if all sentences come from it. A
  // deadline hit by the scorer then no longer counts.
  if (composed.sentences.empty()) composed.stats = unscored.stats;
  add_unscored(std::move(unscored.sentences), scorer, &composed.sentences);
  return composed;
}

// Behind everything that scores as much. Beside a strong word a sentence is a last resort.
void PinyinTranslator::PageQuery::insert_sentence(Candidate sentence) {
  if (strong) {
    // Presses the score down but keeps it above zero: a sentence 1000 above kLowestSentence gets
    // 201, one at or below it gets 1.
    sentence.score = (std::max(sentence.score, kLowestSentence) - kLowestSentence) / 5 + 1;
  }
  // Needs a list sorted from high to low and keeps it so.
  const auto place = std::find_if(list.begin(), list.end(), [&sentence](const Candidate& known) {
    return known.score < sentence.score;
  });
  list.insert(place, std::move(sentence));
}

// Runs the two kinds of composition one after the other, first over syllables and then over the
// typed letters. The first is run only if the list is short, the typed input has no whole word, or
// a later query or a pool wants the sentences.
void PinyinTranslator::PageQuery::compose() {
  const auto began = std::chrono::steady_clock::now();
  const auto elapsed = [began] {
    return std::chrono::duration_cast<std::chrono::microseconds>(std::chrono::steady_clock::now() -
                                                                 began)
        .count();
  };
  const auto most = static_cast<size_t>(needed);
  const bool compose_always = aux_active || options.composition_out != nullptr;
  // Longer words may fill the list, and none of them be what was typed. Of few syllables they
  // are rather what somebody is typing.
  const bool unanswered =
      !whole_word && !to_compose.empty() && to_compose[0].segment->syllables.size() >= kLongInput;
  if (!to_compose.empty() &&
      (list.size() < most || unanswered || compose_always || options.paging_pool)) {
    if (past_deadline()) {
      note_deadline();
    } else {
      // The inner minimum keeps the subtraction from wrapping when the list is longer than needed.
      // With 10 needed and 7 listed it gives 3; with 12 listed it gives 0, which an unanswered
      // input raises to 2.
      const size_t remaining = most - std::min(most, list.size());
      const size_t count = compose_always        ? std::max(remaining, kMinAsked)
                           : options.paging_pool ? kMinAsked
                           : unanswered          ? std::max(remaining, kLeastAsked)
                                                 : remaining;
      compose_syllables(count);
    }
    if (trace != nullptr) trace->composition_us = elapsed();
  }
  compose_typed();
  // Measured from the same beginning, so it replaces the earlier figure with the time of both
  // parts.
  if (trace != nullptr && typed_spans_added) trace->composition_us = elapsed();
}

void PinyinTranslator::PageQuery::compose_syllables(size_t count) {
  const std::vector<CompositionPath> all = composition_paths();
  SpanScorer* scorer = options.span_scorer;
  // The first path speaks for all of them. It exists, because the caller checks that there is
  // something to compose.
  if (scorer != nullptr && all.front().syllable_ids->size() < scorer->min_syllables()) {
    scorer = nullptr;
  }
  std::vector<CompositionPath> first = all;
  if (aux_active && first.size() > kMaxFirstPaths) first.resize(kMaxFirstPaths);

  Composed composed;
  // An earlier composition can stand in for a new one only if it did not run into its deadline and
  // if both were asked for at least 64 sentences. Only its sentences and its truncated flag are
  // taken over.
  const PageComposition* reused = options.reused_composition;
  if (aux_active && reused != nullptr && reused->reusable && reused->asked >= kMinAsked &&
      count >= kMinAsked) {
    composed.sentences = reused->candidates;
    composed.stats.truncated = reused->truncated;
  } else {
    // With an aux code active the scorer waits for the narrowed run below.
    composed = compose_with_fallback(first, all, count, aux_active ? nullptr : scorer, nullptr);
  }
  // Handed out before hidden words are filtered and before the sentences are moved into the list.
  // Whoever reuses them passes through the same filter, so a word hidden in the meantime is still
  // dropped.
  if (PageComposition* out = options.composition_out) {
    out->filled = true;
    out->reusable = !composed.stats.deadline_hit;
    out->asked = count;
    out->candidates = composed.sentences;
    out->truncated = composed.stats.truncated;
  }
  dict.filter_disabled_system_candidates(&composed.sentences);
  // Has to come before the sentences are inserted, so that only what was already in the list can
  // be removed.
  if (composed.stats.repeat_paths != 0) {
    remove_repeated_short_extensions(&list, composed.sentences);
  }
  uint32_t inserted = 0;
  for (Candidate& sentence : composed.sentences) {
    // A text that the list already has keeps its place and its score.
    if (contains_text(list, sentence.text)) continue;
    insert_sentence(std::move(sentence));
    ++inserted;
  }

  // A second run in which the aux code limits the words. It goes over all paths, also those left
  // out of the first run.
  if (aux_active && !options.aux_constraint->code.empty()) {
    Composed narrowed = compose_with_fallback(all, all, count, scorer, options.aux_constraint);
    dict.filter_disabled_system_candidates(&narrowed.sentences);
    for (Candidate& sentence : narrowed.sentences) {
      const auto known = std::find_if(list.begin(), list.end(), [&sentence](const Candidate& c) {
        return c.text == sentence.text;
      });
      if (known != list.end()) {
        // A word of the same text stays as it is. A sentence from the first run is taken out and
        // put back with the score of the narrowed one, which also counts as inserted.
        if (known->kind != kSentence) continue;
        list.erase(known);
      }
      insert_sentence(std::move(sentence));
      ++inserted;
    }
    composed.stats.truncated = composed.stats.truncated || narrowed.stats.truncated;
    composed.stats.deadline_hit = composed.stats.deadline_hit || narrowed.stats.deadline_hit;
  }

  // Stands before the check for a trace, since the deadline has to be noted without one too.
  if (composed.stats.deadline_hit) note_deadline();
  if (trace == nullptr) return;
  trace->composition_paths = composed.stats.paths + composed.stats.repeat_paths;
  trace->composition_repeat_paths = composed.stats.repeat_paths;
  trace->span_queries = composed.stats.queries;
  trace->span_scans = composed.stats.scans;
  trace->composition_states = composed.stats.states;
  trace->composed_candidates = inserted;
  trace->composition_truncated = composed.stats.truncated;
  // Added to what was there, because an earlier step may already have cut something short.
  trace->truncated = trace->truncated || composed.stats.truncated;
}

// Sentences of shortened words, for letters that are no whole syllables.
void PinyinTranslator::PageQuery::compose_typed() {
  // Leaves out input that ends in the same letter twice, such as "gg", besides input that has a
  // normal path, a strong exact word or characters other than a to z.
  if (input.size() < 2 || input[input.size() - 1] == input[input.size() - 2] || normal_path ||
      shuangpin || exact_strong || deadline_hit || !is_indexable_key(input)) {
    return;
  }
  std::vector<size_t> boundaries{0};
  SpanScorer* scorer = aux_active || segments->empty() ? nullptr : options.span_scorer;
  if (scorer != nullptr) {
    const SegmentedPath& first = segments->front();
    // Running sums of the spans: 2, 2 and 3 give the boundaries 0, 2, 4 and 7.
    for (const uint16_t span : first.spans) boundaries.push_back(boundaries.back() + span);
    CompositionPath path;
    path.segmented = &first;
    // The scorer is dropped if the first segment is too short for it or its spans do not reach the
    // end of the input. prepare() stands last, so it runs only when both hold.
    if (first.syllables.size() < scorer->min_syllables() || boundaries.back() != input.size() ||
        !scorer->prepare(path, input)) {
      scorer = nullptr;
    }
  }
  std::vector<Candidate> sentences = translator.compose_typed_spans(
      input, kTypedSentences, budget, scorer, scorer != nullptr ? &boundaries : nullptr);
  // The same help as for whole syllables: with four sentences or fewer the letters are composed
  // again without scorer and boundaries.
  if (scorer != nullptr && sentences.size() <= kFewSentences) {
    add_unscored(translator.compose_typed_spans(input, kTypedSentences, budget, nullptr, nullptr),
                 scorer, &sentences);
  }
  dict.filter_disabled_system_candidates(&sentences);
  for (Candidate& sentence : sentences) {
    // A text in the tail is skipped too, as it would otherwise turn up twice.
    if (contains_text(list, sentence.text) ||
        (options.tail_out != nullptr && options.tail_out->contains(sentence.text))) {
      continue;
    }
    insert_sentence(std::move(sentence));
    // Tells compose() that the time spent here belongs in the trace.
    typed_spans_added = true;
  }
}

}  // namespace mivora
