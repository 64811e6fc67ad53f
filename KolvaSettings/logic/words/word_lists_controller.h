#pragma once

// The lists of words that the input method knows: those that people import, and the two
// of their own words. Every step is a request to the input method; a file that somebody
// picks goes there as a copy. Main thread only; made with std::make_shared.

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "KolvaSettings/logic/channel/staging_area.h"
#include "KolvaSettings/logic/channel/word_list_requests.h"
#include "KolvaSettings/logic/settings/settings_backend.h"
#include "KolvaSettings/logic/state/observable.h"
#include "KolvaSettings/logic/texts/local_text.h"
#include "KolvaSettings/logic/words/add_words_controller.h"
#include "KolvaSettings/logic/words/edit_words_controller.h"
#include "KolvaSettings/logic/words/my_words_file.h"

namespace kolva::settings {

class WordListsController : public Observable,
                            public std::enable_shared_from_this<WordListsController> {
 public:
  static constexpr uint64_t maxFileBytes = 64 << 20;  // of a list to import
  static constexpr size_t shownReadings = 40;

  // A question or a message; open exactly while it is here.
  struct Prompt {
    enum class Kind {
      confirmImport,
      confirmRemove,
      confirmRemoveMyWords,
      confirmMyWordsImport,
      readings,
      notice,
      failed,
    };
    Kind kind = Kind::failed;
    LocalText text;
    std::string id;  // of the list that `confirmRemove` is about
    bool operator==(const Prompt&) const = default;
  };

  WordListsController(std::shared_ptr<ControlRequester> requester,
                      std::shared_ptr<StagingArea> staging)
      : requester_(std::move(requester)), staging_(std::move(staging)) {}

  const std::vector<WordListInfo>& lists() const { return lists_; }
  std::vector<WordListInfo> fileLists() const { return listsThat(false); }
  std::vector<WordListInfo> myWords() const { return listsThat(true); }
  bool myWordsEnabled() const;
  bool myWordsHasWords() const;
  bool isLoaded() const { return isLoaded_; }
  bool isBusy() const { return isBusy_; }  // with an import or export
  const std::optional<Prompt>& prompt() const { return prompt_; }
  void dismissPrompt() { show({}); }

  static LocalText detail(const WordListInfo& list);
  LocalText myWordsDetail() const;

  Task<void> load();
  void leave();  // the page: what is still loading is of no interest

  Task<void> setEnabled(std::string id, bool isEnabled);
  void askRemove(const std::string& id);
  Task<void> remove(std::string id);
  Task<void> showReadings(std::string id);

  // An import: pick a file, then confirm.
  Task<void> beginImport(std::string path);
  Task<void> confirmImport();
  void cancelImport();

  // Own words, in both languages at once.
  Task<void> setMyWordsEnabled(bool isEnabled);
  void askRemoveMyWords();
  Task<void> removeMyWords();
  Task<void> exportMyWords(std::string path, std::string header);
  Task<void> beginMyWordsImport(std::string path);
  Task<void> confirmMyWordsImport();
  void cancelMyWordsImport();

  // The open panel; at most one of the two is there.
  const std::shared_ptr<AddWordsController>& addWords() const { return addWords_; }
  const std::shared_ptr<EditWordsController>& editWords() const { return editWords_; }
  void openAddWords();
  void openEditWords();
  Task<void> closeMyWordsDialog();

 private:
  using Lists = std::vector<WordListInfo>;

  Lists listsThat(bool areMine) const;
  WordListInfo* find(const std::string& id);
  void setLists(Lists lists);
  void show(std::optional<Prompt> prompt);
  void tell(LocalText text) { show(Prompt{Prompt::Kind::notice, std::move(text), {}}); }
  void fail(LocalText text) { show(Prompt{Prompt::Kind::failed, std::move(text), {}}); }
  void fail(const WordListFailure& failure, const char* fallback);
  // Ends an import or export, with what there is to say.
  void finish(Prompt::Kind kind, LocalText text);
  void setBusy(bool isBusy);
  void discardPending();

  const std::shared_ptr<ControlRequester> requester_;
  const std::shared_ptr<StagingArea> staging_;
  Lists lists_;
  std::optional<Prompt> prompt_;
  bool isLoaded_ = false;
  bool isBusy_ = false;
  int visit_ = 0;
  std::optional<StagingArea::Item> pending_;          // a list to confirm
  std::optional<MyWordsFile::Boxes> pendingMyWords_;  // own words to confirm
  std::shared_ptr<AddWordsController> addWords_;
  std::shared_ptr<EditWordsController> editWords_;
};

}  // namespace kolva::settings
