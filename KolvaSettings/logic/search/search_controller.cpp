/*
 * Holds the query, its results and the highlight, and tells observers when they change. A new
 * query or new texts lead to refresh(), which searches at once. The pinyin table and the index are
 * made at the first query that isn't blank, and only after follow() has brought the texts.
 */
#include "KolvaSettings/logic/search/search_controller.h"

namespace kolva::settings {

void SearchController::setQuery(const std::string& query) {
  // Setting the same text again keeps the highlight where it is and notifies nobody.
  if (query == query_) return;
  query_ = query;
  refresh();
}

bool SearchController::searching() const { return !SearchIndex::isBlank(query_); }

void SearchController::focus() {
  ++focusRequests_;
  changed();
}

void SearchController::follow(const UIStrings& shown, const std::string& from) {
  if (tables_) {
    // The Chinese and English tables stay as first loaded; a change of language replaces just the
    // shown one.
    tables_->shown = shown;
  } else {
    tables_ = Tables{shown, UIStrings::load(std::string(UIStrings::defaultLanguage), from),
                     UIStrings::load(std::string(UIStrings::fallbackLanguage), from)};
  }
  // The index contains shown texts and must be made anew. The pinyin table depends on the Chinese
  // titles alone and stays.
  index_.reset();
  refresh();
}

void SearchController::move(int step) {
  if (results_.empty()) return;
  const int count = static_cast<int>(results_.size());
  // The remainder of a negative number is negative in C++, hence the second round: from 0 with
  // step -1 and 3 results, -1 + 3 gives 2.
  active_ = ((active_ + step) % count + count) % count;
  changed();
}

void SearchController::choose(int index, Router& router, const std::set<std::string>& hidden) {
  if (index < 0 || index >= static_cast<int>(results_.size())) return;
  // Page and anchor are copied first, because setQuery("") below clears the results.
  const SettingsPage page = results_[index].page;
  std::string anchor = results_[index].anchor;
  if (hidden.contains(anchor)) {
    const auto instead = SettingsSearch::standIn().find(anchor);
    anchor = instead == SettingsSearch::standIn().end() ? "" : instead->second;
  }
  setQuery("");
  router.show(page, anchor);
}

void SearchController::refresh() {
  active_ = 0;
  results_.clear();
  if (searching() && tables_) {
    if (!index_) {
      if (!pinyin_)
        pinyin_ = PinyinTable::load(readings_, SearchIndex::characters(tables_->chinese));
      index_.emplace(tables_->shown, tables_->chinese, tables_->english, *pinyin_);
    }
    results_ = index_->query(query_);
  }
  changed();
}

}  // namespace kolva::settings
