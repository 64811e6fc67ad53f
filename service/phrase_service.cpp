#include "service/phrase_service.h"

#include <memory>
#include <unordered_set>
#include <utility>
#include <vector>

#include "engine/phrases/custom_phrases.h"
#include "platform/data_folders.h"
#include "platform/encodings.h"
#include "platform/files.h"
#include "platform/user_files.h"

namespace mivora {
namespace {

constexpr uint64_t kFileLimit = 64 << 20;
constexpr DictionaryMonitorOptions kMonitorOptions = {300, 1000, 1000, 5};
constexpr const char* kByteOrderMark = "\xEF\xBB\xBF";

bool make_folder() { return kolva::platform::create_directories(user_data_path("phrases")); }

// False when there is a file that cannot be read.
bool read_phrases(std::vector<CustomPhrase>* phrases) {
  std::string text;
  const bool read = read_user_data_file(custom_phrases_path(), kFileLimit, &text);
  *phrases = parse_custom_phrases(text);
  return read;
}

}  // namespace

std::string custom_phrases_path() { return user_data_path("phrases/phrases.ini"); }

void load_custom_phrases() {
  std::vector<CustomPhrase> phrases;
  read_phrases(&phrases);
  CustomPhraseTable::set_shared(std::make_shared<CustomPhraseTable>(std::move(phrases)));
}

void PhraseService::start() {
  make_folder();
  const auto reload = [] {
    load_custom_phrases();
    return true;
  };
  monitor_.start({custom_phrases_path()}, reload, kMonitorOptions);
  load_custom_phrases();
}

void PhraseService::stop() { monitor_.stop(); }

bool snapshot_custom_phrases(std::string* text) {
  text->clear();
  std::vector<CustomPhrase> phrases;
  if (!read_phrases(&phrases)) return false;
  if (phrases.empty()) return true;
  // A backup holds only valid text.
  *text = kolva::platform::utf16_to_utf8(
      kolva::platform::utf8_to_utf16(serialize_custom_phrases(phrases)));
  return true;
}

bool validate_custom_phrases_backup(std::string_view text) {
  return text.size() <= kFileLimit && !parse_custom_phrases(text).empty();
}

bool merge_custom_phrases_backup(std::string_view text, uint32_t* added) {
  if (added != nullptr) *added = 0;
  std::vector<CustomPhrase> phrases;
  if (!read_phrases(&phrases)) return false;
  const auto identity = [](const CustomPhrase& phrase) { return phrase.code + "=" + phrase.text; };
  std::unordered_set<std::string> known;
  for (const CustomPhrase& phrase : phrases) known.insert(identity(phrase));
  const size_t before = phrases.size();
  for (CustomPhrase& phrase : parse_custom_phrases(text)) {
    if (phrases.size() >= kMaxPhrases) break;
    if (known.insert(identity(phrase)).second) phrases.push_back(std::move(phrase));
  }
  if (added != nullptr) *added = static_cast<uint32_t>(phrases.size() - before);
  if (phrases.size() == before) return true;
  if (!make_folder() ||
      !kolva::platform::write_file_atomically(custom_phrases_path(),
                                              kByteOrderMark + serialize_custom_phrases(phrases))) {
    return false;
  }
  load_custom_phrases();
  return true;
}

}  // namespace mivora
