// The codes that a user may give to words: full pinyin, or keys that mean it.

#include <algorithm>

#include "engine/candidates/entry_checks.h"
#include "engine/spelling/fuzzy_groups.h"
#include "engine/spelling/fuzzy_pinyin.h"
#include "engine/spelling/pinyin_schemes.h"
#include "engine/spelling/pinyin_segmentor.h"

namespace mivora {
namespace {

constexpr PinyinSegmentor kSegmentor;

std::string join(const std::vector<std::string>& syllables, std::string_view separator) {
  std::string joined;
  for (const std::string& syllable : syllables) {
    if (!joined.empty()) joined += separator;
    joined += syllable;
  }
  return joined;
}

bool all_syllables(const std::vector<std::string>& pieces) {
  return std::all_of(pieces.begin(), pieces.end(),
                     [](const std::string& piece) { return kSegmentor.is_syllable(piece); });
}

// Whether the code is full pinyin; `syllables` is left empty unless there is just
// one way to read it.
bool complete_pinyin_syllables(std::string_view code, std::string* syllables) {
  syllables->clear();
  bool complete = false;
  for (const std::vector<std::string>& pieces : kSegmentor.segment(code)) {
    if (!all_syllables(pieces)) continue;
    // A second complete reading, as with "xian", which is also xi:an. The code still counts as
    // full pinyin, only its syllables stay open, and further readings cannot change that.
    if (complete) {
      syllables->clear();
      break;
    }
    complete = true;
    *syllables = join(pieces, ":");
  }
  return complete;
}

// The full pinyin that a shuangpin code spells, two keys a syllable. False when
// there is none, or more than one.
bool read_shuangpin_code(std::string_view code, const PinyinResourceSet& set, std::string* pinyin,
                         std::string* syllables) {
  // Only letters and the semicolon are taken as keys, so a code with a separator such as "vs'go"
  // ends here.
  if (code.find_first_not_of("abcdefghijklmnopqrstuvwxyz;") != std::string_view::npos) return false;
  const SegmentResult result = set.segment(
      code, nullptr, {.fuzzy = true, .fuzzy_groups = kAllFuzzyGroups, .with_details = true});
  bool found = false;
  bool ambiguous = false;
  for (const SegmentedPath& path : result.paths) {
    // The spans must be two keys each and cover the whole code: "vsgo" needs exactly two of them,
    // and a code of odd length such as "vsg" can never pass.
    if (path.spans.size() * 2 != code.size()) continue;
    if (!std::all_of(path.spans.begin(), path.spans.end(), [](int span) { return span == 2; })) {
      continue;
    }
    // One syllable spelled in any other than the exact way rules out the whole path.
    if (!std::all_of(path.kinds.begin(), path.kinds.end(),
                     [](int kind) { return kind == kExactSpelling; })) {
      continue;
    }
    const std::string letters = join(path.syllables, "");
    if (!found) {
      found = true;
      *pinyin = letters;
      *syllables = join(path.syllables, ":");
    } else if (letters != *pinyin) {
      // Two exact readings with different letters leave no single meaning. The outputs still hold
      // the first one here, so they must not be used after false.
      return false;
    } else if (join(path.syllables, ":") != *syllables) {
      // The same letters divided in another way, as fang:an and fan:gan. The loop goes on, because
      // a later path may still have other letters and make the code fail.
      ambiguous = true;
    }
  }
  if (ambiguous) syllables->clear();
  return found;
}

}  // namespace

// Without syllables, the code must split into full syllables in at least one way. With them, the
// pieces must join to exactly this code, and each must be a syllable or a letter unit, so a given
// division is checked rather than searched for.
bool is_canonical_pinyin_user_code(std::string_view code, std::string_view syllables) {
  if (!is_valid_user_dict_code(code)) return false;
  std::string ignored;
  if (syllables.empty()) return complete_pinyin_syllables(code, &ignored);
  if (!is_valid_user_dict_syllables(syllables)) return false;
  const std::vector<std::string> pieces = split_syllables(syllables);
  return join(pieces, "") == code &&
         std::all_of(pieces.begin(), pieces.end(), [](const std::string& piece) {
           return kSegmentor.is_syllable(piece) || is_letter_unit(piece);
         });
}

// Full pinyin is tried first whatever the scheme, so a shuangpin code that also reads as full
// pinyin is kept as typed. On success, empty syllables mean that the division is not certain. Null
// outputs or an empty code return before anything is cleared; every later failure leaves both
// outputs empty.
bool canonicalize_pinyin_user_code(std::string_view code, PinyinSchemeKind kind,
                                   const PinyinResourceSet* set, std::string* out_code,
                                   std::string* out_syllables) {
  if (!out_code || !out_syllables || code.empty()) return false;
  out_code->clear();
  out_syllables->clear();
  if (is_valid_user_dict_code(code) && complete_pinyin_syllables(code, out_syllables)) {
    *out_code = code;
    return true;
  }
  if (kind != PinyinSchemeKind::shuangpin || !set) return false;
  // Results are collected in locals, so what a refused reading left behind does not reach the
  // caller.
  std::string pinyin, syllables;
  if (!read_shuangpin_code(code, *set, &pinyin, &syllables)) return false;
  // What the resource set spells must itself pass as a code of full pinyin before it is handed
  // out.
  if (!is_canonical_pinyin_user_code(pinyin, "")) return false;
  *out_code = std::move(pinyin);
  *out_syllables = std::move(syllables);
  return true;
}

}  // namespace mivora
