#include "service/experience_log.h"

#include <algorithm>
#include <cmath>
#include <ctime>
#include <thread>

#include "formats/keyboard_shortcut.h"
#include "platform/diagnostics.h"
#include "platform/directories.h"
#include "platform/encodings.h"
#include "platform/files.h"
#include "platform/json.h"
#include "platform/system_facts.h"
#include "vexa/front/vexa_rerank.h"

namespace mivora {
namespace {

using nlohmann::json;

constexpr const char* kVersion = "1.8.3";
constexpr int64_t kLargestExperience = 1 << 20;
constexpr int64_t kLargestInput = 10 << 20;  // all days together
constexpr int64_t kKeptDays = 7;
constexpr int64_t kSecondsADay = 86'400;
constexpr std::chrono::minutes kWindow(30);

int64_t now_seconds() { return static_cast<int64_t>(kolva::platform::unix_time_ns() / 1000000000); }

std::string utc_text(int64_t seconds, const char* format) {
  const std::tm time = kolva::platform::utc_time(seconds);
  char text[32];
  std::strftime(text, sizeof text, format, &time);
  return text;
}

std::string line_of(const char* event, json values) {
  values["event"] = event;
  values["t"] = utc_text(now_seconds(), "%Y-%m-%dT%H:%M:%SZ");
  return values.dump(-1, ' ', false, json::error_handler_t::replace) + "\n";
}

std::string input_file(int64_t seconds) {
  return "input-" + utc_text(seconds, "%Y%m%d") + ".jsonl";
}

void append_experience(const std::string& folder, const std::string& line) {
  const std::string path = folder + "experience.jsonl";
  kolva::platform::FileInfo info;
  if (kolva::platform::get_file_info(path, &info) && info.size >= kLargestExperience) {
    kolva::platform::atomic_replace(path, folder + "experience.1.jsonl");
  }
  kolva::platform::append_file(path, line);
}

// Old days go first; today's file is never cut.
void append_input(const std::string& folder, const std::string& line) {
  const std::string today = input_file(now_seconds());
  const std::string oldest = input_file(now_seconds() - (kKeptDays - 1) * kSecondsADay);
  std::vector<kolva::platform::DirectoryEntry> entries;
  kolva::platform::list_directory(folder, &entries);
  std::erase_if(entries, [](const kolva::platform::DirectoryEntry& entry) {
    return !entry.info.is_regular_file || !entry.name.starts_with("input-") ||
           !entry.name.ends_with(".jsonl");
  });
  auto total = static_cast<int64_t>(line.size());
  for (const auto& entry : entries) total += entry.info.size;
  for (const auto& entry : entries) {
    if (entry.name != today && (entry.name < oldest || total > kLargestInput) &&
        kolva::platform::remove_file(folder + entry.name)) {
      total -= entry.info.size;
    }
  }
  if (total <= kLargestInput) kolva::platform::append_file(folder + today, line);
}

json settings_of(const Config& config) {
  const bool shuangpin = config.pinyin_style == PinyinStyle::shuangpin;
  const auto key = [&](const char* name) {
    const auto found = config.switch_key.find(name);
    return found == config.switch_key.end() ? "" : found->second;
  };
  return {{"input_style",
           config.input_mode == InputMode::wubi ? "wubi" : (shuangpin ? "shuangpin" : "full")},
          {"pinyin_scheme", config.pinyin_scheme},
          {"shuangpin_scheme", config.shuangpin_scheme},
          {"fuzzy_pinyin", config.fuzzy_pinyin},
          {"fuzzy_groups", config.fuzzy_groups},
          {"candidate_learning", config.candidate_learning},
          {"page_size", config.page_size},
          {"font_size", config.font_point},
          {"theme", config.theme},
          {"ui_language", config.ui_language},
          {"vexa", config.vexa.enable},
          {"english_correction", config.english.correction},
          {"english_words", config.english.word_mode},
          {"render_backend", config.render_backend},
          {"layout", config.style_layout},
          {"collect_input", config.collect_input},
          {"update_notify", config.notify},
          {"switch_keys",
           {{"ascii_toggle", keyboard_shortcut_string(config.ascii_toggle)},
            {"style", keyboard_shortcut_string(config.english_style)},
            {"punct", keyboard_shortcut_string(config.punct_toggle)},
            {"shape", keyboard_shortcut_string(config.shape_toggle)},
            {"Shift_L", key("Shift_L")},
            {"Control_L", key("Control_L")}}}};
}

}  // namespace

ExperienceLog& ExperienceLog::instance() {
  static ExperienceLog log;
  return log;
}

void ExperienceLog::begin_new_run() {
  const std::lock_guard lock(mutex_);
  enabled_ = collect_input_ = started_ = false;
  last_settings_.clear();
  folder_.clear();
  last_vexa_state_ = -1;
  window_ = {};
}

void ExperienceLog::set_directory_for_testing(const std::string& folder) {
  const std::lock_guard lock(mutex_);
  folder_ = folder;
}

void ExperienceLog::configure(const Config& config) {
  const std::lock_guard lock(mutex_);
  if (!config.experience_program) {
    if (enabled_) write_window();
    enabled_ = collect_input_ = false;
    return;
  }
  if (folder_.empty()) {
    folder_ =
        kolva::platform::with_slash(kolva::platform::wide_to_utf8(diagnostic_log_directory()));
  }
  if (folder_.empty()) return;
  if (!enabled_) window_ = {};
  if (collect_input_ && !config.collect_input) write_window();
  enabled_ = true;
  collect_input_ = config.collect_input;
  if (!std::exchange(started_, true)) {
    json start = {{"version", kVersion},
                  {"macos", kolva::platform::os_version()},
                  {"cpu_count", std::thread::hardware_concurrency()}};
    const auto memory = static_cast<double>(kolva::platform::physical_memory_bytes());
    if (memory > 0) start["memory_gb"] = std::lround(memory / (1 << 30));
    write(false, line_of("start", std::move(start)));
  }
  json settings = settings_of(config);
  if (std::string text = settings.dump(-1, ' ', false, json::error_handler_t::replace);
      text != last_settings_) {
    last_settings_ = std::move(text);
    write(false, line_of("config", {{"settings", std::move(settings)}}));
  }
}

bool ExperienceLog::collects_input() const {
  const std::lock_guard lock(mutex_);
  return collect_input_;
}

void ExperienceLog::record_error() {
  const std::lock_guard lock(mutex_);
  if (enabled_) ++window_.errors;
}

void ExperienceLog::record_key(uint32_t latency_us) {
  constexpr std::array<uint32_t, 6> kBounds = {5000, 10'000, 20'000, 50'000, 100'000, 200'000};
  const std::lock_guard lock(mutex_);
  if (!enabled_) return;
  if (collect_input_) {
    ++window_.keys;
    window_.max_latency_us = std::max(window_.max_latency_us, latency_us);
    const auto* bound = std::upper_bound(kBounds.begin(), kBounds.end(), latency_us);
    ++window_.latencies[static_cast<size_t>(bound - kBounds.begin())];
  }
  if (std::chrono::steady_clock::now() - window_.start >= kWindow) write_window();
}

void ExperienceLog::record_pick(const CandidatePick& pick) {
  const std::lock_guard lock(mutex_);
  if (!collect_input_) return;
  ++window_.picks[std::min<size_t>(pick.index, window_.picks.size() - 1)];
  if (!pick.block_recommended) return;
  const size_t source = pick.plugin_ranked ? 1 : 0;
  ++window_.offered[source];
  if (pick.recommended) ++window_.taken[source];
}

void ExperienceLog::record_input(const InputRecord& record) {
  const std::lock_guard lock(mutex_);
  if (!collect_input_) return;
  json candidates = json::array();
  for (const RecordedCandidate& candidate : record.candidates) {
    candidates.push_back({{"text", candidate.text}, {"recommended", candidate.recommended}});
  }
  json values = {{"app", record.app},
                 {"window_title", record.window_title},
                 {"mode", record.mode},
                 {"keys", record.keys},
                 {"code", record.code},
                 {"candidates", std::move(candidates)},
                 {"picked", record.picked},
                 {"committed", record.committed},
                 {"vexa_context", record.vexa_context},
                 {"duration_ms", record.duration_ms}};
  if (record.plugin_ranked) values["plugin_ranked"] = true;
  write(true, line_of("input", std::move(values)));
}

void ExperienceLog::flush() {
  std::unique_ptr<kolva::platform::SerialQueue> writer;
  {
    const std::lock_guard lock(mutex_);
    if (enabled_) write_window();
    writer = std::move(writer_);
  }
  writer.reset();  // finishes its lines
}

void ExperienceLog::write_window() {
  const VexaStats vexa = VexaRerank::instance().stats();
  const int state = vexa.loaded ? 1 : (vexa.failed ? 2 : 0);
  if (window_.errors != 0 || state != last_vexa_state_) {
    constexpr const char* kStates[] = {"off", "ready", "failed"};
    write(false, line_of("health", {{"errors", window_.errors}, {"vexa", kStates[state]}}));
    last_vexa_state_ = state;
  }
  const auto now = std::chrono::steady_clock::now();
  const bool any = window_.keys != 0 || std::any_of(window_.picks.begin(), window_.picks.end(),
                                                    [](uint64_t count) { return count != 0; });
  if (collect_input_ && any) {
    json values = {
        {"minutes", std::chrono::duration_cast<std::chrono::minutes>(now - window_.start).count()},
        {"keys", window_.keys},
        {"latency_ms_buckets", window_.latencies},
        {"max_latency_ms", window_.max_latency_us / 1000.0},
        {"picks_by_position", window_.picks},
        {"picks_with_recommendation", window_.offered[0]},
        {"recommendation_picked", window_.taken[0]},
        {"vexa_calls", vexa.calls - window_.vexa_calls},
        {"vexa_reordered", vexa.reordered - window_.vexa_reordered},
        {"vexa_last_ms", vexa.last_ms}};
    if (window_.offered[1] != 0) {
      values["plugin_picks_with_recommendation"] = window_.offered[1];
      values["plugin_recommendation_picked"] = window_.taken[1];
    }
    write(true, line_of("stats", std::move(values)));
  }
  window_ = {};
  window_.vexa_calls = vexa.calls;
  window_.vexa_reordered = vexa.reordered;
}

void ExperienceLog::write(bool input, std::string line) {
  if (folder_.empty()) return;
  if (!writer_) writer_ = std::make_unique<kolva::platform::SerialQueue>();
  writer_->post([input, folder = folder_, line = std::move(line)] {
    kolva::platform::create_directories(folder);
    if (input) {
      append_input(folder, line);
    } else {
      append_experience(folder, line);
    }
  });
}

}  // namespace mivora
