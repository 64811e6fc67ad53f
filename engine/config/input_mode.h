#pragma once

#include <cstdint>

namespace mivora {

enum class InputMode : int32_t { pinyin = 0, wubi = 1 };

// The gap is a style of former versions, which reads as full pinyin.
enum class PinyinStyle : int32_t { full = 0, shuangpin = 2 };

}  // namespace mivora
