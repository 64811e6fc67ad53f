/*
 * Works out what there is to show of a pack. key_map() compiles a layout and takes the codes of
 * whole syllables apart again into the sounds on each key; table_summary() loads a table of codes,
 * measures how many common characters it covers and picks samples. Both return early with an error
 * text when a step fails, and set ok only at their end.
 */
#include "tools/scheme/pack_views.h"

#include <algorithm>
#include <string_view>

#include "engine/candidates/common_characters.h"
#include "engine/schemes/shuangpin_compiler.h"
#include "engine/schemes/shuangpin_pack.h"
#include "platform/encodings.h"

namespace mivora::settings::scheme_manager {
namespace {

// Gives the order of the cells, row by row from the top. Keys that the layout's alphabet lacks get
// no cell.
constexpr std::string_view kKeyboard = "qwertyuiopasdfghjkl;zxcvbnm";

// The two-letter initials go first, or "zhang" would be split as z and hang. y and w count as
// initials, so 0 is left for syllables such as "an".
size_t initial_length(std::string_view syllable) {
  for (const std::string_view initial : {"zh", "ch", "sh"}) {
    if (syllable.starts_with(initial)) return 2;
  }
  constexpr std::string_view kInitials = "bpmfdtnlgkhjqxrzcsyw";
  return !syllable.empty() && kInitials.find(syllable[0]) != kInitials.npos ? 1 : 0;
}

// `sounds` picks the list to fill, initials or finals. The list stays sorted and free of
// duplicates, as many syllables bring the same sound to a key. A key without a cell is ignored.
void add_sound(std::vector<KeyCell>* cells, char key, const std::string& sound,
               std::vector<std::string> KeyCell::*sounds) {
  const auto cell = std::find_if(cells->begin(), cells->end(),
                                 [&](const KeyCell& one) { return one.key == key; });
  if (cell == cells->end()) return;
  std::vector<std::string>& list = (*cell).*sounds;
  const auto place = std::lower_bound(list.begin(), list.end(), sound);
  if (place == list.end() || *place != sound) list.insert(place, sound);
}

void add_syllables(const ShuangpinCompiled& compiled, KeyMap* map) {
  for (const auto& [syllable, codes] : compiled.syllable_codes) {
    const size_t length = initial_length(syllable);
    if (length == 0) {
      // These have no initial to put on a key, so they are kept whole with all their codes.
      map->zero_initials[syllable] = codes;
      continue;
    }
    const std::string final = syllable.substr(length);
    // Skips what cannot be split into one key for each half: a rest that does not start with a
    // vowel, such as the g of "ng", or a first code that is not two keys long.
    if (final.empty() || std::string_view("aeiouv").find(final[0]) == std::string_view::npos ||
        codes.empty() || codes[0].size() != 2) {
      continue;
    }
    // Only the first code is used. "zhang" with the code "vh" puts zh on v and ang on h.
    add_sound(&map->keys, codes[0][0], syllable.substr(0, length), &KeyCell::initials);
    add_sound(&map->keys, codes[0][1], final, &KeyCell::finals);
  }
}

}  // namespace

KeyMap key_map(const Entry& entry, const std::vector<std::string>& syllables) {
  KeyMap map;
  const SchemeOrigin origin = entry.builtin ? SchemeOrigin::builtin : SchemeOrigin::imported;
  std::string text;
  SchemeManifest manifest;
  SchemeReport report;
  if (!read_scheme_json(entry.folder, &text, &map.error)) return map;
  if (!parse_scheme_manifest(text, {origin, entry.id, {}}, &manifest, &report)) {
    map.error = first_error(report);
    return map;
  }
  if (manifest.kind != SchemeKind::shuangpin) {
    map.error = "scheme.err_field: kind";
    return map;
  }
  if (syllables.empty()) {
    map.error = "scheme.err_load_failed";
    return map;
  }
  ShuangpinCompiled compiled;
  if (!compile_shuangpin(manifest.shuangpin, syllables, {origin}, &compiled, &report)) {
    map.error = first_error(report);
    return map;
  }
  // The cells must exist before add_syllables() runs, since add_sound() does not create them.
  for (const char key : kKeyboard) {
    if (manifest.shuangpin.alphabet.find(key) != std::string::npos) map.keys.push_back({key});
  }
  add_syllables(compiled, &map);
  map.exceptions = manifest.shuangpin.syllables;
  map.single_key_codes = compiled.single_key_codes;
  map.erhua_key = compiled.erhua_key;
  map.ok = true;
  return map;
}

TableSummary table_summary(const Entry& entry, const Places& places, size_t sample_count) {
  TableSummary summary;
  AuxScheme scheme;
  if (!parse_aux_scheme(entry.ref, &scheme)) {
    summary.error = "scheme.err_not_found";
    return summary;
  }
  const auto table = AuxCodeTable::load_scheme(entry.ref, places.aux);
  summary.error = table->error;
  if (!summary.error.empty()) return summary;
  // A table can load without an error and still hold nothing for this scheme.
  if (table->size(scheme) == 0) {
    summary.error = "scheme.no_data";
    return summary;
  }
  const AuxCodeTable::Source& lines = table->sources[static_cast<size_t>(AuxCodeSource::base)];
  summary.lines_read = lines.accepted_lines + lines.rejected_lines;
  summary.skipped = lines.rejected_lines;
  summary.characters = table->size(scheme);
  // A length of 0 in the table means that it states none; the scheme's own limit is used then.
  summary.max_code_len =
      table->max_code_len != 0 ? table->max_code_len : aux_code_max_length(scheme);

  std::vector<char32_t> covered;
  for (const uint16_t character : common_characters()) {
    if (!table->codes(character, scheme).empty()) covered.push_back(character);
  }
  summary.common_total = common_characters().size();
  summary.common_covered = covered.size();
  const size_t count = std::min(covered.size(), sample_count);
  for (size_t i = 0; i < count; ++i) {
    // Takes the middle of equal steps, so that samples come from the whole list and not just its
    // start. With 100 covered characters and 20 samples the step is 5 and the indexes are 2, 7, up
    // to 97. When nothing is covered, count is 0 and the loop never divides by it.
    const char32_t character = covered[i * covered.size() / count + covered.size() / count / 2];
    const auto codes = table->codes(character, scheme);
    std::string text;
    kolva::platform::append_utf8(&text, character);
    summary.samples.emplace_back(text, std::vector<std::string>(codes.begin(), codes.end()));
  }
  summary.ok = true;
  return summary;
}

}  // namespace mivora::settings::scheme_manager
