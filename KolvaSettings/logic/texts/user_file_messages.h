#pragma once

// What people read about backups and word lists that could not be imported or exported.

#include "KolvaSettings/logic/channel/word_list_requests.h"
#include "KolvaSettings/logic/texts/local_text.h"

namespace kolva::settings::UserFileMessages {

// Backups. What the input method itself says has texts of its own; all else reads as
// everywhere.
LocalText importFailure(const SettingsError& error);
LocalText inspectFailure(const SettingsError& error);
LocalText exportFailure(const SettingsError& error);

// Word lists. `fallback` is the key that names what was tried.
LocalText wordListImportFailure(const WordListFailure& failure);
LocalText wordListFailure(const WordListFailure& failure, const char* fallback);

// What an import would bring: the question before it.
LocalText wordListPreview(const WordListInfo& info);

}  // namespace kolva::settings::UserFileMessages
