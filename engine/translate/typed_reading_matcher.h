#pragma once

// Can these typed letters spell this reading? Built once for the letters, then
// asked for many candidates. Never changes, so it may be shared.

#include <cstddef>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "engine/spelling/pinyin_resource_set.h"
#include "engine/spelling/syllabifier.h"

namespace mivora {

struct TypedReadingOptions {
  bool fuzzy = false;
  uint16_t fuzzy_groups = 0;   // allowed when `fuzzy` is on
  bool complete_tail = false;  // the letters may be only the beginning of the reading
};

class TypedReadingMatcher {
 public:
  // The resource set must outlive the matcher.
  TypedReadingMatcher(const PinyinResourceSet& resources, std::string typed,
                      const TypedReadingOptions& options);

  bool matches(std::string_view reading) const;  // "ni:hao"

 private:
  std::string typed_;
  bool complete_tail_;
  SyllableGraph graph_;
};

// The matchers of an input's front parts, each built when it is first needed.
class FrontReadingMatchers {
 public:
  // The resource set and the input must outlive the matchers.
  FrontReadingMatchers(const PinyinResourceSet& resources, const PinyinQueryPolicy& policy,
                       const std::string& input)
      : resources_(resources), policy_(policy), input_(input) {}

  // Of the first `length` letters; only the whole input may be an unfinished reading.
  bool matches(size_t length, std::string_view reading);

 private:
  const PinyinResourceSet& resources_;
  const PinyinQueryPolicy policy_;
  const std::string& input_;
  std::map<size_t, TypedReadingMatcher> by_length_;
};

}  // namespace mivora
