/*
 * Turns a plugin's output lines into JSON objects and sorts them by their keys. An object with an
 * id and no method is an answer and is posted as an event; voice.progress and voice.partial notes
 * are written into the shared Signals under their mutex, where the latest replaces the one before.
 * A byte budget refuses notes that come too fast, and refusals that go on for long enough are
 * posted as a flood.
 */
#include "service/plugins/line_reader.h"

#include <algorithm>

#include "platform/json.h"
#include "service/plugins/plugin_text.h"

namespace mivora::plugin {
namespace {

using nlohmann::json;

std::shared_ptr<json> parse_message(const std::string& line) {
  std::string cleaned;
  if (!clean_message(line, &cleaned)) return nullptr;
  // Invalid JSON doesn't throw here: parse gives a discarded value, which is no object, so it ends
  // as null too.
  auto message = std::make_shared<json>(json::parse(cleaned, nullptr, false));
  return message->is_object() ? message : nullptr;
}

}  // namespace

void LineReader::read(const std::string& line) {
  std::shared_ptr<json> message = parse_message(line);
  bool repaired = false;
  if (!message) {
    std::string better;
    if (repair_utf8(line, &better)) message = parse_message(better);
    repaired = true;
  }
  if (!message) {
    if (!std::exchange(not_a_message_reported_, true)) post(Event::Kind::not_a_message);
  } else if (message->contains("method")) {
    if (options_.serves_voice && !message->contains("id") && !repaired) note(*message, line.size());
  } else if (message->contains("id")) {
    // After a repair the contents may not be what the plugin meant, so just the id goes on, enough
    // to find the request.
    if (repaired) *message = {{"id", (*message)["id"]}};
    post(repaired ? Event::Kind::bad_utf8 : Event::Kind::message, message);
  }
}

void LineReader::post(Event::Kind kind, std::shared_ptr<const json> message) const {
  options_.post({options_.plugin, options_.serial, kind, std::move(message)});
}

void LineReader::note(const json& message, size_t size) {
  const json& method = message["method"];
  const bool is_progress = method == "voice.progress";
  if (!is_progress && method != "voice.partial") return;

  Signals& signals = *options_.signals;
  bool flood = false;
  {
    std::lock_guard lock(signals.mutex);
    // The budget is charged before the parameters are looked at, so malformed notes cost as much
    // as good ones.
    if (within_budget(size, &flood)) {
      const auto params = message.find("params");
      if (params == message.end() || !params->is_object()) return;
      const auto text_of = [&](const char* key) {
        const auto found = params->find(key);
        return found != params->end() && found->is_string() ? found->get<std::string>() : "";
      };
      const auto id = params->find("id");
      if (is_progress) {
        const bool has_number = id != params->end() && id->is_number_integer();
        const std::string session = text_of("id").empty() ? text_of("session") : text_of("id");
        if (!has_number && session.empty()) return;
        signals.progress_id = has_number ? id->get<int64_t>() : -1;
        signals.progress_session = has_number ? "" : session;
        signals.progress_at = std::chrono::steady_clock::now();
      } else if (!signals.session.empty() && text_of("session") == signals.session &&
                 params->contains("text") && (*params)["text"].is_string()) {
        signals.partial = voice_text(text_of("text"));
        signals.partial_fresh = true;
      }
      return;
    }
  }
  ++signals.refused_count;
  // The flag stays set until handle_event clears it, so further refusals are just counted.
  if (!signals.refusal_posted.exchange(true)) post(Event::Kind::refused);
  if (flood) post(Event::Kind::flood);
}

// With the signals' mutex held. Two seconds' worth may come at once.
bool LineReader::within_budget(size_t size, bool* flood) {
  Signals& signals = *options_.signals;
  const auto now = std::chrono::steady_clock::now();
  const auto rate = static_cast<double>(options_.notification_rate);
  const double seconds = std::chrono::duration<double>(now - signals.refilled_at).count();
  // With a rate of 1000 a full budget is 2000: a note of 1500 bytes leaves 500, 0.3 s later there
  // are 800, and a note of 900 is refused and leaves the 800.
  const double budget =
      signals.budget ? std::min(*signals.budget + seconds * rate, 2 * rate) : 2 * rate;
  signals.refilled_at = now;
  const auto bytes = static_cast<double>(size);
  const bool accepted =
      size <= static_cast<size_t>(options_.max_notification_bytes) && bytes <= budget;
  signals.budget = accepted ? budget - bytes : budget;
  if (accepted) {
    // One accepted note starts the flood window afresh.
    signals.first_refusal.reset();
    return true;
  }
  if (!signals.first_refusal) signals.first_refusal = now;
  *flood = !signals.flood_reported &&
           now - *signals.first_refusal >= std::chrono::milliseconds(options_.flood_window_ms);
  signals.flood_reported = signals.flood_reported || *flood;
  return false;
}

std::string voice_text(const std::string& text) {
  constexpr size_t kLongest = 2047;
  std::string folded = fold_plugin_text(text);
  if (folded.size() <= kLongest) return folded;
  // The loop steps back to the start of a character: if one fills bytes 2045 to 2047, the cut is
  // at 2045 and it is dropped whole.
  size_t end = kLongest;
  while (end > 0 && (static_cast<unsigned char>(folded[end]) & 0xC0) == 0x80) --end;
  folded.resize(end);
  return folded;
}

}  // namespace mivora::plugin
