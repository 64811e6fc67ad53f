#pragma once

// The search above the list of pages. Main thread only.

#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "KolvaSettings/logic/navigation/router.h"
#include "KolvaSettings/logic/search/pinyin_table.h"
#include "KolvaSettings/logic/search/search_index.h"
#include "KolvaSettings/logic/state/observable.h"
#include "KolvaSettings/logic/texts/ui_strings.h"

namespace kolva::settings {

class SearchController : public Observable {
 public:
  // `readings` is the path of the table of characters ("uv_chars.tsv"); without one, pinyin
  // finds nothing.
  explicit SearchController(std::string readings = {}) : readings_(std::move(readings)) {}

  const std::string& query() const { return query_; }
  void setQuery(const std::string& query);  // searches at once

  const std::vector<SearchResult>& results() const { return results_; }
  int active() const { return active_; }  // the highlighted result
  bool searching() const;

  // Goes up whenever the search field shall take the focus.
  int focusRequests() const { return focusRequests_; }
  void focus();

  // The texts now shown, and the folder with those of the other languages. Until then
  // nothing is found.
  void follow(const UIStrings& shown, const std::string& from);

  void move(int step);  // the highlight, round and round
  // Opens a result. `hidden` are the anchors of rows that their pages hide at present.
  void choose(int index, Router& router, const std::set<std::string>& hidden);
  void cancel() { setQuery(""); }

 private:
  struct Tables {
    UIStrings shown, chinese, english;
  };

  void refresh();

  const std::string readings_;
  std::string query_;
  std::vector<SearchResult> results_;
  int active_ = 0;
  int focusRequests_ = 0;
  std::optional<Tables> tables_;
  std::optional<PinyinTable> pinyin_;
  std::optional<SearchIndex> index_;
};

}  // namespace kolva::settings
