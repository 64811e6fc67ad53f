#pragma once

// A model's opinion of a text: how likely does it stand for some syllables of the
// typed input, after what the user wrote before?
//
// The composer asks, the neural models answer; without a model nobody hands one
// over. Values are natural logarithms. A scorer lives for one translation, on its
// thread; the time that `prepare` and `step` take is not charged to the query.

#include <cstddef>
#include <string_view>
#include <vector>

namespace mivora {

struct CompositionPath;

class SpanScorer {
 public:
  virtual ~SpanScorer() = default;

  // Before a path is scored. False when this path will not be.
  virtual bool prepare(const CompositionPath& path, std::string_view input) = 0;

  // `text` as syllables [from, to) of the prepared path. False when the model has
  // nothing to say about it.
  virtual bool score(std::string_view text, size_t from, size_t to, double* ln_p) const = 0;
  virtual double word_weight() const = 0;    // of the model beside the dictionary
  virtual size_t min_syllables() const = 0;  // shorter inputs go without the scorer
  virtual bool scored() const = 0;           // some path was prepared since `discard`
  virtual void discard() = 0;                // the composer used nothing of it

  // A sequential scorer is not asked by `score` but character by character: `step`
  // for all hypotheses at one syllable, then `char_ln_p` for each way to go on.
  virtual bool sequential() const = 0;
  virtual bool step(const std::vector<std::string_view>& prefixes, size_t position) = 0;
  virtual bool char_ln_p(size_t prefix, std::string_view character, double* ln_p) const = 0;
  virtual size_t beam_width() const = 0;

  virtual bool lattice() const = 0;  // takes part in the search; otherwise only listens
};

}  // namespace mivora
