#pragma once

// The frames of the control channel, on which the settings application and the
// skin tool talk to the running input method.
//
// A frame is a header of 28 bytes and a payload of at most 64 KiB; all numbers are
// little-endian:
//   0  u32  magic, "GFCC"
//   4  u16  version: 1 is written, 0 refused, everything else read
//   6  u16  type
//   8  u32  bytes of the payload
//  12  u64  epoch     } of the settings that the frame speaks of;
//  20  u64  revision  } both 0 in all that a client sends
//
// Error numbers in payloads are those of `wire_errno`.

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace mivora {

inline constexpr uint32_t kControlMagic = 0x43434647;
inline constexpr uint16_t kControlVersion = 1;
inline constexpr size_t kControlHeaderSize = 28;
inline constexpr size_t kControlMaxPayload = 65536;

// A request is answered by the type after it.
enum class ControlMessageType : uint16_t {
  subscribe = 1,          // ControlSubscribe; the current and every newer snapshot follow
  configSnapshot = 2,     // the settings as JSON
  replaceUserConfig = 3,  // JSON that becomes the user's settings
  patchUserConfig = 4,    // a JSON merge patch
  mutationResult = 5,     // ControlMutationResult, the answer to 3 and to 4
  ping = 6,
  pong = 7,
  lexiconRequest = 8,  // JSON from here on
  lexiconResult = 9,
  userBackupRequest = 10,
  userBackupResult = 11,
  wordListRequest = 12,
  wordListResult = 13,
  dataFolderRequest = 14,
  dataFolderResult = 15,
  pluginRequest = 16,
  pluginResult = 17,
};

// Names one published state of the settings. The server draws a new epoch at each
// start; the revision counts from 1. Neither is ever 0.
struct ConfigGeneration {
  uint64_t epoch = 0;
  uint64_t revision = 0;
  bool operator==(const ConfigGeneration&) const = default;
};

struct ControlMessage {
  ControlMessageType type{};  // as received: it may be none of the above
  ConfigGeneration generation;
  std::string payload;
};

struct ControlSubscribe {
  uint32_t process_id = 0;
  uint16_t pointer_size = 8;
  uint16_t reserved = 0;
};

struct ControlMutationResult {
  uint32_t succeeded = 0;
  uint32_t error_code = 0;
};

// False, with `packet` untouched, when the payload is too long.
bool build_control_packet(ControlMessageType type, const ConfigGeneration& generation,
                          const void* payload, size_t length, std::vector<uint8_t>* packet);
bool build_control_packet(ControlMessageType type, const ConfigGeneration& generation,
                          std::string_view payload, std::vector<uint8_t>* packet);

// The errno value that refuses a header (EILSEQ, EOVERFLOW), or 0 and the length of
// its payload. Reads kControlHeaderSize bytes.
int check_control_header(const uint8_t* header, size_t* payload_length);

// Takes exactly one whole frame.
bool parse_control_packet(const uint8_t* bytes, size_t size, ControlMessage* message);

// Both are 8 bytes; what follows them is ignored.
std::string encode_control_subscribe(const ControlSubscribe& subscribe);
bool decode_control_subscribe(std::string_view payload, ControlSubscribe* subscribe);
std::string encode_control_mutation_result(const ControlMutationResult& result);
bool decode_control_mutation_result(std::string_view payload, ControlMutationResult* result);

}  // namespace mivora
