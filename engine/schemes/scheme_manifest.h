#pragma once

// The scheme.json of a scheme pack: who made it, and either a shuangpin layout or
// an aux-code scheme. Strict about structure and values; unknown keys only warn.

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "engine/schemes/scheme_report.h"

namespace mivora {

enum class SchemeKind : uint8_t { shuangpin = 0, aux_code = 1 };
enum class SchemeOrigin : uint8_t { builtin = 0, imported = 1 };

inline constexpr size_t kSchemeJsonLimit = 262144;  // bytes

// How a syllable without an initial is typed.
enum class ZeroInitialMode : uint8_t {
  explicit_codes = 0,    // only as listed
  double_first = 1,      // aa, ai, a + final
  first_plus_final = 2,  // its first letter + final
  fixed_key = 3,         // one key for all + final
};

// A layout whose every value has passed the reader's checks. Keys are a-z and ";";
// a code has one or two and never begins with ";".
struct ShuangpinSpec {
  std::string alphabet;
  std::map<std::string, char> initials;
  bool has_finals = false;
  std::map<std::string, std::vector<char>> finals;
  ZeroInitialMode zero_mode = ZeroInitialMode::explicit_codes;
  char zero_key = 0;
  bool has_also = false;
  ZeroInitialMode also_mode = ZeroInitialMode::explicit_codes;
  bool keep_literal = false;  // syllables of two letters are also typed as they are
  std::map<std::string, std::vector<std::string>> zero_initials;  // syllable to codes
  bool has_final_aliases = false;
  // initial, final, the finals typed in its place
  std::map<std::string, std::map<std::string, std::vector<std::string>>> final_aliases_by_initial;
  std::map<std::string, std::vector<std::string>> syllables;            // syllable to codes
  std::map<std::string, std::vector<std::string>> expected_collisions;  // code to syllables
  std::string example_text;
  std::string example_keys;
};

struct AuxCodeSpec {
  std::string alphabet;
  int32_t max_code_len = 0;
  std::string data = "chars.tsv";
  std::string data_sha256;
  std::map<std::string, char> root_initial_keys;  // of zh, ch, sh
  std::string match = "prefix";
  std::string suggested_match;  // "last", "any" or empty
  std::string example_zh;
  std::string example_en;
  bool hint_column = false;
};

struct SchemeManifest {
  uint32_t schema_version = 0;
  SchemeKind kind = SchemeKind::shuangpin;
  std::string id;
  std::string name;
  std::string name_en;
  std::string short_name;
  std::string short_name_en;
  std::string version;
  std::string author;
  std::string license;
  std::string source_url;
  std::string description;
  std::string description_en;
  bool has_converted_from = false;
  std::string converted_format;
  std::string converted_file;
  std::string converted_sha256;
  std::string converted_options;  // compact JSON
  ShuangpinSpec shuangpin;
  AuxCodeSpec aux_code;

  const std::string& display_name(bool chinese) const;
  const std::string& menu_name(bool chinese) const;
};

struct SchemeParseOptions {
  SchemeOrigin origin = SchemeOrigin::builtin;
  std::string folder_id;    // the id must equal it, unless it is empty
  std::string fallback_id;  // for a file without an id
};

// True when the text added no error to the report; otherwise the manifest is
// incomplete and must not be used.
bool parse_scheme_manifest(std::string_view text, const SchemeParseOptions& options,
                           SchemeManifest* manifest, SchemeReport* report);

}  // namespace mivora
