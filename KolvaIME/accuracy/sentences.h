#pragma once

// Sentences to type, in files of lines "what is typed TAB the text".

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files.h"
#include "platform/text_lines.h"

namespace kolva {

struct Sentence {
  std::string typed;
  std::string text;
  std::string answer = {};  // what came out
  std::string before = {};  // the text that it is typed behind
};

inline bool readSentences(const std::string& path, std::vector<Sentence>* out) {
  constexpr uint64_t kMaxFileBytes = 16 << 20;
  std::string content;
  if (!platform::read_file(path, kMaxFileBytes, &content)) return false;
  std::string_view rest = content;
  for (std::string_view line; platform::next_line(&rest, &line);) {
    const size_t tab = line.find('\t');
    if (tab == std::string_view::npos) return false;
    out->push_back({std::string(line.substr(0, tab)), std::string(line.substr(tab + 1)), ""});
  }
  return !out->empty();
}

}  // namespace kolva
