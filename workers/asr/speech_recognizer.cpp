/*
 * Turns a recording into text through stacked features, one run of the model and the best token of
 * each frame. Loading reads the token list, opens the model and takes scaling values and ids from
 * its metadata. Metadata that cannot be read falls back to a default or an empty list, and the
 * result is checked as a whole before the model is kept. Transcription relies on those checks when
 * it scales the features by column.
 */
#include "workers/asr/speech_recognizer.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <exception>
#include <vector>

#include "platform/files.h"
#include "platform/text_lines.h"
#include "vexa/onnx_runtime.h"
#include "vexa/session.h"
#include "vexa/sound/features.h"

namespace mivora::voice {
namespace {

constexpr uint64_t kMaxTokensFile = 64 << 20;
constexpr uint32_t kHighestToken = 1'000'000;

// Returns false in every case, so a caller can report and leave in one statement. A null error is
// allowed.
bool fail(std::string* error, std::string message) {
  if (error) *error = std::move(message);
  return false;
}

template <typename Number>
bool read_number(std::string_view text, Number* value) {
  // from_chars does not skip blanks itself. Text of blanks only finds no position, and the minimum
  // then removes all of it.
  text.remove_prefix(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
  // Characters after the number are ignored, so "1x" gives 1. On failure the value keeps what it
  // held.
  return std::from_chars(text.data(), text.data() + text.size(), *value).ec == std::errc();
}

int32_t metadata_int(const vexa::Session& session, const char* key, int32_t otherwise) {
  // Relies on a failed read leaving the default untouched.
  read_number(session.metadata(key), &otherwise);
  return otherwise;
}

// Separated by commas; nothing at all when one of them is no number.
std::vector<float> metadata_floats(const vexa::Session& session, const char* key) {
  const std::string text = session.metadata(key);
  std::vector<float> values;
  // The bound includes the end, so a trailing comma yields an empty last piece and with it an
  // empty result. For "1,2" the pieces start at 0 and 2, and the next start, 4, ends the loop.
  for (size_t at = 0; at <= text.size();) {
    const size_t comma = std::min(text.find(',', at), text.size());
    float value = 0;
    if (!read_number(std::string_view(text).substr(at, comma - at), &value)) return {};
    values.push_back(value);
    at = comma + 1;
  }
  return values;
}

}  // namespace

struct SpeechRecognizer::Impl {
  std::unique_ptr<vexa::Session> session;
  std::vector<float> neg_mean;
  std::vector<float> inv_stddev;
  std::vector<std::string> tokens;
  // These ids hold unless the model's metadata brings its own.
  int32_t lang_auto = 0;
  int32_t lang_zh = 3;
  int32_t lang_en = 4;
  int32_t lang_yue = 7;
  int32_t with_itn = 14;
  int32_t without_itn = 15;

  // Transcription indexes both scaling lists by column, so they must have exactly the stacked
  // width. A missing vocabulary size counts as 1, which still refuses an empty token list.
  bool fits() const {
    return session->metadata("model_type") == "sense_voice_ctc" &&
           metadata_int(*session, "lfr_window_size", 0) == kStackedFrames &&
           metadata_int(*session, "lfr_window_shift", 0) == kStackedStep &&
           neg_mean.size() == kStackedWidth && inv_stddev.size() == kStackedWidth &&
           metadata_int(*session, "vocab_size", 1) <= static_cast<int64_t>(tokens.size());
  }

  int32_t language_id(Language language) const {
    switch (language) {
      case Language::Chinese:
        return lang_zh;
      case Language::English:
        return lang_en;
      case Language::Cantonese:
        return lang_yue;
      default:
        return lang_auto;
    }
  }
};

SpeechRecognizer::SpeechRecognizer() = default;
SpeechRecognizer::~SpeechRecognizer() = default;

std::vector<std::string> parse_sense_tokens(std::string_view text) {
  std::vector<std::string> tokens;
  for (std::string_view line; kolva::platform::next_line(&text, &line);) {
    if (line.ends_with('\r')) line.remove_suffix(1);
    // The last space separates the number, so the token itself may contain spaces.
    const size_t space = line.rfind(' ');
    int32_t id = 0;
    if (space == line.npos || space == 0 || !read_number(line.substr(space + 1), &id)) continue;
    // The cast turns a negative number into a huge one, -1 into 4,294,967,295, so one comparison
    // refuses both ends. It also limits how far the list can grow.
    if (static_cast<uint32_t>(id) > kHighestToken) continue;
    const auto index = static_cast<size_t>(id);
    // Numbers that are skipped stay as empty texts, and a number that comes twice keeps its last
    // text.
    if (tokens.size() <= index) tokens.resize(index + 1);
    tokens[index] = line.substr(0, space);
  }
  return tokens;
}

bool SpeechRecognizer::load(const std::string& model, const std::string& tokens, int device,
                            int threads, std::string* error) {
  // Dropped first, so that every return below but the last leaves no model loaded.
  impl_.reset();
  if (!vexa::load_onnx_runtime()) return fail(error, "onnxruntime.dll not found");
  std::string text;
  if (!kolva::platform::read_file(tokens, kMaxTokensFile, &text)) {
    return fail(error, "cannot read tokens.txt");
  }
  if (device >= 0) return fail(error, "no graphics card support on this system");
  auto made = std::make_unique<Impl>();
  made->tokens = parse_sense_tokens(text);
  try {
    made->session = vexa::cpu_session(model, {.threads = threads});
    const vexa::Session& session = *made->session;
    made->neg_mean = metadata_floats(session, "neg_mean");
    made->inv_stddev = metadata_floats(session, "inv_stddev");
    for (const auto& [key, id] : {std::pair{"lang_auto", &made->lang_auto},
                                  {"lang_zh", &made->lang_zh},
                                  {"lang_en", &made->lang_en},
                                  {"lang_yue", &made->lang_yue},
                                  {"with_itn", &made->with_itn},
                                  {"without_itn", &made->without_itn}}) {
      *id = metadata_int(session, key, *id);
    }
    if (!made->fits()) return fail(error, "not a SenseVoice model");
  } catch (const std::exception& problem) {
    return fail(error, std::string("onnxruntime: ") + problem.what());
  }
  impl_ = std::move(made);
  return true;
}

bool SpeechRecognizer::transcribe(std::span<const float> samples, Language language, bool itn,
                                  std::string* text, std::string* error) {
  // Cleared before the first return, so old text never survives a failure.
  text->clear();
  if (!impl_) return fail(error, "model not loaded");
  size_t frames = 0;
  size_t rows = 0;
  std::vector<float> features = stack_frames(fbank(samples, &frames), frames, &rows);
  if (frames == 0) return true;
  for (size_t i = 0; i < features.size(); ++i) {
    // The features lie row after row, so the remainder is the column. The mean is stored negated
    // and therefore added: a feature of 10 with -8 and 0.5 becomes 1.
    const size_t column = i % kStackedWidth;
    features[i] = (features[i] + impl_->neg_mean[column]) * impl_->inv_stddev[column];
  }
  const std::array length{static_cast<int32_t>(rows)};
  const std::array language_id{impl_->language_id(language)};
  const std::array written{itn ? impl_->with_itn : impl_->without_itn};
  vexa::Inputs inputs;
  inputs.add("x", features, {1, length[0], kStackedWidth});
  inputs.add("x_length", length, {1});
  inputs.add("language", language_id, {1});
  inputs.add("text_norm", written, {1});
  try {
    const vexa::Outputs outputs = impl_->session->run(inputs, {"logits"});
    const vexa::Shape shape = outputs.shape(0);
    const std::span<const float> scores = outputs.floats(0);
    // The scores are cut into rows by these numbers, so a shape of 1, 10 and 25 must come with
    // exactly 250 of them.
    if (shape.size() != 3 || shape[0] != 1 ||
        scores.size() != static_cast<size_t>(shape[1] * shape[2])) {
      return fail(error, "unexpected model output");
    }
    *text = best_path(scores, static_cast<size_t>(shape[1]), impl_->tokens);
  } catch (const std::exception& problem) {
    return fail(error, std::string("onnxruntime: ") + problem.what());
  }
  return true;
}

std::string best_path(std::span<const float> scores, size_t frames,
                      const std::vector<std::string>& tokens) {
  constexpr std::string_view kWordStart = "▁";
  std::string text;
  // Without frames there is nothing to divide by. Fewer than two kinds leave at most the pause, so
  // there is no text either.
  const size_t kinds = frames == 0 ? 0 : scores.size() / frames;
  if (kinds < 2) return text;
  size_t last = 0;
  for (size_t frame = 0; frame < frames; ++frame) {
    const auto row = scores.subspan(frame * kinds, kinds);
    // Of equal scores max_element takes the first, so a tie goes to the lower token.
    const auto best = static_cast<size_t>(std::max_element(row.begin(), row.end()) - row.begin());
    if (best != 0 && best != last && best < tokens.size() && !tokens[best].starts_with("<|")) {
      text += tokens[best];
    }
    // Set for pauses and tags as well. That is what lets a token count twice when a pause lies
    // between, as in 4, 0, 4.
    last = best;
  }
  // The position need not move on after a replacement, because the space put there cannot match
  // again.
  for (size_t at = 0; (at = text.find(kWordStart, at)) != text.npos;) {
    text.replace(at, kWordStart.size(), " ");
  }
  // Text of spaces only is removed whole here; the next line then adds 1 to npos, which gives 0,
  // and erases nothing.
  text.erase(0, std::min(text.find_first_not_of(' '), text.size()));
  text.erase(text.find_last_not_of(' ') + 1);
  return text;
}

}  // namespace mivora::voice
