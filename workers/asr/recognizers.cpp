/*
 * Routes each request to whichever of two speech models is loaded. A load drops both before it
 * builds the new one, so at most one of the two pointers is set, and the other calls choose their
 * path by testing them. Plain transcription works with either model; live text needs the second
 * one, and without it those calls return an error result at once.
 */
#include "workers/asr/recognizers.h"

#include <utility>

namespace kolva::asr {
namespace {

using mivora::voice::Language;

// A number above Cantonese, such as 9, becomes Automatic instead of an enum value without a name.
Language known(uint32_t language) {
  return language > static_cast<uint32_t>(Language::Cantonese) ? Language::Automatic
                                                               : static_cast<Language>(language);
}

Result no_live_text() { return {false, "", "no text while speaking with this model"}; }

}  // namespace

Result Recognizers::load(uint32_t model, int32_t threads, int32_t device,
                         const std::vector<std::string>& paths) {
  // Both go before anything can fail, so a failed load leaves no model, not the old one.
  sense_.reset();
  qwen_.reset();
  Result result;
  // The number of paths is part of the test because the indexing below does not check it.
  if (model == static_cast<uint32_t>(Model::SenseVoice) && paths.size() == 2) {
    auto made = std::make_unique<mivora::voice::SpeechRecognizer>();
    result.ok = made->load(paths[0], paths[1], device, threads, &result.error);
    if (result.ok) sense_ = std::move(made);
  } else if (model == static_cast<uint32_t>(Model::Qwen3Asr) && paths.size() == 5) {
    auto made = std::make_unique<mivora::voice::QwenRecognizer>();
    result.ok =
        made->load({paths[0], paths[1], paths[2], paths[3], paths[4]}, threads, &result.error);
    // Handed over only on success; otherwise the half-loaded object dies with this branch.
    if (result.ok) qwen_ = std::move(made);
  } else {
    result.error = "unknown model kind";
  }
  return result;
}

Result Recognizers::transcribe(uint32_t language, bool itn, const std::vector<float>& samples) {
  Result result;
  if (sense_) {
    result.ok = sense_->transcribe(samples, known(language), itn, &result.text, &result.error);
  } else if (qwen_) {
    result.ok = qwen_->transcribe(samples, known(language), &result.text, &result.error);
  } else {
    result.error = "model not loaded";
  }
  return result;
}

Result Recognizers::start(uint32_t language) {
  if (!qwen_) return no_live_text();
  qwen_->start(known(language));
  return {true, "", ""};
}

Result Recognizers::partial(const std::vector<float>& samples) {
  if (!qwen_) return no_live_text();
  Result result;
  result.ok = qwen_->partial(samples, &result.text, &result.error);
  return result;
}

Result Recognizers::finish(const std::vector<float>& samples) {
  if (!qwen_) return no_live_text();
  Result result;
  result.ok = qwen_->finish(samples, &result.text, &result.error);
  return result;
}

}  // namespace kolva::asr
