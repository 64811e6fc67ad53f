/*
 * Works out the hint beside each candidate while shape codes are typed or shown behind pinyin. The
 * hints start as the entries' own comments; a candidate that matches the typed code gets that code
 * marked, and other single characters may get their code put in front. Settings and the shared
 * code table are checked first, and without them the comments come back unchanged.
 */
#include "engine/pages/shape_code_hints.h"

#include <memory>
#include <string_view>
#include <utility>

#include "engine/aux/aux_code_table.h"
#include "engine/pages/aux_input.h"
#include "platform/ascii.h"
#include "platform/characters.h"

namespace mivora {
namespace {

constexpr size_t kLongestHint = 63;  // bytes that a client shows

// `*character` is written for any text that is not empty, also when the answer is false, so it
// means something only after true.
bool is_one_character(const std::string& text, char32_t* character) {
  size_t pos = 0;
  if (text.empty()) return false;
  *character = utf8_code_point_at(text, &pos);
  return pos == text.size();
}

}  // namespace

// The scheme is parsed only to refuse an unknown name; the table is then asked with the name
// itself.
bool aux_data_ready(const TypingSetup& setup) {
  AuxScheme scheme;
  const Config* settings = setup.config();
  if (!settings || !parse_aux_scheme(settings->advanced.aux_code_scheme, &scheme)) return false;
  const std::shared_ptr<const AuxCodeTable> table = AuxCodeTable::shared();
  return table && table->ready_for(settings->advanced.aux_code_scheme);
}

// The code is either kept apart in `aux_letters` or is the tail of the input from `split` on,
// which `effective_aux_constraint` fills in.
std::string typed_aux_code(const TypingSetup& setup, const CompositionState& state) {
  size_t split = 0;
  const Config* settings = setup.config();
  if (!settings || !effective_aux_constraint(*settings, state, &split).active) return {};
  return state.aux_active ? state.aux_letters : state.input.substr(split);
}

std::vector<std::string> shown_hints(const TypingSetup& setup, const CompositionState& state,
                                     const std::vector<CandidateEntry>& entries) {
  std::vector<std::string> hints;
  hints.reserve(entries.size());
  for (const CandidateEntry& entry : entries) hints.push_back(entry.comment);

  const std::string typed = typed_aux_code(setup, state);
  const Config* settings = setup.config();
  const bool show = settings && settings->advanced.aux_code && settings->advanced.aux_code_show &&
                    state.scheme == CompositionScheme::pinyin;
  // Typed letters are marked even when showing codes is switched off. Without settings `typed` is
  // empty and `show` is false, so this return also protects the uses of `settings` and `table`
  // below.
  if ((typed.empty() && !show) || !aux_data_ready(setup)) return hints;
  AuxScheme scheme = AuxScheme::components;
  AuxMatchMode mode = AuxMatchMode::last;
  parse_aux_scheme(settings->advanced.aux_code_scheme, &scheme);
  parse_aux_match_mode(settings->advanced.aux_code_match, &mode);
  const std::shared_ptr<const AuxCodeTable> table = AuxCodeTable::shared();
  const std::string letters = kolva::platform::ascii_lower(typed);

  for (size_t i = 0; i < entries.size(); ++i) {
    const Candidate& candidate = entries[i].candidate;
    if (candidate.literal) continue;
    if (!typed.empty() && table->match(candidate.text, letters, scheme, mode).matched) {
      hints[i] = aux_code_hint_with(hints[i], typed);
      continue;
    }
    char32_t character = 0;
    // Plain codes are for single characters beyond ASCII; words and Latin letters keep their
    // comment.
    if (!show || !is_one_character(candidate.text, &character) || character < 0x80) continue;
    const std::vector<std::string_view> codes = table->codes(character, scheme);
    if (codes.empty()) continue;
    std::string hint(codes.front());
    if (!hints[i].empty()) hint += " · " + hints[i];
    // A hint that would be too long is dropped and the old comment stays. The separator takes 4
    // bytes, so a two-letter code fits before a comment of 57 bytes (63 in all) but not before one
    // of 58.
    if (hint.size() <= kLongestHint) hints[i] = std::move(hint);
  }
  return hints;
}

}  // namespace mivora
