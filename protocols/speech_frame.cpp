/*
 * Turns the speech worker's requests and answers into bytes and back. The writers append numbers
 * and length-prefixed fields to a string; the parsers take them off in the same order through a
 * Reader. It remembers the first failure, so a parser needs to ask only once, at the end, whether
 * all went well. Header and payload are made and parsed apart, and a payload parser that returns
 * false may already have filled part of its output.
 */
#include "protocols/speech_frame.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "platform/little_endian.h"

namespace mivora::voice {

// Matches exactly, case included; any other text, also an empty one, means Automatic.
Language parse_language(std::string_view text) {
  if (text == "zh") return Language::Chinese;
  if (text == "en") return Language::English;
  if (text == "yue") return Language::Cantonese;
  return Language::Automatic;
}

}  // namespace mivora::voice

namespace kolva::asr {
namespace {

using platform::append_little;
using platform::load_little;

constexpr std::string_view kMagic = "KVAW";
constexpr uint16_t kVersion = 1;
// These two limits are applied by parse_load; load_payload writes whatever it is given.
constexpr uint32_t kMaxPaths = 8;
constexpr uint32_t kMaxPathBytes = 4096;

void append_text(std::string& out, std::string_view text) {
  append_little<uint32_t>(out, static_cast<uint32_t>(text.size()));
  out += text;
}

void append_samples(std::string& out, std::span<const float> samples) {
  append_little<uint32_t>(out, static_cast<uint32_t>(samples.size()));
  // Here a float in memory already has the byte order of the message, so the samples go in as one
  // block.
  if constexpr (std::endian::native == std::endian::little) {
    out.append(reinterpret_cast<const char*>(samples.data()), samples.size_bytes());
  } else {
    for (const float sample : samples) append_little(out, sample);
  }
}

// Takes values off the front; once one doesn't fit, the rest fail too.
class Reader {
 public:
  explicit Reader(std::string_view bytes) : bytes_(bytes) {}

  template <typename T>
  T number() {
    // A failed read gives zero, so a caller may carry on with the value but must not rely on it
    // until finished() agrees.
    if (!ok_ || bytes_.size() < sizeof(T)) return fail(), T{};
    const T value = load_little<T>(bytes_.data());
    bytes_.remove_prefix(sizeof(T));
    return value;
  }

  std::string string(uint32_t cap) {
    const auto length = number<uint32_t>();
    // Both limits are checked before the copy, so a length that claims more than is there reserves
    // no memory.
    if (!ok_ || length > cap || length > bytes_.size()) return fail(), std::string();
    std::string text(bytes_.substr(0, length));
    bytes_.remove_prefix(length);
    return text;
  }

  // All that is left.
  std::vector<float> samples() {
    const auto count = number<uint32_t>();
    // With 8 bytes left only a count of 2 passes; 9 bytes fail on the remainder. The vector is
    // therefore never larger than what came in.
    if (!ok_ || bytes_.size() % sizeof(float) != 0 || count != bytes_.size() / sizeof(float)) {
      return fail(), std::vector<float>();
    }
    std::vector<float> out(count);
    if constexpr (std::endian::native == std::endian::little) {
      if (count > 0) std::memcpy(out.data(), bytes_.data(), bytes_.size());
    } else {
      for (size_t i = 0; i < count; ++i) out[i] = load_little<float>(&bytes_[i * sizeof(float)]);
    }
    bytes_ = {};
    return out;
  }

  bool finished() const { return ok_ && bytes_.empty(); }

 private:
  void fail() {
    // The flag is needed beside the emptied view: without it finished() would take a failed reader
    // for one that was read to its end.
    ok_ = false;
    bytes_ = {};
  }
  std::string_view bytes_;
  bool ok_ = true;
};

}  // namespace

std::array<char, kHeaderSize> header_bytes(const Header& header) {
  // 4 + 2 + 2 + 4 + 4 bytes fill all 16 of `out`, which starts uninitialised. The width of each
  // number comes from the type of its argument, so changing a field's type changes the format.
  std::string bytes(kMagic);
  append_little(bytes, kVersion);
  append_little(bytes, header.kind);
  append_little(bytes, header.id);
  append_little(bytes, header.length);
  std::array<char, kHeaderSize> out;
  std::copy(bytes.begin(), bytes.end(), out.begin());
  return out;
}

bool parse_header(const std::array<char, kHeaderSize>& bytes, Header* header) {
  if (std::string_view(bytes.data(), kMagic.size()) != kMagic) return false;
  // The header is written only after magic and version have matched.
  if (load_little<uint16_t>(&bytes[4]) != kVersion) return false;
  header->kind = load_little<uint16_t>(&bytes[6]);
  header->id = load_little<uint32_t>(&bytes[8]);
  header->length = load_little<uint32_t>(&bytes[12]);
  return true;
}

std::string load_payload(const LoadRequest& request) {
  std::string out;
  append_little(out, request.model);
  append_little(out, request.threads);
  append_little(out, request.device);
  append_little(out, static_cast<uint32_t>(request.paths.size()));
  for (const std::string& path : request.paths) append_text(out, path);
  return out;
}

std::string transcribe_payload(uint32_t language, bool itn, std::span<const float> samples) {
  std::string out;
  // 12 bytes for the language, the flag and the count.
  out.reserve(12 + samples.size_bytes());
  append_little(out, language);
  append_little<uint32_t>(out, itn ? 1 : 0);
  append_samples(out, samples);
  return out;
}

std::string start_payload(uint32_t language) {
  std::string out;
  append_little(out, language);
  return out;
}

std::string samples_payload(std::span<const float> samples) {
  std::string out;
  out.reserve(4 + samples.size_bytes());
  append_samples(out, samples);
  return out;
}

bool parse_load(std::string_view payload, LoadRequest* request) {
  Reader reader(payload);
  request->model = reader.number<uint32_t>();
  request->threads = reader.number<int32_t>();
  request->device = reader.number<int32_t>();
  const auto count = reader.number<uint32_t>();
  // Ends a huge count before the loop. A count that could not be read is 0, skips the loop and
  // fails in finished().
  if (count > kMaxPaths) return false;
  request->paths.clear();
  for (uint32_t i = 0; i < count; ++i) request->paths.push_back(reader.string(kMaxPathBytes));
  return reader.finished();
}

bool parse_speech(Kind kind, std::string_view payload, SpeechRequest* request) {
  Reader reader(payload);
  // Fields that the kind does not carry keep the caller's values. The language is passed on as a
  // number, without a check against Language.
  if (kind == Kind::transcribe || kind == Kind::start)
    request->language = reader.number<uint32_t>();
  if (kind == Kind::transcribe) request->itn = reader.number<uint32_t>() != 0;
  if (kind != Kind::start) request->samples = reader.samples();
  return reader.finished();
}

std::string reply_payload(const Result& result) {
  constexpr size_t kFixedBytes = 9;
  // The replacement takes 9 + 20 = 29 bytes, so the function calls itself at most once.
  if (kFixedBytes + result.text.size() + result.error.size() > kMaxReplyBytes) {
    return reply_payload({false, "", "the text is too long"});
  }
  std::string out;
  append_little<uint8_t>(out, result.ok ? 1 : 0);
  append_text(out, result.text);
  append_text(out, result.error);
  return out;
}

bool parse_reply(std::string_view payload, Result* result) {
  Reader reader(payload);
  const auto ok = reader.number<uint8_t>();
  result->text = reader.string(kMaxReplyBytes);
  result->error = reader.string(kMaxReplyBytes);
  result->ok = ok == 1;
  // An ok byte above 1 is refused, though the result has been filled by then.
  return ok <= 1 && reader.finished();
}

}  // namespace kolva::asr
