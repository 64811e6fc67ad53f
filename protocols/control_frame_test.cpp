/*
 * Pins down the bytes of a frame and the points at which one is refused. Frames are built by the
 * code itself, compared with literal hex text or damaged one byte at a time, so a change to the
 * layout fails here even if writer and reader still agree.
 */
#include "protocols/control_frame.h"

#include <gtest/gtest.h>

namespace mivora {
namespace {

// High half first, so the text shows the bytes in the order they have in memory.
std::string hex(const std::vector<uint8_t>& bytes) {
  std::string text;
  for (const uint8_t byte : bytes) {
    text += "0123456789abcdef"[byte >> 4];
    text += "0123456789abcdef"[byte & 15];
  }
  return text;
}

TEST(ControlFrame, WritesTheBytesThatEveryPeerExpects) {
  std::vector<uint8_t> packet;
  ASSERT_TRUE(build_control_packet(ControlMessageType::patchUserConfig, {},
                                   R"({"theme":"moon_dark"})", &packet));
  // 28 bytes of header and 21 of JSON.
  EXPECT_EQ(packet.size(), 49u);
  // The first 12 bytes: magic, version 1, type 4 and the length 0x15, which is 21.
  EXPECT_EQ(hex(packet).substr(0, 24), "474643430100040015000000");

  ASSERT_TRUE(build_control_packet(ControlMessageType::pong, {0x0102030405060708, 9}, "", &packet));
  // The epoch shows its lowest byte, 08, first; the revision 9 follows in the last eight bytes.
  EXPECT_EQ(hex(packet), "47464343010007000000000008070605040302010900000000000000");

  ControlMessage message;
  ASSERT_TRUE(parse_control_packet(packet.data(), packet.size(), &message));
  EXPECT_EQ(message.type, ControlMessageType::pong);
  EXPECT_EQ(message.generation, (ConfigGeneration{0x0102030405060708, 9}));
  EXPECT_EQ(message.payload, "");
}

TEST(ControlFrame, RefusesWhatIsNoWholeFrame) {
  std::vector<uint8_t> good;
  const std::string longest(kControlMaxPayload, 'x');
  ASSERT_TRUE(build_control_packet(ControlMessageType::ping, {}, longest, &good));
  ControlMessage message;
  EXPECT_TRUE(parse_control_packet(good.data(), good.size(), &message));
  EXPECT_EQ(message.payload, longest);
  EXPECT_FALSE(parse_control_packet(good.data(), good.size() - 1, &message));
  EXPECT_FALSE(build_control_packet(ControlMessageType::ping, {}, longest + "x", &good));
  // The refused call above must not have touched `good`, which the cases below damage.
  EXPECT_EQ(good.size(), kControlHeaderSize + longest.size());

  // The length of 65536 is stored as 00 00 01 00, so a 1 at offset 8 makes it 65537, one too many.
  // Version 2 passes, as only 0 is refused.
  struct {
    size_t offset;
    uint8_t byte;
    int error;
  } cases[] = {{0, 'C', EILSEQ}, {4, 0, EILSEQ}, {4, 2, 0}, {8, 1, EOVERFLOW}};
  for (const auto& [offset, byte, error] : cases) {
    std::vector<uint8_t> changed = good;
    changed[offset] = byte;
    size_t length = 0;
    EXPECT_EQ(check_control_header(changed.data(), &length), error) << offset;
  }
}

TEST(ControlFrame, ReadsTheFirstBytesOfLongerPayloads) {
  ControlMutationResult result;
  EXPECT_FALSE(decode_control_mutation_result(std::string(7, '\1'), &result));
  const std::string payload = encode_control_mutation_result({0, 92});
  // 92 is 0x5c and begins at byte 4, behind the four bytes of `succeeded`.
  EXPECT_EQ(payload, std::string("\0\0\0\0\x5c\0\0\0", 8));
  ASSERT_TRUE(decode_control_mutation_result(payload + "more", &result));
  EXPECT_EQ(result.error_code, 92u);
}

}  // namespace
}  // namespace mivora
