/*
 * Turns control messages into frames and back, and does the same for two payloads of fixed size.
 * Numbers are written and read one by one at fixed offsets, so neither the padding of a struct nor
 * the byte order of the machine gets into a frame. check_control_header() needs just the header
 * and tells how much payload follows, while parse_control_packet() builds on it and wants the
 * whole frame in memory. No state is kept between calls.
 */
#include "protocols/control_frame.h"

#include <cerrno>

#include "platform/little_endian.h"

namespace mivora {

using kolva::platform::append_little;
using kolva::platform::load_little;

bool build_control_packet(ControlMessageType type, const ConfigGeneration& generation,
                          const void* payload, size_t length, std::vector<uint8_t>* packet) {
  if (!packet || length > kControlMaxPayload || (!payload && length > 0)) return false;
  // Built aside and moved over at the end, so a payload that lies inside *packet is still read
  // intact.
  std::vector<uint8_t> bytes;
  bytes.reserve(kControlHeaderSize + length);
  append_little(bytes, kControlMagic);
  append_little(bytes, kControlVersion);
  append_little(bytes, static_cast<uint16_t>(type));
  // The cast sets the width on the wire. A size_t of eight bytes would push epoch and revision
  // four bytes too far; the limit checked above makes the narrowing lossless.
  append_little(bytes, static_cast<uint32_t>(length));
  append_little(bytes, generation.epoch);
  append_little(bytes, generation.revision);
  const auto* begin = static_cast<const uint8_t*>(payload);
  bytes.insert(bytes.end(), begin, begin + length);
  *packet = std::move(bytes);
  return true;
}

bool build_control_packet(ControlMessageType type, const ConfigGeneration& generation,
                          std::string_view payload, std::vector<uint8_t>* packet) {
  return build_control_packet(type, generation, payload.data(), payload.size(), packet);
}

// The length is also set when the result is EOVERFLOW, but not for EILSEQ. 65536 passes and 65537
// doesn't.
int check_control_header(const uint8_t* header, size_t* payload_length) {
  if (load_little<uint32_t>(header) != kControlMagic || load_little<uint16_t>(header + 4) == 0) {
    return EILSEQ;
  }
  *payload_length = load_little<uint32_t>(header + 8);
  return *payload_length > kControlMaxPayload ? EOVERFLOW : 0;
}

bool parse_control_packet(const uint8_t* bytes, size_t size, ControlMessage* message) {
  size_t length = 0;
  // The order matters: the size is checked before the header is read, and the length is known to
  // be within its limit before it is added. Bytes after the payload are refused like missing ones.
  if (!bytes || !message || size < kControlHeaderSize ||
      check_control_header(bytes, &length) != 0 || size != kControlHeaderSize + length) {
    return false;
  }
  message->type = static_cast<ControlMessageType>(load_little<uint16_t>(bytes + 6));
  message->generation.epoch = load_little<uint64_t>(bytes + 12);
  message->generation.revision = load_little<uint64_t>(bytes + 20);
  message->payload.assign(bytes + kControlHeaderSize, bytes + size);
  return true;
}

// The order of these calls is the layout, 4 + 2 + 2 bytes; the decoder's offsets 0, 4 and 6 must
// change along with it.
std::string encode_control_subscribe(const ControlSubscribe& subscribe) {
  std::string payload;
  append_little(payload, subscribe.process_id);
  append_little(payload, subscribe.pointer_size);
  append_little(payload, subscribe.reserved);
  return payload;
}

bool decode_control_subscribe(std::string_view payload, ControlSubscribe* subscribe) {
  if (!subscribe || payload.size() < 8) return false;
  subscribe->process_id = load_little<uint32_t>(payload.data());
  subscribe->pointer_size = load_little<uint16_t>(payload.data() + 4);
  subscribe->reserved = load_little<uint16_t>(payload.data() + 6);
  return true;
}

std::string encode_control_mutation_result(const ControlMutationResult& result) {
  std::string payload;
  append_little(payload, result.succeeded);
  append_little(payload, result.error_code);
  return payload;
}

bool decode_control_mutation_result(std::string_view payload, ControlMutationResult* result) {
  if (!result || payload.size() < 8) return false;
  // Passed on as received, so a value other than 0 and 1 can come out.
  result->succeeded = load_little<uint32_t>(payload.data());
  result->error_code = load_little<uint32_t>(payload.data() + 4);
  return true;
}

}  // namespace mivora
