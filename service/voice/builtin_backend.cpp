/*
 * Turns recorded samples into text with one of two recognizers, loaded on demand and kept between
 * dictations. Both step() and finish() go through ensure_recognizer(), which compares the
 * installed model file with the loaded one and replaces the recognizer when they differ. The
 * session's serial ties a followed dictation to its recognizer, so that finish() can tell whether
 * to complete a running stream or to transcribe the whole recording.
 */
#include "service/voice/builtin_backend.h"

#include <utility>

#include "engine/config/config.h"
#include "protocols/speech_worker.h"
#include "service/voice/remote.h"

namespace mivora {

using std::chrono::steady_clock;
using voice::VoiceModel;

std::optional<VoiceUi::Message> BuiltinBackend::refuse(const Config& config) {
  // Reads no member, so it can run on any thread while the service's thread loads or unloads.
  if (voice::find_installed(voice::parse_voice_model(config.model), nullptr)) return std::nullopt;
  return VoiceUi::Message::noModel;
}

void BuiltinBackend::start(const VoiceSession& session) {
  ensure_recognizer(*session.config, nullptr);
}

bool BuiltinBackend::streams(const VoiceSession& session) {
  return session.config && voice::parse_voice_model(session.config->model) == VoiceModel::Qwen3Asr;
}

bool BuiltinBackend::step(const VoiceSession& session, const std::vector<float>& samples,
                          std::string* text) {
  if (!ensure_recognizer(*session.config, nullptr) || !qwen_) return false;
  // The first step of a session starts the stream; later ones with the same serial go on with it.
  if (started_session_ != session.serial) {
    qwen_->start(voice::parse_language(session.language));
    started_session_ = session.serial;
  }
  const bool done = qwen_->partial(samples, text, nullptr);
  last_used_ = steady_clock::now();
  return done;
}

void BuiltinBackend::finish(const VoiceSession& session, std::vector<float> samples,
                            const VoiceDeadline&, Done done) {
  const voice::Language language = voice::parse_language(session.language);
  std::string text;
  bool ok = ensure_recognizer(*session.config, nullptr);
  if (ok && qwen_) {
    // A recognizer that was replaced since the last step has no stream for this session, so it
    // gets the whole recording.
    ok = started_session_ == session.serial ? qwen_->finish(samples, &text, nullptr)
                                            : qwen_->transcribe(samples, language, &text, nullptr);
  } else if (ok) {
    ok = sense_->transcribe(samples, language, session.itn, &text, nullptr);
  }
  if (!ok) return done({std::nullopt, VoiceUi::Message::failed});
  last_used_ = steady_clock::now();
  done({std::move(text), std::nullopt});
}

bool BuiltinBackend::idle(steady_clock::time_point now, bool may) {
  constexpr std::chrono::minutes kKeptLoaded(10);
  if (may && (sense_ || qwen_) && now - last_used_ > kKeptLoaded) unload();
  return sense_ || qwen_;
}

void BuiltinBackend::forget_lost_recognizer() {
  // Without this, ensure_recognizer() would find loaded_ unchanged and return a recognizer whose
  // worker is gone.
  if (!voice::remote::has_worker()) unload();
}

void BuiltinBackend::unload() {
  sense_.reset();
  qwen_.reset();
  loaded_.clear();
}

bool BuiltinBackend::ensure_recognizer(const Config& config, std::string* error) {
  voice::InstalledModel model;
  if (!voice::find_installed(voice::parse_voice_model(config.model), &model)) return false;
  last_used_ = steady_clock::now();
  if ((sense_ || qwen_) && loaded_ == model.model_file) return true;
  // The old model goes first, so two are never held together. If loading fails, loaded_ stays
  // empty and the next call tries again.
  unload();
  const int threads = kolva::asr::cpu_threads();
  if (model.model == VoiceModel::Qwen3Asr) {
    auto made = std::make_unique<voice::RemoteQwenRecognizer>();
    if (!made->load(voice::qwen_files(model), threads, error)) return false;
    qwen_ = std::move(made);
    started_session_ = 0;
  } else {
    auto made = std::make_unique<voice::RemoteSpeechRecognizer>();
    if (!made->load(model.model_file, model.tokens, -1, threads, error)) return false;
    sense_ = std::move(made);
  }
  loaded_ = model.model_file;
  return true;
}

}  // namespace mivora
