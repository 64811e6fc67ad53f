/*
 * Composes the title and message of the two questions put to the user about a plugin: whether it
 * may run, and whether it may hear speech. Texts come by key from the table of the question's
 * language, and filled() puts the plugin's details into them. A failed lookup is only remembered,
 * so the result is known at the end and a caller must not show the question unless it is `ready`.
 */
#include "service/plugins/consent_texts.h"

#include "formats/visible_text.h"
#include "platform/files.h"
#include "platform/json.h"
#include "service/plugins/admin_state.h"
#include "service/plugins/plugin_text.h"

namespace mivora::plugin {
namespace {

using nlohmann::json;

constexpr size_t kMostCharacters = 2000;  // of command and environment
constexpr uint64_t kLargestTable = 4 << 20;

// A lookup that fails gives "" and sets a flag that is never reset, so callers can compose the
// whole question and check state() once.
class Strings {
 public:
  Strings(const std::string& folder, bool chinese) {
    std::string text;
    kolva::platform::read_file(folder + (chinese ? "/ui.zh-CN.json" : "/ui.en-US.json"),
                               kLargestTable, &text);
    // Parses without exceptions: text that isn't JSON gives a discarded value, which is no object,
    // so each lookup then counts as missing.
    table_ = json::parse(text, nullptr, false);
  }
  std::string operator[](const char* key) {
    const auto found = table_.is_object() ? table_.find(key) : table_.end();
    if (table_.is_object() && found != table_.end() && found->is_string()) return *found;
    missing_ = true;
    return "";
  }
  QuestionTexts state() const { return missing_ ? QuestionTexts::missing : QuestionTexts::ready; }

 private:
  json table_;
  bool missing_ = false;
};

// The keys in the order the user reads them. A plugin with rank and streaming cloud voice gives
// rank, voice_stream, cloud, caret_note.
std::vector<const char*> consent_parts(const Manifest& manifest) {
  const auto& offers = manifest.offers;
  const bool voice = offers[size_t(Capability::voice)];
  const bool translate = offers[size_t(Capability::translate)];
  std::vector<const char*> keys;
  if (offers[size_t(Capability::next)]) keys.push_back("models.consent_next");
  if (offers[size_t(Capability::rank)]) keys.push_back("models.consent_rank");
  if (offers[size_t(Capability::compose)]) keys.push_back("models.consent_compose");
  if (translate) keys.push_back("models.consent_translate");
  // Taken before the voice keys are added: a plugin that offers only voice gets no note about the
  // text at the caret.
  const bool reads_text = !keys.empty();
  if (voice) {
    keys.push_back(manifest.voice.mode == VoiceMode::stream ? "models.consent_voice_stream"
                                                            : "models.consent_voice_final");
  }
  // A cloud flag counts only with its capability, and two of them still give one line.
  if ((voice && manifest.voice.cloud) || (translate && manifest.translate.cloud)) {
    keys.push_back("models.consent_cloud");
  }
  if (reads_text) keys.push_back("models.consent_caret_note");
  return keys;
}

}  // namespace

QuestionTexts write_consent_question(const std::string& data_dir, const Manifest& manifest,
                                     const ConsentFacts& facts, Question* question) {
  const std::string command = fold_plugin_text(command_line(facts.program, manifest.command));
  std::string variables;
  for (const auto& [name, value] : manifest.env) {
    variables += "\n    " + fold_plugin_text(name) + "=" + fold_plugin_text(value);
  }
  // Refused rather than cut, so the user never agrees to a command that is shown in part. Indents
  // count too: a variable A=1 takes 8 characters, 5 of them for the line break and four spaces.
  if (utf8_length(command) + utf8_length(variables) > kMostCharacters) {
    return QuestionTexts::too_long;
  }
  Strings strings(data_dir, question->chinese);
  // Looked up only when there are variables, so that a table without this heading still serves
  // other plugins.
  if (!variables.empty()) variables = "\n" + strings["plugins.consent_env"] + variables;
  std::string receives;
  for (const char* key : consent_parts(manifest)) {
    receives += (receives.empty() ? "" : "\n") + strings[key];
  }
  question->title = strings["plugins.consent_title"];
  question->message =
      filled(strings["models.consent"], {{"{name}", shown_name(manifest)},
                                         {"{command}", command},
                                         {"{folder}", fold_plugin_text(manifest.folder)},
                                         {"{env}", variables},
                                         {"{files}", std::to_string(facts.files)},
                                         {"{size}", size_text(facts.bytes)},
                                         {"{receives}", receives}});
  return strings.state();
}

QuestionTexts write_voice_question(const std::string& data_dir, const Manifest& manifest,
                                   Question* question) {
  Strings strings(data_dir, question->chinese);
  const std::string mode =
      strings[manifest.voice.mode == VoiceMode::stream ? "models.voice_mode_stream"
                                                       : "models.voice_mode_final"];
  question->title = strings["models.voice_ack_title"];
  question->message =
      filled(strings["models.voice_ack"], {{"{name}", shown_name(manifest)}, {"{mode}", mode}});
  return strings.state();
}

// At each position the first placeholder that matches wins; anything else, unknown braces
// included, is copied. With "{size}" as the name, "{name}!" becomes "{size}!". Placeholders must
// not be empty, as an empty one matches everywhere.
std::string filled(const std::string& text,
                   const std::vector<std::pair<std::string, std::string>>& values) {
  std::string out;
  for (size_t i = 0; i < text.size();) {
    size_t length = 0;
    for (const auto& [placeholder, value] : values) {
      if (text.compare(i, placeholder.size(), placeholder) != 0) continue;
      out += value;
      length = placeholder.size();
      break;
    }
    if (length == 0) out += text[i];
    i += length == 0 ? 1 : length;
  }
  return out;
}

std::string size_text(uint64_t bytes) {
  constexpr uint64_t kMega = 1 << 20;
  constexpr uint64_t kGiga = 1 << 30;
  // Rounded up, so a single byte is 1 KB and only 0 bytes give 0 KB.
  if (bytes < kMega) return std::to_string((bytes + 1023) / 1024) + " KB";
  const uint64_t unit = bytes < kGiga ? kMega : kGiga;
  // Half a unit is added to round to the nearest tenth: 1572864 bytes give 15 tenths, "1.5 MB".
  // One byte less than a GB gives "1024.0 MB".
  const uint64_t tenths = (bytes * 10 + unit / 2) / unit;
  return std::to_string(tenths / 10) + "." + std::to_string(tenths % 10) +
         (unit == kMega ? " MB" : " GB");
}

}  // namespace mivora::plugin
