#pragma once

// Writes the spellings file of full pinyin, and that of every built-in shuangpin
// layout whose pack lies in the data folder.

#include <string>
#include <vector>

#include "engine/schemes/spellings_trie.h"

namespace kolva::resources {

// What a person may type for each syllable of full pinyin.
std::vector<mivora::SpellingRecord> pinyin_spellings();

bool write_spellings(const std::string& data_folder, std::string* error);

}  // namespace kolva::resources
