#pragma once

#include <cstdint>
#include <string>

namespace mivora {

// A Chinese word of an imported word list.
struct ExtensionWord {
  std::string text;
  std::string code;  // its reading ("ni:hao") for pinyin, its code for wubi
  int32_t weight = 0;
};

}  // namespace mivora
