/*
 * Turns text with shape codes into a compact table and matches typed letters against the
 * characters at hand. Rows are parsed into a Builder, base first and supplements after, and
 * pack_codes() then lays the codes out in one string pool with sorted characters, which lookups
 * search by halves. A table either combines several schemes or, when it has a name, serves just
 * that one, and ready() judges the two kinds by different rules. One table at a time is shared
 * through a pointer guarded by a mutex.
 */
#include "engine/aux/aux_code_table.h"

#include <algorithm>
#include <atomic>
#include <mutex>

#include "engine/aux/text_rows.h"
#include "formats/scheme_ref.h"
#include "platform/characters.h"

namespace mivora {
namespace {

// Positions equal the numbers of AuxScheme, because names and numbers are converted by index. The
// imported kind must stay last: parse_aux_scheme() searches up to it and takes the end of the
// search for it.
constexpr std::array<std::string_view, AuxCodeTable::kSchemes> kSchemeNames = {
    "components", "wubi", "strokes", "user", "custom"};
// In the order of the names above; the imported kind has no fixed length and so no place here.
constexpr std::array<size_t, 4> kLongestCodes = {2, 4, 8, 6};
constexpr size_t kLongestPackCode = 24;
constexpr size_t kLongestHint = 63;  // bytes

struct Current {
  std::mutex mutex;
  // Null until set_shared() is first called.
  std::shared_ptr<const AuxCodeTable> table;
};

Current& current() {
  // Built at the first call, which the language lets just one thread do while others wait.
  static Current current;
  return current;
}

size_t index_of(AuxScheme scheme) { return static_cast<size_t>(scheme); }

// Letters and digits after a Han character mean that the text no longer ends in it.
bool is_word_character(char32_t c) {
  const auto in = [c](char32_t first, char32_t last) { return c >= first && c <= last; };
  // 0xD7 and 0xF7 are the signs × and ÷, which lie among the Latin letters but are not part of
  // words.
  return in('0', '9') || in('A', 'Z') || in('a', 'z') || in(0xFF10, 0xFF19) || in(0xFF21, 0xFF3A) ||
         in(0xFF41, 0xFF5A) || (in(0xC0, 0x24F) && c != 0xD7 && c != 0xF7) || in(0x370, 0x52F) ||
         in(0x1100, 0x11FF) || in(0x3040, 0x30FA) || in(0xAC00, 0xD7AF);
}

// Capitals and the bytes of multi-byte characters fail this test, so codes and typed letters are
// lowercase ASCII.
bool is_letter(char c) { return c >= 'a' && c <= 'z'; }

struct CodeItem {
  std::string code;
  bool remove = false;
};

// False for a field with a bad code; a blank field holds no items.
bool parse_codes(std::string_view field, size_t longest, bool removals,
                 std::vector<CodeItem>* items) {
  items->clear();
  field = trim_field(field);
  if (field.empty()) return true;
  // One bad code spoils the field: items is emptied, so no half-read list gets out. "a,,b" fails
  // because of the empty middle part.
  for (std::string_view code : split(field, ',')) {
    code = trim_field(code);
    // With removals, "-ab, c" becomes ab to remove and c to add, and a lone "-" is left empty and
    // fails. Without them the minus stays in the code and fails the letter test.
    const bool remove = removals && code.starts_with('-');
    if (remove) code.remove_prefix(1);
    if (code.empty() || code.size() > longest ||
        !std::all_of(code.begin(), code.end(), is_letter)) {
      items->clear();
      return false;
    }
    items->push_back({std::string(code), remove});
  }
  return true;
}

bool parse_character(std::string_view field, char32_t* character) {
  field = trim_field(field);
  if (field.empty()) return false;
  size_t end = 0;
  *character = utf8_code_point_at(field, &end);
  // The field must hold exactly one code point, outside ASCII and not the replacement character
  // U+FFFD. The output is written even when the answer is false.
  return end == field.size() && *character >= 0x80 && *character != 0xFFFD;
}

// One file with the codes of the three built-in schemes, a column each.
void read_base(std::string_view text, AuxCodeTable::Builder* builder,
               AuxCodeTable::Source* source) {
  constexpr size_t kLongest = 8;
  TextRows rows(text);
  for (TextRow row; rows.next(&row);) {
    const std::vector<std::string_view> fields = split(row.line, '\t');
    char32_t character = 0;
    // Codes are collected for the whole row first, so a bad third column keeps the first two out
    // of the builder as well.
    std::array<std::vector<CodeItem>, 3> codes;
    bool good = fields.size() >= 2 && parse_character(fields[0], &character);
    // Missing columns stay empty and those after the third code column are not read. "中\tkk\tdata"
    // gives kk to components, data to wubi and nothing to strokes.
    for (size_t i = 0; good && i < codes.size() && i + 1 < fields.size(); ++i) {
      good = parse_codes(fields[i + 1], kLongest, false, &codes[i]);
    }
    if (!good || (codes[0].empty() && codes[1].empty() && codes[2].empty())) {
      ++source->rejected_lines;
      continue;
    }
    ++source->accepted_lines;
    for (size_t i = 0; i < codes.size(); ++i) {
      for (CodeItem& item : codes[i]) {
        // The column's position is the scheme's number, so the columns must follow the order of
        // AuxScheme.
        builder->add(static_cast<AuxScheme>(i), character, std::move(item.code));
      }
    }
  }
}

void read_supplement(std::string_view text, AuxScheme scheme, AuxCodeTable::Builder* builder,
                     AuxCodeTable::Source* source) {
  constexpr size_t kLongest = 6;
  TextRows rows(text);
  for (TextRow row; rows.next(&row);) {
    const std::vector<std::string_view> fields = split(row.line, '\t');
    char32_t character = 0;
    std::vector<CodeItem> items;
    // The field count is tested first, since fields[1] exists only then. In the user scheme a
    // minus is no removal, so a code with one makes its row a rejected line.
    if (fields.size() < 2 || !parse_character(fields[0], &character) ||
        !parse_codes(fields[1], kLongest, scheme != AuxScheme::user, &items) || items.empty()) {
      ++source->rejected_lines;
      continue;
    }
    ++source->accepted_lines;
    // Applied from left to right: "-k,k" takes k out and puts it back at the end of the list.
    for (CodeItem& item : items) {
      if (item.remove) {
        builder->remove(scheme, character, item.code);
      } else {
        builder->add(scheme, character, std::move(item.code));
      }
    }
  }
}

}  // namespace

bool parse_aux_scheme(std::string_view text, AuxScheme* scheme) {
  // The search stops before the name of the imported kind, so that word alone is not found in the
  // list.
  const auto* last = kSchemeNames.begin() + index_of(AuxScheme::pack);
  const auto* found = std::find(kSchemeNames.begin(), last, text);
  SchemeRef ref;
  // When nothing is found, the position is that of the imported kind, which is right for a
  // reference such as "custom:abc". Other texts leave *scheme untouched.
  if (found == last && !(parse_scheme_ref(text, &ref) && ref.imported)) return false;
  *scheme = static_cast<AuxScheme>(found - kSchemeNames.begin());
  return true;
}

std::string_view aux_scheme_name(AuxScheme scheme) {
  return index_of(scheme) < kSchemeNames.size() ? kSchemeNames[index_of(scheme)]
                                                : std::string_view();
}

size_t aux_code_max_length(AuxScheme scheme) {
  if (index_of(scheme) < kLongestCodes.size()) return kLongestCodes[index_of(scheme)];
  if (scheme != AuxScheme::pack) return 0;
  // For the imported kind the answer depends on the table shared at the moment. shared() takes the
  // mutex, so this must not be called while holding it.
  const auto table = AuxCodeTable::shared();
  return table && table->max_code_len != 0 ? table->max_code_len : kLongestPackCode;
}

bool parse_aux_match_mode(std::string_view text, AuxMatchMode* mode) {
  if (text != "last" && text != "any") return false;
  *mode = text == "last" ? AuxMatchMode::last : AuxMatchMode::any;
  return true;
}

std::string aux_code_hint_with(std::string_view hint, std::string_view code) {
  if (hint.empty()) return std::string(code);
  if (code.empty()) return std::string(hint);
  std::string both(hint);
  both += " · ";
  both += code;
  // The separator takes four bytes. A hint of 40 bytes and a code of 19 make 63 and are joined;
  // with one byte more the code is returned alone.
  return both.size() > kLongestHint ? std::string(code) : both;
}

void AuxCodeTable::Builder::add(AuxScheme scheme, char32_t character, std::string code) {
  std::vector<std::string>& codes = codes_[index_of(scheme)][character];
  // A repeated code keeps its first place, and codes otherwise stay in the order they came, which
  // is also the order in which they are later tried.
  if (std::find(codes.begin(), codes.end(), code) == codes.end()) codes.push_back(std::move(code));
}

void AuxCodeTable::Builder::remove(AuxScheme scheme, char32_t character, std::string_view code) {
  const auto found = codes_[index_of(scheme)].find(character);
  // May leave an empty list behind; pack_codes() leaves such characters out.
  if (found != codes_[index_of(scheme)].end()) std::erase(found->second, code);
}

AuxCodeTable::AuxCodeTable() {
  static std::atomic<uint64_t> next{1};
  // Each new table gets the next number. An address could not tell tables apart as surely, since
  // it may be used again once a table is freed.
  serial = next++;
}

std::shared_ptr<const AuxCodeTable> AuxCodeTable::shared() {
  const std::lock_guard lock(current().mutex);
  // The caller gets its own reference, so the table lives on even if set_shared() replaces it
  // meanwhile.
  return current().table;
}

void AuxCodeTable::set_shared(std::shared_ptr<const AuxCodeTable> table) {
  // The old table is freed by the argument, after the lock.
  const std::lock_guard lock(current().mutex);
  current().table.swap(table);
}

std::shared_ptr<const AuxCodeTable> AuxCodeTable::parse(const AuxCodeFiles& files) {
  auto table = std::make_shared<AuxCodeTable>();
  const auto source = [&](AuxCodeSource which, bool present, const std::string& text) {
    Source* record = &table->sources[static_cast<size_t>(which)];
    // An existing but empty file counts as present too, as the flag alone is enough.
    record->present = present || !text.empty();
    return record;
  };
  Builder builder;
  Source* base = source(AuxCodeSource::base, files.base_present, files.base_text);
  if (!files.base_text.empty()) {
    read_base(files.base_text, &builder, base);
    // Base text without one good row fails the whole table, before the supplements are looked at.
    // Empty base text is no failure; it just leaves the version unset.
    if (base->accepted_lines == 0) return nullptr;
    table->version = files.version;
  }
  // Supplements must come after the base, because a removal only affects codes that are already in
  // the builder.
  read_supplement(files.user_text, AuxScheme::user, &builder,
                  source(AuxCodeSource::user, files.user_present, files.user_text));
  read_supplement(files.components_text, AuxScheme::components, &builder,
                  source(AuxCodeSource::components_supplement, files.components_present,
                         files.components_text));
  read_supplement(files.wubi_text, AuxScheme::wubi, &builder,
                  source(AuxCodeSource::wubi_supplement, files.wubi_present, files.wubi_text));
  read_supplement(
      files.strokes_text, AuxScheme::strokes, &builder,
      source(AuxCodeSource::strokes_supplement, files.strokes_present, files.strokes_text));
  pack_codes(table.get(), &builder);
  return table;
}

bool AuxCodeTable::ready(AuxScheme asked) const {
  if (index_of(asked) >= kSchemes || scheme_codes[index_of(asked)].code_points.empty())
    return false;
  // A named table answers for its own scheme, and only without an error. In combined data the user
  // scheme needs just its codes, but the others also need a good base row, so a supplement by
  // itself does not make wubi ready.
  if (!name.empty()) return error.empty() && asked == scheme;
  return asked == AuxScheme::user ||
         sources[static_cast<size_t>(AuxCodeSource::base)].accepted_lines > 0;
}

bool AuxCodeTable::ready_for(std::string_view scheme_text) const {
  AuxScheme asked;
  if (!parse_aux_scheme(scheme_text, &asked)) return false;
  // Combined data holds no imported scheme. A named table is compared by its full text, because
  // all imported schemes share one AuxScheme value.
  if (name.empty() ? asked == AuxScheme::pack : scheme_text != name) return false;
  return ready(asked);
}

size_t AuxCodeTable::size(AuxScheme asked) const {
  return index_of(asked) < kSchemes ? scheme_codes[index_of(asked)].code_points.size() : 0;
}

// Passes the codes of one character to visit, in stored order, until it answers false. The search
// relies on code_points being sorted. starts has one element more than code_points, so i + 1 is
// valid for the last character too.
template <typename Visit>
void AuxCodeTable::for_each_code(char32_t character, AuxScheme asked, Visit visit) const {
  if (index_of(asked) >= kSchemes) return;
  const SchemeCodes& codes = scheme_codes[index_of(asked)];
  const auto found =
      std::lower_bound(codes.code_points.begin(), codes.code_points.end(), character);
  if (found == codes.code_points.end() || *found != character) return;
  const size_t i = found - codes.code_points.begin();
  for (uint32_t entry = codes.starts[i]; entry < codes.starts[i + 1]; ++entry) {
    const Entry& place = codes.entries[entry];
    if (!visit(std::string_view(pool).substr(place.offset, place.length))) return;
  }
}

std::vector<std::string_view> AuxCodeTable::codes(char32_t character, AuxScheme asked) const {
  std::vector<std::string_view> found;
  for_each_code(character, asked, [&](std::string_view code) {
    // The views point into the table's pool and are valid only as long as the table lives.
    found.push_back(code);
    return true;
  });
  return found;
}

int AuxCodeTable::match_character(char32_t character, std::string_view letters, AuxScheme asked,
                                  std::string_view* code) const {
  // Answers -1 for no match, 0 for an exact one and 1 for a code that merely starts with the
  // letters. The first longer code is kept until an exact one ends the search: for "ab" among abc,
  // abd and ab, *code is first abc, then ab, and the result is 0.
  int result = -1;
  for_each_code(character, asked, [&](std::string_view candidate) {
    if (!candidate.starts_with(letters)) return true;
    const bool exact = candidate.size() == letters.size();
    if (exact || result < 0) *code = candidate;
    result = exact ? 0 : 1;
    return !exact;
  });
  return result;
}

AuxMatch AuxCodeTable::match(std::string_view text, std::string_view letters, AuxScheme asked,
                             AuxMatchMode mode) const {
  AuxMatch best;
  // With nothing typed, any text matches, but no character is named in the result.
  if (letters.empty()) {
    best.matched = true;
    return best;
  }
  if (!std::all_of(letters.begin(), letters.end(), is_letter)) return best;

  const auto try_character = [&](char32_t character, size_t start, size_t end) {
    std::string_view code;
    const int fit = match_character(character, letters, asked, &code);
    // Lower ranks are better: 0 and 1 when only the last character counts, 2 and 3 when any may
    // match, the exact match first in each pair.
    const int rank = mode == AuxMatchMode::any ? fit + 2 : fit;
    // An equal rank does not return here, so of two equally good characters the later one wins.
    if (fit < 0 || (best.matched && rank > best.rank)) return;
    best = {true, character, start, end - start, code, fit == 0, rank};
  };

  char32_t last = 0;
  size_t last_start = 0;
  size_t last_end = 0;
  for (size_t pos = 0; pos < text.size();) {
    const size_t start = pos;
    const char32_t c = utf8_code_point_at(text, &pos);
    if (is_han(c)) {
      last = c;
      last_start = start;
      last_end = pos;
      if (mode == AuxMatchMode::any) try_character(c, start, pos);
    } else if (is_word_character(c)) {
      last = 0;
    }
  }
  if (mode == AuxMatchMode::last && last != 0) try_character(last, last_start, last_end);
  return best;
}

// Moves the builder's codes into the table, scheme by scheme, and leaves the builder empty. The
// pool is only appended to, so this is meant to run once per table.
void pack_codes(AuxCodeTable* table, AuxCodeTable::Builder* builder) {
  for (size_t scheme = 0; scheme < AuxCodeTable::kSchemes; ++scheme) {
    AuxCodeTable::SchemeCodes& packed = table->scheme_codes[scheme];
    auto& codes = builder->codes_[scheme];
    packed = {};
    for (const auto& [character, list] : codes) {
      // Characters whose codes were all removed are left out, so ready() and size() count only
      // those with codes.
      if (!list.empty()) packed.code_points.push_back(character);
    }
    // for_each_code() finds characters by binary search and needs this order.
    std::sort(packed.code_points.begin(), packed.code_points.end());
    for (const char32_t character : packed.code_points) {
      packed.starts.push_back(static_cast<uint32_t>(packed.entries.size()));
      for (const std::string& code : codes[character]) {
        // Lengths are stored in eight bits and offsets in 32, so a code must not exceed 255 bytes;
        // the callers see to that.
        packed.entries.push_back(
            {static_cast<uint32_t>(table->pool.size()), static_cast<uint8_t>(code.size())});
        table->pool += code;
      }
    }
    // The closing element marks the end of the last character's codes: two characters with two
    // codes and one give 0, 2, 3.
    packed.starts.push_back(static_cast<uint32_t>(packed.entries.size()));
    codes.clear();
  }
}

}  // namespace mivora
