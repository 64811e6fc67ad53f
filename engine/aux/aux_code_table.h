#pragma once

// The shape codes of every character, packed for a look at each candidate of
// each key press. A table is built once and then only read, by any thread; a
// change of scheme or files makes a new one, which replaces the current table.
// Views that a table returns live as long as the table.

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine/candidates/aux_constraint.h"

namespace mivora {

// "components", "wubi", "strokes", "user", or "custom:" with the id of an imported pack.
bool parse_aux_scheme(std::string_view text, AuxScheme* scheme);
std::string_view aux_scheme_name(AuxScheme scheme);

// For `pack` this is a question about the current table.
size_t aux_code_max_length(AuxScheme scheme);

bool parse_aux_match_mode(std::string_view text, AuxMatchMode* mode);

// A candidate's hint with the code behind it, or the code alone where both
// would be too long.
std::string aux_code_hint_with(std::string_view hint, std::string_view code);

// The files that feed a table.
enum class AuxCodeSource {
  components_supplement = 0,
  wubi_supplement = 1,
  strokes_supplement = 2,
  base = 3,
  user = 4,
};

struct AuxMatch {
  bool matched = false;
  char32_t character = 0;  // 0 when no letters were typed
  size_t offset = 0;       // of the character, in bytes of the candidate's text
  size_t length = 0;
  std::string_view code;  // the whole code, of which the letters may be the beginning
  bool exact = false;
  int32_t rank = 0;  // lower first, among the candidates of one query
};

// The texts of the combined data: one file with the codes of the three built-in
// schemes, and the user's supplements.
struct AuxCodeFiles {
  std::string base_text;
  int32_t version = 0;
  std::string user_text;
  std::string components_text;
  std::string wubi_text;
  std::string strokes_text;
  bool base_present = false;
  bool user_present = false;
  bool components_present = false;
  bool wubi_present = false;
  bool strokes_present = false;
};

// The folders that are searched for shape codes; an empty one is left out.
struct AuxPackRoots {
  std::string user_folder;
  std::string data_folder;
  std::string imported_folder;  // one folder a pack, named by its id
};

class AuxCodeTable {
 public:
  static constexpr size_t kSchemes = 5;

  // Codes by character, to be packed.
  class Builder {
   public:
    void add(AuxScheme scheme, char32_t character, std::string code);
    void remove(AuxScheme scheme, char32_t character, std::string_view code);

   private:
    friend void pack_codes(AuxCodeTable* table, Builder* builder);
    std::array<std::unordered_map<char32_t, std::vector<std::string>>, kSchemes> codes_;
  };

  struct Entry {
    uint32_t offset = 0;  // into `pool`
    uint8_t length = 0;
  };

  // The codes of code_points[i] are entries[starts[i]] up to entries[starts[i + 1]].
  struct SchemeCodes {
    std::vector<char32_t> code_points;  // ascending
    std::vector<uint32_t> starts;
    std::vector<Entry> entries;
  };

  struct Source {
    bool present = false;
    uint64_t accepted_lines = 0;
    uint64_t rejected_lines = 0;
  };

  AuxCodeTable();

  // The current table of the process; none until the first one is set.
  static std::shared_ptr<const AuxCodeTable> shared();
  static void set_shared(std::shared_ptr<const AuxCodeTable> table);

  // Null when the combined data has text but no usable row.
  static std::shared_ptr<const AuxCodeTable> parse(const AuxCodeFiles& files);

  // The combined data of the two folders; null when a file cannot be read.
  static std::shared_ptr<const AuxCodeTable> load(const std::string& user_folder,
                                                  const std::string& data_folder);

  // The table of one scheme. Never null: a failure is the table's `error`.
  static std::shared_ptr<const AuxCodeTable> load_scheme(const std::string& scheme_text,
                                                         const AuxPackRoots& roots);

  bool ready(AuxScheme scheme) const;
  bool ready_for(std::string_view scheme_text) const;
  size_t size(AuxScheme scheme) const;
  std::vector<std::string_view> codes(char32_t character, AuxScheme scheme) const;

  // 0 when the letters are a code of the character, 1 when they begin one, else -1.
  int match_character(char32_t character, std::string_view letters, AuxScheme scheme,
                      std::string_view* code) const;
  AuxMatch match(std::string_view text, std::string_view letters, AuxScheme scheme,
                 AuxMatchMode mode) const;

  uint64_t serial = 0;  // differs from that of every other table of the process
  int32_t version = 0;
  std::string name;  // the scheme asked for; empty for the combined data
  AuxScheme scheme = AuxScheme::components;
  std::string error;
  uint64_t max_code_len = 0;
  std::string pool;
  std::array<SchemeCodes, kSchemes> scheme_codes;
  std::array<Source, 5> sources;  // by AuxCodeSource

 private:
  // Until `visit` answers false.
  template <typename Visit>
  void for_each_code(char32_t character, AuxScheme scheme, Visit visit) const;
};

// Moves the builder's codes into the table.
void pack_codes(AuxCodeTable* table, AuxCodeTable::Builder* builder);

// The user's own table, in the user's folder of shape codes.
inline constexpr char kAuxUserFile[] = "aux_user.tsv";

// The user's folder of shape codes, and the usual three folders.
std::string aux_code_directory();
AuxPackRoots default_aux_pack_roots();

// Names of the combined data file, which carry its version.
std::string aux_data_file_name(int32_t version);
bool parse_aux_data_file_name(std::string_view name, int32_t* version);

// The current combined data file of a folder; empty when there is none.
std::string find_aux_data_file(const std::string& folder, int32_t* version);

// The folders that hold a scheme's data, in the order of the search: those to watch.
std::vector<std::string> aux_pack_folders(const std::string& scheme_text,
                                          const AuxPackRoots& roots);

}  // namespace mivora
