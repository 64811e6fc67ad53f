#pragma once

// The pictures that one skin.json names. Each is checked once, however often it is
// named, and before anything decodes it.

#include <cstdint>
#include <map>
#include <string>

#include "engine/skins/skin_package.h"

namespace mivora {

class SkinImages {
 public:
  struct Entry {
    bool ok = false;
    SkinImage image;  // at scale 1
    std::string zh;   // why not
    std::string en;
  };

  // `folder` ends in "/". With `check_contents` the whole of each file is checked,
  // else only its header.
  SkinImages(std::string folder, bool check_contents)
      : folder_(std::move(folder)), check_contents_(check_contents) {}

  const Entry& find(const std::string& src);

  // Of those that are ok.
  size_t count() const;
  uint64_t decoded_bytes() const;
  // Changes when one of them is replaced or touched; empty when there is none.
  std::string signature(const std::string& id) const;

 private:
  Entry check(const std::string& src) const;

  std::string folder_;
  bool check_contents_;
  std::map<std::string, Entry> entries_;
};

}  // namespace mivora
