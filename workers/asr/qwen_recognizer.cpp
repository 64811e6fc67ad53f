/*
 * Carries samples through log-mel frames and the encoder to rows of sound, puts a placeholder for
 * each row into a prompt, and lets the decoder write tokens that become text. transcribe() does
 * this once and keeps nothing. For a recording that grows, start() must come first; then every
 * step() reuses the mel cache, the decoder's memory of whole pieces of sound and, except in the
 * last pass, most tokens of the pass before. The decoder's memory is good only as long as its
 * length, its number of pieces and its loudest value belong together.
 */
#include "workers/asr/qwen_recognizer.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <exception>
#include <vector>

#include "platform/files.h"
#include "platform/json.h"
#include "platform/little_endian.h"
#include "vexa/onnx_runtime.h"
#include "vexa/session.h"
#include "vexa/sound/log_mel.h"
#include "workers/asr/qwen_decoder.h"
#include "workers/asr/qwen_text.h"

namespace mivora::voice {
namespace {

using Tokens = std::vector<int64_t>;

constexpr uint64_t kMaxDataFile = 64 << 20;
constexpr size_t kLeastTokens = 151'936;
constexpr size_t kChunkFrames = 800;  // 8 s: the encoder hears each such piece on its own
// Rows that one such piece is reckoned to give. step() finds the end of the cached sound with it,
// so it must match what the encoder puts out.
constexpr size_t kChunkTokens = 104;

// Always false, so that a caller can report and return in one line. `error` may be null.
bool fail(std::string* error, std::string message) {
  if (error) *error = std::move(message);
  return false;
}

bool is_forced(Language language) {
  return language == Language::Chinese || language == Language::English ||
         language == Language::Cantonese;
}

struct Config {
  Tokens prefix;
  Tokens suffix;
  int64_t audio_pad = 0;
  Tokens ends;
  std::array<Tokens, 3> languages;  // Chinese, English, Cantonese
};

// The check comes first because get() alone would quietly turn 1.5 into 1.
int64_t read_integer(const nlohmann::json& value) {
  if (!value.is_number_integer()) throw std::invalid_argument("not an integer");
  return value.get<int64_t>();
}

Tokens read_tokens(const nlohmann::json& value) {
  if (!value.is_array()) throw std::invalid_argument("not an array");
  Tokens tokens;
  for (const auto& token : value) tokens.push_back(read_integer(token));
  return tokens;
}

bool read_config(const std::string& file, Config* config, std::string* error) {
  std::string text;
  kolva::platform::read_file(file, kMaxDataFile, &text);
  nlohmann::json json;
  try {
    json = nlohmann::json::parse(text);
  } catch (const std::exception& problem) {
    return fail(error, problem.what());
  }
  // at() throws for a missing key, so missing and ill-typed values end in the same message. The
  // config may be half filled by then; load() throws it away with the rest.
  try {
    config->prefix = read_tokens(json.at("prefix"));
    config->suffix = read_tokens(json.at("suffix"));
    config->audio_pad = read_integer(json.at("audio_pad"));
    config->ends = read_tokens(json.at("eos"));
    const auto& languages = json.at("languages");
    config->languages = {read_tokens(languages.at("zh")), read_tokens(languages.at("en")),
                         read_tokens(languages.at("yue"))};
  } catch (const std::exception&) {
    return fail(error, "bad qwen3-asr.json");
  }
  return true;
}

bool read_filters(const std::string& file, std::vector<float>* filters) {
  constexpr size_t kCount = kLogMelBins * kLogMelWeights;
  std::string bytes;
  if (!kolva::platform::read_file(file, kMaxDataFile, &bytes) ||
      bytes.size() < kCount * sizeof(float)) {
    return false;
  }
  for (size_t i = 0; i < kCount; ++i) {
    filters->push_back(kolva::platform::load_little<float>(&bytes[i * sizeof(float)]));
  }
  return true;
}

// Eight a second and some more, so that a model that is stuck comes to an end.
size_t most_tokens(size_t samples) { return 24 + 8 * std::min<size_t>(samples / kSampleRate, 61); }

}  // namespace

// The loaded model and the state of one recording. load() replaces both together.
struct QwenRecognizer::Impl {
  std::unique_ptr<vexa::Session> encoder;
  std::unique_ptr<QwenDecoder> decoder;
  std::vector<float> filters;
  QwenTokens tokens;
  Config config;

  // Of the recording that is going on.
  Language language = Language::Automatic;
  Tokens written;  // by the last pass
  MelCache heard;
  // write() sets the length and the tensors, step() the pieces and the loudest value.
  KvCache kv;

  // A decoder with an unpaired input still loads; the error comes when there is sound to work on.
  bool ready(std::string* error) const {
    const std::string& unpaired = decoder->unpaired_input();
    return unpaired.empty() || fail(error, "decoder input without output: " + unpaired);
  }
  std::vector<float> encode(const LogMel& mel, size_t first) const;
  Tokens prompt(bool from_start, size_t sounds, Language spoken,
                std::span<const int64_t> kept) const;
};

// What the sound from frame `first` on means to the decoder, a row a position.
std::vector<float> QwenRecognizer::Impl::encode(const LogMel& mel, size_t first) const {
  // `first` must lie below mel.valid, or the lengths would wrap around; step() sees to that.
  const size_t frames = mel.padded - first;
  std::vector<float> rest;
  rest.reserve(frames * kLogMelBins);
  // The values lie bin by bin, each `padded` frames long, so the end of every row is copied by
  // itself. With 1000 frames and `first` 800, each bin keeps 200.
  for (size_t bin = 0; bin < kLogMelBins; ++bin) {
    const auto row = mel.values.begin() + static_cast<ptrdiff_t>(bin * mel.padded);
    rest.insert(rest.end(), row + static_cast<ptrdiff_t>(first),
                row + static_cast<ptrdiff_t>(mel.padded));
  }
  const std::array length{static_cast<int64_t>(mel.valid - first)};
  vexa::Inputs inputs;
  inputs.add("mel", rest, {1, int64_t{kLogMelBins}, static_cast<int64_t>(frames)});
  inputs.add("mel_len", length, {1});
  const vexa::Outputs outputs = encoder->run(inputs, {"audio"});
  const vexa::Shape shape = outputs.shape(0);
  const std::span<const float> rows = outputs.floats(0);
  // An empty result stands for a shape that the decoder cannot take; the callers turn it into an
  // error.
  if (shape.size() != 2 || shape[1] != kEmbeddingWidth || rows.empty()) return {};
  return {rows.begin(), rows.end()};
}

Tokens QwenRecognizer::Impl::prompt(bool from_start, size_t sounds, Language spoken,
                                    std::span<const int64_t> kept) const {
  Tokens prompt;
  // Left out when the decoder's cache already begins with it.
  if (from_start) prompt = config.prefix;
  // One placeholder for each row of sound, so `sounds` must be the number of rows that go to the
  // decoder with this prompt.
  prompt.insert(prompt.end(), sounds, config.audio_pad);
  prompt.insert(prompt.end(), config.suffix.begin(), config.suffix.end());
  if (is_forced(spoken)) {
    // Automatic has no entry, so the values of the enum from 1 on must follow the order of the
    // array.
    const Tokens& forced = config.languages[static_cast<size_t>(spoken) - 1];
    prompt.insert(prompt.end(), forced.begin(), forced.end());
  }
  // Last, as if the decoder had just written them: it goes on from there and does not give them
  // back.
  prompt.insert(prompt.end(), kept.begin(), kept.end());
  return prompt;
}

QwenRecognizer::QwenRecognizer() = default;
// Stands here because unique_ptr needs the whole Impl to delete it.
QwenRecognizer::~QwenRecognizer() = default;

bool QwenRecognizer::load(const QwenFiles& files, int threads, std::string* error) {
  // The old model goes first, which frees its memory before the new one is opened and leaves none
  // after a failure.
  impl_.reset();
  if (!vexa::load_onnx_runtime()) return fail(error, "onnxruntime.dll not found");
  auto made = std::make_unique<Impl>();
  std::string text;
  if (!kolva::platform::read_file(files.tokens, kMaxDataFile, &text)) {
    return fail(error, "cannot read the tokens");
  }
  if (!parse_qwen_tokens(text, &made->tokens)) return fail(error, "bad tokens line");
  if (made->tokens.bytes.size() < kLeastTokens) return fail(error, "too few tokens");
  if (!read_filters(files.mel, &made->filters)) return fail(error, "cannot read the mel filters");
  if (!read_config(files.config, &made->config, error)) return false;
  try {
    made->encoder = vexa::cpu_session(files.encoder, {.threads = threads, .arena = false});
    made->decoder = std::make_unique<QwenDecoder>(files.decoder, threads);
  } catch (const std::exception& problem) {
    return fail(error, std::string("onnxruntime: ") + problem.what());
  }
  if (!made->decoder->fits()) return fail(error, "not a Qwen3-ASR decoder");
  // Only a model that passed every check gets here, so loaded() never tells of a half-made one.
  impl_ = std::move(made);
  return true;
}

bool QwenRecognizer::transcribe(std::span<const float> samples, Language language,
                                std::string* text, std::string* error) {
  text->clear();
  if (!impl_) return fail(error, "model not loaded");
  if (samples.empty()) return true;
  if (!impl_->ready(error)) return false;
  try {
    const std::vector<float> audio = impl_->encode(log_mel(samples, impl_->filters), 0);
    if (audio.empty()) return fail(error, "unexpected encoder output");
    const Tokens prompt = impl_->prompt(true, audio.size() / kEmbeddingWidth, language, {});
    // 10 s of sound may give 24 + 80 = 104 tokens; from 61 s on the limit stays at 512.
    const Tokens tokens = impl_->decoder->write(prompt, audio, impl_->config.ends,
                                                most_tokens(samples.size()), nullptr, 0);
    *text = text_of(bytes_of(impl_->tokens, tokens), is_forced(language));
  } catch (const std::exception& problem) {
    return fail(error, std::string("onnxruntime: ") + problem.what());
  }
  return true;
}

void QwenRecognizer::start(Language language) {
  if (!impl_) return;
  impl_->language = language;
  impl_->written.clear();
  // Without this the next recording would go on from the frames, the memory and the tokens of the
  // last one.
  impl_->heard = {};
  impl_->kv.clear();
}

bool QwenRecognizer::partial(std::span<const float> samples, std::string* text,
                             std::string* error) {
  return step(samples, false, text, error);
}

bool QwenRecognizer::finish(std::span<const float> samples, std::string* text, std::string* error) {
  return step(samples, true, text, error);
}

// One pass over all samples so far. The last pass drops the earlier tokens and writes the whole
// text anew, but still uses the decoder's memory of the sound.
bool QwenRecognizer::step(std::span<const float> samples, bool last, std::string* text,
                          std::string* error) {
  constexpr size_t kKeepFrom = size_t{4} * kSampleRate;
  text->clear();
  if (!impl_) return fail(error, "model not loaded");
  if (samples.empty()) return true;
  Impl& own = *impl_;
  if (!own.ready(error)) return false;
  Tokens written;
  if (!last && samples.size() >= kKeepFrom) {
    // A copy, so that a pass that fails leaves the tokens of the one before as they were.
    written = own.written;
    written.resize(tokens_to_keep(own.tokens, written));
  }
  try {
    const LogMel mel = log_mel(samples, own.filters, &own.heard);
    // The values depend on the loudest moment so far.
    if (own.kv.chunks > 0 && (mel.loudest != own.kv.loudest ||
                              static_cast<size_t>(own.kv.chunks) * kChunkFrames >= mel.valid)) {
      own.kv.clear();
    }
    const std::vector<float> audio =
        own.encode(mel, static_cast<size_t>(own.kv.chunks) * kChunkFrames);
    if (audio.empty()) return fail(error, "unexpected encoder output");

    const Tokens prompt =
        own.prompt(own.kv.length == 0, audio.size() / kEmbeddingWidth, own.language, written);
    // Only pieces that are whole in both counts are stored: with 2000 valid and 1700 settled
    // frames these are 1700 / 800 = 2. With a prefix of 9 tokens, `store` is then 2 * 104 + 9 =
    // 217 positions. Without a new piece it is 0, and the cache stays.
    const auto chunks = static_cast<int64_t>(std::min(mel.valid, mel.settled) / kChunkFrames);
    const auto store = chunks > own.kv.chunks ? chunks * int64_t{kChunkTokens} +
                                                    static_cast<int64_t>(own.config.prefix.size())
                                              : 0;
    const Tokens tokens = own.decoder->write(prompt, audio, own.config.ends,
                                             most_tokens(samples.size()), &own.kv, store);
    // `store` is above the old length, so the two are equal only when write() has really filled
    // the cache.
    if (store > 0 && own.kv.length == store) {
      own.kv.chunks = chunks;
      own.kv.loudest = mel.loudest;
    }
    written.insert(written.end(), tokens.begin(), tokens.end());
  } catch (const std::exception& problem) {
    // The failure may have come while the cache was being filled, so it cannot be relied on.
    own.kv.clear();
    return fail(error, std::string("onnxruntime: ") + problem.what());
  }
  own.written = std::move(written);
  *text = text_of(bytes_of(own.tokens, own.written), is_forced(own.language));
  return true;
}

}  // namespace mivora::voice
