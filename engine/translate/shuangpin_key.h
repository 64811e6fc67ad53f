#pragma once

// The syllables of a shuangpin segmentation as the dictionary and the user's
// stores know them.

#include <string>
#include <vector>

namespace mivora::pinyin_internal {

struct ShuangpinKey {
  std::string key;   // "ni:hao"
  std::string code;  // "nihao"
};

ShuangpinKey shuangpin_key(const std::vector<std::string>& syllables);

}  // namespace mivora::pinyin_internal
