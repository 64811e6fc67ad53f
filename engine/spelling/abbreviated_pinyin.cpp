/*
 * Decides whether letters spell a reading by following which input positions can be reached after
 * each syllable. Both public functions share this walk and differ only in whether a full syllable
 * may be used. Since positions are kept as a set, many ways to the same position cost no more than
 * one.
 */
#include "engine/spelling/abbreviated_pinyin.h"

#include <algorithm>
#include <vector>

namespace mivora {
namespace {

bool matches(std::string_view input, std::string_view reading, bool full_syllables) {
  if (input.empty() || reading.empty()) return false;
  // Where the next syllable may start in the input.
  std::vector<bool> starts(input.size() + 1);
  starts[0] = true;
  // With `<=` a colon at the end leads to one more round, whose empty syllable is refused.
  for (size_t from = 0; from <= reading.size();) {
    const size_t colon = std::min(reading.find(':', from), reading.size());
    const std::string_view syllable = reading.substr(from, colon - from);
    from = colon + 1;
    if (syllable.empty()) return false;
    const std::string_view initial = syllable.substr(0, 2);
    const bool two_letters = initial == "zh" || initial == "ch" || initial == "sh";
    std::vector<bool> next(input.size() + 1);
    for (size_t start = 0; start < input.size(); ++start) {
      const std::string_view rest = input.substr(start);
      if (!starts[start] || rest[0] != syllable[0]) continue;
      next[start + 1] = true;
      // For "zhgr" and zhong:guo:ren the reachable positions go from {0} to {1, 2}, then {3}, then
      // {4}, the end of the input.
      if (two_letters && rest.starts_with(initial)) next[start + 2] = true;
      if (full_syllables && rest.starts_with(syllable)) next[start + syllable.size()] = true;
    }
    starts = std::move(next);
  }
  return starts[input.size()];
}

}  // namespace

bool pinyin_matches_mixed(std::string_view input, std::string_view reading) {
  return matches(input, reading, true);
}

bool pinyin_matches_initials(std::string_view input, std::string_view reading) {
  return matches(input, reading, false);
}

}  // namespace mivora
