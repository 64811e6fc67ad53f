#pragma once

// What people read about their own words: rows, readings, and why something failed.

#include <string>

#include "KolvaSettings/logic/channel/word_list_requests.h"
#include "KolvaSettings/logic/texts/local_text.h"
#include "KolvaSettings/logic/words/my_words.h"

namespace kolva::settings::MyWordsText {

LocalText number(int64_t count);

// Of a line that is no word, by the input method's code.
LocalText problem(const std::string& code);
LocalText status(const MyWordLine& line);
LocalText reading(const std::string& syllables, bool guessed, const std::string& wubi);

LocalText previewRow(const MyWordLine& line);
LocalText wordRow(const MyWord& word);

// `fallback` is the key that names what was tried.
LocalText failure(const WordListFailure& failure, const char* fallback);

}  // namespace kolva::settings::MyWordsText
