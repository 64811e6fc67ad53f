#pragma once

// What the input method and the program that guards a plugin say to each other.
//
// The guard gets the plugin's standard input, output and error as its own, and two
// pipes. On the first it reads one request: "KPG1", u32 length of the body, the body:
//   program, working folder, argument list, environment list
// A text is a u32 length and its bytes, without a zero byte; a list is a u32 count and
// its texts. Numbers are little-endian. Every later byte asks to note what the plugin
// has started. The end of this pipe ends the plugin with all that it started.
//
// On the second it answers in lines:
//   ok PID START 0      the plugin runs; START as `process_start_time` tells it
//   noted
//   error STAGE NUMBER  nothing runs; the guard ends with kGuardFailed
// The guard ends with the plugin's exit status, or 128 and the signal's number.
//
// Only this header, so that the guard needs no library.

#include <array>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

namespace mivora::plugin_guard {

inline constexpr int kRequestFd = 3;
inline constexpr int kAnswerFd = 4;
inline constexpr std::string_view kMagic = "KPG1";
inline constexpr uint32_t kMaxBody = 1'048'576;
inline constexpr uint32_t kMaxItems = 1024;
inline constexpr int kGuardFailed = 125;

struct Request {
  std::string program;  // this and the folder begin with "/"
  std::string folder;
  std::vector<std::string> arguments;    // the first is the program's name; never empty
  std::vector<std::string> environment;  // "NAME=value"
};

inline void append_number(std::string* out, uint32_t number) {
  for (int shift = 0; shift < 32; shift += 8) *out += static_cast<char>(number >> shift);
}

inline uint32_t read_number(std::string_view bytes) {
  uint32_t number = 0;
  for (int i = 3; i >= 0; --i) {
    number = number << 8 | static_cast<unsigned char>(bytes[static_cast<size_t>(i)]);
  }
  return number;
}

inline bool is_valid(const Request& request) {
  return request.program.starts_with('/') && request.folder.starts_with('/') &&
         !request.arguments.empty();
}

// With magic and length. Empty for a request that the guard would refuse.
inline std::string encode_request(const Request& request) {
  std::string body;
  bool sound = is_valid(request) && request.arguments.size() <= kMaxItems &&
               request.environment.size() <= kMaxItems;
  const auto text = [&](const std::string& value) {
    sound = sound && value.size() < kMaxBody && value.find('\0') == std::string::npos;
    append_number(&body, static_cast<uint32_t>(value.size()));
    body += value;
  };
  text(request.program);
  text(request.folder);
  for (const auto* list : {&request.arguments, &request.environment}) {
    append_number(&body, static_cast<uint32_t>(list->size()));
    for (const std::string& value : *list) text(value);
  }
  if (!sound || body.size() > kMaxBody) return "";
  std::string packet(kMagic);
  append_number(&packet, static_cast<uint32_t>(body.size()));
  return packet + body;
}

// What follows the last list is ignored.
inline bool decode_body(std::string_view body, Request* request) {
  const auto number = [&](uint32_t* value) {
    if (body.size() < 4) return false;
    *value = read_number(body);
    body.remove_prefix(4);
    return true;
  };
  const auto text = [&](std::string* value) {
    uint32_t size = 0;
    if (!number(&size) || size > body.size()) return false;
    *value = body.substr(0, size);
    body.remove_prefix(size);
    return value->find('\0') == std::string::npos;
  };
  const auto list = [&](std::vector<std::string>* values) {
    uint32_t count = 0;
    if (!number(&count) || count > kMaxItems) return false;
    values->resize(count);
    for (std::string& value : *values) {
      if (!text(&value)) return false;
    }
    return true;
  };
  return text(&request->program) && text(&request->folder) && list(&request->arguments) &&
         list(&request->environment) && is_valid(*request);
}

struct ProcessFacts {
  int parent = 0;
  uint64_t start_time = 0;  // ticks since the system's start; 0: there is no such process
};

inline ProcessFacts process_facts(int pid) {
  ProcessFacts facts;
  std::FILE* file = std::fopen(("/proc/" + std::to_string(pid) + "/stat").c_str(), "re");
  if (!file) return facts;
  std::array<char, 1024> buffer;
  const size_t length = std::fread(buffer.data(), 1, buffer.size() - 1, file);
  std::fclose(file);
  buffer[length] = '\0';
  // The name in brackets may hold anything; 17 fields lie between parent and start time.
  const char* rest = std::strrchr(buffer.data(), ')');
  unsigned long long start = 0;
  int parent = 0;
  if (rest && std::sscanf(rest,
                          ") %*c %d %*s %*s %*s %*s %*s %*s %*s %*s %*s"
                          " %*s %*s %*s %*s %*s %*s %*s %*s %llu",
                          &parent, &start) == 2) {
    facts = {parent, start};
  }
  return facts;
}

// With the id it names one process for as long as the system runs.
inline uint64_t process_start_time(int pid) { return process_facts(pid).start_time; }

}  // namespace mivora::plugin_guard
