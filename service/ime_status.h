#pragma once

// The state of the input method as menus and indicators show it, and the outcome
// of a call on a session.

#include <cstdint>

namespace mivora {

// Bits 5 and 6 hold the pinyin style, bits 7 to 9 the shuangpin layout.
enum StatusFlag : uint32_t {
  kStatusChinese = 0x1,  // and Caps Lock is off
  kStatusCapsLock = 0x2,
  kStatusFullShape = 0x4,
  kStatusChinesePunct = 0x8,
  kStatusEnglishWords = 0x10,
  kStatusPinyinStyleMask = 0x60,
  kStatusLayoutMask = 0x380,
};
inline constexpr uint32_t kStatusPinyinStyleShift = 5;
inline constexpr uint32_t kStatusLayoutShift = 7;
inline constexpr uint32_t kImportedLayout = 7;  // a scheme pack

// Chinese with Chinese punctuation and English words, full pinyin, Xiaohe.
inline constexpr uint32_t kDefaultStatusFlags = 153;

struct ImeStatus {
  uint32_t flags = kDefaultStatusFlags;
  uint32_t input_mode = 0;
  uint64_t revision = 0;  // rises with every change of the others

  bool operator==(const ImeStatus&) const = default;
};

enum class IPCStatus : uint32_t {
  ok = 0,
  invalid_session = 2,
  not_initialized = 100,
  failed = 101,
  stale_candidates = 102,
};

struct StatusResult {
  IPCStatus status = IPCStatus::ok;
  ImeStatus ime_status;
};

}  // namespace mivora
