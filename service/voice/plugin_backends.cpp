/*
 * Hands dictations to a plugin through the host and turns its results into text or a message.
 * PluginFinalBackend sends the whole recording in one request; PluginStreamBackend sends pieces
 * while people speak and then marks the end. A request can be abandoned only by its token, which
 * is known once the starting call returns, so a cancel that comes earlier is noted and carried out
 * then. The mutexes guard this state and are released before the host or `done` is called, so
 * either may call back into the backend.
 */
#include "service/voice/plugin_backends.h"

#include <algorithm>
#include <utility>

#include "engine/config/config.h"

namespace mivora {
namespace {

std::optional<bool> itn_for(const VoiceSession& session) {
  // Left out when the manifest doesn't offer it, which is different from sending false.
  return session.manifest.voice.itn ? std::optional(session.itn) : std::nullopt;
}

}  // namespace

std::optional<VoiceUi::Message> message_of(plugin::Cause cause) {
  switch (cause) {
    case plugin::Cause::stopping:
      // No message: outcome_of() then returns neither text nor message, just as for a cancelled
      // request.
      return std::nullopt;
    case plugin::Cause::not_chosen:
      return VoiceUi::Message::pluginSettingsChanged;
    case plugin::Cause::restarted:
      return VoiceUi::Message::pluginFailed;
    default:
      return VoiceUi::Message::pluginNotReady;
  }
}

VoiceOutcome outcome_of(const plugin::VoiceResult& result) {
  constexpr int32_t kNoSpeech = -32010;
  switch (result.status) {
    case plugin::Status::ok:
      return {result.text, std::nullopt};
    case plugin::Status::empty:
      // An empty text is still a result, unlike the cancelled case below, which has no text at
      // all.
      return {std::string(), std::nullopt};
    case plugin::Status::cancelled:
      return {};
    case plugin::Status::error:
      return {std::nullopt, result.code == kNoSpeech ? VoiceUi::Message::noSpeech
                                                     : VoiceUi::Message::pluginFailed};
    case plugin::Status::timed_out:
      return {std::nullopt, VoiceUi::Message::pluginTimeout};
    case plugin::Status::expired:
      return {std::nullopt, VoiceUi::Message::pluginLoading};
    case plugin::Status::unavailable:
      break;
  }
  return {std::nullopt, message_of(result.cause)};
}

// The host may answer before it returns: the job counts only while its entry exists.
void PluginFinalBackend::finish(const VoiceSession& session, std::vector<float> samples,
                                const VoiceDeadline& deadline, Done done) {
  const uint64_t serial = session.serial;
  plugin::VoiceRecognizeRequest request;
  request.hold = session.hold;
  request.params = plugin::voice_recognize_body(samples.data(), samples.size(), session.language,
                                                itn_for(session), session.reason);
  request.from = deadline.start;
  request.send_by = deadline.load;
  request.timeout_ms = deadline.budget_ms;
  samples = {};
  {
    std::lock_guard lock(mutex_);
    jobs_[serial] = {};
  }
  uint64_t token = 0;
  const bool taken = host_.voice_recognize(
      std::move(request),
      [this, serial, done](plugin::VoiceResult result) {
        {
          std::lock_guard lock(mutex_);
          // Erased before `done` runs, so a cancel from then on finds no job and abandons nothing.
          jobs_.erase(serial);
        }
        done(outcome_of(result));
      },
      &token);
  bool abandoned = false;
  {
    std::lock_guard lock(mutex_);
    const auto job = jobs_.find(serial);
    // A missing entry means that the answer came during the call. Otherwise the job was either
    // cancelled meanwhile, and is abandoned below, or it keeps its token for a later cancel().
    if (job != jobs_.end()) {
      abandoned = taken && job->second.cancelled;
      job->second.token = token;
      if (abandoned || !taken) jobs_.erase(job);
    }
  }
  if (abandoned) host_.abandon(token);
  if (!taken) done({std::nullopt, VoiceUi::Message::pluginNotReady});
}

void PluginFinalBackend::cancel(uint64_t serial) {
  uint64_t token = 0;
  {
    std::lock_guard lock(mutex_);
    const auto job = jobs_.find(serial);
    if (job == jobs_.end()) return;
    token = job->second.token;
    job->second.cancelled = true;
    // Without a token the entry stays, marked as cancelled, and finish() abandons the job when the
    // host's call returns. Either way it is abandoned once.
    if (token != 0) jobs_.erase(job);
  }
  if (token != 0) host_.abandon(token);
}

void PluginStreamBackend::open(const VoiceSession& session,
                               std::chrono::steady_clock::time_point load_by, Done done) {
  {
    std::lock_guard lock(mutex_);
    // Drops the buffer and the flags of the stream before; calls that still carry its serial are
    // ignored from now on.
    stream_ = {};
    stream_.serial = session.serial;
    stream_.open = true;
  }
  plugin::VoiceStreamRequest request;
  request.hold = session.hold;
  request.language = session.language;
  request.itn = itn_for(session);
  // The stricter limit counts: 120 seconds in the settings and 60 in the manifest give 60.
  request.max_seconds = std::min(session.config->max_seconds, session.manifest.voice.max_seconds);
  request.send_by = load_by;
  uint64_t token = 0;
  const bool taken = host_.voice_stream_begin(
      std::move(request), [done](plugin::VoiceResult result) { done(outcome_of(result)); }, &token);
  bool abandoned = false;
  {
    std::lock_guard lock(mutex_);
    // Another stream may have been opened during the call, and its state must not get this token.
    if (stream_.serial == session.serial) {
      abandoned = taken && stream_.cancelled;
      stream_.open = taken && !abandoned;
      stream_.token = token;
    }
  }
  if (abandoned) host_.abandon(token);
  if (!taken) done({std::nullopt, VoiceUi::Message::pluginNotReady});
}

void PluginStreamBackend::audio(uint64_t serial, const float* samples, size_t count, bool speech) {
  constexpr size_t kPiece = 1536;
  std::vector<float> piece;
  uint64_t token = 0;
  {
    std::lock_guard lock(mutex_);
    if (stream_.serial != serial || !stream_.open || stream_.token == 0) return;
    stream_.speech = speech;
    stream_.buffer.insert(stream_.buffer.end(), samples, samples + count);
    // The whole buffer goes out once it is long enough: with calls of 1,000 samples, the second
    // one sends 2,000. The piece carries the speech flag of its last call.
    if (stream_.buffer.size() < kPiece) return;
    piece.swap(stream_.buffer);
    token = stream_.token;
  }
  host_.voice_stream_audio(token, piece.data(), piece.size(), speech);
}

std::optional<std::string> PluginStreamBackend::partial(uint64_t serial) {
  uint64_t token = 0;
  {
    std::lock_guard lock(mutex_);
    // After finish() or cancel() the stream isn't open, so there is no partial text any more.
    if (stream_.serial == serial && stream_.open) token = stream_.token;
  }
  return token != 0 ? host_.voice_partial(token) : std::nullopt;
}

// The text comes through what was given to open().
void PluginStreamBackend::finish(const VoiceSession& session, std::vector<float>,
                                 const VoiceDeadline& deadline, Done) {
  std::vector<float> rest;
  uint64_t token = 0;
  bool speech = false;
  {
    std::lock_guard lock(mutex_);
    if (stream_.serial != session.serial || !stream_.open || stream_.token == 0) return;
    // From here on audio() adds nothing, and a second finish() returns early.
    stream_.open = false;
    rest.swap(stream_.buffer);
    token = stream_.token;
    speech = stream_.speech;
  }
  // Fewer than 1,536 samples may still be waiting; they have to go before the end is marked.
  if (!rest.empty()) host_.voice_stream_audio(token, rest.data(), rest.size(), speech);
  host_.voice_stream_end(token, deadline.start, deadline.budget_ms, session.reason);
}

void PluginStreamBackend::cancel(uint64_t serial) {
  uint64_t token = 0;
  {
    std::lock_guard lock(mutex_);
    // A finished stream can still be cancelled, as its result may be pending; a second cancel does
    // nothing.
    if (stream_.serial != serial || stream_.cancelled) return;
    stream_.cancelled = true;
    stream_.open = false;
    token = stream_.token;
  }
  // Without a token, open() is still in its call to the host; it sees the flag afterwards and
  // abandons the stream itself.
  if (token != 0) host_.abandon(token);
}

}  // namespace mivora
