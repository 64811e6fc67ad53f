#pragma once

// Finds settings by the words of the interface, in Chinese and in English, and by the
// pinyin of the Chinese titles. Built once for a language. Plain values; any thread.

#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "KolvaSettings/logic/search/pinyin_table.h"
#include "KolvaSettings/logic/search/settings_search.h"
#include "KolvaSettings/logic/texts/ui_strings.h"

namespace kolva::settings {

struct SearchResult {
  // Where a match lies that isn't in the shown title.
  struct Snippet {
    std::string before, match, after;
    bool operator==(const Snippet&) const = default;
  };

  SettingsPage page;
  std::string anchor;    // empty for the page itself
  std::string pageName;  // this and the title in the shown language
  std::string title;
  bool isPage = false;
  int score = 0;
  std::set<int> marked;  // characters of the title to emphasise
  std::optional<Snippet> snippet;

  std::string id() const;
  bool operator==(const SearchResult&) const = default;
};

class SearchIndex {
 public:
  SearchIndex(const UIStrings& shown, const UIStrings& chinese, const UIStrings& english,
              const PinyinTable& pinyin,
              const std::vector<SearchEntry>& entries = SettingsSearch::entries());

  // The best come first.
  std::vector<SearchResult> query(std::string_view text) const;

  // Nothing to search for.
  static bool isBlank(std::string_view query) { return terms(query).empty(); }
  static std::string clean(std::string_view text);
  // The Han characters of the titles.
  static std::set<char32_t> characters(
      const UIStrings& of, const std::vector<SearchEntry>& entries = SettingsSearch::entries());

 private:
  enum class Kind { title, options, keywords, desc, path };

  struct Text {
    Kind kind;
    std::string text;
    std::vector<std::string> characters, folded;  // as many of one as of the other
  };

  struct Indexed {
    SearchEntry entry;
    std::string pageName, title;
    std::vector<Text> titles;  // in all languages, the shown one first
    std::vector<PinyinTable::Spelling> spellings;
    std::vector<Text> others;
  };

  struct Term {
    std::vector<std::string> folded;
    std::string letters;  // for pinyin; empty when it can't be any
  };

  struct Match {
    int score = 0;
    std::set<int> marked;
    std::optional<SearchResult::Snippet> snippet;
  };

  static Text makeText(Kind kind, std::string text);
  static std::vector<Term> terms(std::string_view text);
  Match best(const Indexed& indexed, const Term& term) const;
  std::optional<SearchResult::Snippet> snippet(const Text& text, size_t at, size_t length) const;

  std::vector<Indexed> entries_;
  bool english_;
};

}  // namespace kolva::settings
