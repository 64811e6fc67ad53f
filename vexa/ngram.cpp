/*
 * Reads a mapped trigram file and works out how likely words are after a context. `open` has to
 * succeed first: it sets the table pointers and counts that the look-ups share. Since the text
 * comes without word borders, `run` tries its cuts into known words and keeps the best score for
 * each last pair of words. `score` and `next_words` both start from the states at the end of the
 * context; the first carries them through a candidate, the second adds one word to each. The list
 * behind `top_words` is built on first use and then shared by threads.
 */
#include "vexa/ngram.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "platform/little_endian.h"
#include "vexa/utf8.h"

namespace vexa {
namespace {

constexpr std::string_view kMagic = "KVNGRAM1";
constexpr size_t kHeaderBytes = 24;
constexpr double kScale = 2048;
constexpr double kLn10 = 2.302585092994046;
constexpr size_t kContextCharacters = 12;
constexpr size_t kWordCharacters = 8;
constexpr size_t kBeam = 8;
constexpr size_t kNextWordStates = 4;
constexpr size_t kTopWords = 3000;

// `index` counts entries, not bytes: index 2 from the start of the file is byte 8, just after the
// magic.
uint32_t number(const char* table, size_t index) {
  return kolva::platform::load_little<uint32_t>(table + 4 * index);
}

// A stored −3072 reads as −1.5, a probability of about 0.032.
double log10_value(const char* table, size_t index) {
  return kolva::platform::load_little<int16_t>(table + 2 * index) / kScale;
}

// The place of `id` in an ascending part of a table, or `end`.
size_t find_id(const char* table, size_t begin, size_t end, int64_t id) {
  // In 3, 7, 9 the search for 7 narrows to place 1, and a search for 8 stops at 9 and gives `end`.
  // An empty part gives `end` without a read.
  size_t low = begin;
  size_t high = end;
  while (low < high) {
    const size_t middle = low + (high - low) / 2;
    if (number(table, middle) < id) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return low < end && number(table, low) == id ? low : end;
}

// The characters that count as context: the end of the last line.
std::vector<std::string> context_line(const std::string& context) {
  // After a line break at the very end the line is empty, so scoring starts with no words before.
  const size_t line = context.find_last_of("\r\n");
  const std::string text = line == std::string::npos ? context : context.substr(line + 1);
  return utf8_chars(utf8_tail(text, kContextCharacters));
}

void keep_best(std::vector<Ngram::State>* states, size_t count) {
  // Best first also matters to the callers, which measure other scores against the first state.
  // Equal scores keep the order in which they were found.
  std::stable_sort(states->begin(), states->end(),
                   [](const auto& a, const auto& b) { return a.log10_score > b.log10_score; });
  if (states->size() > count) states->resize(count);
}

}  // namespace

bool Ngram::open(const std::string& path) {
  loaded_ = file_.open(path) && attach();
  if (!loaded_) file_.close();
  return loaded_;
}

bool Ngram::attach() {
  const std::string_view file(file_.data(), file_.size());
  if (file.size() < kHeaderBytes || !file.starts_with(kMagic)) return false;
  vocab_size_ = number(file.data(), 2);
  bigram_count_ = number(file.data(), 3);
  trigram_count_ = number(file.data(), 4);
  // Word 0 has to exist, because it stands in for ids out of range and for a missing "<unk>".
  if (vocab_size_ == 0) return false;

  size_t at = kHeaderBytes;
  bool fits = true;
  const auto table = [&](size_t count, size_t bytes) {
    // Rounds up to a multiple of 8: with two words the offsets take bytes 24 to 36, and the next
    // table starts at 40. The count is compared by division, so a huge count from the file cannot
    // overflow a product. Once one table does not fit, the later ones give null too.
    at = (at + 7) / 8 * 8;
    fits = fits && at <= file.size() && count <= (file.size() - at) / bytes;
    if (!fits) return static_cast<const char*>(nullptr);
    const char* start = file.data() + at;
    at += count * bytes;
    return start;
  };
  word_offsets_ = table(vocab_size_ + 1, 4);
  // The next line reads through this pointer, so the check cannot wait for the common one below.
  if (!fits) return false;
  const size_t word_bytes = number(word_offsets_, vocab_size_);
  const char* words = table(word_bytes, 1);
  uni_log10_p_ = table(vocab_size_, 2);
  uni_backoff_ = table(vocab_size_, 2);
  bigram_index_ = table(vocab_size_ + 1, 4);
  bigram_ids_ = table(bigram_count_, 4);
  bigram_log10_p_ = table(bigram_count_, 2);
  bigram_backoff_ = table(bigram_count_, 2);
  trigram_index_ = table(bigram_count_ + 1, 4);
  trigram_ids_ = table(trigram_count_, 4);
  trigram_log10_p_ = table(trigram_count_, 2);
  // The closing entry of each index has to agree with the header's count. `fits` comes first, as
  // the pointers may be null otherwise.
  if (!fits || number(bigram_index_, vocab_size_) != bigram_count_ ||
      number(trigram_index_, bigram_count_) != trigram_count_) {
    return false;
  }
  words_ = {words, word_bytes};
  unk_id_ = -1;
  // `word` answers −1 as long as this is false, and "<unk>" would not be found. `open` then stores
  // the final result over it.
  loaded_ = true;  // for the look-up
  unk_id_ = std::max<int64_t>(word("<unk>"), 0);
  return true;
}

// The file may be damaged inside: whatever its tables say, a look-up stays within them.
std::string_view Ngram::word_text(int64_t id) const {
  const auto index = static_cast<size_t>(id);
  if (id < 0 || index >= vocab_size_) return {};
  const size_t start = number(word_offsets_, index);
  const size_t end = number(word_offsets_, index + 1);
  return start <= end && end <= words_.size() ? words_.substr(start, end - start)
                                              : std::string_view();
}

Ngram::Range Ngram::pairs_of(int64_t word) const {
  const auto index = static_cast<size_t>(word);
  if (word < 0 || index >= vocab_size_) return {0, 0};
  // The end is held to the table and the start to the end, so any two numbers in the index give a
  // range that can be walked, at worst an empty one.
  const size_t end = std::min<size_t>(number(bigram_index_, index + 1), bigram_count_);
  return {std::min<size_t>(number(bigram_index_, index), end), end};
}

Ngram::Range Ngram::triples_of(int64_t pair) const {
  const auto index = static_cast<size_t>(pair);
  if (pair < 0 || index >= bigram_count_) return {0, 0};
  const size_t end = std::min<size_t>(number(trigram_index_, index + 1), trigram_count_);
  return {std::min<size_t>(number(trigram_index_, index), end), end};
}

int64_t Ngram::word(std::string_view text) const {
  if (!loaded_) return -1;
  size_t low = 0;
  size_t high = vocab_size_;
  // Relies on the file's byte order, which is also how `compare` orders chars. In a file with
  // another order, words would be missed, but the loop still ends.
  while (low < high) {
    const size_t middle = low + (high - low) / 2;
    const int order = word_text(static_cast<int64_t>(middle)).compare(text);
    if (order == 0) return static_cast<int64_t>(middle);
    if (order < 0) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return -1;
}

// Gives the pair's place in the pair tables, not a word id. The same place leads to its
// probability, its backoff and its triples.
int64_t Ngram::bigram(int64_t w1, int64_t w2) const {
  const Range range = pairs_of(w1);
  const size_t at = find_id(bigram_ids_, range.begin, range.end, w2);
  return at == range.end ? -1 : static_cast<int64_t>(at);
}

double Ngram::log10_p(int64_t w1, int64_t w2) const {
  const auto second = static_cast<size_t>(w2);
  // A negative id becomes a huge number in the cast and so ends up here as well, scored as word 0.
  if (second >= vocab_size_) return log10_value(uni_log10_p_, 0);
  if (w1 < 0) return log10_value(uni_log10_p_, second);
  const int64_t pair = bigram(w1, w2);
  if (pair >= 0) return log10_value(bigram_log10_p_, static_cast<size_t>(pair));
  // A pair that is not stored costs the backoff of the first word plus the second word's own
  // value: −0.5 and −2 give −2.5.
  const auto first = static_cast<size_t>(w1);
  return (first < vocab_size_ ? log10_value(uni_backoff_, first) : 0) +
         log10_value(uni_log10_p_, second);
}

double Ngram::log10_p(int64_t w1, int64_t w2, int64_t w3) const {
  if (w2 < 0) return log10_p(-1, w3);
  const int64_t pair = w1 < 0 ? -1 : bigram(w1, w2);
  // Without a stored pair there is no backoff to add, so the plain pair score is used. With one, a
  // missing triple costs the pair's backoff on top.
  if (pair < 0) return log10_p(w2, w3);
  const Range range = triples_of(pair);
  const size_t at = find_id(trigram_ids_, range.begin, range.end, w3);
  if (at != range.end) return log10_value(trigram_log10_p_, at);
  return log10_value(bigram_backoff_, static_cast<size_t>(pair)) + log10_p(w2, w3);
}

std::vector<Ngram::State> Ngram::run(const std::vector<std::string>& characters, size_t start,
                                     std::vector<State> states) const {
  struct Edge {
    size_t end;
    int64_t word;
  };
  const size_t count = characters.size();
  // Place i holds the states of the cuts that end just before character i. Edges lead forward, so
  // a place has received all its states by the time the loop reaches it.
  std::vector<std::vector<State>> lattice(count + 1);
  lattice[start] = std::move(states);
  std::vector<Edge> edges;
  for (size_t i = start; i < count; ++i) {
    if (lattice[i].empty()) continue;
    // Cutting down here, after all ways in are merged, bounds the work: at most 8 states times 8
    // edges for a place.
    keep_best(&lattice[i], kBeam);
    edges.clear();
    std::string text;
    bool single = false;
    for (size_t length = 1; length <= kWordCharacters && i + length <= count; ++length) {
      text += characters[i + length - 1];
      const int64_t id = word(text);
      // No early stop: a longer word may be known although its beginning is not.
      if (id < 0) continue;
      edges.push_back({i + length, id});
      single = single || length == 1;
    }
    // Where no word of one character is known, the unknown word takes that step. So there is a way
    // on from each place, and text with unknown characters still gets a score.
    if (!single) edges.push_back({i + 1, unk_id_});
    for (const State& state : lattice[i]) {
      for (const Edge& edge : edges) {
        const double score = state.log10_score + log10_p(state.w1, state.w2, edge.word);
        std::vector<State>& ends = lattice[edge.end];
        // What follows depends on the last two words alone, so of two cuts with the same pair the
        // worse can never win and is dropped.
        const auto same = std::find_if(ends.begin(), ends.end(), [&](const State& other) {
          return other.w1 == state.w2 && other.w2 == edge.word;
        });
        if (same == ends.end()) {
          ends.push_back({state.w2, edge.word, score});
        } else {
          same->log10_score = std::max(same->log10_score, score);
        }
      }
    }
  }
  // Not yet sorted or cut down. With `start` at the end of the text, these are the states that
  // were passed in.
  return std::move(lattice[count]);
}

std::vector<Ngram::State> Ngram::context_states(const std::vector<std::string>& line,
                                                size_t keep) const {
  std::vector<State> states = run(line, 0, {State()});
  keep_best(&states, keep);
  return states;
}

std::vector<double> Ngram::score(const std::string& context,
                                 const std::vector<std::string>& candidates) const {
  std::vector<double> scores(candidates.size(), -std::numeric_limits<double>::infinity());
  if (!loaded_ || candidates.empty()) return scores;
  const std::vector<std::string> line = context_line(context);
  const std::vector<State> before = context_states(line, kBeam);
  for (size_t i = 0; i < candidates.size(); ++i) {
    // The run begins at the candidate's first character, so no word reaches across the border
    // between context and candidate.
    std::vector<std::string> characters = line;
    for (std::string& character : utf8_chars(candidates[i])) {
      characters.push_back(std::move(character));
    }
    for (const State& state : run(characters, line.size(), before)) {
      // Taking off the best score of the context leaves the candidate's share: −8.5 after −6 is
      // −2.5, or about −5.76 as ln P. An empty candidate gets 0.
      scores[i] = std::max(scores[i], (state.log10_score - before[0].log10_score) * kLn10);
    }
  }
  return scores;
}

// Two to six ideographs of the common block.
bool Ngram::next_word_text(int64_t id) const {
  const std::string_view text = word_text(id);
  // These ideographs take three bytes each in UTF-8, so 6 to 18 bytes are two to six of them. The
  // block starts at E4 B8 80, hence the extra test on the second byte.
  if (text.size() < 6 || text.size() > 18 || text.size() % 3 != 0) return false;
  for (size_t i = 0; i < text.size(); i += 3) {
    const auto first = static_cast<unsigned char>(text[i]);
    const auto second = static_cast<unsigned char>(text[i + 1]);
    if (first < 0xE4 || first > 0xE9 || (first == 0xE4 && second < 0xB8)) return false;
  }
  return true;
}

const std::vector<int64_t>& Ngram::top_words() const {
  // Threads that come during the first call wait here until the list is complete; afterwards it is
  // just read.
  std::call_once(top_words_once_, [this] {
    for (size_t id = 0; id < vocab_size_; ++id) {
      const auto word = static_cast<int64_t>(id);
      if (word != unk_id_ && next_word_text(word)) top_words_.push_back(word);
    }
    const size_t count = std::min(top_words_.size(), kTopWords);
    std::partial_sort(top_words_.begin(), top_words_.begin() + static_cast<std::ptrdiff_t>(count),
                      top_words_.end(), [this](int64_t a, int64_t b) {
                        return log10_value(uni_log10_p_, static_cast<size_t>(a)) >
                               log10_value(uni_log10_p_, static_cast<size_t>(b));
                      });
    top_words_.resize(count);
    top_words_.shrink_to_fit();
  });
  return top_words_;
}

std::vector<std::pair<std::string, double>> Ngram::next_words(const std::string& context,
                                                              size_t count) const {
  if (count == 0 || !loaded_) return {};
  // A copy, to which the words stored after each state are added. Those may be rare in general yet
  // likely here.
  std::vector<int64_t> words = top_words();
  const std::vector<State> states = context_states(context_line(context), kNextWordStates);
  const auto add = [&](const char* ids, Range range) {
    for (size_t i = range.begin; i < range.end; ++i) words.push_back(number(ids, i));
  };
  for (const State& state : states) {
    add(bigram_ids_, pairs_of(state.w2));
    // An unknown pair is −1, for which `triples_of` gives an empty range.
    add(trigram_ids_, triples_of(state.w1 < 0 ? -1 : bigram(state.w1, state.w2)));
  }
  // A word can come from several lists; it should be scored and offered once.
  std::sort(words.begin(), words.end());
  words.erase(std::unique(words.begin(), words.end()), words.end());

  struct Choice {
    int64_t word;
    double p;
  };
  std::vector<Choice> choices;
  for (const int64_t word : words) {
    if (word == unk_id_ || !next_word_text(word)) continue;
    double p = 0;
    for (const State& state : states) {
      // Adds up over the cuts of the context, each weighted against the best: scores of −5 and −6
      // count 1 and 0.1.
      p += std::pow(10,
                    state.log10_score - states[0].log10_score + log10_p(state.w1, state.w2, word));
    }
    choices.push_back({word, p});
  }
  const auto kept = static_cast<std::ptrdiff_t>(std::min(count, choices.size()));
  // Equal words go by id, which keeps the order the same from call to call.
  std::partial_sort(
      choices.begin(), choices.begin() + kept, choices.end(),
      [](const Choice& a, const Choice& b) { return a.p != b.p ? a.p > b.p : a.word < b.word; });
  std::vector<std::pair<std::string, double>> out;
  for (auto choice = choices.begin(); choice != choices.begin() + kept; ++choice) {
    // The floor keeps the logarithm finite if the sum has shrunk to 0.
    out.emplace_back(word_text(choice->word), std::log(std::max(choice->p, 1e-30)));
  }
  return out;
}

}  // namespace vexa
