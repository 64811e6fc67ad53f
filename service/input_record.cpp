#include "service/input_record.h"

#include <algorithm>
#include <cstdio>

#include "engine/config/model_providers.h"
#include "engine/input/engine.h"
#include "engine/phrases/custom_phrases.h"
#include "service/session_entry.h"

namespace mivora {
namespace {

constexpr int kContextCharacters = 128;
constexpr int kEnglishContextCharacters = 192;

const char* mode_name(CompositionScheme scheme) {
  constexpr const char* kNames[] = {"pinyin", "wubi", "symbol", "english", "uv"};
  const auto index = static_cast<size_t>(scheme);
  return index < std::size(kNames) ? kNames[index] : "other";
}

std::string key_name(const KeyEvent& key) {
  const bool shift = (key.modifiers & kShiftModifier) != 0;
  std::string name;
  if ((key.modifiers & kControlModifier) != 0) name += "Ctrl+";
  if ((key.modifiers & kAltModifier) != 0) name += "Alt+";
  if (key.vk >= 'A' && key.vk <= 'Z') {
    const bool capital = shift != ((key.modifiers & kCapsLockModifier) != 0);
    return name + static_cast<char>(capital ? key.vk : key.vk | 0x20);
  }
  if (shift) name += "Shift+";
  if (key.vk >= '0' && key.vk <= '9') return name + static_cast<char>(key.vk);
  constexpr std::pair<uint32_t, const char*> kNames[] = {
      {8, "BACK"},  {9, "TAB"},    {13, "ENTER"}, {27, "ESC"},  {32, "SPACE"},
      {33, "PGUP"}, {34, "PGDN"},  {35, "END"},   {36, "HOME"}, {37, "LEFT"},
      {38, "UP"},   {39, "RIGHT"}, {40, "DOWN"},  {46, "DEL"}};
  for (const auto& [vk, text] : kNames) {
    if (vk == key.vk) return name + text;
  }
  char code[16];
  std::snprintf(code, sizeof code, "VK%02X", key.vk);
  return name + code;
}

bool offers_own_phrase(const SessionEntry& entry) {
  std::string code = entry.engine.context().composition.input;
  std::erase(code, '\'');
  const auto table = CustomPhraseTable::shared();
  return table && table->lookup(code);
}

void describe_composition(const SessionEntry& entry, const ProcessKeyResult& result,
                          OpenInputRecord* open) {
  const Context& context = entry.engine.context();
  InputRecord& record = open->record;
  record.code.clear();
  for (const ConvertedSegment& segment : context.composition.segments) record.code += segment.input;
  record.code += context.composition.input;
  record.mode = mode_name(context.composition.scheme);
  record.candidates.clear();
  for (const CandidatePresentationItem& item : result.page.items) {
    record.candidates.push_back({item.text, item.recommended});
  }
  for (const CandidateEntry& candidate : context.translation.entries) {
    record.plugin_ranked = record.plugin_ranked || candidate.candidate.recommended_by_plugin;
  }
  const int characters =
      std::min(kContextCharacters, role_chars(entry.config(), ContextRole::rank));
  record.vexa_context =
      entry.engine.vexa_context(context.composition.scheme == CompositionScheme::english
                                    ? std::min(kEnglishContextCharacters, english_chars(characters))
                                    : characters);
}

}  // namespace

void track_input(SessionEntry& entry, const KeyEvent* key, bool was_composing,
                 const ProcessKeyResult& result, const std::optional<CandidatePick>& pick) {
  std::optional<OpenInputRecord>& open = entry.input_record;
  if (entry.private_input || !ExperienceLog::instance().collects_input()) return open.reset();
  const bool composing = entry.composing();
  if (result.result == ProcessResult::rejected ||
      (!was_composing && !composing && result.commit_text.empty())) {
    return;
  }
  if (!open) {
    open.emplace();
    open->record.app = entry.app;
    open->record.window_title = entry.window_title;
    open->started = std::chrono::steady_clock::now();
  }
  if (key) open->record.keys.push_back(key_name(*key));
  if (pick) open->record.picked = static_cast<int32_t>(pick->index);
  open->suppressed = open->suppressed || offers_own_phrase(entry);
  if (composing) return describe_composition(entry, result, &*open);

  InputRecord& record = open->record;
  if (record.mode.empty()) record.mode = mode_name(entry.engine.context().composition.scheme);
  record.committed = result.commit_text;
  record.duration_ms = static_cast<uint32_t>(std::chrono::duration_cast<std::chrono::milliseconds>(
                                                 std::chrono::steady_clock::now() - open->started)
                                                 .count());
  if (!open->suppressed) ExperienceLog::instance().record_input(record);
  open.reset();
}

}  // namespace mivora
