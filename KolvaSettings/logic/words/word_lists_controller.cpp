/*
 * Keeps the word lists as the input method last reported them, together with the one prompt that
 * may be open. A successful change is answered with the complete lists, which setLists() takes
 * over whole before it notifies observers. Imports go through two steps: beginning one stages a
 * copy and leaves it pending with a question, and confirming or cancelling consumes it. isBusy_
 * keeps imports and exports from overlapping. The coroutines hold a shared pointer to the
 * controller across their waits, so it has to be owned by one.
 */
#include "KolvaSettings/logic/words/word_lists_controller.h"

#include <algorithm>
#include <filesystem>
#include <utility>

#include "KolvaSettings/logic/texts/one_line.h"
#include "KolvaSettings/logic/texts/user_file_messages.h"
#include "KolvaSettings/logic/words/my_words_text.h"

namespace kolva::settings {

using MyWordsText::number;
using Kind = WordListsController::Prompt::Kind;

namespace {

// A name comes from a file, and a blank line in it would end the question.
LocalText nameOf(const WordListInfo& list) { return LocalText::literal(oneLine(list.name)); }

// Gives the size limit and paths that are no regular file their own messages; other errors keep
// their general text.
LocalText copyFailure(const SettingsError& error) {
  if (error.kind == SettingsError::Kind::errnoCode) {
    if (error.code == wire::TooLarge) return LocalText::key("wordlists.error_too_large");
    // Folders, pipes and the like.
    if (error.code == wire::IsFolder || error.code == wire::Invalid) {
      return LocalText::key("wordlists.error_open");
    }
  }
  return LocalText::failure(error);
}

}  // namespace

std::vector<WordListInfo> WordListsController::listsThat(bool areMine) const {
  Lists lists;
  std::copy_if(lists_.begin(), lists_.end(), std::back_inserter(lists),
               [areMine](const WordListInfo& list) { return list.isMyWords() == areMine; });
  return lists;
}

// The pointer goes into lists_ and is good only until setLists() runs, so it must not be used
// across a co_await.
WordListInfo* WordListsController::find(const std::string& id) {
  const auto found = std::find_if(lists_.begin(), lists_.end(),
                                  [&](const WordListInfo& list) { return list.id == id; });
  return found == lists_.end() ? nullptr : &*found;
}

bool WordListsController::myWordsEnabled() const {
  return std::any_of(lists_.begin(), lists_.end(),
                     [](const WordListInfo& list) { return list.isMyWords() && list.enabled; });
}

bool WordListsController::myWordsHasWords() const {
  return std::any_of(lists_.begin(), lists_.end(),
                     [](const WordListInfo& list) { return list.isMyWords() && list.added > 0; });
}

void WordListsController::setLists(Lists lists) {
  lists_ = std::move(lists);
  changed();
}

void WordListsController::show(std::optional<Prompt> prompt) {
  prompt_ = std::move(prompt);
  changed();
}

void WordListsController::fail(const WordListFailure& failure, const char* fallback) {
  fail(UserFileMessages::wordListFailure(failure, fallback));
}

// Clears the busy flag before show() notifies, so observers see the result and the end of the work
// in one change.
void WordListsController::finish(Kind kind, LocalText text) {
  isBusy_ = false;
  show(Prompt{kind, std::move(text), {}});
}

void WordListsController::setBusy(bool isBusy) {
  isBusy_ = isBusy;
  changed();
}

LocalText WordListsController::detail(const WordListInfo& list) {
  const bool isEnglish = list.language == "en";
  const LocalText text =
      LocalText::key(isEnglish ? "wordlists.detail_en" : "wordlists.detail_zh", {},
                     {{"added", number(list.added)},
                      {"existing", number(list.existing)},
                      {"wubi", number(list.wubi)},
                      {"time", LocalText::literal(list.importedAt)}});
  // Guessed readings are mentioned only for lists that are not English, and only when there are
  // some.
  if (isEnglish || list.guessed == 0) return text;
  return LocalText::joined(
      {text, LocalText::key("wordlists.detail_guessed", {}, {{"guessed", number(list.guessed)}})},
      "");
}

LocalText WordListsController::myWordsDetail() const {
  std::vector<LocalText> parts;
  std::string newest;
  for (const WordListInfo& list : myWords()) {
    parts.push_back(
        LocalText::key(list.language == "en" ? "wordlists.mine_en" : "wordlists.mine_zh", {},
                       {{"count", number(list.added)}, {"wubi", number(list.wubi)}}));
    // Times are compared as text and an empty one sorts first, so a list without a time does not
    // hide the other's.
    newest = std::max(newest, list.importedAt);
  }
  if (!newest.empty()) {
    parts.push_back(
        LocalText::key("wordlists.mine_time", {}, {{"time", LocalText::literal(newest)}}));
  }
  return LocalText::joined(std::move(parts), " · ");
}

// Remembers the visit at the start. If leave() was called while the request was under way, the
// answer is dropped, and so is its error message. A failure keeps the lists that are already
// shown.
Task<void> WordListsController::load() {
  const auto self = shared_from_this();
  const int visit = visit_;
  auto asking = requester_->wordLists();
  const auto lists = co_await asking;
  if (visit != visit_) co_return;
  if (lists) {
    isLoaded_ = true;
    setLists(*lists);
  } else {
    fail(lists.error(), "wordlists.error_load");
  }
}

void WordListsController::leave() { ++visit_; }

// Switches the list before the answer arrives and puts the old value back if the request fails. An
// unknown id does nothing.
Task<void> WordListsController::setEnabled(std::string id, bool isEnabled) {
  WordListInfo* list = find(id);
  if (!list) co_return;
  const auto self = shared_from_this();
  const bool old = std::exchange(list->enabled, isEnabled);
  changed();
  auto switching = requester_->setWordList(id, isEnabled);
  const auto lists = co_await switching;
  if (lists) {
    setLists(*lists);
    co_return;
  }
  // Looked up anew, since another answer may have replaced lists_ or removed this list during the
  // wait.
  if (WordListInfo* again = find(id)) again->enabled = old;
  fail(lists.error(), "wordlists.error_change");
}

void WordListsController::askRemove(const std::string& id) {
  const WordListInfo* list = find(id);
  if (!list) return;
  // The prompt carries the id, so whoever answers the question knows which list to pass to
  // remove().
  show(Prompt{Kind::confirmRemove,
              LocalText::key("wordlists.remove_confirm", {}, {{"name", nameOf(*list)}}), id});
}

Task<void> WordListsController::remove(std::string id) {
  const auto self = shared_from_this();
  dismissPrompt();
  auto removing = requester_->removeWordList(std::move(id));
  const auto lists = co_await removing;
  if (lists) {
    setLists(*lists);
  } else {
    fail(lists.error(), "wordlists.error_change");
  }
}

Task<void> WordListsController::showReadings(std::string id) {
  const WordListInfo* found = find(id);
  if (!found) co_return;
  const auto self = shared_from_this();
  // A copy, because the name and the guessed count are needed after the wait, when the pointer may
  // no longer be valid.
  const WordListInfo list = *found;
  const int visit = visit_;
  auto asking = requester_->guessedReadings(std::move(id));
  const auto words = co_await asking;
  if (visit != visit_) co_return;
  if (!words) {
    fail(words.error(), "wordlists.error_load");
    co_return;
  }
  std::vector<LocalText> lines = {
      LocalText::key("wordlists.guessed_intro", {}, {{"name", nameOf(list)}}), LocalText()};
  // Shows at most 40 readings. For a list with 55 guessed ones the first 40 are followed by a
  // blank line and a text with the total, 55, not the 15 left over.
  for (size_t i = 0; i < std::min(words->size(), shownReadings); ++i) {
    lines.push_back(LocalText::literal((*words)[i].text + "    " + (*words)[i].pinyin));
  }
  if (list.guessed > static_cast<int64_t>(shownReadings)) {
    lines.emplace_back();
    lines.push_back(
        LocalText::key("wordlists.guessed_more", {}, {{"count", number(list.guessed)}}));
  }
  show(Prompt{Kind::readings, LocalText::lines(std::move(lines)), {}});
}

void WordListsController::discardPending() {
  // The exchange empties pending_ first, so an item is discarded once however often this is
  // called.
  if (const auto item = std::exchange(pending_, {})) staging_->discard(*item);
}

// Checks the extension, stages a copy and asks for a preview, in that order. Only a preview with
// new words leaves the copy pending; the other ways out discard it or end before there is one.
Task<void> WordListsController::beginImport(std::string path) {
  if (isBusy_) co_return;
  const auto self = shared_from_this();
  setBusy(true);
  // An import that was never confirmed gives up its copy here, since a new one would overwrite
  // pending_.
  discardPending();
  if (!WordListOps::extensionSupported(std::filesystem::path(path).filename().string())) {
    finish(Kind::failed, LocalText::key("wordlists.error_extension"));
    co_return;
  }
  // The lambda holds its own pointer to the staging area and its own path, so the worker uses
  // nothing of the controller.
  auto copying =
      on_worker([staging = staging_, path] { return staging->stage(path, maxFileBytes); });
  const auto item = co_await copying;
  if (!item) {
    finish(Kind::failed, copyFailure(item.error()));
    co_return;
  }
  // The input method is given the path of the copy, not of the file that was picked.
  auto previewing = requester_->previewWordList(item->path);
  const auto info = co_await previewing;
  if (info && info->added > 0) {
    pending_ = *item;
    finish(Kind::confirmImport, UserFileMessages::wordListPreview(*info));
    co_return;
  }
  staging_->discard(*item);
  if (info) {
    finish(Kind::notice, LocalText::key("wordlists.error_nothing_new"));
  } else {
    finish(Kind::failed, UserFileMessages::wordListImportFailure(info.error()));
  }
}

// Takes the item out of pending_ before the wait, so that neither a second confirmation nor
// cancelImport() can reach a copy in use.
Task<void> WordListsController::confirmImport() {
  if (isBusy_ || !pending_) co_return;
  const auto self = shared_from_this();
  const StagingArea::Item item = *std::exchange(pending_, {});
  // No notification of its own; dismissPrompt() sends one for both changes.
  isBusy_ = true;
  dismissPrompt();
  auto importing = requester_->importWordList(item.path);
  const auto lists = co_await importing;
  // The copy has served its purpose whether or not the import succeeded, so it goes before the
  // answer is looked at.
  staging_->discard(item);
  if (!lists) {
    finish(Kind::failed, UserFileMessages::wordListImportFailure(lists.error()));
    co_return;
  }
  // The answer holds the complete lists, so it counts as a load. Both flags are set before
  // setLists() notifies.
  isLoaded_ = true;
  isBusy_ = false;
  setLists(*lists);
}

void WordListsController::cancelImport() {
  discardPending();
  dismissPrompt();
}

void WordListsController::openAddWords() {
  // Keeps to one open panel: while either is there, opening the same or the other does nothing.
  if (addWords_ || editWords_) return;
  addWords_ = std::make_shared<AddWordsController>(requester_, std::make_shared<MainScheduler>());
  changed();
}

void WordListsController::openEditWords() {
  if (addWords_ || editWords_) return;
  editWords_ = std::make_shared<EditWordsController>(requester_, std::make_shared<MainScheduler>());
  changed();
}

// Both pointers are emptied before close() is called, so the panel no longer counts as open by
// then. The lists are loaded again because the panel may have changed the words behind their
// counts.
Task<void> WordListsController::closeMyWordsDialog() {
  if (!addWords_ && !editWords_) co_return;
  const auto self = shared_from_this();
  if (const auto add = std::exchange(addWords_, nullptr)) add->close();
  if (const auto edit = std::exchange(editWords_, nullptr)) edit->close();
  changed();
  auto loading = load();
  co_await loading;
}

}  // namespace kolva::settings
