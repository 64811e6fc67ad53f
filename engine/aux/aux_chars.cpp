/*
 * Reads character and code rows into a table that several reads can share. `read_aux_chars` makes
 * a Reader for one text; it checks size, encoding and spec before the first row, then each row is
 * parsed in full before `apply` changes the table's entries. Bad rows are counted with a few
 * examples and become warnings at the end, whereas a passed limit stops the read with an error.
 * The same code serves the data file and the user's supplement, which alone can remove codes.
 */
#include "engine/aux/aux_chars.h"

#include <algorithm>
#include <array>
#include <bitset>
#include <iterator>
#include <utility>

#include "engine/aux/text_rows.h"
#include "engine/schemes/scheme_manifest.h"
#include "engine/schemes/scheme_report.h"
#include "platform/characters.h"
#include "platform/sha256.h"

namespace mivora {
namespace {

// Must be sorted by the first of each pair, as `fold_cjk_compatibility` searches it by halves.
constexpr std::pair<char32_t, char32_t> kCjkCompatibilityFold[] = {
#include "engine/aux/cjk_compatibility_fold.inc"
};

// Why a row was skipped.
enum Reason { line_too_long, not_one_character, bad_code_point, not_chinese, no_code, bad_code };

// Indexed by Reason, so the order must be that of the enum. The counters and examples take their
// size from it.
constexpr std::array kReasonNames = {
    "line longer than 1 KB",   "not one character", "U+FFFD, private use or control character",
    "not a Chinese character", "no code",           "a code with keys outside the alphabet",
};

constexpr size_t kExamplesPerReason = 3;
constexpr size_t kExampleBytes = 60;

// `code` points into the text being read and is copied only when it enters the table.
struct CodeChange {
  std::string_view code;
  bool remove = false;
};

// `is_aux_han` has none of these either; the separate check gives the warning a more exact reason.
bool is_usable(char32_t c) {
  return c >= 0x20 && !(c >= 0x7F && c <= 0x9F) && c != 0xFFFD && !(c >= 0xE000 && c <= 0xF8FF) &&
         !(c >= 0xF0000 && c <= 0xFFFFD) && !(c >= 0x100000 && c <= 0x10FFFD);
}

// The number of the first line that is not valid UTF-8; 0 when all are.
size_t first_bad_line(std::string_view text) {
  size_t line = 1;
  for (size_t pos = 0; pos < text.size();) {
    const size_t start = pos;
    const char32_t c = utf8_code_point_at(text, &pos);
    if (c == U'\n') ++line;
    // A U+FFFD written in the text takes three bytes, so one that moved `pos` by a single byte
    // stands for a bad byte.
    if (c == 0xFFFD && pos == start + 1) return line;
  }
  return 0;
}

// One read of one file into a table.
class Reader {
 public:
  Reader(const AuxCodeSpec& spec, AuxCharsKind kind, AuxCharsTable* table, SchemeReport* report,
         const AuxCharsLimits& limits)
      : spec_(spec),
        supplement_(kind == AuxCharsKind::supplement),
        file_(supplement_ ? "aux_user.tsv" : "chars.tsv"),
        table_(*table),
        report_(*report),
        limits_(limits) {}

  void read(std::string_view text);

 private:
  bool read_rows(std::string_view text);
  bool read_row(const TextRow& row);
  bool parse_character(std::string_view field, char32_t* character, Reason* reason);
  bool parse_codes(std::string_view field);
  bool apply(char32_t character, std::string_view hint);
  bool skip(const TextRow& row, Reason reason);
  void too_big(uint64_t found, uint64_t limit, const char* unit);
  void warn_if_codes_are_short();

  const AuxCodeSpec& spec_;
  // Must be declared before `file_`, whose initializer uses it.
  const bool supplement_;
  const std::string file_;
  AuxCharsTable& table_;
  SchemeReport& report_;
  const AuxCharsLimits& limits_;

  // One bit for each byte value, so a key is a single byte.
  std::bitset<256> alphabet_;
  std::vector<CodeChange> changes_;  // of the row at hand
  std::array<uint64_t, kReasonNames.size()> skipped_{};
  std::array<std::string, kReasonNames.size()> examples_;
};

void Reader::read(std::string_view text) {
  if (text.size() > limits_.max_bytes) {
    report_.error("scheme.err_too_big", {std::to_string(text.size()) + " bytes", "64 MB"}, file_);
    return;
  }
  if (const size_t line = first_bad_line(text)) {
    const std::string number = std::to_string(line);
    report_.error("scheme.err_encoding", {file_, number}, file_ + ":" + number);
    return;
  }
  if (spec_.max_code_len <= 0 || spec_.alphabet.empty()) {
    report_.error("scheme.err_field", {"/aux_code", "no alphabet or max_code_len"}, file_);
    return;
  }
  for (const char c : spec_.alphabet) alphabet_.set(static_cast<unsigned char>(c));

  // The table's counters run on from read to read. The difference is this read's share: 5 cut
  // codes before and 8 after give a warning about 3.
  const uint64_t accepted = table_.accepted_rows;
  const uint64_t truncated = table_.truncated_codes;
  const uint64_t folded = table_.folded_chars;
  const uint64_t dropped = table_.dropped_codes;
  // A passed limit has reported its error already, and the summary of warnings is left out.
  if (!read_rows(text)) return;

  for (size_t i = 0; i < skipped_.size(); ++i) {
    if (skipped_[i] == 0) continue;
    report_.warning("scheme.warn_skipped",
                    {std::to_string(skipped_[i]), kReasonNames[i] + examples_[i]}, file_);
  }
  if (const uint64_t count = table_.truncated_codes - truncated) {
    report_.warning("scheme.warn_truncated",
                    {std::to_string(count), std::to_string(spec_.max_code_len)}, file_);
  }
  if (const uint64_t count = table_.folded_chars - folded) {
    report_.warning("scheme.warn_compat_folded", {std::to_string(count)}, file_);
  }
  if (const uint64_t count = table_.dropped_codes - dropped) {
    report_.warning("scheme.warn_codes_dropped",
                    {std::to_string(count), std::to_string(limits_.max_codes_per_char)}, file_);
  }
  // A supplement without a usable row is no error.
  if (supplement_) return;
  if (table_.accepted_rows == accepted) {
    report_.error("scheme.err_no_rows", {}, file_);
  } else {
    warn_if_codes_are_short();
  }
}

// False when a limit ended the read.
bool Reader::read_rows(std::string_view text) {
  TextRows rows(text);
  TextRow row;
  for (uint64_t count = 1; rows.next(&row); ++count) {
    // `count` starts at 1, so with the default limit row 200,000 is still read and the next one
    // ends the read.
    if (count > limits_.max_rows) {
      too_big(count, limits_.max_rows, " lines");
      return false;
    }
    ++table_.row_count;
    if (!read_row(row)) return false;
  }
  return true;
}

// False only when `apply` meets the limit on codes. A skipped row returns true, so the read goes
// on.
bool Reader::read_row(const TextRow& row) {
  if (row.line.size() > limits_.max_line_bytes) return skip(row, line_too_long);
  const std::vector<std::string_view> fields = split(row.line, '\t');
  char32_t character = 0;
  Reason reason{};
  if (!parse_character(trim_field(fields[0]), &character, &reason)) return skip(row, reason);
  const std::string_view codes = fields.size() > 1 ? trim_field(fields[1]) : std::string_view();
  if (codes.empty()) return skip(row, no_code);
  if (!parse_codes(codes)) return skip(row, bad_code);
  // A missing third column counts as an empty hint.
  if (!apply(character, fields.size() > 2 ? trim_field(fields[2]) : std::string_view())) {
    return false;
  }
  ++table_.accepted_rows;
  return true;
}

// `reason` is meaningful only when this returns false, although it is also set ahead of the last
// check.
bool Reader::parse_character(std::string_view field, char32_t* character, Reason* reason) {
  size_t end = 0;
  const char32_t typed = field.empty() ? 0 : utf8_code_point_at(field, &end);
  // `end` is where the first character stops; anything after it, such as a second character, voids
  // the row.
  if (field.empty() || end != field.size()) {
    *reason = not_one_character;
    return false;
  }
  if (!is_usable(typed)) {
    *reason = bad_code_point;
    return false;
  }
  *character = fold_cjk_compatibility(typed);
  // Counted before the rest of the row is checked, so a row skipped later for its codes still
  // counts here.
  if (*character != typed) ++table_.folded_chars;
  *reason = not_chinese;
  return is_aux_han(*character);
}

// Fills `changes_`. One bad code voids the row.
bool Reader::parse_codes(std::string_view field) {
  changes_.clear();
  const auto max_length = static_cast<size_t>(spec_.max_code_len);
  for (std::string_view code : split(field, ',')) {
    code = trim_field(code);
    // In the data file "-" is a key like others and must be in the alphabet.
    const bool remove = supplement_ && code.starts_with('-');
    if (remove) code.remove_prefix(1);
    const auto is_key = [this](char c) { return alphabet_[static_cast<unsigned char>(c)]; };
    // Empty codes are bad as well, so "ab,,cd" and a lone "-" void the row. The whole code is
    // checked before it is cut, so a wrong key beyond the longest length counts too.
    if (code.empty() || !std::all_of(code.begin(), code.end(), is_key)) return false;
    // With a longest length of 2, "abcd" becomes "ab", and in a supplement "-abcd" takes "ab"
    // away. Codes that become equal by this are merged in `apply`.
    if (code.size() > max_length) {
      code = code.substr(0, max_length);
      ++table_.truncated_codes;
    }
    changes_.push_back({code, remove});
  }
  return true;
}

// False when the table is full.
bool Reader::apply(char32_t character, std::string_view hint) {
  auto found = table_.index.find(character);
  if (found == table_.index.end()) {
    const auto adds = [](const CodeChange& change) { return !change.remove; };
    // Removals alone make no entry for an unknown character. The row still counts as accepted.
    if (std::none_of(changes_.begin(), changes_.end(), adds)) return true;
    // `index` holds positions, not pointers, so growth of `entries` does no harm. Entries are
    // never erased, even when their last code goes, because that would shift the positions.
    found = table_.index.emplace(character, table_.entries.size()).first;
    table_.entries.push_back({character, {}, {}});
  }
  AuxCharsEntry& entry = table_.entries[found->second];
  // Growing by one code at a time takes half of the time of a large table.
  entry.codes.reserve(std::min(entry.codes.size() + changes_.size(), limits_.max_codes_per_char));
  // Order within a row matters. With 16 codes present, the most by default, "-ab,cd" frees a place
  // for "cd", while "cd,-ab" drops "cd" and then removes "ab".
  for (const CodeChange& change : changes_) {
    const auto known = std::find(entry.codes.begin(), entry.codes.end(), change.code);
    if (change.remove) {
      if (known == entry.codes.end()) continue;
      entry.codes.erase(known);
      ++table_.removed_codes;
      --table_.code_count;
    } else if (known != entry.codes.end()) {
      continue;
    } else if (entry.codes.size() >= limits_.max_codes_per_char) {
      ++table_.dropped_codes;
    } else {
      entry.codes.emplace_back(change.code);
      // The code that passes the limit is already in the table when the read ends, and so are the
      // earlier codes of its row.
      if (++table_.code_count > limits_.max_total_codes) {
        too_big(table_.code_count, limits_.max_total_codes, " codes");
        return false;
      }
    }
  }
  // The first hint that isn't empty stays, so a supplement read after the data can add a hint but
  // not replace one.
  if (spec_.hint_column && entry.hint.empty()) entry.hint = hint;
  return true;
}

// Always true: the read goes on with the next row.
bool Reader::skip(const TextRow& row, Reason reason) {
  ++table_.skipped_rows;
  // Every skipped row is counted, but only the first three of each reason are quoted.
  if (++skipped_[reason] <= kExamplesPerReason) {
    // The cut moves back to the start of a character. After one ASCII letter, characters of three
    // bytes put byte 60 inside the twentieth, so the example ends at 58.
    size_t end = std::min(row.line.size(), kExampleBytes);
    while (end < row.line.size() && (row.line[end] & 0xC0) == 0x80) --end;
    examples_[reason] += "; " + std::to_string(row.number) + ": ";
    examples_[reason] += row.line.substr(0, end);
  }
  return true;
}

void Reader::too_big(uint64_t found, uint64_t limit, const char* unit) {
  report_.error("scheme.err_too_big", {std::to_string(found) + unit, std::to_string(limit) + unit},
                file_);
}

// Mostly short codes suggest that the file holds abbreviations, not full codes.
void Reader::warn_if_codes_are_short() {
  const auto max_length = static_cast<size_t>(spec_.max_code_len);
  size_t codes = 0;
  size_t short_codes = 0;
  size_t single = 0;
  for (const AuxCharsEntry& entry : table_.entries) {
    codes += entry.codes.size();
    single += entry.codes.size() == 1;
    for (const std::string& code : entry.codes) short_codes += code.size() < max_length;
  }
  // Warns when more than half of the codes are short and at least one character in twenty has
  // exactly one code. For 100 characters with 200 codes that takes 101 short codes and 5 such
  // characters. With a longest length of 1 no code can be short.
  if (max_length != 1 && short_codes * 2 > codes && single * 20 >= table_.entries.size()) {
    report_.warning("scheme.warn_short_codes", {}, file_);
  }
}

}  // namespace

// The pointer leads into `entries` and may dangle after another read adds a character. The entry
// found can have no codes left.
const AuxCharsEntry* AuxCharsTable::find(char32_t character) const {
  const auto found = index.find(character);
  return found == index.end() ? nullptr : &entries[found->second];
}

bool read_aux_chars(std::string_view text, const AuxCodeSpec& spec, AuxCharsKind kind,
                    AuxCharsTable* table, SchemeReport* report, const AuxCharsLimits& limits) {
  // The report may hold errors from earlier steps, so only a change in their number counts.
  const size_t errors = report->error_count;
  Reader(spec, kind, table, report, limits).read(text);
  return report->error_count == errors;
}

bool check_aux_data_hash(std::string_view text, const AuxCodeSpec& spec, SchemeOrigin origin,
                         SchemeReport* report) {
  if (origin == SchemeOrigin::imported) return true;
  // The digest covers the raw bytes, so even other line ends change it. It is compared as text,
  // hence the manifest must write its hex digits as `sha256_hex` does.
  const std::string found = kolva::platform::sha256_hex(text);
  if (found == spec.data_sha256) return true;
  report->error("scheme.err_hash", {spec.data, spec.data_sha256, found}, spec.data);
  return false;
}

bool is_aux_han(char32_t c) {
  // The unified ideographs that stand among the compatibility ones.
  constexpr char32_t kUnified[] = {0xFA0E, 0xFA0F, 0xFA11, 0xFA13, 0xFA14, 0xFA1F,
                                   0xFA21, 0xFA23, 0xFA24, 0xFA27, 0xFA28, 0xFA29};
  // U+3007, the ideographic zero, stands outside the blocks of ideographs. `kUnified` must stay
  // sorted for the binary search.
  return c == 0x3007 || (c >= 0x3400 && c <= 0x4DBF) || (c >= 0x4E00 && c <= 0x9FFF) ||
         (c >= 0x20000 && c <= 0x2A6DF) || (c >= 0x2A700 && c <= 0x2EE5F) ||
         (c >= 0x30000 && c <= 0x3347F) ||
         std::binary_search(std::begin(kUnified), std::end(kUnified), c);
}

char32_t fold_cjk_compatibility(char32_t c) {
  const auto* found = std::lower_bound(
      std::begin(kCjkCompatibilityFold), std::end(kCjkCompatibilityFold), c,
      [](const std::pair<char32_t, char32_t>& pair, char32_t value) { return pair.first < value; });
  // The search gives the first pair not below `c`, which may belong to a greater character or be
  // the end, so both are checked.
  return found != std::end(kCjkCompatibilityFold) && found->first == c ? found->second : c;
}

}  // namespace mivora
