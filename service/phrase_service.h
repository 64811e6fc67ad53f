#pragma once

// Keeps the phrases of the process in step with the user's phrase file, and lets
// a backup read and extend that file.

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/dict/dictionary_monitor.h"

namespace mivora {

class PhraseService {
 public:
  void start();  // loads the phrases before it returns
  void stop();

 private:
  DictionaryMonitor monitor_;
};

std::string custom_phrases_path();

// A file that is missing or cannot be read means no phrases.
void load_custom_phrases();

// For backups. The snapshot is empty when there are no phrases; false when the file
// cannot be read.
bool snapshot_custom_phrases(std::string* text);
bool validate_custom_phrases_backup(std::string_view text);
// Adds the phrases that the file lacks; `added` may be null. False when the file
// cannot be read or written; it then stays as it was.
bool merge_custom_phrases_backup(std::string_view text, uint32_t* added);

}  // namespace mivora
