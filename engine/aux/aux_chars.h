#pragma once

// The text files that carry shape codes: one Han character a line, then its
// codes. A scheme pack brings one, and the user may add to it or take from it
// with a supplement of the same form:
//
//   character TAB code[,code...] [TAB hint]
//
// In a supplement "-code" takes a code away. Empty lines and lines that begin
// with "#" are skipped. The functions keep no state.

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace mivora {

struct AuxCodeSpec;
struct SchemeReport;
enum class SchemeOrigin : uint8_t;

struct AuxCharsEntry {
  char32_t character = 0;
  std::vector<std::string> codes;
  std::string hint;
};

// What one or several reads gathered. The counters are never reset.
struct AuxCharsTable {
  std::vector<AuxCharsEntry> entries;
  std::unordered_map<char32_t, size_t> index;

  uint64_t code_count = 0;
  uint64_t row_count = 0;
  uint64_t accepted_rows = 0;
  uint64_t skipped_rows = 0;
  uint64_t truncated_codes = 0;
  uint64_t folded_chars = 0;
  uint64_t dropped_codes = 0;
  uint64_t removed_codes = 0;

  const AuxCharsEntry* find(char32_t character) const;
};

enum class AuxCharsKind { data = 0, supplement = 1 };

struct AuxCharsLimits {
  uint64_t max_bytes = 64 << 20;
  uint64_t max_rows = 200'000;
  uint64_t max_line_bytes = 1024;
  uint64_t max_codes_per_char = 16;
  uint64_t max_total_codes = 1'000'000;
};

// Adds the rows of `text` to `table` and every finding to `report`. A bad row is
// skipped with a warning; false means that an error was reported, and rows read
// before it stay in the table.
bool read_aux_chars(std::string_view text, const AuxCodeSpec& spec, AuxCharsKind kind,
                    AuxCharsTable* table, SchemeReport* report, const AuxCharsLimits& limits = {});

// The data of a built-in pack must have the digest that its manifest declares.
bool check_aux_data_hash(std::string_view text, const AuxCodeSpec& spec, SchemeOrigin origin,
                         SchemeReport* report);

// A character that shape codes can belong to.
bool is_aux_han(char32_t code_point);

// The unified ideograph that a compatibility ideograph stands for; any other
// character is returned as it is.
char32_t fold_cjk_compatibility(char32_t code_point);

}  // namespace mivora
