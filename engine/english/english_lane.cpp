/*
 * Splits typed letters into Chinese and English words and scores the ways to do so, by dynamic
 * programming over input positions. Going from left to right, the readings that end at a position
 * are extended by the words that start there, so readings only ever move forward. Readings without
 * English are kept apart from mixed ones, because their score is the measure for the mixed ones.
 * Syllables and dictionary words are looked up once and remembered for the length of one call. If
 * the time runs out before the mixed readings are complete, the result is empty.
 */
#include "engine/english/english_lane.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <string_view>
#include <unordered_map>

#include "engine/candidates/text_edges.h"
#include "engine/dict/dict.h"
#include "engine/english/english_lexicon.h"
#include "engine/spelling/pinyin_resource_set.h"

namespace mivora {
namespace {

// Word scores are natural logarithms of probabilities.
constexpr double kWordScale = 18.420680743952367;       // ln 10^8
// With kWordScale this gives a word of weight 0 a score of about -32.24 and one of weight 9999
// about -23.03. Two words of weight 9999 sum to about -46.05, so a single word of weight 0 over
// the same letters still beats them.
constexpr double kWordPrice = 13.815510557964274;       // ln 10^6, so that few words beat many
// Subtracted once for a reading whose last syllable is only begun, while the next price is
// subtracted for each abbreviated syllable.
constexpr double kUnfinishedPrice = 2.995732273553991;  // ln 20
constexpr double kAbbreviationPrice = 10;

constexpr size_t kMaxEnglishLetters = 40;
constexpr size_t kMaxUnfinishedLetters = 6;
constexpr size_t kMaxAbbreviationsAtOnce = 8;
constexpr SpanLookupLimits kLookupLimits = {65536, 1048576, 16777216, 1};

struct WalkLimits {
  size_t syllables;
  int abbreviated;  // 0: only words typed in full; else only words with an abbreviation
};
constexpr WalkLimits kWholeWords = {8, 0};
// A word here has at most four syllables, of which one or two are abbreviated. Keeping both
// numbers small bounds the walk, since an abbreviation can stand for many syllables.
constexpr WalkLimits kAbbreviatedWords = {4, 2};

using Reading = EnglishLaneSentence;

// A word that can follow at some position.
struct Edge {
  size_t end = 0;
  double score = 0;
  std::string text;
  std::vector<size_t> syllable_ends;  // in the input, with `end`
};

// A syllable that can follow at some position.
struct Step {
  size_t end = 0;
  uint32_t syllable = 0;
  bool abbreviated = false;
};

// The best word of a row of syllables.
struct Word {
  uint32_t id = 0;       // of the row
  bool goes_on = false;  // longer words begin like this
  bool found = false;
  int32_t weight = 0;
  std::string text;
};

// The best readings that end at one position, each text once.
class Beam {
 public:
  // Asked before a reading is copied and extended, so that hopeless ones cost nothing. The width
  // must be at least 1: with 0 and no readings, back() would be called on an empty vector.
  bool admits(double score, size_t width) const {
    return readings_.size() < width || readings_.back().score < score;
  }

  // Keeps the readings sorted from best to worst. A text that is already there stays once, with
  // the higher of its two scores; on equal scores the earlier reading stays.
  void add(Reading reading, size_t width) {
    const auto same = std::find_if(readings_.begin(), readings_.end(),
                                   [&](const Reading& r) { return r.text == reading.text; });
    if (same != readings_.end()) {
      if (same->score >= reading.score) return;
      readings_.erase(same);
    }
    // Finds the first reading with a lower score, so a newcomer goes behind those with an equal
    // score. Only one reading is added at a time, so dropping the last one is enough to restore
    // the width.
    const auto place =
        std::upper_bound(readings_.begin(), readings_.end(), reading.score,
                         [](double score, const Reading& r) { return score > r.score; });
    readings_.insert(place, std::move(reading));
    if (readings_.size() > width) readings_.pop_back();
  }

  const std::vector<Reading>& readings() const { return readings_; }
  std::vector<Reading> take() { return std::move(readings_); }

 private:
  std::vector<Reading> readings_;
};

// Negative weights count as 0, and the added 1 keeps the logarithm finite.
double word_score(double weight) {
  return std::log(std::max(weight, 0.0) + 1) - kWordScale - kWordPrice;
}

bool is_letter(char c) { return c >= 'a' && c <= 'z'; }

// An empty `best` loses to any score, and an equal score changes nothing.
bool keep_best(std::optional<double>* best, double score) {
  if (*best && **best >= score) return false;
  *best = score;
  return true;
}

// Whether the letters are this syllable, or with `beginning` the start of it. The
// vowel ü is typed as v or, where no u could stand, as u.
bool spells(std::string_view typed, std::string_view syllable, bool beginning) {
  // The start of a syllable must be shorter than the syllable itself, so "zh" begins "zhang" but
  // "zhang" does not.
  if (beginning ? typed.size() >= syllable.size() : typed.size() != syllable.size()) return false;
  for (size_t i = 0; i < typed.size(); ++i) {
    if (typed[i] == syllable[i]) continue;
    // So "jv" is taken for "ju", and "nue" for "nve", but "jue" is not taken for "jve".
    const bool v_for_u = typed[i] == 'v' && syllable[i] == 'u';
    const bool u_for_v = typed[i] == 'u' && syllable[i] == 'v' && i > 0 &&
                         (typed[i - 1] == 'l' || typed[i - 1] == 'n');
    if (!v_for_u && !u_for_v) return false;
  }
  return true;
}

bool is_initial(std::string_view typed) {
  return is_letter_unit(typed) || typed == "ch" || typed == "sh" || typed == "zh";
}

// Works on one input and keeps references to what it is given, so these must outlive it. The
// tables have one place more than the input has letters, for the position at its end, which walk
// also visits.
class Lane {
 public:
  Lane(const std::string& input, const PinyinResourceSet& resources, const Dict& dict,
       const EnglishLexicon& lexicon, const EnglishLaneOptions& options)
      : input_(input),
        resources_(resources),
        dict_(dict),
        lexicon_(lexicon),
        options_(options),
        width_(std::max<size_t>(options.max_paths, 1)),
        graph_(resources.syllable_graph(input, {})),
        steps_(input.size() + 1),
        chinese_edges_(input.size() + 1),
        chinese_(input.size() + 1),
        mixed_(input.size() + 1) {
    if (options.deadline_ms != 0) {
      deadline_ = QueryDeadline::after(std::chrono::milliseconds(options.deadline_ms));
    }
  }

  EnglishLaneResult run();

 private:
  bool read_on(size_t at);
  void cross_apostrophe(size_t at);
  std::vector<Edge> english_edges(size_t at) const;
  std::optional<double> best_chinese_score();

  const std::vector<Step>& steps(size_t at);
  std::vector<Step> find_steps(size_t at) const;
  const std::vector<Edge>& chinese_edges(size_t at);
  const std::optional<Edge>& unfinished_edge(size_t at);
  std::vector<Edge> words_from(size_t at, const WalkLimits& limits);
  void walk(size_t at, uint32_t row, int abbreviated, const WalkLimits& limits,
            std::map<size_t, Edge>* edges);
  const Word& find_word(uint32_t row, uint32_t syllable);

  Reading extend(const Reading& reading, const Edge& edge) const;
  Reading extend_in_english(const Reading& reading, size_t at, const Edge& edge) const;
  void append(Reading* reading, const std::string& text, bool english) const;

  // With 10 letters the last syllable may begin at position 4 or later, with 4 letters at 0.
  // Without the min, a short input would wrap the unsigned subtraction.
  size_t first_unfinished() const {
    return input_.size() - std::min(input_.size(), kMaxUnfinishedLetters);
  }

  const std::string& input_;
  const PinyinResourceSet& resources_;
  const Dict& dict_;
  const EnglishLexicon& lexicon_;
  const EnglishLaneOptions& options_;
  const size_t width_;
  QueryDeadline deadline_;
  SpanLookupStats stats_;
  const SyllableGraph graph_;

  // Found once for each position.
  std::vector<std::optional<std::vector<Step>>> steps_;
  std::vector<std::optional<std::vector<Edge>>> chinese_edges_;
  std::map<size_t, std::optional<Edge>> unfinished_edges_;

  // Found once for each row of syllables: by the row without its last one, and that.
  std::unordered_map<uint64_t, Word> words_;
  // Scratch space shared by walk, find_word and unfinished_edge. It is empty between words, and
  // each user has to leave it so.
  std::vector<uint32_t> syllables_;    // of the word being walked
  std::vector<size_t> syllable_ends_;  // and where they end

  // The best readings of the input up to each position.
  std::vector<std::optional<Reading>> chinese_;  // without English words
  std::vector<Beam> mixed_;                      // with at least one
};

// Syllables and Chinese words.

std::vector<Step> Lane::find_steps(size_t at) const {
  // A position that no row of syllables leads to can still follow an English word.
  SyllableGraph tail;
  // The span only borrows the edges, so `tail` is declared outside the branch that fills it. Edges
  // of `tail` count from 0, which is why only their length is used below and added to `at`.
  std::span<const SyllableEdge> edges = graph_.from(at);
  if (edges.empty() && at > 0) {
    tail = resources_.syllable_graph(std::string_view(input_).substr(at), {});
    edges = tail.from(0);
  }
  std::vector<Step> found;
  std::vector<const SyllableEdge*> abbreviations;
  bool whole_syllable = false;
  for (const SyllableEdge& edge : edges) {
    const size_t length = edge.end - edge.start;
    std::string_view typed = std::string_view(input_).substr(at, length);
    // "xi'" is compared as "xi", but its step still ends behind the apostrophe. For apostrophes
    // alone the search gives npos, npos + 1 is 0, and the empty rest is skipped.
    typed = typed.substr(0, typed.find_last_not_of('\'') + 1);
    if (typed.empty()) continue;
    if (edge.kind == kExactSpelling) {
      if (!options_.shuangpin && !spells(typed, edge.syllable, false)) continue;
      const uint32_t syllable = dict_.syllable_to_id(edge.syllable);
      if (syllable == Dict::kUnknownSyllable) continue;
      found.push_back({at + length, syllable, false});
      // Counts only syllables that the dictionary knows and that have two or more typed
      // characters. A lone letter that is a syllable, such as "a", still leaves room for
      // abbreviations.
      whole_syllable = whole_syllable || typed.size() > 1;
    } else if (edge.kind == kPartialSpelling && !is_letter_unit(edge.syllable)) {
      const bool stands_for_it =
          options_.shuangpin || (is_initial(typed) && spells(typed, edge.syllable, true));
      if (stands_for_it) abbreviations.push_back(&edge);
    }
  }
  if (whole_syllable) return found;

  // The heaviest syllables come first because only a limited number is kept; equal weights stay in
  // the order of the graph. Syllables unknown to the dictionary do not use up a place.
  std::stable_sort(abbreviations.begin(), abbreviations.end(),
                   [](const auto* a, const auto* b) { return a->weight > b->weight; });
  size_t added = 0;
  for (const SyllableEdge* edge : abbreviations) {
    const uint32_t syllable = dict_.syllable_to_id(edge->syllable);
    if (syllable == Dict::kUnknownSyllable) continue;
    found.push_back({at + edge->end - edge->start, syllable, true});
    if (++added == kMaxAbbreviationsAtOnce) break;
  }
  return found;
}

// The table never changes its size, so the reference stays valid while walk goes on to fill the
// steps of later positions.
const std::vector<Step>& Lane::steps(size_t at) {
  if (!steps_[at]) steps_[at] = find_steps(at);
  return *steps_[at];
}

// `syllables_` holds the whole row.
const Word& Lane::find_word(uint32_t row, uint32_t syllable) {
  // The key joins the number of the row before and the new syllable, so the same syllable after
  // two different rows gives two entries. References to elements of an unordered_map survive
  // rehashing, which walk needs: it holds one while its recursion adds more.
  const auto [place, added] = words_.try_emplace(uint64_t{row} << 32 | syllable);
  Word& word = place->second;
  if (!added) return word;
  // The new entry is already counted, so numbers start at 1 and 0 is left for the empty row.
  // Nothing is removed from the map, hence no number is given twice.
  word.id = static_cast<uint32_t>(words_.size());
  std::vector<Candidate> candidates;
  word.goes_on = dict_.lookup_exact_span(syllables_, 0, syllables_.size(), kLookupLimits, deadline_,
                                         &candidates, &stats_);
  if (!candidates.empty()) {
    word.found = true;
    word.weight = candidates[0].weight;
    word.text = std::move(candidates[0].text);
  }
  return word;
}

// Goes through the rows of syllables depth first and records in `edges` the best word for each
// end. `row` is the number of the syllables walked so far, and the two member vectors hold the
// same row in full.
void Lane::walk(size_t at, uint32_t row, int abbreviated, const WalkLimits& limits,
                std::map<size_t, Edge>* edges) {
  // Stopping for the deadline can leave the words of a position incomplete. read_on checks the
  // time again after asking for them, and run then gives up the result.
  if (syllables_.size() >= limits.syllables || deadline_.passed()) return;
  for (const Step& step : steps(at)) {
    const int now_abbreviated = abbreviated + (step.abbreviated ? 1 : 0);
    // With a limit of 0 this skips each abbreviated step.
    if (now_abbreviated > limits.abbreviated) continue;
    syllables_.push_back(step.syllable);
    syllable_ends_.push_back(step.end);
    const Word& word = find_word(row, step.syllable);
    // In the walk for abbreviations, words typed in full are passed over, because chinese_edges
    // has them already. The walk still continues through them, as a later syllable may be
    // abbreviated.
    if (word.found && (limits.abbreviated == 0 || now_abbreviated > 0)) {
      const double score = word_score(word.weight) - kAbbreviationPrice * now_abbreviated;
      const auto known = edges->find(step.end);
      if (known == edges->end() || known->second.score < score) {
        (*edges)[step.end] = {step.end, score, word.text, syllable_ends_};
      }
    }
    // A row that begins no longer word ends the branch here, which is what keeps the search small.
    if (word.goes_on) walk(step.end, word.id, now_abbreviated, limits, edges);
    syllables_.pop_back();
    syllable_ends_.pop_back();
  }
}

// The best word up to each end.
std::vector<Edge> Lane::words_from(size_t at, const WalkLimits& limits) {
  std::map<size_t, Edge> best;
  walk(at, 0, 0, limits, &best);
  std::vector<Edge> edges;
  edges.reserve(best.size());
  for (auto& [end, edge] : best) edges.push_back(std::move(edge));
  return edges;
}

const std::vector<Edge>& Lane::chinese_edges(size_t at) {
  if (!chinese_edges_[at]) chinese_edges_[at] = words_from(at, kWholeWords);
  return *chinese_edges_[at];
}

// The best word of one syllable that the rest of the input only begins.
const std::optional<Edge>& Lane::unfinished_edge(size_t at) {
  // The empty value is stored before the search, so a position without any result is not searched
  // again either.
  const auto [place, added] = unfinished_edges_.try_emplace(at);
  std::optional<Edge>& best = place->second;
  const std::string_view rest = std::string_view(input_).substr(at);
  // For shuangpin only a single remaining key can be an unfinished syllable. A separator in the
  // rest also rules it out.
  if (!added || (options_.shuangpin && rest.size() > 1)) return best;
  if (!std::all_of(rest.begin(), rest.end(), is_letter)) return best;
  resources_.index().visit_completions(rest, false, 0, [&](const SpellingsIndex::View& match) {
    const uint32_t syllable = dict_.syllable_to_id(match.syllable);
    if (match.kind != kExactSpelling || syllable == Dict::kUnknownSyllable) return;
    // find_word looks up what `syllables_` holds, so the row must be set to this one syllable
    // first, and cleared again after the visit for the next walk.
    syllables_ = {syllable};
    const Word& word = find_word(0, syllable);
    const double score = word_score(word.weight) - kUnfinishedPrice;
    if (word.found && (!best || best->score < score)) {
      best = Edge{input_.size(), score, word.text, {input_.size()}};
    }
  });
  syllables_.clear();
  return best;
}

// English words.

std::vector<Edge> Lane::english_edges(size_t at) const {
  std::vector<Edge> edges;
  const std::string_view rest = std::string_view(input_).substr(at, kMaxEnglishLetters);
  for (size_t length = 1; length <= rest.size() && is_letter(rest[length - 1]); ++length) {
    const std::string_view letters = rest.substr(0, length);
    // When no word starts with these letters, none starts with more of them. Letters that merely
    // begin a word go on to the next length instead.
    if (!lexicon_.has_prefix(letters)) break;
    Edge edge;
    int32_t weight = 0;
    if (!lexicon_.sentence_word(letters, &edge.text, &weight, options_.spaced)) continue;
    edge.end = at + length;
    // The lexicon's weight is a power of ten in hundredths. A weight of 600 gives 10^6, which a
    // sentence_weight of 0.01 turns into 10^4, so the word scores about -23.03, like a Chinese
    // word of weight 10000.
    edge.score = word_score(options_.sentence_weight * std::pow(10, weight / 100.0));
    edges.push_back(std::move(edge));
  }
  return edges;
}

// Readings.

void Lane::append(Reading* reading, const std::string& text, bool english) const {
  if (options_.spaced && word_gap(last_edge(reading->text, reading->final_english_length != 0),
                                  first_edge(text, english))) {
    reading->text += ' ';
  }
  reading->text += text;
}

Reading Lane::extend(const Reading& reading, const Edge& edge) const {
  Reading longer = reading;
  // Has to come before final_english_length is reset, since append reads it to learn whether the
  // text so far ends in English.
  append(&longer, edge.text, false);
  longer.score += edge.score;
  longer.boundaries.insert(longer.boundaries.end(), edge.syllable_ends.begin(),
                           edge.syllable_ends.end());
  longer.final_english_length = 0;
  longer.has_chinese = true;
  return longer;
}

// For "woxihuanapple" the last word adds the span 8 to 13 and the boundary 13, after the
// boundaries 2, 4 and 8 of the Chinese syllables.
Reading Lane::extend_in_english(const Reading& reading, size_t at, const Edge& edge) const {
  Reading longer = reading;
  append(&longer, edge.text, true);
  longer.score += edge.score;
  longer.boundaries.push_back(edge.end);
  longer.english_spans.emplace_back(at, edge.end);
  longer.final_english_length = edge.end - at;
  return longer;
}

// An apostrophe belongs to the word before it.
void Lane::cross_apostrophe(size_t at) {
  // Moves the last boundary behind the apostrophe, while an English span still ends at its last
  // letter. The score is unchanged, so the apostrophe costs nothing.
  const auto carried = [at](Reading reading) {
    if (!reading.boundaries.empty() && reading.boundaries.back() == at) ++reading.boundaries.back();
    return reading;
  };
  std::optional<Reading>& next = chinese_[at + 1];
  if (chinese_[at] && (!next || next->score < chinese_[at]->score)) next = carried(*chinese_[at]);
  for (const Reading& reading : mixed_[at].readings()) mixed_[at + 1].add(carried(reading), width_);
}

// Extends everything that ends here by every word that starts here. False when
// the time is up.
bool Lane::read_on(size_t at) {
  // These references stay good during the whole call, because words have at least one letter and
  // so only later positions are written to.
  const std::optional<Reading>& chinese = chinese_[at];
  const std::vector<Reading>& mixed = mixed_[at].readings();
  if (!chinese && mixed.empty()) return true;
  if (deadline_.passed()) return false;
  if (input_[at] == '\'') cross_apostrophe(at);

  for (const Edge& edge : chinese_edges(at)) {
    if (chinese) {
      std::optional<Reading>& best = chinese_[edge.end];
      // The scores are compared first, so the reading is copied only when it wins. One Chinese
      // reading for each position is enough, as just its score is compared in the end.
      if (!best || best->score < chinese->score + edge.score) best = extend(*chinese, edge);
    }
    Beam& beam = mixed_[edge.end];
    for (const Reading& reading : mixed) {
      if (beam.admits(reading.score + edge.score, width_)) beam.add(extend(reading, edge), width_);
    }
  }
  if (deadline_.passed()) return false;

  for (const Edge& edge : english_edges(at)) {
    Beam& beam = mixed_[edge.end];
    const auto add = [&](const Reading& reading) {
      if (!beam.admits(reading.score + edge.score, width_)) return;
      beam.add(extend_in_english(reading, at, edge), width_);
    };
    // This is where a purely Chinese reading, or the empty one at the start, becomes a mixed one.
    // No other step does so, which keeps at least one English word in each reading of mixed_.
    if (chinese) add(*chinese);
    for (const Reading& reading : mixed) add(reading);
  }
  return true;
}

// With abbreviated words, which never make a reading of their own here: people
// who abbreviate mean Chinese more often than English.
std::optional<double> Lane::best_chinese_score() {
  // Runs over the positions like run, but with scores alone, as no text is needed. If the time
  // runs out, the scores reached so far still count.
  const size_t size = input_.size();
  std::vector<std::optional<double>> best(size + 1);
  best[0] = 0;
  for (size_t at = 0; at < size && !deadline_.passed(); ++at) {
    if (!best[at]) continue;
    if (input_[at] == '\'') keep_best(&best[at + 1], *best[at]);
    for (const Edge& edge : chinese_edges(at)) keep_best(&best[edge.end], *best[at] + edge.score);
    // Not remembered, since each position is asked for only once.
    for (const Edge& edge : words_from(at, kAbbreviatedWords)) {
      keep_best(&best[edge.end], *best[at] + edge.score);
    }
  }
  std::optional<double> whole = best[size];
  for (size_t at = first_unfinished(); at < size; ++at) {
    if (!best[at]) continue;
    if (const auto& edge = unfinished_edge(at)) keep_best(&whole, *best[at] + edge->score);
  }
  return whole;
}

EnglishLaneResult Lane::run() {
  const size_t size = input_.size();
  // The empty reading with score 0, from which the others grow.
  chinese_[0].emplace();
  for (size_t at = 0; at < size; ++at) {
    if (!read_on(at)) return {};
  }

  // A copy, to which the readings with an unfinished last syllable are added. They compete by
  // score with those that are complete.
  Beam finals = mixed_[size];
  std::optional<double> unfinished_chinese;
  for (size_t at = first_unfinished(); at < size; ++at) {
    if (!chinese_[at] && mixed_[at].readings().empty()) continue;
    const std::optional<Edge>& edge = unfinished_edge(at);
    if (!edge) continue;
    if (chinese_[at]) keep_best(&unfinished_chinese, chinese_[at]->score + edge->score);
    for (const Reading& reading : mixed_[at].readings()) {
      Reading completed = extend(reading, *edge);
      completed.completes_syllable = true;
      finals.add(std::move(completed), width_);
    }
  }
  if (deadline_.passed()) return {};

  EnglishLaneResult result;
  std::optional<double> reference = unfinished_chinese;
  // A complete Chinese reading replaces the unfinished one even if its score is lower.
  if (chinese_[size]) reference = chinese_[size]->score;
  result.chinese_unfinished = !chinese_[size] && unfinished_chinese;
  result.sentences = finals.take();
  if (!result.sentences.empty()) {
    // Can only raise the reference. It is worked out last, and only when there is a mixed reading
    // to compare with.
    if (const std::optional<double> better = best_chinese_score()) keep_best(&reference, *better);
  }
  result.has_chinese = reference.has_value();
  result.chinese_score = reference.value_or(0);
  for (Reading& sentence : result.sentences) {
    // The end of the input is no place where two parts meet, so "woxihuanapple" keeps 2, 4 and 8
    // but not 13.
    std::erase_if(sentence.boundaries, [&](size_t end) { return end >= size; });
  }
  return result;
}

}  // namespace

bool english_lane_input(std::string_view input, bool semicolon) {
  const char extra = semicolon ? ';' : '\'';
  // Capital letters and digits are refused, and so is a separator at the very start.
  return !input.empty() && is_letter(input[0]) &&
         std::all_of(input.begin(), input.end(),
                     [=](char c) { return is_letter(c) || c == extra; });
}

EnglishLaneResult run_english_lane(const std::string& input, const PinyinResourceSet& resources,
                                   const Dict& dict, const EnglishLexicon& lexicon,
                                   const EnglishLaneOptions& options) {
  if (!english_lane_input(input, options.shuangpin)) return {};
  return Lane(input, resources, dict, lexicon, options).run();
}

}  // namespace mivora
