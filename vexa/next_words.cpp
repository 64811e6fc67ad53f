/*
 * Predicts what follows a context by a beam search over the rows of a decoder, and can mix the
 * result with the counts of an n-gram model. predict_mixed leads: it takes words and marks from
 * search, has score_rows rate the words that only the n-gram model knows, weighs both sources and
 * lets place_marks lay out the pages. Scores are natural logarithms of probabilities, so they add
 * up along a word. The decoder works in batches, one row per hypothesis: each step is followed by
 * a choice of parents before the next step.
 */
#include "vexa/next_words.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <set>

#include "vexa/decoder_composer.h"
#include "vexa/utf8.h"

namespace vexa {
namespace {

// The logarithm of a probability of 0.
constexpr double kNone = -std::numeric_limits<double>::infinity();
// Used when one of the two sources has scored no word at all.
constexpr double kFloorWithoutWords = -30;

// A word as far as it is spelled: score sums the logarithms, tokens holds rows rather than token
// ids, and parent is its origin's place in the batch before.
struct Hyp {
  double score = 0;
  std::vector<int> tokens;
  size_t parent = 0;
  int chars = 0;
};

// Past keys and values of the decoder for the hypotheses of a search.
class DecoderState {
 public:
  // Keeps references, so model and context must outlive it. The past starts as one position of
  // zeros per layer, which is why follow counts step_ + 1 positions.
  DecoderState(const Reranker& model, const ContextKV& context, bool word_mode)
      : model_(model), context_(context), word_mode_(word_mode) {
    const ModelFacts& facts = model.facts();
    past_k_.resize(static_cast<size_t>(facts.dec_layers) * facts.dec_position());
    past_v_ = past_k_;
  }

  // One row of logits for each hypothesis.
  bool step(const std::vector<int64_t>& last) {
    rows_ = last.size();
    return model_.next_step(context_, last, step_, past_k_, past_v_, &logits_, &present_k_,
                            &present_v_, {.dec_word = word_mode_, .tiled = &tiled_}) &&
           !logits_.empty();
  }

  // Call it between two steps: parents[i] names the row of the last batch that row i of the next
  // batch grew from.
  bool follow(const std::vector<size_t>& parents) {
    const ModelFacts& facts = model_.facts();
    const auto layers = static_cast<size_t>(facts.dec_layers);
    ++step_;
    const size_t positions = (static_cast<size_t>(step_) + 1) * facts.dec_position();
    return follow_parents(present_k_, layers, positions, rows_, parents, &past_k_) &&
           follow_parents(present_v_, layers, positions, rows_, parents, &past_v_);
  }

  // With 600 values for 2 hypotheses, hypothesis 1 gets values 300 to 599. The span is good until
  // the next step.
  std::span<const float> logits(size_t hypothesis) const {
    const size_t width = logits_.size() / rows_;
    return std::span(logits_).subspan(hypothesis * width, width);
  }

 private:
  const Reranker& model_;
  const ContextKV& context_;
  const bool word_mode_;
  TiledCross tiled_;
  std::vector<float> past_k_;
  std::vector<float> past_v_;
  std::vector<float> present_k_;
  std::vector<float> present_v_;
  std::vector<float> logits_;
  size_t rows_ = 1;
  int64_t step_ = 0;
};

// Rows that the decoder does not have cannot come next.
double logit(std::span<const float> logits, int row) {
  const auto index = static_cast<size_t>(row);
  return index < logits.size() ? logits[index] : kNone;
}

// Taking the greatest out first keeps exp in range: two logits of 1000 give 1000 + ln 2. With no
// possible row the answer is 0, so that subtracting it leaves -infinity and not NaN.
double ln_sum_over(std::span<const float> logits, const std::vector<int>& rows) {
  double most = kNone;
  for (const int row : rows) most = std::max(most, logit(logits, row));
  if (most == kNone) return 0;
  double sum = 0;
  for (const int row : rows) {
    const double value = logit(logits, row) - most;
    if (value > -50) sum += std::exp(value);  // less adds nothing
  }
  return most + std::log(sum);
}

// Gives ln(e^a + e^b): ln 0.25 twice makes ln 0.5. The early returns avoid -infinity minus
// -infinity, which is NaN.
double ln_add(double a, double b) {
  if (a == kNone) return b;
  if (b == kNone) return a;
  return std::max(a, b) + std::log1p(std::exp(-std::abs(a - b)));
}

std::vector<int> without(std::vector<int> rows, int row) {
  std::erase(rows, row);
  return rows;
}

// Adds the row unless it is there, as ln_sum_over would count a second copy again.
std::vector<int> with(std::vector<int> rows, int row) {
  if (std::find(rows.begin(), rows.end(), row) == rows.end()) rows.push_back(row);
  return rows;
}

}  // namespace

// Which rows may come next, and over which the probabilities sum to 1.
struct NextWords::RowSets {
  std::vector<int> first;
  std::vector<int> next;
  std::vector<int> first_all;
  std::vector<int> next_all;
};

NextWords::RowSets NextWords::row_sets(const Lang& lang, const std::string& language,
                                       const MarkTexts& marks) const {
  RowSets sets;
  const bool anywhere = lang.cjk || (language == "vi" && !legacy);
  // Without the end among the first rows, a word has at least one row.
  sets.first = without(anywhere ? lang.allow_rows : lang.first_rows, end_row);
  sets.next =
      lang.cjk ? lang.allow_rows : with(anywhere ? lang.allow_rows : lang.cont_rows, end_row);
  // Here the end keeps its share of the first sum although it cannot be chosen.
  sets.first_all = lang.cjk && legacy ? lang.allow_rows : sets.first;
  sets.next_all = sets.next;
  if (marks.empty()) return sets;
  // All marks of the language join the first sum, even those not offered, so leaving one out does
  // not raise the scores of the rest.
  for (const int row : lang.marks) {
    sets.first_all.push_back(row);
    if (lang.cjk) sets.next_all.push_back(row);
    if (marks.contains(row)) sets.first.push_back(row);
  }
  return sets;
}

int NextWords::row_characters(int row, const Lang& lang) const {
  const auto index = static_cast<size_t>(row);
  return legacy ? lang.row_chars[index] : static_cast<int>(utf8_length(piece_texts[index]));
}

bool NextWords::whole_words(const std::string& language) const {
  return language == "zh" && reranker_->facts().has_dec_word;
}

// Each round extends the open hypotheses by one row, moves those that reach the end row into
// words, and keeps the beam best of the others. An unknown language, a count or beam of 0, or a
// decoder that fails gives an empty list, even if words were already found.
std::vector<NextWord> NextWords::search(const std::vector<int64_t>& context_ids,
                                        const std::string& language, size_t count, size_t beam,
                                        bool word_mode, int min_chars, int max_chars,
                                        const MarkTexts& marks) const {
  const Lang* lang = find_lang(language);
  if (!lang || count == 0 || beam == 0 || context_ids.empty()) return {};
  const std::shared_ptr<const ContextKV> context = reranker_->next_context(context_ids);
  if (!context) return {};
  const int fewest = lang->cjk ? std::max(min_chars, 0) : 1;
  // 0 stands for no upper limit.
  const int most = lang->cjk ? std::max(max_chars, 0) : 0;
  const RowSets sets = row_sets(*lang, language, marks);

  std::map<std::string, double> words;
  std::set<std::string> mark_words;
  const auto finish = [&](const Hyp& hyp, double score) {
    const auto mark = hyp.tokens.size() == 1 ? marks.find(hyp.tokens[0]) : marks.end();
    const bool is_mark = mark != marks.end();
    std::string word = is_mark ? mark->second : text(hyp.tokens, *lang, language);
    if (is_mark) {
      mark_words.insert(word);
    } else {
      int characters = static_cast<int>(utf8_length(word));
      if (legacy) {
        characters = 0;
        for (const int row : hyp.tokens) characters += row_characters(row, *lang);
      }
      if (characters < fewest || word.empty()) return;
    }
    // Different rows can spell the same text; their probabilities are added, so two ways of 0.25
    // each count as 0.5.
    const auto [known, added] = words.emplace(std::move(word), score);
    if (!added) known->second = ln_add(known->second, score);
  };

  DecoderState decoder(*reranker_, *context, word_mode && language == "zh");
  const std::vector<int> only_end = {end_row};
  std::vector<Hyp> open(1);
  // The round at max_word_tokens adds no row and just lets full-length words end. With a limit of
  // 4, rounds 0 to 3 add rows and round 4 closes.
  for (size_t step = 0; step <= max_word_tokens && !open.empty(); ++step) {
    std::vector<int64_t> last;
    for (const Hyp& hyp : open) last.push_back(hyp.tokens.empty() ? 0 : hyp.tokens.back());
    if (!decoder.step(last)) return {};

    struct Choice {
      double score;
      int row;
    };
    std::vector<Hyp> next;
    std::vector<Choice> choices;
    for (size_t i = 0; i < open.size(); ++i) {
      const Hyp& hyp = open[i];
      const std::span<const float> logits = decoder.logits(i);
      // The sum is taken before rows are dropped for length, so a limit on characters does not
      // raise the scores of the rows that remain.
      const double total = ln_sum_over(logits, step == 0 ? sets.first_all : sets.next_all);
      // A mark stands alone: after it only the end may come, and the probability of that end is
      // part of its score.
      const bool ends =
          step == max_word_tokens || (hyp.tokens.size() == 1 && marks.contains(hyp.tokens[0]));
      choices.clear();
      for (const int row : ends ? only_end : step == 0 ? sets.first : sets.next) {
        if (most > 0 && row != end_row && hyp.chars + row_characters(row, *lang) > most) continue;
        choices.push_back({logit(logits, row) - total, row});
      }
      // The end competes for these places like other rows, so a hypothesis whose end ranks below
      // the beam is not finished here.
      const auto kept = static_cast<std::ptrdiff_t>(std::min(beam, choices.size()));
      std::partial_sort(choices.begin(), choices.begin() + kept, choices.end(),
                        [](const Choice& a, const Choice& b) {
                          // Equal scores go by row number, which keeps the result the same from
                          // run to run.
                          return a.score != b.score ? a.score > b.score : a.row < b.row;
                        });
      for (auto choice = choices.begin(); choice != choices.begin() + kept; ++choice) {
        if (choice->score == kNone) break;
        if (choice->row == end_row) {
          finish(hyp, hyp.score + choice->score);
          continue;
        }
        Hyp longer = hyp;
        longer.score += choice->score;
        longer.tokens.push_back(choice->row);
        longer.parent = i;
        if (most > 0) longer.chars += row_characters(choice->row, *lang);
        next.push_back(std::move(longer));
      }
    }
    std::stable_sort(next.begin(), next.end(),
                     [](const Hyp& a, const Hyp& b) { return a.score > b.score; });
    next.resize(std::min(next.size(), beam));
    open = std::move(next);
    if (words.size() >= count && !open.empty()) {
      std::vector<double> scores;
      for (const auto& [word, score] : words) scores.push_back(score);
      std::sort(scores.begin(), scores.end(), std::greater<>());
      // More rows do not raise a score, so an open hypothesis below the last wanted word cannot
      // enter the list by itself. With count 2, words at -1, -2 and -4 and the best open one at
      // -3, the search stops.
      if (open[0].score < scores[count - 1]) break;
    }
    // Taken after sorting and cutting, so that the past lines up with the next batch.
    std::vector<size_t> parents;
    for (const Hyp& hyp : open) parents.push_back(hyp.parent);
    if (!open.empty() && !decoder.follow(parents)) return {};
  }

  std::vector<NextWord> out;
  for (const auto& [word, score] : words) out.push_back({word, score, mark_words.contains(word)});
  std::stable_sort(out.begin(), out.end(),
                   [](const NextWord& a, const NextWord& b) { return a.score > b.score; });
  out.resize(std::min(out.size(), count));
  return out;
}

// Gives one score per candidate, in their order, and NaN for a word that the rows cannot spell. If
// the decoder fails, all are NaN.
std::vector<double> NextWords::score_rows(const std::string& context, const std::string& language,
                                          const std::vector<std::string>& candidates,
                                          bool word_mode, bool with_marks) const {
  const std::vector<double> none(candidates.size(), std::numeric_limits<double>::quiet_NaN());
  const Lang* lang = find_lang(language);
  if (!lang || candidates.empty()) return none;
  std::vector<int> all = lang->allow_rows;
  if (with_marks) all.insert(all.end(), lang->marks.begin(), lang->marks.end());
  std::vector<std::vector<int>> rows;
  size_t longest = 0;
  for (const std::string& candidate : candidates) {
    rows.push_back(word_rows(candidate, *lang, language));
    // The end counts as a row of the word, as it does in search, so that scores from both can be
    // compared.
    if (!rows.back().empty()) rows.back().push_back(end_row);
    longest = std::max(longest, rows.back().size());
  }
  if (longest == 0) return none;
  const std::shared_ptr<const ContextKV> known = reranker_->next_context(block(context, language));
  if (!known) return none;

  // Candidates with a common beginning share its hypothesis.
  DecoderState decoder(*reranker_, *known, word_mode && whole_words(language));
  std::vector<std::vector<int>> open(1);
  // at[i] is the place in open of the beginning that candidate i has reached; all start at the
  // empty one. Rows 5 7 and 5 9 share one hypothesis for 5, then part into two with the same
  // parent.
  std::vector<size_t> at(candidates.size());
  std::vector<double> scores(candidates.size());
  for (size_t step = 0; step < longest; ++step) {
    std::vector<int64_t> last;
    for (const std::vector<int>& prefix : open) last.push_back(prefix.empty() ? 0 : prefix.back());
    if (!decoder.step(last)) return none;
    std::vector<double> totals(open.size(), std::numeric_limits<double>::quiet_NaN());
    std::vector<std::vector<int>> next;
    std::vector<size_t> parents;
    std::map<std::vector<int>, size_t> places;
    for (size_t i = 0; i < rows.size(); ++i) {
      if (rows[i].size() <= step) continue;
      const std::span<const float> logits = decoder.logits(at[i]);
      double& total = totals[at[i]];
      // NaN marks a sum not yet worked out, so candidates with a common beginning compute it once.
      if (std::isnan(total)) total = ln_sum_over(logits, all);
      scores[i] += logit(logits, rows[i][step]) - total;
      if (rows[i].size() <= step + 1) continue;
      std::vector<int> prefix(rows[i].begin(),
                              rows[i].begin() + static_cast<std::ptrdiff_t>(step) + 1);
      const auto [place, added] = places.emplace(prefix, next.size());
      if (added) {
        next.push_back(std::move(prefix));
        // Has to read at[i] before it is moved to the new batch below.
        parents.push_back(at[i]);
      }
      at[i] = place->second;
    }
    if (next.empty()) break;
    if (!decoder.follow(parents)) return none;
    open = std::move(next);
  }
  for (size_t i = 0; i < rows.size(); ++i) {
    // Their sum is still 0, which would read as a probability of 1.
    if (rows[i].empty()) scores[i] = std::numeric_limits<double>::quiet_NaN();
  }
  return scores;
}

// Without an n-gram model the words keep the order of search. With one, a word weighs its neural
// score plus ngram_weight times its counted score; the score handed out stays the neural one.
std::vector<NextWord> NextWords::predict_mixed(const std::string& context,
                                               const std::string& language, size_t count,
                                               size_t beam, const Ngram* ngram, double ngram_weight,
                                               size_t min_neural, size_t ngram_k, double min_prob,
                                               int min_chars, int max_chars, double rel_prob,
                                               const MarkOptions& marks) const {
  const Lang* lang = find_lang(language);
  if (!lang || count == 0) return {};
  if (!lang->cjk) {
    min_chars = 2;
    max_chars = 0;
  }
  const bool word_mode = whole_words(language) && min_chars > 1;
  const bool mixed = ngram && ngram_k > 0 && ngram_weight > 0 && language == "zh";
  const double least = min_prob > 0 ? std::log(min_prob) : kNone;

  // The same page arithmetic as in place_marks. For 12 entries on pages of 5 with one mark each, 3
  // extra results are asked for, so that marks do not push words out of the search.
  const size_t page =
      std::max<size_t>(marks.page_size == 0 ? count : std::min(count, marks.page_size), 1);
  const size_t per_page = std::min(page / 2, marks.max_per_page);
  const bool after_space =
      !context.empty() && std::string(" \t\n\r").find(context.back()) != std::string::npos;
  const MarkTexts texts = per_page > 0 ? mark_texts(*lang, marks.style, after_space) : MarkTexts();
  const size_t extra = texts.empty() ? 0 : per_page * ((count + page - 1) / page);
  const size_t wanted = (mixed ? std::max(count, min_neural) : count) + extra;

  std::vector<NextWord> words;
  std::vector<RankedWord> found_marks;
  for (NextWord& found : search(block(context, language), language, wanted, beam, word_mode,
                                min_chars, max_chars, texts)) {
    if (!found.mark) {
      words.push_back(std::move(found));
    } else if (found.score >= least) {
      // A mark has no count, so it is weighed as if both sources gave it the same score: with
      // ngram_weight 0.5, -2 becomes -3.
      found_marks.push_back(
          {found.text, found.score, true, found.score * (mixed ? ngram_weight + 1 : 1)});
    }
  }
  // The relative limit can loosen the absolute one but not tighten it. With min_prob 0.01 (-4.6)
  // and rel_prob 0.1 (-2.3), a best score of -1 leaves -4.6, while a best of -4 lowers it to -6.3.
  const auto limit = [&](double best) {
    return rel_prob > 0 ? std::min(least, std::log(rel_prob) + best) : least;
  };

  std::vector<RankedWord> kept;
  if (!mixed) {
    const double lowest = limit(words.empty() ? kNone : words[0].score);
    for (const NextWord& word : words) {
      if (word.score >= lowest && kept.size() < count) {
        kept.push_back({word.text, word.score, false, word.score});
      }
    }
    return place_marks(kept, std::move(found_marks), count, marks.page_size, marks.max_per_page);
  }

  std::unordered_map<std::string, double> neural;
  std::vector<std::string> order;
  for (const NextWord& word : words) {
    neural[word.text] = word.score;
    order.push_back(word.text);
  }
  std::unordered_map<std::string, double> counted;
  std::vector<std::string> unscored;
  for (const auto& [word, score] : ngram->next_words(context, ngram_k)) {
    const int characters = static_cast<int>(utf8_length(word));
    if (characters < std::max(min_chars, 1) || (max_chars > 0 && characters > max_chars)) continue;
    counted[word] = score;
    if (!neural.contains(word)) unscored.push_back(word);
  }
  const std::vector<double> scores =
      score_rows(context, language, unscored, word_mode, !texts.empty());
  for (size_t i = 0; i < unscored.size(); ++i) {
    // A word that the decoder cannot spell gets no entry and falls back to neural_floor.
    if (!std::isnan(scores[i])) neural[unscored[i]] = scores[i];
    order.push_back(unscored[i]);
  }
  if (order.empty()) return {};

  // A word unknown to one source ranks just below the weakest that source knows: a lowest score of
  // -6 gives -7.
  const auto floor_of = [](const std::unordered_map<std::string, double>& values) {
    if (values.empty()) return kFloorWithoutWords;
    double lowest = std::numeric_limits<double>::infinity();
    for (const auto& [word, score] : values) lowest = std::min(lowest, score);
    return lowest - 1;
  };
  const double neural_floor = floor_of(neural);
  const double counted_floor = floor_of(counted);
  // Searched for over all words, as the order by weight need not put the best neural score first.
  double best = kNone;
  for (const auto& [word, score] : neural) best = std::max(best, score);
  const auto value = [](const auto& values, const std::string& word, double otherwise) {
    const auto found = values.find(word);
    return found == values.end() ? otherwise : found->second;
  };
  for (const std::string& word : order) {
    const double score = value(neural, word, neural_floor);
    kept.push_back(
        {word, score, false, score + ngram_weight * value(counted, word, counted_floor)});
  }
  std::stable_sort(kept.begin(), kept.end(),
                   [](const auto& a, const auto& b) { return a.weight > b.weight; });
  kept.resize(std::min(kept.size(), count));
  const double lowest = limit(best);
  // Words that the n-gram model counted stay however low their neural score. The list is already
  // cut to count, so a removed word is not replaced.
  std::erase_if(kept, [&](const RankedWord& word) {
    return word.score < lowest && !counted.contains(word.text);
  });
  return place_marks(kept, std::move(found_marks), count, marks.page_size, marks.max_per_page);
}

}  // namespace vexa
