#pragma once

// The u mode: characters found by their strokes (h s p n z) or by the codes of
// their parts. The table is parsed once from a text of six columns:
//
//   character TAB strokes,.. TAB toned readings,.. TAB codes as a part,.. TAB weight TAB parts;..
//
// where the parts of one way to take the character apart are separated by
// spaces. Once published a table never changes; any thread may use it.

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine/uv/uv_candidate.h"

namespace mivora {

class UModeTable {
 public:
  struct Entry {
    std::string_view character;
    std::string_view strokes;
    std::string_view readings;
    std::string_view codes;
    int32_t weight = 0;
  };

  // A piece of the typed letters.
  struct Token {
    std::string_view text;
    bool strokes = false;  // the part's strokes, not one of its codes
    bool open = false;     // the last piece, which may be unfinished
  };

  UModeTable() = default;
  UModeTable(const UModeTable&) = delete;  // entries point into `text_`
  UModeTable& operator=(const UModeTable&) = delete;

  // The table of the process, read from the data folder at first use; null when
  // that failed. Setting one before the first use leaves the file unread.
  static std::shared_ptr<const UModeTable> shared();
  static void set_shared(std::shared_ptr<const UModeTable> table);

  bool load(const std::string& path);
  bool parse(std::string text);

  // Positions in entries(), best first.
  std::vector<size_t> lookup(std::string_view code, size_t max_count) const;
  std::vector<size_t> lookup_strokes(std::string_view code, size_t max_count) const;
  std::vector<size_t> lookup_parts(std::string_view code, size_t max_count) const;

  const std::vector<Entry>& entries() const { return entries_; }

 private:
  // One way to take a character apart: `count` parts from `start` in `parts_`.
  struct Way {
    uint32_t first_part = 0;
    uint32_t entry = 0;
    uint32_t start = 0;
    uint32_t count = 0;
  };

  void add_ways(uint32_t entry, std::string_view ways,
                const std::unordered_map<std::string_view, uint32_t>& characters);
  bool part_matches(size_t part, const Token& token) const;
  std::vector<Way> ways_beginning_with(const Token& token) const;

  std::string text_;
  std::vector<Entry> entries_;
  std::vector<Way> ways_;                     // by first part
  std::vector<uint32_t> parts_;               // positions in `entries_`
  std::vector<std::string_view> part_codes_;  // of all that are a part of something, sorted
};

// The candidates for the letters behind "u".
std::vector<UvCandidate> u_mode_candidates(const UModeTable& table, std::string_view code,
                                           size_t max_count);

}  // namespace mivora
