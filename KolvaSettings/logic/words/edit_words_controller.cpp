/*
 * Shows the user's words one page at a time and changes or removes the selected ones. Searches and
 * page turns go through load(), whose newest call alone may show its answer by way of show().
 * changeReading() and remove() send a request while isBusy_ is set and then use finish() to load
 * the page again. The selection holds indexes into page_, so it is cleared whenever the page is
 * replaced.
 */
#include "KolvaSettings/logic/words/edit_words_controller.h"

#include <algorithm>
#include <utility>

#include "KolvaSettings/logic/words/my_words_requests.h"
#include "KolvaSettings/logic/words/my_words_text.h"

namespace kolva::settings {

using MyWordsText::number;

std::vector<LocalText> EditWordsController::rows() const {
  std::vector<LocalText> rows;
  for (const MyWord& word : page_.words) rows.push_back(MyWordsText::wordRow(word));
  return rows;
}

LocalText EditWordsController::pageText() const {
  if (!isLoaded_) return {};
  if (page_.total == 0) return LocalText::key("words.page_empty");
  // offset_ counts from 0 and the text from 1: 37 words at offset 100 of 137 read as 101 to 137 of
  // 137.
  return LocalText::key(
      "words.page", {},
      {{"from", number(offset_ + 1)}, {"to", number(end())}, {"total", number(page_.total)}});
}

void EditWordsController::close() {
  if (const auto timer = std::exchange(timer_, nullptr)) timer->cancel();
}

void EditWordsController::setQuery(const std::string& text) {
  if (text == query_) return;
  query_ = text;
  close();
  // Until the delayed load has shown its page, query_ differs from shownQuery_, and place() sends
  // page turns to offset 0.
  timer_ = scheduler_->schedule(searchDelay, [weak = weak_from_this()] {
    if (const auto self = weak.lock()) self->load(0);
  });
  changed();
}

void EditWordsController::show(MyWordsPage page, int64_t offset, std::string query) {
  page_ = std::move(page);
  // Reads the total from page_, as `page` has been moved from. With no matches the offset goes
  // back to 0.
  offset_ = page_.total > 0 ? offset : 0;
  shownQuery_ = std::move(query);
  isLoaded_ = true;
  selection_.clear();
  reading_.clear();
  changed();
}

Task<void> EditWordsController::load(int64_t from) {
  const auto self = shared_from_this();
  close();
  // Taken before the length check, so that even the empty page for an overlong query outdates
  // requests still on their way.
  const int turn = ++asked_;
  const std::string query = query_;
  if (query.size() > MyWordOps::maxWordBytes) {  // no word is that long
    show({}, 0, query);
    co_return;
  }
  int64_t offset = std::max<int64_t>(from, 0);
  auto asking = MyWordRequests::queryWords(*requester_, query, offset, MyWordOps::pageSize);
  auto page = co_await asking;
  if (page && page->total > 0 && offset >= page->total) {
    // The last words went.
    offset = (page->total - 1) / MyWordOps::pageSize * MyWordOps::pageSize;
    auto again = MyWordRequests::queryWords(*requester_, query, offset, MyWordOps::pageSize);
    page = co_await again;
  }
  if (turn != asked_) co_return;
  if (page) {
    show(*page, offset, query);
    co_return;
  }
  // The old page stays on show with its offset, but nothing in it remains selected.
  selection_.clear();
  reading_.clear();
  fail(MyWordsText::failure(page.error(), "words.error_load"));
}

Task<void> EditWordsController::previousPage() {
  if (!canGoBack()) co_return;
  // May be negative, as pages can start at any offset; load() raises it to 0.
  auto loading = load(place(offset_ - MyWordOps::pageSize));
  co_await loading;
}

Task<void> EditWordsController::nextPage() {
  if (!canGoForward()) co_return;
  // An answer with long phrases may end early.
  auto loading = load(place(end()));
  co_await loading;
}

Task<void> EditWordsController::reload() {
  auto loading = load(place(offset_));
  co_await loading;
}

// The pointer leads into page_.words and holds only until show() replaces the page. The index
// needs no check here because select() has dropped those out of range.
const MyWord* EditWordsController::readingWord() const {
  if (selection_.size() != 1) return nullptr;
  const MyWord& word = page_.words[static_cast<size_t>(*selection_.begin())];
  return word.language == "zh" ? &word : nullptr;
}

void EditWordsController::select(const std::set<int>& indexes) {
  std::set<int> kept = indexes;
  std::erase_if(kept, [this](int index) {
    return index < 0 || static_cast<size_t>(index) >= page_.words.size();
  });
  // Selecting the same words again returns here, which keeps a reading that is being typed from
  // being reset.
  if (kept == selection_) return;
  selection_ = std::move(kept);
  const MyWord* word = readingWord();
  reading_ = word ? word->syllables : "";
  changed();
}

void EditWordsController::fail(LocalText text) {
  prompt_ = Prompt{{}, std::move(text)};
  changed();
}

void EditWordsController::dismissPrompt() {
  prompt_.reset();
  changed();
}

void EditWordsController::setBusy(bool isBusy) {
  isBusy_ = isBusy;
  changed();
}

Task<void> EditWordsController::changeReading() {
  const MyWord* selected = readingWord();
  if (isBusy_ || !selected || reading_.empty() || reading_ == selected->syllables) co_return;
  const auto self = shared_from_this();
  const auto isBad = [](const std::string& problem) {
    return LocalText::key("words.reading_bad", {}, {{"problem", MyWordsText::problem(problem)}});
  };
  // Caught here to give the message for a bad reading; the request itself would be refused with a
  // general error.
  if (reading_.size() > MyWordOps::maxReadingBytes) {
    fail(isBad("not_pinyin"));
    co_return;
  }
  setBusy(true);
  // The word is passed by value before the wait. `selected` must not be used after it, since a
  // search may have replaced the page by then.
  auto changing = MyWordRequests::setReading(*requester_, *selected, reading_);
  const auto answer = co_await changing;
  const WordListRefusal* refusal = answer ? nullptr : answer.error().refusal();
  // These two refusals skip the reload, which would clear the selection and the typed reading, so
  // the user can correct it. Other outcomes go through finish().
  if (refusal && refusal->code == MyWordOps::errorReading) {
    fail(isBad(refusal->problem));
    setBusy(false);
  } else if (refusal && refusal->code == MyWordOps::errorReadingKnown) {
    fail(LocalText::key("words.reading_known"));
    setBusy(false);
  } else {
    auto finishing = finish(answer ? std::nullopt : std::optional(answer.error()));
    co_await finishing;
  }
}

Task<void> EditWordsController::finish(std::optional<WordListFailure> failure) {
  const auto self = shared_from_this();
  auto loading = reload();
  co_await loading;
  // Comes after the reload, so this prompt replaces one that a failed load may have set. isBusy_
  // is released last and covers the reload too.
  if (failure) fail(MyWordsText::failure(*failure, "words.error_change"));
  setBusy(false);
}

void EditWordsController::askRemove() {
  if (!canRemove()) return;
  Prompt prompt;
  // Copies the words themselves, because indexes would mean other words once another page is
  // loaded.
  for (const int index : selection_) {
    prompt.words.push_back(page_.words[static_cast<size_t>(index)]);
  }
  prompt.text = LocalText::key("words.remove_confirm", {},
                               {{"count", number(static_cast<int64_t>(prompt.words.size()))}});
  prompt_ = std::move(prompt);
  changed();
}

// `words` is a copy of its own, so dismissPrompt() may destroy the prompt that it was taken from.
Task<void> EditWordsController::remove(std::vector<MyWord> words) {
  const auto self = shared_from_this();
  dismissPrompt();
  if (isBusy_ || words.empty()) co_return;
  setBusy(true);
  auto removing = MyWordRequests::removeWords(*requester_, std::move(words));
  const auto answer = co_await removing;
  auto finishing = finish(answer ? std::nullopt : std::optional(answer.error()));
  co_await finishing;
}

}  // namespace kolva::settings
