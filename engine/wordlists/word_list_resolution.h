#pragma once

// Completes words before they are stored: guesses missing readings from the
// pinyin dictionary, derives wubi codes, sets weights, and leaves out what the
// dictionaries have anyway.

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/wordlists/my_words.h"
#include "engine/wordlists/word_list.h"
#include "engine/wordlists/word_list_source.h"

namespace mivora {

class Dict;

// The system dictionaries, as far as there are any: without one, nothing is
// guessed, derived or known through it.
struct WordListDictionaries {
  const Dict* pinyin = nullptr;
  const Dict* wubi = nullptr;
  // Whether the English lexicon has exactly this text; may be empty.
  std::function<bool(const std::string& text)> has_english;
};

ResolvedWordList resolve_word_list(const WordListSource& source,
                                   const WordListDictionaries& dictionaries);

struct ResolvedMyWords {
  std::vector<MyWordLine> lines;  // with the outcome of each
  std::vector<WordListEntry> zh_words;
  std::vector<WordListEntry> en_words;
  std::vector<WordListEntry> en_existing_words;  // known to the English lexicon
};

// `zh_list` and `en_list` are the stored lists, or null.
ResolvedMyWords resolve_my_words(std::vector<MyWordLine> lines,
                                 const WordListDictionaries& dictionaries,
                                 const ResolvedWordList* zh_list, const ResolvedWordList* en_list);

// Identifies a word within the user's own lists.
std::string my_word_key(const WordListEntry& word, WordListLanguage language);

}  // namespace mivora
