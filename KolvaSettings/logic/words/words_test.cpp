/*
 * Checks the own-words file format, the controllers for lists, adding and editing, and the texts
 * of rows. The controllers talk to a fake backend that records requests and can hold, fail or
 * script its answers, which lets a test choose what overlaps. A manual scheduler stands in for
 * time wherever typing delays a request. Files are real ones in a test folder, and
 * run_until_finished() waits for tasks that use a worker.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "KolvaSettings/logic/fakes/fake_backend.h"
#include "KolvaSettings/logic/fakes/manual_scheduler.h"
#include "KolvaSettings/logic/words/my_words_text.h"
#include "KolvaSettings/logic/words/word_lists_controller.h"
#include "platform/encodings.h"
#include "platform/files.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

std::string repeated(const std::string& text, int times) {
  std::string all;
  while (times-- > 0) all += text;
  return all;
}

// Each word has a different second character, counted up from U+4E00, so none is a duplicate; all
// share one reading.
std::vector<MyWord> numberedWords(int count) {
  std::vector<MyWord> words;
  for (int i = 0; i < count; ++i) {
    std::string text = "词";
    platform::append_utf8(&text, static_cast<char32_t>(0x4E00 + i));
    words.push_back({"zh", text, "ci x", "", false});
  }
  return words;
}

TEST(MyWordsFile, KeepsOrderAndReadings) {
  const std::vector<MyWord> words = {
      {"zh", "a", "a1", "", false}, {"en", "b", "", "", false}, {"zh", "c", "", "", false}};
  // The two Chinese words come out in reverse, c before a, and the English one follows. Each
  // header line becomes a comment, the empty one included, and a word without a reading stands
  // alone.
  EXPECT_EQ(MyWordsFile::exportText(words, "one\r\n\ntwo"),
            "# one\r\n#\r\n# two\r\nc\r\na a1\r\nb\r\n");
}

TEST(MyWordsFile, ReadsWhatEditorsWrite) {
  using namespace std::string_literals;
  // The same three lines in several encodings and with different line ends must give one text. The
  // s suffix matters: some inputs contain zero bytes, at which a plain literal would be cut off.
  // The last input ends in half a character, which must leave no trace.
  for (const std::string& bytes :
       {"\xEF\xBB\xBF你\r\n好\r!"s, "你\n好\n!"s, "你\xE2\x80\xA8好\xC2\x85!"s,
        "\xC4\xE3\n\xBA\xC3\n!"s, "\xFE\xFF\x4F\x60\x00\x0A\x59\x7D\x00\x0D\x00!"s,
        "\xFF\xFE\x60\x4F\x0A\x00\x7D\x59\x0D\x00!\x00?"s}) {
    EXPECT_EQ(MyWordsFile::text(bytes), "你\n好\n!");
  }
}

TEST(MyWordsFile, CutsAnImportIntoBoxes) {
  // Each round has one word; the blank line, the comment and the line with only a wide space do
  // not count. 250 words thus fill two boxes of 100 and leave 50 for the third.
  const auto lines = MyWordsFile::boxes(repeated("word\n\n # no\n　\n", 250));
  ASSERT_THAT(lines.boxes, SizeIs(3));
  EXPECT_EQ(MyWordOps::wordLineCount(lines.boxes[2]), 50);

  // The line of 32768 letters is left out and counted. The one of 32767 still fits, but only in a
  // box of its own, so a and b share the first.
  const auto longOnes =
      MyWordsFile::boxes("a\n" + repeated("x", 32768) + "\nb\n" + repeated("y", 32767) + "\n# end");
  ASSERT_THAT(longOnes.boxes, SizeIs(2));
  EXPECT_EQ(longOnes.boxes[0], "a\nb\n");
  EXPECT_EQ(longOnes.tooLong, 1);
}

class Words : public testing::Test {
 protected:
  using Kind = WordListsController::Prompt::Kind;

  // Gives an empty string when no prompt is open, so a comparison fails with a readable message
  // instead of a crash.
  std::string keyOf(const auto& prompt) { return prompt ? *prompt->text.textKey() : ""; }
  std::string file(const std::string& name, const std::string& text) {
    EXPECT_TRUE(platform::write_file_atomically(folder / name, text));
    return folder / name;
  }
  // Runs both steps of an import without looking at the question in between.
  bool import(const std::string& path) {
    return run_until_finished(lists->beginImport(path)) &&
           run_until_finished(lists->confirmImport());
  }
  // Counts requests by operation, which shows what was sent and also what was rightly not sent.
  size_t asked(const std::string& operation) const {
    size_t count = 0;
    for (const auto& request : backend->requests) {
      if (request.value.text("operation") == operation) ++count;
    }
    return count;
  }

  // Members are built in this order: the folder has to exist before the staging path is taken from
  // it, and the backend before the controllers that share it.
  platform::TestFolder folder;
  std::shared_ptr<FakeBackend> backend = std::make_shared<FakeBackend>();
  std::shared_ptr<StagingArea> staging = std::make_shared<StagingArea>(folder / "staging");
  std::shared_ptr<ManualScheduler> scheduler = std::make_shared<ManualScheduler>();
  std::shared_ptr<WordListsController> lists =
      std::make_shared<WordListsController>(backend, staging);
  std::shared_ptr<AddWordsController> add =
      std::make_shared<AddWordsController>(backend, scheduler);
  std::shared_ptr<EditWordsController> edit =
      std::make_shared<EditWordsController>(backend, scheduler);
};

TEST_F(Words, AListIsImportedSwitchedAndRemoved) {
  ASSERT_TRUE(run_until_finished(lists->beginImport(file("k.txt", "你好\n"))));
  ASSERT_EQ(keyOf(lists->prompt()), "wordlists.preview");
  // The copy exists only between the question and its answer: one while the prompt is open, none
  // after the import.
  EXPECT_EQ(staging->liveCount(), 1);
  ASSERT_TRUE(run_until_finished(lists->confirmImport()));
  EXPECT_EQ(staging->liveCount(), 0);
  ASSERT_THAT(lists->fileLists(), SizeIs(1));
  const std::string id = lists->fileLists()[0].id;

  // The task is not waited for; the fake has already answered when the call returns, as it does
  // while requests are not held.
  lists->setEnabled(id, false);
  EXPECT_FALSE(backend->wordListStore[0].enabled);
  lists->askRemove(id);
  ASSERT_EQ(lists->prompt()->kind, Kind::confirmRemove);
  lists->remove(id);
  EXPECT_TRUE(lists->lists().empty());
}

TEST_F(Words, ARefusedSwitchLeavesNewListsAlone) {
  ASSERT_TRUE(import(file("old.txt", "one\n")));
  const std::string old = lists->lists()[0].id;
  // Holding the requests keeps the switch unanswered while an import begins. The failure then
  // meets the switch, which was sent first.
  backend->holdRequests();
  backend->failNextRequests({SettingsError::timedOut()});
  const auto switching = lists->setEnabled(old, false);
  // The switch shows as off before there is any answer.
  EXPECT_FALSE(lists->lists()[0].enabled);
  const auto importing = lists->beginImport(file("new.txt", "two\n"));
  backend->releaseRequests();
  ASSERT_TRUE(run_until_finished(switching) && run_until_finished(importing));
  ASSERT_TRUE(run_until_finished(lists->confirmImport()));
  ASSERT_THAT(lists->lists(), SizeIs(2));
  // The refused switch must have been undone, and on the old list, not on the one that came in
  // meanwhile.
  EXPECT_TRUE(lists->lists()[0].enabled);
}

TEST_F(Words, WhatIsNoListIsRefusedAndNothingStays) {
  // The .docx name is turned away by its extension before any copying. The folder has a permitted
  // extension, so it gets as far as the copy and fails there.
  const std::pair<std::string, std::string> cases[] = {
      {file("a.docx", "x"), "wordlists.error_extension"},
      {file("empty.txt", ""), "wordlists.error_no_words"},
      {folder / "missing.txt", "mac.error.no_such_file"},
      {folder / "folder.txt", "wordlists.error_open"},
  };
  // Made after the table is filled, which is early enough, since the table holds only its path.
  ASSERT_TRUE(platform::create_directory(folder / "folder.txt"));
  for (const auto& [path, key] : cases) {
    ASSERT_TRUE(run_until_finished(lists->beginImport(path)));
    ASSERT_TRUE(lists->prompt()) << path;
    EXPECT_EQ(lists->prompt()->kind, Kind::failed) << path;
    EXPECT_EQ(keyOf(lists->prompt()), key);
    EXPECT_EQ(staging->liveCount(), 0);
  }
}

TEST_F(Words, ANameFromAFileStaysOnOneLine) {
  WordListInfo info;
  info.name = "a\n\nDelete all?";
  info.id = "x";
  backend->wordListStore = {info};
  ASSERT_TRUE(run_until_finished(lists->load()));
  lists->askRemove("x");
  const UIStrings strings("en", {{"", {{"wordlists.remove_confirm", "Remove {name}?"}}}});
  // The line breaks in the name shrink to one space, giving "a Delete all?", and the question adds
  // its own mark, hence two at the end.
  EXPECT_EQ(lists->prompt()->text.resolve(strings), "Remove a Delete all??");
}

TEST_F(Words, SwitchingOwnWordsStopsAtAFailureAndRemovingGoesOn) {
  backend->setMyWords({{"zh", "你好", "ni hao", "", false}, {"en", "Kolva", "", "", false}});
  ASSERT_TRUE(run_until_finished(lists->load()));
  backend->failNextRequests({SettingsError::timedOut()});
  ASSERT_TRUE(run_until_finished(lists->setMyWordsEnabled(false)));
  // There are two lists of own words, but the first request failed, so the second was not sent.
  EXPECT_EQ(asked("set_enabled"), 1U);
  // Both lists had been shown as off; only the load after the failure brings them back on.
  EXPECT_TRUE(lists->myWordsEnabled());

  backend->failNextRequests({SettingsError::timedOut()});
  ASSERT_TRUE(run_until_finished(lists->removeMyWords()));
  // The first removal fails and the second is sent all the same, which leaves one list and a
  // failure message.
  EXPECT_EQ(asked("remove"), 2U);
  EXPECT_EQ(lists->prompt()->kind, Kind::failed);
  EXPECT_THAT(lists->myWords(), SizeIs(1));
}

// The preview waits for 0.4 seconds without typing, and every new text starts the wait again.
TEST_F(Words, ThePreviewFollowsTypingAndOldAnswersAreDropped) {
  add->setText("你好");
  scheduler->advance(0.3);
  add->setText("你好\nKolva\n你好 ni");
  scheduler->advance(0.3);
  // 0.6 seconds have passed in all, but only 0.3 since the last text, so nothing was sent.
  EXPECT_EQ(asked("preview_words"), 0U);
  backend->holdRequests();
  // This completes the 0.4 seconds, and the request goes out while answers are held. The text then
  // changes, so the late answer must not fill the rows.
  scheduler->advance(0.1);
  add->setText("世界");
  backend->releaseRequests();
  EXPECT_TRUE(add->rows().empty());
  scheduler->advance(0.4);
  EXPECT_EQ(add->newCount(), 1);

  // One line more than the 100 allowed: the summary says so and no request is made, so the count
  // stays at the two earlier previews.
  add->setText(repeated("a\n", 101));
  scheduler->advance(0.4);
  EXPECT_EQ(add->summary().textKey(), "words.too_many_lines");
  EXPECT_EQ(asked("preview_words"), 2U);
}

TEST_F(Words, AddingTellsOfLinesThatWereLeftOut) {
  // Three of the five lines are new words. The second 世界 is a repetition, and the last line has
  // one syllable for two characters.
  add->setText("你好\nKolva\n世界\n世界\n你好 ni");
  ASSERT_TRUE(run_until_finished(add->add()));
  EXPECT_EQ(keyOf(add->prompt()), "words.added_partial");
  // The panel stays until the message is acknowledged, and the same words cannot be added again
  // meanwhile.
  EXPECT_FALSE(add->isFinished() || add->canAdd());
  add->acknowledge();
  EXPECT_TRUE(add->isFinished());
  EXPECT_THAT(backend->myWordStore, SizeIs(3));
}

TEST_F(Words, AFailedAdditionCanBeTriedAgain) {
  add->setText("你好");
  ASSERT_TRUE(run_until_finished(add->preview()));
  backend->failNextRequests({SettingsError::serverUnavailable()});
  ASSERT_TRUE(run_until_finished(add->add()));
  EXPECT_EQ(add->prompt()->kind, AddWordsController::Prompt::Kind::failed);
  // Acknowledging a failure only closes the message; the text stays, so add() can run again and
  // finish.
  add->acknowledge();
  EXPECT_FALSE(add->isFinished());
  ASSERT_TRUE(run_until_finished(add->add()));
  EXPECT_TRUE(add->isFinished());
}

TEST_F(Words, PagesFollowWhatIsRemoved) {
  backend->setMyWords(numberedWords(250));
  ASSERT_TRUE(run_until_finished(edit->load(0)));
  edit->nextPage();
  edit->nextPage();
  ASSERT_EQ(edit->offset(), 200);
  ASSERT_THAT(edit->words(), SizeIs(50));
  EXPECT_FALSE(edit->canGoForward());
  std::set<int> all;
  // Sixty rows are selected though the page has 50. The ten that do not exist must do no harm.
  for (int i = 0; i < 60; ++i) all.insert(i);
  edit->select(all);
  edit->askRemove();
  ASSERT_TRUE(run_until_finished(edit->remove(edit->prompt()->words)));
  // 250 less 50 leaves 200 words, so offset 200 would be an empty page. The controller steps back
  // to 100, where a full page remains.
  EXPECT_EQ(edit->offset(), 100);
  EXPECT_THAT(edit->words(), SizeIs(100));
  EXPECT_FALSE(edit->isBusy());
}

TEST_F(Words, AReadingIsSentWhenItIsAnother) {
  backend->setMyWords({{"zh", "你好", "ni hao", "", false}, {"en", "Kolva", "", "", false}});
  ASSERT_TRUE(run_until_finished(edit->load(0)));
  edit->select({0, 1});
  EXPECT_FALSE(edit->canSetReading());
  edit->select({0});
  EXPECT_EQ(edit->reading(), "ni hao");
  // The reading is the one already stored, so there is nothing to send.
  edit->changeReading();
  EXPECT_EQ(asked("set_reading"), 0U);
  // One syllable cannot be the reading of a word with two characters.
  edit->setReading("ni");
  edit->changeReading();
  EXPECT_EQ(keyOf(edit->prompt()), "words.reading_bad");
  edit->setReading("li hao");
  edit->changeReading();
  EXPECT_EQ(edit->words()[0].syllables, "li hao");
  EXPECT_TRUE(edit->selection().empty());
}

TEST_F(Words, AnOldSearchDoesNotReplaceANewOne) {
  backend->setMyWords({{"en", "one", "", "", false}, {"en", "two", "", "", false}});
  backend->holdRequests();
  // The load for all words is held, and the search for "tw" is sent after it. When both are
  // answered, the older answer with two words must not replace the single match.
  const auto old = edit->load(0);
  edit->setQuery("tw");
  scheduler->advance(0.3);
  backend->releaseRequests();
  ASSERT_TRUE(run_until_finished(old));
  ASSERT_THAT(edit->words(), SizeIs(1));
  EXPECT_EQ(edit->words()[0].text, "two");
}

TEST_F(Words, OwnWordsGoToAFileAndBack) {
  backend->setMyWords(numberedWords(250));
  const std::string path = folder / "words.txt";
  ASSERT_TRUE(run_until_finished(lists->exportMyWords(path, "mine")));
  EXPECT_EQ(keyOf(lists->prompt()), "words.exported");
  // 250 words take pages of 100, 100 and 50, and no fourth request to find the end.
  EXPECT_EQ(asked("query_words"), 3U);
  const auto before = backend->myWordStore;
  backend->setMyWords({});
  ASSERT_TRUE(run_until_finished(lists->beginMyWordsImport(path)));
  ASSERT_EQ(lists->prompt()->kind, Kind::confirmMyWordsImport);
  ASSERT_TRUE(run_until_finished(lists->confirmMyWordsImport()));
  EXPECT_EQ(keyOf(lists->prompt()), "words.imported");
  EXPECT_EQ(backend->myWordStore.size(), before.size());
  // The file lists Chinese words in reverse, so matching fronts show that adding them again
  // restores the order.
  EXPECT_EQ(backend->myWordStore.front().text, before.front().text);

  // All the words are there already, so each box is refused as nothing new, and that must not be
  // reported as a failure.
  ASSERT_TRUE(run_until_finished(lists->beginMyWordsImport(path)));
  ASSERT_TRUE(run_until_finished(lists->confirmMyWordsImport()));
  EXPECT_EQ(keyOf(lists->prompt()), "words.import_nothing_new");
}

TEST_F(Words, AnImportThatBreaksOffCountsWhatIsThere) {
  std::string text;
  for (const MyWord& word : numberedWords(250)) text += word.text + " ci x\n";
  ASSERT_TRUE(run_until_finished(lists->beginMyWordsImport(file("words.txt", text))));
  // With the first box held, both scripted answers are in place before anything is answered.
  backend->holdRequests();
  const auto importing = lists->confirmMyWordsImport();
  // The first of three boxes reports one added line, so the import has something to keep.
  backend->scriptAnswer(
      ControlRequestKind::wordList,
      JSONValue::Object{{"operation", "add_words"},
                        {"succeeded", true},
                        {"error_code", 0},
                        {"lines", JSONValue::Array{JSONValue::Object{{"status", "added"}}}}});
  // An answer of the wrong shape makes the second box fail. Since one word was added, the result
  // is a stopped import and not a failure, and the third box is never sent.
  backend->scriptAnswer(ControlRequestKind::wordList, JSONValue("gone"));
  backend->releaseRequests();
  ASSERT_TRUE(run_until_finished(importing));
  EXPECT_EQ(keyOf(lists->prompt()), "words.import_stopped");
  EXPECT_EQ(asked("add_words"), 2U);
}

TEST(MyWordsText, RowsTellWhatBecomesOfAWord) {
  // Keys that are not in this table resolve to themselves, which is why "words.status_added"
  // appears in the expected row as it is.
  const UIStrings strings("en", {{"",
                                  {{"words.wubi", "wubi {code}"},
                                   {"words.guessed", "(?)"},
                                   {"words.status_invalid", "no: {problem}"}}}});
  MyWordLine line{.line = 3, .text = "柯", .language = "zh", .status = "added"};
  line.syllables = "ke";
  line.wubi = "ssk";
  line.guessed = true;
  EXPECT_EQ(MyWordsText::previewRow(line).resolve(strings),
            "3. 柯    ke(?) · wubi ssk    words.status_added");
  // The syllables and wubi are still set, yet an invalid line shows only its text and the reason.
  line.status = "invalid";
  line.problem = "mixed";
  EXPECT_EQ(MyWordsText::previewRow(line).resolve(strings), "3. 柯    no: words.problem_mixed");
  // Without wubi or syllables the row says so for the first and points to the dictionary for the
  // second.
  EXPECT_EQ(MyWordsText::wordRow({"zh", "柯", "", "", false}).resolve(strings),
            "柯    words.wubi_none · words.pinyin_in_dictionary");
  // An overflow answer must give the plain text for the failed action, with nothing from the
  // server error.
  EXPECT_EQ(MyWordsText::failure({SettingsError::serverError(wire::Overflow)}, "words.error_add"),
            LocalText::key("words.error_add"));
}

}  // namespace
}  // namespace kolva::settings
