#pragma once

// What the speech worker is asked and answers, as bytes. A message is a header of 16
// bytes and a payload; numbers are little-endian. The client sends the next request
// once the last one is answered; a worker that reads anything else ends.
//
//   header   "KVAW", u16 version 1, u16 kind, u32 id, u32 payload length
//   load     u32 model, i32 threads, i32 device, u32 count, count × (u32 length, path)
//   transcribe   u32 language, u32 written form, u32 count, count × f32
//   start        u32 language
//   partial, finish   u32 count, count × f32: the whole recording so far
//   answer   kind with the top bit set, the same id; u8 ok, u32 length, text,
//            u32 length, error

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace mivora::voice {

enum class Language : uint32_t { Automatic = 0, Chinese = 1, English = 2, Cantonese = 3 };

// From the setting `voice.language`.
Language parse_language(std::string_view text);

inline constexpr int kSampleRate = 16'000;

}  // namespace mivora::voice

namespace kolva::asr {

inline constexpr size_t kHeaderSize = 16;
inline constexpr uint32_t kMaxRequestBytes = 64 << 20;
inline constexpr uint32_t kMaxReplyBytes = 1 << 20;
inline constexpr uint16_t kReplyBit = 0x8000;

enum class Kind : uint16_t { load = 1, transcribe = 2, start = 3, partial = 4, finish = 5 };

enum class Model : uint32_t { SenseVoice = 0, Qwen3Asr = 1 };

struct Header {
  uint16_t kind = 0;
  uint32_t id = 0;
  uint32_t length = 0;
};
std::array<char, kHeaderSize> header_bytes(const Header& header);
// False for another magic or version.
bool parse_header(const std::array<char, kHeaderSize>& bytes, Header* header);

struct LoadRequest {
  uint32_t model = 0;
  int32_t threads = 1;  // for one run of the model
  int32_t device = -1;  // negative: the processor
  std::vector<std::string> paths;
};

struct SpeechRequest {
  uint32_t language = 0;
  bool itn = false;  // numbers and marks in their written form
  std::vector<float> samples;
};

std::string load_payload(const LoadRequest& request);
std::string transcribe_payload(uint32_t language, bool itn, std::span<const float> samples);
std::string start_payload(uint32_t language);
std::string samples_payload(std::span<const float> samples);

// False when the payload is not exactly one request of its kind.
bool parse_load(std::string_view payload, LoadRequest* request);
bool parse_speech(Kind kind, std::string_view payload, SpeechRequest* request);

struct Result {
  bool ok = false;
  std::string text;
  std::string error;
};

// A text that would not fit becomes an error.
std::string reply_payload(const Result& result);
bool parse_reply(std::string_view payload, Result* result);

}  // namespace kolva::asr
