/*
 * Puts a WorkerSession behind each of the two recognizers and passes their calls on to it. A load
 * makes a new session and keeps it only once the model has loaded, so a failed load also costs the
 * recognizer its earlier model. Until a load succeeds, the calls that give text fail with a fixed
 * error, and start() does nothing.
 */
#include "service/voice/recognizers.h"

#include <utility>

#include "service/voice/worker_session.h"

namespace mivora::voice {
namespace {

// The old worker ends before the new one takes memory.
bool load_into(std::unique_ptr<WorkerSession>* session, kolva::asr::Model model, int device,
               int threads, std::vector<std::string> paths, std::string* error) {
  session->reset();
  auto made = std::make_unique<WorkerSession>();
  // The session is handed over only after this succeeds, so loaded() never tells of a worker
  // without its model.
  if (!made->load({static_cast<uint32_t>(model), threads, device, std::move(paths)}, error)) {
    return false;
  }
  *session = std::move(made);
  return true;
}

// Empties the text, so that a caller who uses one string again does not take an earlier result for
// this one. `error` may be null.
bool not_loaded(std::string* text, std::string* error) {
  text->clear();
  if (error) *error = "model not loaded";
  return false;
}

}  // namespace

// Defined here, where WorkerSession is complete: the header only declares it, and unique_ptr must
// know the whole type to delete it.
RemoteSpeechRecognizer::RemoteSpeechRecognizer() = default;
RemoteSpeechRecognizer::~RemoteSpeechRecognizer() = default;

bool RemoteSpeechRecognizer::load(const std::string& model, const std::string& tokens, int device,
                                  int threads, std::string* error) {
  return load_into(&session_, kolva::asr::Model::SenseVoice, device, threads, {model, tokens},
                   error);
}

bool RemoteSpeechRecognizer::transcribe(std::span<const float> samples, Language language, bool itn,
                                        std::string* text, std::string* error) {
  if (!session_) return not_loaded(text, error);
  return session_->transcribe(samples, language, itn, text, error);
}

RemoteQwenRecognizer::RemoteQwenRecognizer() = default;
RemoteQwenRecognizer::~RemoteQwenRecognizer() = default;

bool RemoteQwenRecognizer::load(const QwenFiles& files, int threads, std::string* error) {
  // The device is fixed at -1, as callers of this model cannot choose one.
  return load_into(&session_, kolva::asr::Model::Qwen3Asr, -1, threads,
                   {files.encoder, files.decoder, files.tokens, files.mel, files.config}, error);
}

bool RemoteQwenRecognizer::transcribe(std::span<const float> samples, Language language,
                                      std::string* text, std::string* error) {
  if (!session_) return not_loaded(text, error);
  return session_->transcribe(samples, language, true, text, error);
}

void RemoteQwenRecognizer::start(Language language) {
  if (session_) session_->start(language);
}

bool RemoteQwenRecognizer::partial(std::span<const float> samples, std::string* text,
                                   std::string* error) {
  // partial() and finish() are the same step; only the flag tells the session whether more sound
  // will follow.
  return session_ ? session_->step(samples, false, text, error) : not_loaded(text, error);
}

bool RemoteQwenRecognizer::finish(std::span<const float> samples, std::string* text,
                                  std::string* error) {
  return session_ ? session_->step(samples, true, text, error) : not_loaded(text, error);
}

}  // namespace mivora::voice
