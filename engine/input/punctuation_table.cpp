#include "engine/input/punctuation_table.h"

#include <utility>

#include "engine/input/output_composer.h"
#include "platform/characters.h"
#include "platform/json.h"
#include "platform/user_files.h"

namespace mivora {
namespace {

using nlohmann::json;

constexpr uint64_t kLargestFile = 64 << 20;

std::vector<std::string> strings_of(const json& list) {
  std::vector<std::string> strings;
  for (const json& value : list) {
    if (value.is_string()) strings.push_back(value.get<std::string>());
  }
  return strings;
}

std::optional<PunctEntry> read_entry(const json& value) {
  const auto member = [&](const char* key) -> const json* {
    const auto found = value.find(key);
    return found == value.end() ? nullptr : &*found;
  };
  if (!value.is_object()) return std::nullopt;
  PunctEntry entry;
  if (const json* commit = member("commit"); commit && commit->is_string()) {
    entry.text = commit->get<std::string>();
    return entry;
  }
  if (const json* pair = member("pair"); pair && pair->is_array()) {
    entry.kind = PunctEntry::kPair;
    entry.pair = strings_of(*pair);
    if (entry.pair.size() == 2) return entry;
    return std::nullopt;
  }
  if (const json* alternatives = member("alternatives"); alternatives && alternatives->is_array()) {
    entry.kind = PunctEntry::kAlternatives;
    entry.alternatives = strings_of(*alternatives);
    if (!entry.alternatives.empty()) return entry;
  }
  return std::nullopt;
}

PunctMapping::Table read_table(const json& root, const char* key) {
  PunctMapping::Table table;
  const auto found = root.find(key);
  if (found == root.end() || !found->is_object()) return table;
  for (const auto& [name, value] : found->items()) {
    if (std::optional<PunctEntry> entry = read_entry(value)) table[name] = std::move(*entry);
  }
  return table;
}

bool is_letter_or_digit(char c) {
  return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
}

struct VoiceMark {
  std::string_view mark;
  char key;
  size_t of_pair;    // which text of a pair stands for it
  bool space_after;  // behind an ASCII mark
};

constexpr VoiceMark kVoiceMarks[] = {
    {"，", ',', 0, true},  {"。", '.', 0, true},  {"？", '?', 0, true},  {"！", '!', 0, true},
    {"：", ':', 0, true},  {"；", ';', 0, true},  {"、", '\\', 0, true}, {"“", '"', 0, false},
    {"”", '"', 1, false},  {"‘", '\'', 0, false}, {"’", '\'', 1, false}, {"（", '(', 0, false},
    {"）", ')', 1, false}, {"《", '<', 0, false}, {"》", '>', 1, false}, {"【", '[', 0, false},
    {"】", ']', 1, false}, {"……", '^', 0, false}, {"——", '_', 0, false},
};

const VoiceMark* voice_mark_at(std::string_view text) {
  for (const VoiceMark& mark : kVoiceMarks) {
    if (text.starts_with(mark.mark)) return &mark;
  }
  return nullptr;
}

// One space for each run of them, none at the end.
std::string tidy_spaces(const std::string& text) {
  std::string tidy;
  for (const char c : text) {
    if (c != ' ' || tidy.empty() || tidy.back() != ' ') tidy += c;
  }
  if (tidy.ends_with(' ')) tidy.pop_back();
  return tidy;
}

}  // namespace

const PunctEntry* PunctMapping::find(char key, bool full_shape) const {
  const Table& table = full_shape ? full : half;
  const auto found = table.find(std::string(1, key));
  return found == table.end() ? nullptr : &found->second;
}

std::optional<PunctMapping> parse_punctuation_json(const std::string& text) {
  const json root = json::parse(text, nullptr, false);
  if (!root.is_object()) return std::nullopt;
  PunctMapping mapping;
  mapping.half = read_table(root, "half_shape");
  mapping.full = read_table(root, "full_shape");
  const auto join_code = root.find("join_code");
  if (join_code != root.end() && join_code->is_string()) {
    mapping.join_code = join_code->get<std::string>();
  }
  for (char c = '!'; c <= '~'; ++c) {
    if (is_letter_or_digit(c)) continue;
    PunctEntry wide;
    wide.text = OutputComposer::to_full_width(c);
    mapping.full.try_emplace(std::string(1, c), std::move(wide));
  }
  return mapping;
}

std::shared_ptr<const PunctMapping> load_punctuation_file(const std::string& path) {
  std::string text;
  if (path.empty() || !read_text_file_utf8(path, &text, kLargestFile)) return nullptr;
  std::optional<PunctMapping> mapping = parse_punctuation_json(text);
  return mapping ? std::make_shared<const PunctMapping>(std::move(*mapping)) : nullptr;
}

PunctMapping apply_punctuation_config(PunctMapping mapping,
                                      const std::vector<PunctuationKeyConfig>& keys) {
  for (const PunctuationKeyConfig& config : keys) {
    if (!is_custom_punctuation_key(config.key)) continue;
    const std::string key(1, config.key);
    if (config.half && valid_punctuation_entry(*config.half)) mapping.half[key] = *config.half;
    if (config.full && valid_punctuation_entry(*config.full)) mapping.full[key] = *config.full;
    if (!config.join_code) continue;
    const size_t place = mapping.join_code.find(config.key);
    if (*config.join_code && place == std::string::npos) mapping.join_code += config.key;
    if (!*config.join_code && place != std::string::npos) mapping.join_code.erase(place, 1);
  }
  return mapping;
}

std::string punctuation_entry_text(const PunctEntry& entry) {
  const auto first = [](const std::vector<std::string>& texts) {
    return texts.empty() ? std::string() : texts.front();
  };
  switch (entry.kind) {
    case PunctEntry::kCommit:
      return entry.text;
    case PunctEntry::kPair:
      return first(entry.pair);
    case PunctEntry::kAlternatives:
      return first(entry.alternatives);
    default:
      return {};
  }
}

std::string voice_punctuation(const std::string& text, const PunctMapping& mapping,
                              bool full_shape) {
  std::string result;
  bool spaced = false;
  for (size_t pos = 0; pos < text.size();) {
    const VoiceMark* mark = voice_mark_at(std::string_view(text).substr(pos));
    if (!mark) {
      result += text[pos++];
      continue;
    }
    pos += mark->mark.size();
    const PunctEntry* entry = mapping.find(mark->key, full_shape);
    if (!entry) {
      result += mark->mark;
      continue;
    }
    const bool pair = entry->kind == PunctEntry::kPair && entry->pair.size() == 2;
    const std::string own = pair ? entry->pair[mark->of_pair] : punctuation_entry_text(*entry);
    result += own;
    if (mark->space_after && !own.empty() && is_ascii_text(own)) {
      result += ' ';
      spaced = true;
    }
  }
  return spaced ? tidy_spaces(result) : result;
}

}  // namespace mivora
