#pragma once

// The panel in which people find their own words, correct a reading and remove words. One
// for each time that it opens. Main thread only; made with std::make_shared.

#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "KolvaSettings/logic/settings/settings_backend.h"
#include "KolvaSettings/logic/state/observable.h"
#include "KolvaSettings/logic/state/scheduler.h"
#include "KolvaSettings/logic/texts/local_text.h"
#include "KolvaSettings/logic/words/my_words.h"

namespace kolva::settings {

class EditWordsController : public Observable,
                            public std::enable_shared_from_this<EditWordsController> {
 public:
  static constexpr double searchDelay = 0.3;  // seconds after the last change

  struct Prompt {
    std::vector<MyWord> words;  // that would go; none: something failed
    LocalText text;
    bool operator==(const Prompt&) const = default;
  };

  EditWordsController(std::shared_ptr<ControlRequester> requester,
                      std::shared_ptr<Scheduler> scheduler)
      : requester_(std::move(requester)), scheduler_(std::move(scheduler)) {}

  // One page of the words that match the search.
  const std::string& query() const { return query_; }
  const std::vector<MyWord>& words() const { return page_.words; }
  int64_t offset() const { return offset_; }
  int64_t total() const { return page_.total; }
  std::vector<LocalText> rows() const;
  LocalText pageText() const;
  bool canGoBack() const { return offset_ > 0 && !isBusy_; }
  bool canGoForward() const { return end() < page_.total && !isBusy_; }

  void setQuery(const std::string& text);
  Task<void> load(int64_t from);
  Task<void> previousPage();
  Task<void> nextPage();
  Task<void> reload();

  const std::set<int>& selection() const { return selection_; }  // indexes into `words`
  void select(const std::set<int>& indexes);

  // Of the one Chinese word that is selected.
  const std::string& reading() const { return reading_; }
  void setReading(const std::string& reading) { reading_ = reading; }
  const MyWord* readingWord() const;
  bool canSetReading() const { return readingWord() && !isBusy_; }
  Task<void> changeReading();

  bool canRemove() const { return !selection_.empty() && !isBusy_; }
  void askRemove();
  Task<void> remove(std::vector<MyWord> words);

  bool isBusy() const { return isBusy_; }
  const std::optional<Prompt>& prompt() const { return prompt_; }
  void dismissPrompt();
  void close();

 private:
  int64_t end() const { return offset_ + static_cast<int64_t>(page_.words.size()); }
  // Where to load from: a new search begins at its first page.
  int64_t place(int64_t offset) const { return query_ == shownQuery_ ? offset : 0; }
  void show(MyWordsPage page, int64_t offset, std::string query);
  void fail(LocalText text);
  void setBusy(bool isBusy);
  Task<void> finish(std::optional<WordListFailure> failure);

  const std::shared_ptr<ControlRequester> requester_;
  const std::shared_ptr<Scheduler> scheduler_;
  std::shared_ptr<ScheduledWork> timer_;
  std::optional<Prompt> prompt_;
  std::string query_;
  std::string shownQuery_;
  MyWordsPage page_;
  int64_t offset_ = 0;
  bool isLoaded_ = false;
  std::set<int> selection_;
  std::string reading_;
  bool isBusy_ = false;
  int asked_ = 0;  // only the newest load shows its answer
};

}  // namespace kolva::settings
