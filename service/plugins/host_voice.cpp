// Recordings: the hold on the voice plugin, and recognition in one piece.

#include <algorithm>
#include <cmath>

#include "platform/json.h"
#include "service/plugins/host_state.h"

namespace mivora::plugin {

using nlohmann::json;

// Null and an object without a text are accepted and later become Status::empty. A text that isn't
// a string is refused, which voice_job_done relies on when it reads the text as one.
bool voice_result_shape(const json& result) {
  return result.is_null() ||
         (result.is_object() && (!result.contains("text") || result["text"].is_string()));
}

OnAnswer voice_job_done(std::function<void(VoiceResult)> done) {
  return [done = std::move(done)](const Outcome& outcome, const json* result) {
    VoiceResult heard{outcome.status, outcome.cause, outcome.code, ""};
    if (outcome.status == Status::ok) {
      if (result && result->is_object() && result->contains("text")) {
        heard.text = voice_text((*result)["text"]);
      } else {
        heard.status = Status::empty;
      }
    }
    done(std::move(heard));
  };
}

// Each sample gives two bytes, low byte first, and letters are written as soon as six bits are
// waiting, so no buffer of bytes is needed.
std::string pcm_base64(const float* samples, size_t count) {
  constexpr const char* kLetters =
      "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  std::string text;
  // Rounded up to whole groups of three bytes: 4 samples are 8 bytes, (8 + 2) / 3 is 3 groups, so
  // 12 letters.
  text.reserve((count * 2 + 2) / 3 * 4);
  uint32_t bits = 0;
  int waiting = 0;
  const auto put = [&](uint32_t byte) {
    bits = bits << 8 | (byte & 0xFF);
    waiting += 8;
    while (waiting >= 6) text += kLetters[bits >> (waiting -= 6) & 63];
  };
  for (size_t i = 0; i < count; ++i) {
    const float sample = std::isfinite(samples[i]) ? std::clamp(samples[i], -1.0F, 1.0F) : 0.0F;
    // A negative value wraps round, and its low 16 bits are its two's complement: -1.0 gives
    // -32767, whose low bits are 0x8001, put as 01 and then 80.
    const auto value = static_cast<uint32_t>(std::lround(sample * 32767.0F));
    put(value);
    put(value >> 8);
  }
  if (waiting > 0) text += kLetters[bits << (6 - waiting) & 63];
  while (text.size() % 4 != 0) text += '=';
  return text;
}

// It follows the id of the request, which isn't known yet.
std::string voice_recognize_body(const float* samples, size_t count, const std::string& language,
                                 std::optional<bool> itn, const std::string& reason) {
  // Put together as text since it starts with a comma and so isn't JSON on its own. Free text goes
  // through dump for its escapes; the base64 letters need none.
  std::string body = R"(,"method":"voice.recognize","params":{"language":)" + dump(language);
  if (itn) body += std::string(",\"itn\":") + (*itn ? "true" : "false");
  body += R"(,"sample_rate":16000,"channels":1,"format":"s16le","samples":)" +
          std::to_string(count) + ",\"reason\":" + dump(reason) + ",\"pcm\":\"";
  return body + pcm_base64(samples, count) + "\"}}";
}

// Public calls

uint64_t Host::hold(VoiceManifest* manifest) {
  Impl& impl = *impl_;
  uint64_t id = 0;
  {
    std::lock_guard lock(impl.mutex);
    // A configuration still in the mail may change the voice plugin, so the present manifest isn't
    // given out until it has been applied.
    if (impl.mail.config || !impl.voice_manifest || !impl.accepts_calls(Capability::voice)) {
      return 0;
    }
    id = ++impl.next_token;
    Hold hold;
    hold.id = id;
    hold.manifest = *impl.voice_manifest;
    hold.plugin = hold.manifest.id;
    const VoiceOptions& voice = hold.manifest.voice;
    // The longest recording, the load time and a margin together: max_seconds 30 adds 30,000 ms to
    // the other two. The int64_t keeps the product in 64 bits.
    hold.expires = later(Clock::now(), voice.max_seconds * int64_t{1000} +
                                           impl.options.hold_margin_ms + voice.load_timeout_ms);
    // Recorded here so that hold_state knows the id at once, before the host's thread has adopted
    // the hold.
    impl.hold_states[id] = {hold.status, voice.mode};
    if (manifest) *manifest = hold.manifest;
    impl.mail.new_holds.push_back(std::move(hold));
  }
  impl.wake.set();
  return id;
}

void Host::release(uint64_t hold) {
  {
    std::lock_guard lock(impl_->mutex);
    if (impl_->hold_states.erase(hold) == 0) return;
    impl_->mail.released.push_back(hold);
  }
  impl_->wake.set();
}

HoldStatus Host::hold_state(uint64_t hold) const {
  std::lock_guard lock(impl_->mutex);
  const auto found = impl_->hold_states.find(hold);
  return found == impl_->hold_states.end() ? HoldStatus() : found->second.first;
}

// Returning false means that done is not called. A hold that is still waiting is good enough, as
// the job can wait in its slot until send_by; a hold that is unknown, broken or not of mode final
// is refused.
bool Host::voice_recognize(VoiceRecognizeRequest request, std::function<void(VoiceResult)> done,
                           uint64_t* token) {
  if (!done || request.params.empty()) return false;
  Job job;
  job.params = std::move(request.params);
  job.hold = request.hold;
  job.from = request.from;
  job.send_by = request.send_by;
  job.timeout_ms = std::max<int64_t>(request.timeout_ms, 0);
  job.accepts = voice_result_shape;
  job.on_answer = voice_job_done(std::move(done));
  {
    std::lock_guard lock(impl_->mutex);
    const auto hold = impl_->hold_states.find(request.hold);
    if (!impl_->accepts_calls(Capability::voice) || hold == impl_->hold_states.end() ||
        hold->second.first.state == HoldState::broken || hold->second.second != VoiceMode::final) {
      return false;
    }
    // The token is written before the lock is released, so the caller has it before the host's
    // thread can take the job and call done.
    job.token = ++impl_->next_token;
    if (token) *token = job.token;
    impl_->enqueue(Capability::voice, std::move(job));
  }
  impl_->wake.set();
  return true;
}

// Finds what to look for under the host's mutex, then reads the time under the signals' own, so it
// holds one lock at a time. The shared pointer keeps the signals alive in between.
std::optional<SteadyTime> Host::voice_progress(uint64_t token) const {
  std::shared_ptr<Signals> signals;
  int64_t request = -1;
  std::string session;
  {
    std::lock_guard lock(impl_->mutex);
    if (impl_->voice_in_flight && impl_->voice_in_flight->token == token) {
      signals = impl_->voice_in_flight->signals;
      request = static_cast<int64_t>(impl_->voice_in_flight->request);
    } else if (impl_->stream_inbox && impl_->stream_inbox->token == token) {
      signals = impl_->stream_inbox->signals;
      session = impl_->stream_inbox->session;
    }
  }
  if (!signals) return std::nullopt;
  std::lock_guard lock(signals->mutex);
  const bool is_it =
      request >= 0 ? signals->progress_id == request : signals->progress_session == session;
  return is_it ? std::optional(signals->progress_at) : std::nullopt;
}

// The host's thread

bool Host::Impl::can_serve_voice(const std::string& id) const {
  // Says nothing about whether the plugin is running, so a hold can wait for one that is down.
  const auto found = plugins.find(id);
  return !id.empty() && chosen_for(Capability::voice) == id && found != plugins.end() &&
         !found->second.is_refused() && found->second.declares[at(Capability::voice)] &&
         !found->second.withheld[at(Capability::voice)];
}

// The pointer leads into holds and is no longer valid once that vector grows or loses an element.
Hold* Host::Impl::find_hold(uint64_t id) {
  const auto found =
      std::find_if(holds.begin(), holds.end(), [id](const Hold& hold) { return hold.id == id; });
  return found == holds.end() ? nullptr : &*found;
}

// Why nothing can be sent for this hold, whatever the plugin does.
std::optional<Outcome> Host::Impl::voice_refusal(uint64_t id) {
  const Hold* hold = find_hold(id);
  if (!hold) return Outcome{Status::cancelled};
  if (hold->broken()) return Outcome{Status::unavailable, hold->status.cause};
  if (hold->plugin != chosen_for(Capability::voice)) {
    return Outcome{Status::unavailable, Cause::not_chosen};
  }
  return std::nullopt;
}

void Host::Impl::adopt_hold(Hold hold) {
  holds.push_back(std::move(hold));
  Hold& held = holds.back();
  Plugin& plugin = plugins[held.plugin];
  // The hold carries the manifest as it was when hold was called; its consent must still match,
  // since the plugin may have changed before this turn.
  if (can_serve_voice(held.plugin) && held.manifest.consent == plugin.consent_hash) {
    plugin.last_used = Clock::now();
  } else {
    break_hold(held, Cause::not_running);
  }
}

void Host::Impl::update_holds() {
  const Time now = Clock::now();
  // let_go erases from holds, so it has to wait until the loop over them is done.
  std::vector<uint64_t> expired;
  for (Hold& hold : holds) {
    if (hold.expires <= now) {
      expired.push_back(hold.id);
    } else if (!hold.broken() && !can_serve_voice(hold.plugin)) {
      break_hold(hold, Cause::not_running);
    } else if (!hold.broken()) {
      const Plugin& plugin = plugins[hold.plugin];
      const bool ready =
          plugin.state == PluginState::running && plugin.offered[at(Capability::voice)];
      hold.status.state = ready ? HoldState::ready : HoldState::waiting;
    }
  }
  for (const uint64_t id : expired) let_go(id);

  // Taken after let_go, whose callbacks may make public calls that need this mutex.
  std::lock_guard lock(mutex);
  for (auto entry = hold_states.begin(); entry != hold_states.end();) {
    const uint64_t id = entry->first;
    const Hold* hold = find_hold(id);
    // A hold posted since the mail was taken is not in holds yet; without this check its state
    // would be erased.
    const bool is_new = std::any_of(mail.new_holds.begin(), mail.new_holds.end(),
                                    [id](const Hold& other) { return other.id == id; });
    if (hold) entry->second.first = hold->status;
    entry = hold || is_new ? std::next(entry) : hold_states.erase(entry);
  }
}

void Host::Impl::let_go(uint64_t id) {
  const Hold* hold = find_hold(id);
  if (!hold) return;
  // Letting go counts as use, so the idle time starts anew here. After the erase below, the
  // pointer is stale, hence the comparisons by id.
  plugins[hold->plugin].last_used = Clock::now();
  holds.erase(holds.begin() + (hold - holds.data()));
  std::optional<Job>& job = slots[at(Capability::voice)];
  if (job && job->hold == id) finish(job, Status::cancelled, Cause::none);
  if (stream && stream->job.hold == id) abandon_stream({Status::cancelled});
}

// The hold stays in holds, so its cause can be seen until it is released or expires; the first
// cause is kept. Its waiting job and its stream are answered with the same cause.
void Host::Impl::break_hold(Hold& hold, Cause cause) {
  if (hold.broken()) return;
  hold.status = {HoldState::broken, cause};
  std::optional<Job>& job = slots[at(Capability::voice)];
  if (job && job->hold == hold.id) finish(job, Status::unavailable, cause);
  if (stream && stream->job.hold == hold.id) abandon_stream({Status::unavailable, cause});
}

void Host::Impl::break_holds(const std::string& plugin, Cause cause) {
  for (Hold& hold : holds) {
    if (hold.plugin == plugin) break_hold(hold, cause);
  }
}

}  // namespace mivora::plugin
