#pragma once

// Which entries of the wubi dictionary to offer for one to four typed letters,
// in the order to offer them.
//
// The file, all numbers little-endian and unsigned, 4 bytes each:
//   0  "MVWIDX" 01 00
//   8  version, 1
//  12  header size, 48
//  16  file size
//  20  entry count of the dictionary
//  24  bucket count
//  28  count of entry numbers
//  32  where the buckets begin, 48
//  36  where the entry numbers begin
//  40  4
//  44  0
// A bucket: packed code, its first entry number's place, how many. Buckets stand
// in the order of their codes and share out the entry numbers without a gap.

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace mivora {

struct WubiPrefixMatch {
  const uint32_t* entries = nullptr;  // valid while the index stays loaded
  uint32_t count = 0;
};

class WubiPrefixIndex {
 public:
  bool load(const std::string& path, uint32_t dictionary_entry_count);
  void unload();
  bool loaded() const { return !words_.empty(); }

  // False for anything but one to four letters a-z, and for an unknown code.
  bool find(std::string_view code, WubiPrefixMatch* match) const;

  // Five bits a letter, a = 1, the first letter highest; 0 for what is no code.
  static uint32_t pack(std::string_view code);

 private:
  bool check(uint32_t dictionary_entry_count) const;

  std::vector<uint32_t> words_;  // the whole file
};

}  // namespace mivora
