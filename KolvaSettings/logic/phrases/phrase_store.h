#pragma once

// The user's phrase file, read and replaced while the input method and others may do the
// same. All functions block: not for the main thread.

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "KolvaSettings/logic/phrases/phrase_document.h"
#include "KolvaSettings/logic/settings/settings_error.h"
#include "KolvaSettings/logic/state/result.h"
#include "KolvaSettings/logic/texts/local_text.h"

namespace kolva::settings {

// What went wrong, for the user.
struct PhraseProblem {
  LocalText reason;

  static PhraseProblem of(const char* key, std::vector<std::string> args = {}) {
    return {LocalText::key(key, std::move(args))};
  }
  static PhraseProblem system(int error, const std::string& path);
  static PhraseProblem changed() { return of("mac.phrases.changed"); }
  static PhraseProblem full();
};

namespace PhraseFile {

inline constexpr uint64_t maxBytes = 64 << 20;

std::string path(const std::string& dataFolder);

Result<std::string, PhraseProblem> read(const std::string& file);
// Absent when there is none yet.
Result<std::optional<std::string>, PhraseProblem> readOwn(const std::string& dataFolder);

// Only while the file still holds `expected`. The old bytes are kept beside it when there
// is a suffix for them. `beforeRename` runs at the last moment.
Result<void, PhraseProblem> replace(const std::string& dataFolder, const std::string& bytes,
                                    const std::optional<std::string>& expected,
                                    const std::string& copySuffix,
                                    const std::function<void()>& beforeRename);

// Never onto `own`, also not through a link.
Result<void, PhraseProblem> exportTo(const std::string& file, const std::string& bytes,
                                     const std::string& own);

}  // namespace PhraseFile
}  // namespace kolva::settings
