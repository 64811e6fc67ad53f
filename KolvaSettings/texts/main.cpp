// Joins the texts of all areas into one file for each language, with what is said about
// scheme packs (formats/scheme_findings.h).
//
//   join_texts FOLDER... -- TABLE.tsv...
//
// A line holds a key, the Chinese text and the English text, separated by tabs; "\n"
// stands for a line end. Both texts must be there, and fill the same places.

#include <cstdio>
#include <set>
#include <string>
#include <vector>

#include "KolvaSettings/logic/state/json_value.h"
#include "formats/scheme_findings.h"
#include "platform/files.h"
#include "platform/text_lines.h"

namespace {

using kolva::settings::JSONValue;

constexpr uint64_t kMostBytes = 16u << 20;

std::vector<std::string> columns(std::string_view line) {
  std::vector<std::string> texts(1);
  for (size_t i = 0; i < line.size(); ++i) {
    if (line[i] == '\t') {
      texts.emplace_back();
    } else if (line.substr(i, 2) == "\\n") {
      texts.back() += '\n';
      ++i;
    } else {
      texts.back() += line[i];
    }
  }
  return texts;
}

// "{0}", "{name}"
std::set<std::string> places(const std::string& text) {
  std::set<std::string> found;
  for (size_t at = text.find('{'); at != std::string::npos; at = text.find('{', at + 1)) {
    found.insert(text.substr(at, text.find('}', at) - at));
  }
  return found;
}

int fail(const std::string& where, const std::string& what) {
  std::fprintf(stderr, "%s: %s\n", where.c_str(), what.c_str());
  return 1;
}

}  // namespace

int main(int argc, char** argv) {
  std::vector<std::string> folders, tables;
  std::vector<std::string>* list = &folders;
  for (int i = 1; i < argc; ++i) {
    if (std::string_view(argv[i]) == "--") {
      list = &tables;
    } else {
      list->emplace_back(argv[i]);
    }
  }
  JSONValue::Object chinese, english;
  // Empty when the texts are sound.
  const auto add = [&](const std::string& key, const std::string& zh, const std::string& en) {
    if (key.empty() || zh.empty() || en.empty()) {
      return "a line is a key, a Chinese and an English text";
    }
    if (places(zh) != places(en)) return "the texts fill other places";
    if (!chinese.emplace(key, zh).second) return "there is such a key";
    english.emplace(key, en);
    return "";
  };
  // What the scheme tool says, too.
  for (const mivora::SchemeFindingText& text : mivora::scheme_finding_texts()) {
    const std::string key(text.code);
    const std::string problem = add(key, std::string(text.zh), std::string(text.en));
    if (!problem.empty()) return fail(key, problem);
  }
  for (const std::string& table : tables) {
    std::string bytes;
    if (!kolva::platform::read_file(table, kMostBytes, &bytes))
      return fail(table, "cannot be read");
    std::string_view left = bytes, line;
    for (int number = 1; kolva::platform::next_line(&left, &line); ++number) {
      std::vector<std::string> texts = columns(line);
      if (texts.size() != 3) texts.assign(3, "");
      const std::string problem = add(texts[0], texts[1], texts[2]);
      if (!problem.empty()) return fail(table + ":" + std::to_string(number), problem);
    }
  }
  for (const std::string& folder : folders) {
    kolva::platform::create_directories(folder);
    for (const auto& [name, texts] :
         {std::pair("/ui.zh-CN.json", &chinese), {"/ui.en-US.json", &english}}) {
      const std::string path = folder + name;
      if (!kolva::platform::write_file_atomically(path, JSONValue(*texts).serialized())) {
        return fail(path, "cannot be written");
      }
    }
  }
}
