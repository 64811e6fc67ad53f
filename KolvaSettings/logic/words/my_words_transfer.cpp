// The user's own words as a whole: switching and removing them, and their way to a file
// and back.

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <utility>

#include "KolvaSettings/logic/texts/one_line.h"
#include "KolvaSettings/logic/words/my_words_requests.h"
#include "KolvaSettings/logic/words/my_words_text.h"
#include "KolvaSettings/logic/words/word_lists_controller.h"
#include "platform/files.h"

namespace kolva::settings {

using MyWordsText::number;
using Kind = WordListsController::Prompt::Kind;

namespace {

// Should an input method never stop answering.
constexpr int kMostPages = 100000;

// The key of the reason when there are none.
Result<MyWordsFile::Boxes, const char*> readBoxes(const std::string& path) {
  // Runs on a worker, so it touches no controller state and hands back either boxes or a message
  // key. A file without a single box is an error too, which spares the caller an empty question.
  std::string bytes;
  int error = 0;
  if (!platform::read_file(path, MyWordsFile::maxFileBytes, &bytes, &error)) {
    return error == EFBIG ? "wordlists.error_too_large" : "wordlists.error_open";
  }
  MyWordsFile::Boxes boxes = MyWordsFile::boxes(MyWordsFile::text(bytes));
  if (boxes.boxes.empty()) return "words.import_empty";
  return boxes;
}

}  // namespace

// Shows the new state at once, then asks for one list after the other. The first failure ends the
// run, and load() fetches the real state, because the lists still waiting were already shown as
// switched.
Task<void> WordListsController::setMyWordsEnabled(bool isEnabled) {
  const auto self = shared_from_this();
  // A copy, since setLists() replaces lists_ while the loop is still running.
  const Lists mine = myWords();
  for (WordListInfo& list : lists_) {
    if (list.isMyWords()) list.enabled = isEnabled;
  }
  changed();
  for (const WordListInfo& list : mine) {
    auto switching = requester_->setWordList(list.id, isEnabled);
    const auto lists = co_await switching;
    if (!lists) {
      fail(lists.error(), "wordlists.error_change");
      auto loading = load();
      co_await loading;
      co_return;
    }
    setLists(*lists);
  }
}

void WordListsController::askRemoveMyWords() {
  int64_t count = 0;
  for (const WordListInfo& list : myWords()) count += list.added;
  show(Prompt{Kind::confirmRemoveMyWords,
              LocalText::key("wordlists.mine_remove_confirm", {}, {{"count", number(count)}}),
              {}});
}

// Unlike switching, removing goes on after a failure and reports the first one at the end.
// myWords() returns its own vector, which lives as long as the loop, so setLists() inside it does
// not disturb the iteration.
Task<void> WordListsController::removeMyWords() {
  const auto self = shared_from_this();
  dismissPrompt();
  std::optional<WordListFailure> failure;
  for (const WordListInfo& list : myWords()) {
    auto removing = requester_->removeWordList(list.id);
    const auto lists = co_await removing;
    if (lists) {
      setLists(*lists);
    } else if (!failure) {
      failure = lists.error();
    }
  }
  if (!failure) co_return;
  fail(*failure, "wordlists.error_change");
  // Successful answers were already taken over; this brings the lists in line with the input
  // method after the failure.
  auto loading = load();
  co_await loading;
}

// Collects all pages in memory before it writes, so a failed query leaves the file at the path
// untouched. The busy flag stays set until one of the finish() calls.
Task<void> WordListsController::exportMyWords(std::string path, std::string header) {
  if (isBusy_) co_return;
  const auto self = shared_from_this();
  setBusy(true);
  std::vector<MyWord> words;
  for (int pages = 0; pages < kMostPages; ++pages) {
    // The offset is the number of words held so far. With 250 words and 100 to a page the offsets
    // are 0, 100 and 200, and the third answer reaches the total.
    auto asking = MyWordRequests::queryWords(*requester_, "", static_cast<int64_t>(words.size()),
                                             MyWordOps::pageSize);
    const auto page = co_await asking;
    if (!page) {
      finish(Kind::failed, MyWordsText::failure(page.error(), "words.error_load"));
      co_return;
    }
    words.insert(words.end(), page->words.begin(), page->words.end());
    // An empty page ends the loop as well, or a total larger than what is delivered would keep it
    // asking.
    if (page->words.empty() || static_cast<int64_t>(words.size()) >= page->total) break;
  }
  if (words.empty()) {
    finish(Kind::failed, LocalText::key("words.export_empty"));
    co_return;
  }
  // Taken now because the next statement moves the words into the worker's lambda.
  const auto count = static_cast<int64_t>(words.size());
  auto writing = on_worker([path, header, words = std::move(words)] {
    return platform::write_file_atomically(path, MyWordsFile::exportText(words, header));
  });
  const bool isWritten = co_await writing;
  if (!isWritten) {
    finish(Kind::failed, LocalText::key("words.export_failed"));
    co_return;
  }
  finish(Kind::notice,
         LocalText::key("words.exported", {},
                        {{"count", number(count)}, {"path", LocalText::literal(path)}}));
}

Task<void> WordListsController::beginMyWordsImport(std::string path) {
  if (isBusy_) co_return;
  const auto self = shared_from_this();
  // Dropped before the new file is read, so that a failed read leaves no earlier import to
  // confirm.
  pendingMyWords_.reset();
  setBusy(true);
  auto reading = on_worker([path] { return readBoxes(path); });
  const auto boxes = co_await reading;
  if (!boxes) {
    finish(Kind::failed, LocalText::key(boxes.error()));
    co_return;
  }
  int64_t count = 0;
  // Counts the words that would be sent; lines that were too long are not in the boxes and so not
  // in this number.
  for (const std::string& box : boxes->boxes) count += MyWordOps::wordLineCount(box);
  pendingMyWords_ = *boxes;
  const std::string name = std::filesystem::path(path).filename();
  finish(Kind::confirmMyWordsImport,
         LocalText::key("words.import_confirm", {},
                        {{"name", LocalText::literal(oneLine(name))}, {"count", number(count)}}));
}

// Sends the boxes one at a time and adds up the outcome. Taking the pending boxes out first means
// that a second confirmation finds nothing to do.
Task<void> WordListsController::confirmMyWordsImport() {
  if (isBusy_ || !pendingMyWords_) co_return;
  const auto self = shared_from_this();
  const MyWordsFile::Boxes pending = *std::exchange(pendingMyWords_, {});
  // Set directly, because dismissPrompt() notifies the observers and they then see both changes
  // together.
  isBusy_ = true;
  dismissPrompt();
  int64_t added = 0;
  // Lines that were too long for a box never reach the input method, so they start the count of
  // skipped ones.
  int64_t skipped = pending.tooLong;
  std::optional<WordListFailure> failure;
  for (const std::string& box : pending.boxes) {
    auto adding = MyWordRequests::addWords(*requester_, box);
    const auto lines = co_await adding;
    if (lines) {
      const auto taken = std::count_if(lines->begin(), lines->end(), [](const MyWordLine& line) {
        return line.status == "added";
      });
      added += taken;
      // Five answered lines of which three were added raise added by 3 and skipped by 2.
      skipped += static_cast<int64_t>(lines->size()) - taken;
      continue;
    }
    // A refusal because nothing is new is an ordinary outcome: the whole box counts as skipped and
    // the next one follows. Other failures stop the import, and words from earlier boxes stay
    // added.
    const WordListRefusal* refusal = lines.error().refusal();
    if (!refusal || refusal->code != WordListOps::errorNothingNew) {
      failure = lines.error();
      break;
    }
    skipped += MyWordOps::wordLineCount(box);
  }
  // Comes before finish(), so that the result replaces a message that a failed load may show.
  auto loading = load();
  co_await loading;
  // Only a failure with nothing added is told as one. If some words went in, the notice says that
  // the import stopped and gives the counts.
  if (failure && added == 0) {
    finish(Kind::failed, MyWordsText::failure(*failure, "words.error_add"));
    co_return;
  }
  const char* result = failure      ? "words.import_stopped"
                       : added == 0 ? "words.import_nothing_new"
                                    : "words.imported";
  finish(Kind::notice,
         LocalText::key(result, {}, {{"added", number(added)}, {"skipped", number(skipped)}}));
}

void WordListsController::cancelMyWordsImport() {
  pendingMyWords_.reset();
  dismissPrompt();
}

}  // namespace kolva::settings
