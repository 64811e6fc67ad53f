/*
 * Two beam searches over the same decoder: constrained_beam looks for the best texts that fill all
 * slots, and forced_beam scores texts it is given. Both advance one token a step. StepRows asks
 * the decoder about all open hypotheses at once and picks candidates from each row, extended()
 * turns these into the hypotheses of the next step, and sorting and cutting keep their number
 * small. A hypothesis refers to its parent by position, so the open list must keep its order from
 * one decoder call until its children are made. Scores are sums of ln P.
 */
#include "vexa/beam_search.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <unordered_map>

namespace vexa {
namespace {

// A logit at or below this keeps its token from being a candidate, even if the token fits the
// slot.
constexpr float kMasked = -5000;
// Candidates with an ln P below this are dropped.
constexpr float kImpossible = -1e8F;

struct Hypothesis {
  double score = 0;
  std::vector<int64_t> tokens;
  // How many slots are filled, which is also the index of the next one to fill.
  size_t slot = 0;
  // Position in the open list of the step before, from which the decoder is to continue.
  size_t parent = 0;
  // Which of the given texts this one spells; only forced_beam sets it.
  size_t target = 0;
};

struct Candidate {
  float ln_p;
  int64_t token;
};

// ln(e^a + e^b) without leaving logarithms. With the larger value taken out, the exponent is never
// above 0 and can't overflow. For a = b the result is a + ln 2: -3 and -3 give about -2.307.
double ln_sum(double a, double b) {
  return std::max(a, b) + std::log1p(std::exp(-std::abs(a - b)));
}

bool allowed(const SlotMasks& masks, size_t slot, int32_t character) {
  const auto index = static_cast<size_t>(character);
  // A character beyond the end of its slot's mask isn't allowed. The slot itself must exist;
  // callers see to that.
  return character >= 0 && index < masks[slot].size() && masks[slot][index] != 0;
}

// The decoder's answer for all hypotheses of a step.
class StepRows {
 public:
  // Keeps references, so the tokens and the decoder must outlive this object.
  StepRows(const ComposeTokens& tokens, size_t slots, const DecodeStep& decode)
      : tokens_(tokens), slots_(slots), decode_(decode) {}

  bool run(const std::vector<Hypothesis>& hypotheses, size_t step) {
    ComposeStep asked;
    asked.step = step;
    for (const Hypothesis& hypothesis : hypotheses) {
      asked.last_tokens.push_back(hypothesis.tokens.empty() ? 0 : hypothesis.tokens.back());
      asked.slots.push_back(std::min(hypothesis.slot, slots_));
      asked.parents.push_back(hypothesis.parent);
    }
    logits_.clear();
    // best() cuts rows out of this vector without checking again, so an answer of any other size
    // counts as a failure.
    return decode_(asked, &logits_) &&
           logits_.size() == tokens_.token_chars.size() * hypotheses.size();
  }

  // The best ways to go on for a hypothesis. `next` are the tokens that fit its slot.
  const std::vector<Candidate>& best(size_t row, bool complete, const std::vector<int64_t>& next,
                                     size_t count) {
    const size_t width = tokens_.token_chars.size();
    const std::span<const float> logits = std::span(logits_).subspan(row * width, width);
    // Taken over the whole row before anything is picked, so ln P is the chance among all tokens
    // and not just among those that fit. With five equal logits each gets ln(1/5) = -1.609, even
    // if only two of them fit.
    decoder_ln_softmax(logits, false, &ln_p_);
    candidates_.clear();
    // With all slots filled only the end may follow. Without a usable end token there is no
    // candidate, and the hypothesis dies out.
    if (complete) {
      if (tokens_.end_id >= 0 && static_cast<size_t>(tokens_.end_id) < width) {
        candidates_.push_back({ln_p_[static_cast<size_t>(tokens_.end_id)], tokens_.end_id});
      }
    } else {
      for (const int64_t token : next) {
        const auto id = static_cast<size_t>(token);
        if (logits[id] > kMasked) candidates_.push_back({ln_p_[id], token});
      }
    }
    const size_t kept = std::min(count, candidates_.size());
    std::partial_sort(candidates_.begin(), candidates_.begin() + static_cast<std::ptrdiff_t>(kept),
                      candidates_.end(), [](const Candidate& a, const Candidate& b) {
                        // Equal values go by token id, so that the order doesn't depend on the
                        // sort.
                        return a.ln_p != b.ln_p ? a.ln_p > b.ln_p : a.token < b.token;
                      });
    candidates_.resize(kept);
    // Written as a negation so that NaN is dropped as well.
    std::erase_if(candidates_, [](const Candidate& c) { return !(c.ln_p >= kImpossible); });
    // Good until the next call, which fills the same vector again.
    return candidates_;
  }

 private:
  const ComposeTokens& tokens_;
  const size_t slots_;
  const DecodeStep& decode_;
  std::vector<float> logits_;
  std::vector<float> ln_p_;
  std::vector<Candidate> candidates_;
};

Hypothesis extended(const Hypothesis& from, size_t index, const Candidate& candidate,
                    const ComposeTokens& tokens) {
  Hypothesis next = from;
  next.score += candidate.ln_p;
  next.tokens.push_back(candidate.token);
  // A token can fill several slots at once: one with two characters moves from slot 0 to slot 2.
  next.slot += tokens.token_chars[static_cast<size_t>(candidate.token)].size();
  next.parent = index;
  return next;
}

void sort_best_first(std::vector<Hypothesis>* hypotheses) {
  // Stable, so that among equal scores the earlier hypothesis stays ahead.
  std::stable_sort(hypotheses->begin(), hypotheses->end(),
                   [](const auto& a, const auto& b) { return a.score > b.score; });
}

// Collects finished texts and adds up the chances of those spelled in more than one way. places_
// holds positions in sentences_, so that vector must not be reordered before take().
class FinishedSentences {
 public:
  void add(const std::string& text, double score) {
    // The current size is the position the sentence gets if its text is new; otherwise the
    // position already known comes back.
    const auto [place, added] = places_.try_emplace(text, sentences_.size());
    if (added) {
      sentences_.push_back({text, score});
    } else {
      double& known = sentences_[place->second].score;
      known = ln_sum(known, score);
    }
  }

  // Whether `count` sentences are better than anything still open.
  bool settled(size_t count, double best_open) const {
    if (sentences_.size() < count) return false;
    std::vector<double> scores;
    for (const ScoredSentence& sentence : sentences_) scores.push_back(sentence.score);
    // Puts the count-th best score at count - 1 without sorting the rest. The count must be at
    // least 1, which constrained_beam makes sure of.
    std::nth_element(scores.begin(), scores.begin() + static_cast<std::ptrdiff_t>(count) - 1,
                     scores.end(), std::greater<>());
    // An open hypothesis can only lose by going on, since no ln P is above 0.
    return best_open < scores[count - 1];
  }

  // Call once, at the end: it moves the sentences out, and the positions in places_ no longer hold
  // after the sort.
  std::vector<ScoredSentence> take(size_t count) {
    std::stable_sort(sentences_.begin(), sentences_.end(),
                     [](const auto& a, const auto& b) { return a.score > b.score; });
    sentences_.resize(std::min(sentences_.size(), count));
    return std::move(sentences_);
  }

 private:
  std::vector<ScoredSentence> sentences_;
  std::unordered_map<std::string, size_t> places_;
};

// For each slot the tokens that fit from there on.
std::vector<std::vector<int64_t>> tokens_by_slot(const ComposeTokens& tokens,
                                                 const SlotMasks& masks) {
  std::vector<std::vector<int64_t>> fitting(masks.size());
  for (size_t slot = 0; slot < masks.size(); ++slot) {
    for (size_t id = 0; id < tokens.token_chars.size(); ++id) {
      const std::vector<int32_t>& chars = tokens.token_chars[id];
      // A token without characters would use up steps without filling a slot, and the end is
      // offered by best() alone. Tokens that would run past the last slot are left out too.
      if (chars.empty() || static_cast<int64_t>(id) == tokens.end_id ||
          slot + chars.size() > masks.size()) {
        continue;
      }
      bool fits = true;
      for (size_t k = 0; fits && k < chars.size(); ++k) fits = allowed(masks, slot + k, chars[k]);
      if (fits) fitting[slot].push_back(static_cast<int64_t>(id));
    }
  }
  return fitting;
}

}  // namespace

std::vector<ScoredSentence> constrained_beam(const ComposeTokens& tokens, const SlotMasks& masks,
                                             const DecodeStep& decode,
                                             const ComposeSearchOptions& options) {
  if (masks.empty() || tokens.token_chars.empty() || options.beam_width == 0 ||
      options.max_sentences == 0) {
    return {};
  }
  const std::vector<std::vector<int64_t>> fitting = tokens_by_slot(tokens, masks);
  StepRows rows(tokens, masks.size(), decode);
  FinishedSentences finished;
  // Starts with one empty hypothesis at slot 0.
  std::vector<Hypothesis> open(1);
  for (size_t step = 0; step < options.max_steps && !open.empty(); ++step) {
    // A failure at a later step throws away the sentences already finished, too.
    if (!rows.run(open, step)) return {};
    std::vector<Hypothesis> next;
    for (size_t i = 0; i < open.size(); ++i) {
      const bool complete = open[i].slot == masks.size();
      const std::vector<Candidate>& best =
          rows.best(i, complete, complete ? std::vector<int64_t>() : fitting[open[i].slot],
                    options.beam_width);
      for (const Candidate& candidate : best) {
        if (complete) {
          std::string text;
          for (const int64_t token : open[i].tokens) {
            text += tokens.token_texts[static_cast<size_t>(token)];
          }
          finished.add(text, open[i].score + candidate.ln_p);
        } else if (step + 1 < options.max_steps) {
          next.push_back(extended(open[i], i, candidate, tokens));
        }
      }
    }
    sort_best_first(&next);
    // The width applies to all hypotheses together, so a strong one can push out every child of a
    // weak one.
    next.resize(std::min(next.size(), options.beam_width));
    open = std::move(next);
    // The list is sorted, so open[0] stands for the best that is still open.
    if (!open.empty() && finished.settled(options.max_sentences, open[0].score)) break;
  }
  return finished.take(options.max_sentences);
}

// Follows each target through all its spellings and adds up those that reach the end. Unlike
// constrained_beam it doesn't stop early, so all targets are followed until they end or the steps
// run out.
std::vector<double> forced_beam(const ComposeTokens& tokens, const SlotMasks& masks,
                                const std::vector<std::vector<int32_t>>& targets,
                                const DecodeStep& decode, const ComposeSearchOptions& options) {
  const std::vector<double> none(targets.size(), std::numeric_limits<double>::quiet_NaN());
  if (masks.empty() || tokens.token_chars.empty() || options.beam_width == 0) return none;

  // Saves comparing every token at every place: only those that begin with the right character are
  // tried.
  std::unordered_map<int32_t, std::vector<int64_t>> by_first_character;
  for (size_t id = 0; id < tokens.token_chars.size(); ++id) {
    const std::vector<int32_t>& chars = tokens.token_chars[id];
    if (!chars.empty() && static_cast<int64_t>(id) != tokens.end_id) {
      by_first_character[chars[0]].push_back(static_cast<int64_t>(id));
    }
  }
  // For each target and slot the tokens that spell it on from there.
  std::vector<std::vector<std::vector<int64_t>>> spelling(targets.size());
  std::vector<Hypothesis> open;
  for (size_t i = 0; i < targets.size(); ++i) {
    const std::vector<int32_t>& target = targets[i];
    bool fits = target.size() == masks.size();
    for (size_t k = 0; fits && k < target.size(); ++k) fits = allowed(masks, k, target[k]);
    // A target of the wrong length or with a character its slot doesn't allow gets no hypothesis,
    // so its score stays NaN.
    if (!fits) continue;
    for (auto from = target.begin(); from != target.end(); ++from) {
      // One list per slot even if no token fits, because the lists are looked up by slot.
      std::vector<int64_t>& next = spelling[i].emplace_back();
      for (const int64_t token : by_first_character[*from]) {
        const std::vector<int32_t>& chars = tokens.token_chars[static_cast<size_t>(token)];
        // The length comes first, since std::equal would otherwise read past the end of the
        // target.
        if (std::ssize(chars) <= target.end() - from &&
            std::equal(chars.begin(), chars.end(), from)) {
          next.push_back(token);
        }
      }
    }
    open.push_back({.target = i});
  }

  StepRows rows(tokens, masks.size(), decode);
  std::vector<double> scores = none;
  for (size_t step = 0; step < options.max_steps && !open.empty(); ++step) {
    // Gives NaN for all targets, including those that already had a score.
    if (!rows.run(open, step)) return none;
    std::vector<Hypothesis> next;
    for (size_t i = 0; i < open.size(); ++i) {
      const bool complete = open[i].slot == masks.size();
      const std::vector<Candidate>& best = rows.best(
          i, complete, complete ? std::vector<int64_t>() : spelling[open[i].target][open[i].slot],
          options.beam_width);
      for (const Candidate& candidate : best) {
        if (complete) {
          double& known = scores[open[i].target];
          const double score = open[i].score + candidate.ln_p;
          // NaN means that no spelling has ended yet. It can't go into ln_sum, where it would make
          // every later sum NaN.
          known = std::isnan(known) ? score : ln_sum(known, score);
        } else if (step + 1 < options.max_steps) {
          next.push_back(extended(open[i], i, candidate, tokens));
        }
      }
    }
    sort_best_first(&next);
    std::vector<size_t> kept(targets.size());
    // Counts per target, so that likely targets don't push out unlikely ones. As the list is
    // sorted, the first beam_width of each target are its best.
    std::erase_if(next, [&](const Hypothesis& h) { return ++kept[h.target] > options.beam_width; });
    open = std::move(next);
  }
  return scores;
}

}  // namespace vexa
