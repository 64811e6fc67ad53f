#pragma once

// What the input method is asked about the user's own words. Each request checks its
// arguments before it sends anything, and all of the answer.

#include <cstdint>
#include <string>
#include <vector>

#include "KolvaSettings/logic/channel/word_list_requests.h"
#include "KolvaSettings/logic/settings/settings_backend.h"
#include "KolvaSettings/logic/words/my_words.h"

namespace kolva::settings::MyWordRequests {

template <typename T>
using Asked = ControlRequester::WordListTask<T>;

// Lines of text, and what would become or has become of each.
Asked<std::vector<MyWordLine>> previewWords(ControlRequester& requester, std::string text);
Asked<std::vector<MyWordLine>> addWords(ControlRequester& requester, std::string text);

// An empty query matches all words.
Asked<MyWordsPage> queryWords(ControlRequester& requester, std::string query, int64_t offset,
                              int64_t limit);
Asked<JSONValue> setReading(ControlRequester& requester, MyWord word, std::string pinyin);
Asked<JSONValue> removeWords(ControlRequester& requester, std::vector<MyWord> words);

}  // namespace kolva::settings::MyWordRequests
