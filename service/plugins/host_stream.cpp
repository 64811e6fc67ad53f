// Recordings that are heard while the user speaks.

#include <algorithm>

#include "platform/json.h"
#include "service/plugins/host_state.h"

namespace mivora::plugin {

using nlohmann::json;

namespace {

// Carries the sound of one recording to the voice plugin and brings its text back. Callers fill
// the inbox under the host's lock and wake the host's thread, which sends voice.begin, the sound
// and voice.end while the stream goes from waiting through beginning and streaming to ending. The
// token ties inbox and stream together, so calls for a stream that was replaced have no effect. A
// stream that the host's thread has taken over reports its outcome through end_stream(), also when
// it is abandoned.
constexpr size_t kQueuedLines = 4;  // in the plugin's process; the others can still be dropped
constexpr uint64_t kSampleRate = 16'000;

// Marks the sound of a stream among the lines that wait for the plugin.
uint64_t audio_id(uint64_t token) { return token | uint64_t{1} << 62; }

}  // namespace

// False means that nothing was queued and `done` will not be called. After true, sound may be
// handed in at once, even before the plugin has heard of the stream.
bool Host::voice_stream_begin(VoiceStreamRequest request, std::function<void(VoiceResult)> done,
                              uint64_t* token) {
  if (!done) return false;
  const int32_t max_seconds = std::max(request.max_seconds, 1);
  json params = {{"channels", 1},
                 {"format", "s16le"},
                 {"language", request.language},
                 {"max_seconds", max_seconds},
                 {"sample_rate", kSampleRate}};
  if (request.itn) params["itn"] = *request.itn;
  Job job;
  job.hold = request.hold;
  job.send_by = request.send_by;
  job.on_answer = voice_job_done(std::move(done));
  {
    std::lock_guard lock(impl_->mutex);
    const auto hold = impl_->hold_states.find(request.hold);
    if (!impl_->accepts_calls(Capability::voice) || hold == impl_->hold_states.end() ||
        hold->second.first.state == HoldState::broken || hold->second.second != VoiceMode::stream) {
      return false;
    }
    job.token = ++impl_->next_token;
    if (token) *token = job.token;
    job.session = "s" + std::to_string(job.token);
    params["session"] = job.session;
    job.params = dump(params);
    // Replaces the inbox of an earlier stream, whose token then no longer matches: its further
    // sound and its end are ignored.
    StreamInbox& inbox = impl_->stream_inbox.emplace();
    inbox.token = job.token;
    inbox.session = job.session;
    inbox.limit = static_cast<uint64_t>(max_seconds) * kSampleRate;
    Impl::Mail& mail = impl_->mail;
    // A job that the host's thread hasn't fetched yet still owes its caller an answer, so it is
    // moved aside instead of overwritten.
    if (mail.stream_job) mail.dropped.push_back(std::move(*mail.stream_job));
    mail.stream_job = std::move(job);
  }
  impl_->wake.set();
  return true;
}

void Host::voice_stream_audio(uint64_t token, const float* samples, size_t count, bool speaking) {
  std::optional<StreamInbox>& inbox = impl_->stream_inbox;
  // Reads the inbox, so call it only with the lock held.
  const auto takes_sound = [&] { return inbox && inbox->token == token && inbox->open; };
  if (token == 0 || !samples || count == 0) return;
  {
    std::lock_guard lock(impl_->mutex);
    if (!takes_sound()) return;
    // Cuts the sound at the limit: with max_seconds = 1 the limit is 16000, and at offset 15900 a
    // block of 480 samples keeps 100. The calls for one stream must follow one another, as the
    // count is used again after the lock was released.
    count = std::min<uint64_t>(count, inbox->limit - inbox->offset);
  }
  if (count == 0) return;
  // Encoded without the lock, so that long blocks don't hold up the others. The stream may end or
  // be replaced meanwhile, hence the second check below.
  const std::string pcm = pcm_base64(samples, count);
  {
    std::lock_guard lock(impl_->mutex);
    if (!takes_sound()) return;
    // Put together by hand, which works because the session is "s" and digits and the sound is
    // base64: nothing needs escaping. The offset is that of the block's first sample; after a
    // first block of 1600 the next one says 1600.
    inbox->audio.push_back(R"({"jsonrpc":"2.0","method":"voice.audio","params":{"session":")" +
                           inbox->session + "\",\"seq\":" + std::to_string(inbox->seq++) +
                           ",\"offset\":" + std::to_string(inbox->offset) + ",\"speaking\":" +
                           (speaking ? "true" : "false") + ",\"pcm\":\"" + pcm + "\"}}");
    inbox->offset += count;
  }
  impl_->wake.set();
}

void Host::voice_stream_end(uint64_t token, SteadyTime end_by, int64_t timeout_ms,
                            const std::string& reason) {
  {
    std::lock_guard lock(impl_->mutex);
    std::optional<StreamInbox>& inbox = impl_->stream_inbox;
    if (!inbox || inbox->token != token || !inbox->open) return;
    // The first end wins: later calls and later sound find the inbox closed. The total of samples
    // is thereby final too.
    inbox->open = false;
    inbox->ending = true;
    inbox->end_by = end_by;
    inbox->end_timeout_ms = std::max<int64_t>(timeout_ms, 0);
    inbox->reason = reason;
  }
  impl_->wake.set();
}

std::optional<std::string> Host::voice_partial(uint64_t token) {
  std::shared_ptr<Signals> signals;
  std::string session;
  {
    std::lock_guard lock(impl_->mutex);
    const std::optional<StreamInbox>& inbox = impl_->stream_inbox;
    if (!inbox || inbox->token != token || !inbox->signals) return std::nullopt;
    // The shared pointer is copied so that the host's lock can be released before that of the
    // Signals is taken.
    signals = inbox->signals;
    session = inbox->session;
  }
  std::lock_guard lock(signals->mutex);
  if (signals->session != session || !signals->partial || !signals->partial_fresh) {
    return std::nullopt;
  }
  // Each partial text is handed out once, but stays stored: stream_answer() may need it as the
  // final text.
  signals->partial_fresh = false;
  return signals->partial;
}

// The host's thread

void Host::Impl::dispatch_stream() {
  if (!stream) return;
  if (stream->begun()) return pump_stream();
  if (const auto refusal = voice_refusal(stream->job.hold)) return end_stream(*refusal);
  const std::string id = chosen_for(Capability::voice);
  Plugin& plugin = plugins[id];
  const Road road = road_to(Capability::voice, id, plugin);
  // While the road says wait, the job stays for a later turn. The stream is checked again because
  // it may be gone after road_to(), and the lines below need it.
  if (road == Road::wait || !stream) return;
  if (road == Road::not_offered) return end_stream({Status::unavailable, Cause::not_offered});
  if (road == Road::not_running) return end_stream({Status::unavailable, Cause::not_running});
  begin_stream(id, plugin);
}

void Host::Impl::begin_stream(const std::string& id, Plugin& plugin) {
  constexpr int64_t kFirstAnswerMs = 2000;
  stream->plugin = id;
  // Remembers which process got the stream, so that a later process of the same plugin is sent
  // nothing of it.
  stream->serial = plugin.serial;
  stream->request = ++next_id;
  stream->state = Stream::State::beginning;
  // A plugin that has only just become ready gets at least 2000 ms from then: ready at 10.0 s with
  // send_by at 10.5 s gives 12.0 s.
  stream->deadline = std::max(stream->job.send_by, later(plugin.ready_since, kFirstAnswerMs));
  {
    // Done before voice.begin is written, so that no partial text of an earlier stream can pass
    // for one of this stream.
    std::lock_guard lock(plugin.signals->mutex);
    plugin.signals->session = stream->job.session;
    plugin.signals->partial.reset();
    plugin.signals->partial_fresh = false;
  }
  {
    std::lock_guard lock(mutex);
    if (stream_inbox && stream_inbox->token == stream->job.token) {
      stream_inbox->signals = plugin.signals;
    }
  }
  stream_waits_for_writer = true;
  plugin.process->write(request_line(stream->request, "voice.begin", stream->job.params),
                        stream->request);
  plugin.last_used = Clock::now();
  // Sound that is already waiting follows voice.begin at once, without waiting for its answer.
  pump_stream();
}

// Keeps a few lines of sound on their way, and ends the stream behind the last.
void Host::Impl::pump_stream() {
  Plugin& plugin = plugins[stream->plugin];
  if (!plugin.process || plugin.serial != stream->serial) return;
  const uint64_t sound = audio_id(stream->job.token);
  std::vector<std::string> lines;
  StreamInbox end;  // as the caller has left it, without the sound
  bool all_sent = false;
  {
    // Asked before the lock is taken. The number can only fall until the lines below are written,
    // since this thread is the one that adds sound; at worst too few lines are sent.
    const size_t queued = plugin.process->queued(sound);
    std::lock_guard lock(mutex);
    if (!stream_inbox || stream_inbox->token != stream->job.token) return;
    std::deque<std::string>& audio = stream_inbox->audio;
    while (queued + lines.size() < kQueuedLines && !audio.empty()) {
      lines.push_back(std::move(audio.front()));
      audio.pop_front();
    }
    all_sent = audio.empty();
    end.ending = stream_inbox->ending;
    end.end_by = stream_inbox->end_by;
    end.end_timeout_ms = stream_inbox->end_timeout_ms;
    end.reason = stream_inbox->reason;
    end.offset = stream_inbox->offset;
  }
  for (std::string& line : lines) plugin.process->write(std::move(line), sound);
  // Sound may flow while voice.begin is unanswered, but voice.end has to wait for that answer.
  if (!end.ending || stream->state != Stream::State::streaming) return;
  // Set once, as soon as the end is wanted, even if sound is still queued; a plugin that reads
  // slowly gains no time by it. With end_by at 3 s, an answer to voice.begin at 5 s and a timeout
  // of 2000 ms, the deadline is 7 s.
  if (stream->deadline == kNever) {
    stream->deadline = later(std::max(end.end_by, stream->began_at), end.end_timeout_ms);
  }
  // voice.end must come behind the last sound, or total_samples would promise more than the plugin
  // has received.
  if (!all_sent) return;
  stream->request = ++next_id;
  stream->state = Stream::State::ending;
  stream->end_sent_at = Clock::now();
  const json params = {
      {"reason", end.reason}, {"session", stream->job.session}, {"total_samples", end.offset}};
  plugin.process->write(request_line(stream->request, "voice.end", dump(params)), stream->request);
}

void Host::Impl::stream_answer(Plugin& plugin, const Event& event) {
  constexpr size_t kKeptLatencies = 100;
  const bool beginning = stream->state == Stream::State::beginning;
  const std::string method = beginning ? "voice.begin" : "voice.end";
  const Time now = Clock::now();
  plugin.last_used = now;
  const json& answer = *event.message;
  const auto error = answer.find("error");
  // An "error" that is null counts as no error.
  const bool is_error = error != answer.end() && !error->is_null();
  if (event.kind == Event::Kind::bad_utf8 || is_error) {
    // Sound that hasn't left is of no use to the plugin now.
    plugin.process->drop_unwritten(audio_id(stream->job.token));
    if (is_error) return end_stream(read_error(Capability::voice, method, plugin, *error));
    plugin.last_error = method + ": " + kBadUtf8;
    plugin.process->write_front(
        notification_line("voice.cancel", {{"session", stream->job.session}}));
    return end_stream({Status::error});
  }
  // Any readable answer without an error breaks the row of timeouts, even if its result turns out
  // to have the wrong shape.
  plugin.timeouts_in_row[at(Capability::voice)] = 0;
  stream->request = 0;
  if (beginning) {
    stream->state = Stream::State::streaming;
    stream->began_at = now;
    // No time limit while the user speaks. pump_stream() also takes kNever as the sign that the
    // limit for the end isn't set yet.
    stream->deadline = kNever;
    return pump_stream();
  }
  ++plugin.calls;
  // Measured from voice.end, so the length of the recording doesn't count.
  plugin.latencies.push_back(
      std::chrono::duration<double, std::milli>(now - stream->end_sent_at).count());
  if (plugin.latencies.size() > kKeptLatencies) plugin.latencies.pop_front();
  const auto result = answer.find("result");
  if (result != answer.end() && !voice_result_shape(*result)) {
    plugin.last_error = "voice.end: the answer has the wrong shape";
    return end_stream({Status::error});
  }
  if (result != answer.end() && result->is_object() && result->contains("text")) {
    return end_stream({Status::ok}, &*result);
  }
  // An answer without a text is no failure: the last partial text of this session then becomes the
  // result, and without one the outcome is empty.
  json last_partial;
  {
    std::lock_guard lock(plugin.signals->mutex);
    if (plugin.signals->session == stream->job.session && plugin.signals->partial) {
      last_partial["text"] = *plugin.signals->partial;
    }
  }
  if (last_partial.is_null()) return end_stream({Status::empty});
  end_stream({Status::ok}, &last_partial);
}

void Host::Impl::end_stream(const Outcome& outcome, const json* result) {
  if (!stream) return;
  // Everything is cleared before the callback runs, and it runs without a lock, so it finds no
  // trace of this stream.
  const Stream ended = std::move(*stream);
  stream.reset();
  stream_waits_for_writer = false;
  {
    std::lock_guard lock(mutex);
    // A caller may already have begun the next stream, whose inbox must stay.
    if (stream_inbox && stream_inbox->token == ended.job.token) stream_inbox.reset();
  }
  if (ended.begun()) {
    Signals& signals = *plugins[ended.plugin].signals;
    std::lock_guard lock(signals.mutex);
    if (signals.session == ended.job.session) {
      signals.session.clear();
      signals.partial.reset();
      signals.partial_fresh = false;
    }
  }
  ended.job.on_answer(outcome, result);
}

// Nobody waits for the text any more: takes back what has not left, and tells the plugin.
void Host::Impl::abandon_stream(const Outcome& outcome, bool timed_out) {
  if (!stream) return;
  if (!stream->begun()) return end_stream(outcome);
  // Copied, like `beginning` below, because both are needed after end_stream() has removed the
  // stream.
  const std::string id = stream->plugin;
  Plugin& plugin = plugins[id];
  const bool beginning = stream->state == Stream::State::beginning;
  if (plugin.is_up() && plugin.serial == stream->serial) {
    plugin.process->drop_unwritten(audio_id(stream->job.token));
    const bool taken_back = plugin.process->drop_unwritten(stream->request) > 0;
    // If voice.begin itself was taken back, the plugin never heard of the session and there is
    // nothing to cancel. A voice.end that was taken back still needs the cancel.
    if (!beginning || !taken_back) {
      plugin.process->write_front(
          notification_line("voice.cancel", {{"session", stream->job.session}}));
    }
    // While sound flows no request is open, and so no answer is owed.
    if (stream->request != 0 && !taken_back) {
      const Time now = Clock::now();
      const bool limited = !timed_out && stream->deadline != kNever;
      // The late answer may come until the grace time is over, counted from the deadline if that
      // lies ahead: given up 3 s early, it has 3 s plus the grace; after a timeout, only the
      // grace.
      zombies.push_back(
          {id, plugin.serial, stream->request, Capability::voice,
           later(limited ? std::max(now, stream->deadline) : now, options.zombie_grace_ms)});
    }
  }
  end_stream(outcome);
  // Only a missed deadline is held against the plugin, not a caller who gave up.
  if (!timed_out) return;
  plugin.last_error = std::string(beginning ? "voice.begin" : "voice.end") + ": no answer in time";
  count_timeout(Capability::voice, id, plugin);
}

}  // namespace mivora::plugin
