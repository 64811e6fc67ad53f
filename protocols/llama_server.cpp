/*
 * Runs a llama-server child process on a loopback port and asks it over HTTP to translate items.
 * `start` goes through `try_start`, `wait_until_ready` and `warm_up`, each returning a problem
 * text that is empty on success, and stops the child again when one fails. After that `translate`
 * sends a page either as one joint request or as one request per item on its own thread.
 * `prompt_`, set at start, decides between the completion and the chat form of prompt, path and
 * reader. `last_page_` remembers what the running server has already been asked, so `stop` has to
 * clear it.
 */
#include "protocols/llama_server.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <thread>
#include <utility>

#include "formats/installed_model.h"
#include "platform/json.h"
#include "platform/system_facts.h"

namespace mivora::mt {
namespace {

using nlohmann::json;
using Clock = std::chrono::steady_clock;

constexpr int kHttpOk = 200;
constexpr int kHealthTimeoutMs = 1000;
constexpr int kHealthPauseMs = 100;
constexpr int kMostTokens = 48;  // of one translation
constexpr double kRepeatPenalty = 1.05;

const std::vector<Item> kFirstWord = {{"en", "你好", "zh"}};

// 16 random bytes become 32 hex digits; "%02x" keeps the leading zero, so byte 10 gives "0a".
// `digits` holds two digits and the terminator.
std::string new_key() {
  std::array<unsigned char, 16> bytes;
  kolva::platform::random_bytes(bytes.data(), bytes.size());
  std::string key;
  for (const unsigned char byte : bytes) {
    char digits[3];
    std::snprintf(digits, sizeof digits, "%02x", byte);
    key += digits;
  }
  return key;
}

std::vector<std::string> arguments(const std::string& model, uint16_t port) {
  constexpr unsigned kMostThreads = 8;
  // Half the processors, between 1 and 4: 16 give min(16, 8) / 2 = 4, and 6 give 3.
  // `hardware_concurrency` may return 0, and 1 / 2 is 0 as well, hence the `max` with 1 below.
  const unsigned threads = std::min(std::thread::hardware_concurrency(), kMostThreads) / 2;
  return {"-m",           model,
          "--device",     "none",
          "-ngl",         "0",
          "-t",           std::to_string(std::max(threads, 1U)),
          "-np",          "10",
          "-c",           "5120",
          "--cache-ram",  "0",
          "--host",       "127.0.0.1",
          "--port",       std::to_string(port),
          "--no-webui",   "--offline",
          "--log-disable"};
}

std::string text_of(const json& value) {
  // Plain `dump()` throws on invalid UTF-8. Here bad bytes become U+FFFD instead, which matters
  // because an exception leaving a thread of `translate` would end the whole process.
  return value.dump(-1, ' ', false, json::error_handler_t::replace);
}

// `prompt` is one string for a single item, or an array of them for a joint page.
json completion(json prompt) {
  return {{"n_predict", kMostTokens},         {"temperature", 0},       {"top_k", 1},
          {"repeat_penalty", kRepeatPenalty}, {"stop", {"<|im_end|>"}}, {"pos", true},
          {"prompt", std::move(prompt)}};
}

json chat(const std::string& message) {
  return {{"messages", {{{"role", "user"}, {"content", message}}}},
          {"max_tokens", kMostTokens},
          {"temperature", 0},
          {"top_k", 1},
          {"repetition_penalty", kRepeatPenalty},
          {"cache_prompt", true}};
}

// The string or array of an object's member; nothing when the answer has another shape.
template <typename Value>
const Value* member(const json& object, const char* key) {
  // A body that failed to parse is a discarded value, no object, so it ends here too and callers
  // need no check. The pointer returned points into `object`, which must outlive it.
  if (!object.is_object()) return nullptr;
  const auto found = object.find(key);
  return found == object.end() ? nullptr : found->get_ptr<const Value*>();
}

void read_completion(const json& answer, const Item& item, Translation* translation) {
  const auto* content = member<json::string_t>(answer, "content");
  if (!content) return;
  translation->text = clean_translation(item.text, *content);
  const auto* tags = member<json::array_t>(answer, "pos_top");
  // Tags are optional: without them the text already set stays.
  if (!tags) return;
  for (const json& entry : *tags) {
    const auto* tag = member<json::string_t>(entry, "tag");
    // The order counts: `[]` on a const object must not be given a missing key, so `contains`
    // comes first.
    if (tag && entry.contains("prob") && entry["prob"].is_number()) {
      translation->pos_top.emplace_back(*tag, entry["prob"].get<float>());
    }
  }
}

void read_chat(const json& answer, const Item& item, Translation* translation) {
  const auto* choices = member<json::array_t>(answer, "choices");
  if (!choices || choices->empty()) return;
  const json& first = choices->front();
  if (!first.is_object() || !first.contains("message")) return;
  const auto* content = member<json::string_t>(first["message"], "content");
  if (content) translation->text = clean_translation(item.text, *content);
}

}  // namespace

// The old server is stopped before the device is checked, so even a refused name leaves nothing
// running. `device_` is set only on success.
bool LlamaServer::start(const InstalledModel& model, const std::string& device,
                        std::string* error) {
  stop();
  std::string problem;
  if (device != kCpuDevice && device != kMetalDevice) {
    problem = "unknown translation device: " + device;
  } else {
    problem = try_start(model);
    if (problem.empty()) {
      device_ = device;
      return true;
    }
    // `cancel` kills the child, so `try_start` may have reported an exit; the cancellation is the
    // true cause and replaces that text.
    if (cancel_.cancelled()) problem = "cancelled";
    stop();
  }
  if (error) *error = std::move(problem);
  return false;
}

std::string LlamaServer::try_start(const InstalledModel& model) {
  // The port is free only at this moment. Another process can take it before the child does, which
  // `wait_until_ready` notices through `foreign`.
  const uint16_t port = kolva::platform::free_port();
  if (port == 0) return "no free port";
  const std::string key = new_key();
  http_.use_server(port, key);
  prompt_ = model.prompt;

  kolva::platform::ChildOptions options{model.server, arguments(model.model, port)};
  // The key travels in the environment because command lines can be read in a process list.
  options.environment = {"KOLVA_PARENT_PID=" + std::to_string(::getpid()), "LLAMA_API_KEY=" + key};
  options.low_priority = true;
  options.ends_with_thread = true;
  options.cancel = &cancel_;
  if (const int error = child_.start(options)) {
    return std::string("cannot start llama-server: ") + std::strerror(error);
  }
  const std::string problem = wait_until_ready();
  return problem.empty() ? warm_up() : problem;
}

std::string LlamaServer::wait_until_ready() {
  const auto end = Clock::now() + std::chrono::milliseconds(runtime_.start_timeout_ms);
  // Asks at least once, however short the timeout. The deadline is looked at only after a request,
  // so the wait can overrun it by a pause and a health request, about 1.1 s.
  while (http_.request("/health", nullptr, kHealthTimeoutMs).status != kHttpOk) {
    if (http_.foreign()) return "another process answers on the port";
    if (!child_.running()) return "llama-server exited";
    if (Clock::now() >= end) return "llama-server did not get ready";
    if (!cancel_.sleep_ms(kHealthPauseMs)) return "cancelled";
  }
  return {};
}

// Only the count of complete answers decides, as an empty translation does not tell whether the
// server answered. A single item never counts as a page, so `last_page_` stays empty and the first
// real page still goes as one request.
std::string LlamaServer::warm_up() {
  const uint64_t before = responses();
  translate(kFirstWord, {}, runtime_.warmup_timeout_ms);
  if (cancel_.cancelled()) return "cancelled";
  if (!child_.running()) return "llama-server exited";
  return responses() == before ? "llama-server does not answer" : "";
}

void LlamaServer::stop() {
  child_.stop();
  // A new server has read no context yet, so the next page must go as one request again.
  last_page_.clear();
  device_.clear();
}

void LlamaServer::cancel() {
  // The signal comes before the kill; otherwise the waiting thread could find the child dead and
  // not yet know why.
  cancel_.cancel();
  child_.kill_now();
}

std::vector<Translation> LlamaServer::translate(const std::vector<Item>& items,
                                                const std::string& context, int32_t timeout_ms) {
  std::vector<Translation> translations(items.size());
  // Without a server the caller still gets one entry per item, with nothing filled in.
  if (!child_.running()) return translations;
  const std::string fitted = fit_translation_context(context, items);

  // The first page of a context goes as one request, in which the server reads the context
  // once. It then knows the beginning of the next prompts, and they are faster side by side.
  if (prompt_ == kStudentPrompt && items.size() > 1) {
    std::string page = fitted;
    for (const Item& item : items) page += '\x1F' + item.source + '>' + item.target;
    // The key holds context and languages, not words: two Chinese words into English after "c"
    // give "c\x1Fzh>en\x1Fzh>en". Other words under the same key go side by side. The key is
    // stored before the answer is known, so a failed joint request is not repeated as one.
    if (std::exchange(last_page_, page) != page) {
      translate_together(items, fitted, timeout_ms, &translations);
      return translations;
    }
  }
  std::vector<std::thread> threads;
  for (size_t i = 0; i < items.size(); ++i) {
    // Each thread writes only its own element and the vector keeps its size, so no lock is needed.
    // The joins below keep the captured references valid.
    threads.emplace_back([&, i] { translate_one(items[i], fitted, timeout_ms, &translations[i]); });
  }
  for (std::thread& thread : threads) thread.join();
  return translations;
}

void LlamaServer::translate_together(const std::vector<Item>& items, const std::string& context,
                                     int32_t timeout_ms, std::vector<Translation>* translations) {
  json prompts = json::array();
  for (const Item& item : items) prompts.push_back(student_prompt(item, context));
  json request = completion(std::move(prompts));
  request["shared_prefix"] = true;
  const std::string body = text_of(request);
  const auto answer = http_.request("/completion", &body, timeout_ms);
  // Status 0 means no answer came, and that alone counts as failed. An error status or an
  // unreadable body leaves the texts empty without that mark.
  if (answer.status == 0) {
    for (Translation& translation : *translations) translation.failed = true;
  }
  if (answer.status != kHttpOk) return;
  const json answers = json::parse(answer.body, nullptr, false);
  // Answers are matched to items by position, so with a wrong count none is used.
  if (!answers.is_array() || answers.size() != items.size()) return;
  for (size_t i = 0; i < items.size(); ++i) {
    read_completion(answers[i], items[i], &(*translations)[i]);
  }
}

void LlamaServer::translate_one(const Item& item, const std::string& context, int32_t timeout_ms,
                                Translation* translation) {
  // Body, path and reader must all follow this one choice.
  const bool student = prompt_ == kStudentPrompt;
  const std::string body =
      text_of(student ? completion(student_prompt(item, context))
                      : chat(translation_prompt(item.target, item.text, context)));
  const auto answer =
      http_.request(student ? "/completion" : "/v1/chat/completions", &body, timeout_ms);
  translation->failed = answer.status == 0;
  if (answer.status != kHttpOk) return;
  const json read = json::parse(answer.body, nullptr, false);
  if (student) {
    read_completion(read, item, translation);
  } else {
    read_chat(read, item, translation);
  }
}

}  // namespace mivora::mt
