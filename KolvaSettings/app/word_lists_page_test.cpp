/*
 * Tests the word lists page and its sheets for adding and editing own words, in a whole settings
 * window. The fake backend holds the lists and words; tests put some there before they open the
 * page, then use mouse, keys and input method events. Results are read from the fake's stores, the
 * controller and the widgets. Much of the work ends later, so the tests wait for a state before
 * they go on.
 */
#include <QtGui/QInputMethodEvent>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QListWidget>
#include <QtWidgets/QMessageBox>
#include <QtWidgets/QPushButton>

#include "KolvaSettings/app/window_fixture.h"
#include "KolvaSettings/logic/fakes/fake_backend.h"
#include "KolvaSettings/ui/parts/controls.h"
#include "KolvaSettings/ui/parts/plain_text_box.h"
#include "KolvaSettings/ui/parts/sheet.h"
#include "platform/files.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

class WordListsPageTest : public WindowTest {
 protected:
  // Goes by way of the general page, so that the word lists page is entered anew, then waits until
  // the controller has loaded. Words and lists for the fake should be in place before this call.
  void open() {
    context.parts().router->select(SettingsPage::general);
    ASSERT_TRUE(context.parts().router->select(SettingsPage::wordlists));
    ASSERT_TRUE(QTest::qWaitFor([this] { return lists().isLoaded(); }, 30000));
    settle();
  }
  WordListsController& lists() { return *context.parts().words; }
  template <typename Widget>
  Widget* find(const char* name) {
    return window.findChild<Widget*>(name);
  }
  void press(const char* row, int button) {
    QTest::mouseClick(find<Row>(row)->findChildren<QPushButton*>().at(button), Qt::LeftButton);
    settle();
  }
  // The question that is open, answered with its button.
  void answer(int button) {
    // Looks for a visible box, as one that was closed may still be a child of the window for a
    // while.
    const auto box = [this]() -> QMessageBox* {
      for (auto* one : window.findChildren<QMessageBox*>()) {
        if (one->isVisible()) return one;
      }
      return nullptr;
    };
    ASSERT_TRUE(QTest::qWaitFor([&] { return box() != nullptr; }, 30000));
    picture(box(), "wordlists-question");
    QTest::mouseClick(box()->buttons().at(button), Qt::LeftButton);
    // Gives the box time to close and the answer time to take effect.
    QTest::qWait(20);
  }

  platform::TestFolder folder;
};

TEST_F(WordListsPageTest, AListIsImportedSwitchedAndRemoved) {
  open();
  picture(&window, "wordlists-empty");
  ASSERT_TRUE(platform::write_file_atomically(folder / "k.txt", "~柯尔娃键\n"));
  lists().beginImport(folder / "k.txt");
  answer(0);
  ASSERT_TRUE(QTest::qWaitFor([&] { return lists().fileLists().size() == 1; }, 30000));
  settle();
  // The new list is the last thing with a switch on the page, so the last visible switch is taken
  // as its own.
  Switch* last = nullptr;
  for (auto* one : window.detailPane()->findChildren<Switch*>()) {
    if (one->isVisible()) last = one;
  }
  ASSERT_TRUE(last && last->isChecked());
  QTest::mouseClick(last, Qt::LeftButton);
  EXPECT_FALSE(context.fake()->wordListStore.back().enabled);
  settle();
  EXPECT_FALSE(last->isChecked());
  // The list's buttons have the same parent as its switch; button 1 asks whether to remove the
  // list.
  auto* buttons = last->parentWidget();
  QTest::mouseClick(buttons->findChildren<QPushButton*>().at(1), Qt::LeftButton);
  answer(0);
  EXPECT_TRUE(lists().fileLists().empty());
  // The switch is still looked at after the removal, so this relies on the page hiding a list's
  // widgets and not deleting them at once.
  EXPECT_FALSE(last->isVisible());
}

TEST_F(WordListsPageTest, ManyGuessedReadingsScroll) {
  std::string words;
  for (int i = 0; i < 45; ++i) words += "~词" + std::to_string(i) + "\n";
  ASSERT_TRUE(platform::write_file_atomically(folder / "k.txt", words));
  // Goes straight into the fake, so no question about the import comes up.
  context.fake()->importWordList(folder / "k.txt");
  open();
  lists().showReadings(lists().fileLists().at(0).id);
  const auto text = [this]() -> QPlainTextEdit* {
    auto* box = window.findChild<QMessageBox*>();
    return box && box->isVisible() ? box->findChild<QPlainTextEdit*>() : nullptr;
  };
  ASSERT_TRUE(QTest::qWaitFor([&] { return text() != nullptr; }, 30000));
  EXPECT_TRUE(text()->isVisible());
  EXPECT_TRUE(text()->toPlainText().startsWith("词0    a li\n"));
  auto* box = window.findChild<QMessageBox*>();
  // 45 readings must not stretch the box: it stays below 480 pixels and the text scrolls inside.
  EXPECT_LT(box->height(), 480);
  picture(box, "wordlists-readings");
  // Closing the box with Escape must also clear the controller's prompt, or the question would
  // still count as open.
  QTest::keyClick(box, Qt::Key_Escape);
  EXPECT_TRUE(QTest::qWaitFor([this] { return !lists().prompt(); }, 30000));
}

TEST_F(WordListsPageTest, WordsAreWrittenAndAddedWithoutTheMouse) {
  open();
  press("my-words-commands", 0);
  auto* sheet = find<Sheet>("add-words");
  ASSERT_TRUE(sheet && sheet->isVisible());
  auto* box = find<PlainTextBox>("new-words");
  auto* preview = find<QPlainTextEdit>("new-words-preview");
  // Half a composition is no word.
  QInputMethodEvent composing("ke er", {});
  // Text that is still being composed is shown in the box but must not reach the controller.
  QCoreApplication::sendEvent(box, &composing);
  EXPECT_EQ(lists().addWords()->text(), "");
  // A refresh in the middle of a composition must not disturb it: the word committed next has to
  // arrive whole.
  sheet->refresh();
  QInputMethodEvent done;
  done.setCommitString("柯尔娃键");
  QCoreApplication::sendEvent(box, &done);
  EXPECT_EQ(lists().addWords()->text(), "柯尔娃键");
  QTest::keyClick(box, Qt::Key_Return);
  QTest::keyClicks(box, "Kolva IME");
  ASSERT_TRUE(QTest::qWaitFor([&] { return preview->toPlainText().count('\n') == 1; }, 30000));
  // The cursor is still at the end after the preview came: 4 characters, a line break and 9 more
  // make 14.
  EXPECT_EQ(box->textCursor().position(), 14);
  picture(sheet, "words-add");

  // Changing the language with the sheet open must not lose what was typed; both words are still
  // added below.
  context.parts().text->update("en-US");
  settle();
  // Return alone began a new line above; with Control it adds the words and closes the sheet.
  QTest::keyClick(box, Qt::Key_Return, Qt::ControlModifier);
  EXPECT_TRUE(QTest::qWaitFor([&] { return !lists().addWords(); }, 30000));
  EXPECT_EQ(context.fake()->myWordStore.size(), 2U);
  settle();
  EXPECT_FALSE(find<Sheet>("add-words"));
}

TEST_F(WordListsPageTest, OwnWordsAreFoundCorrectedAndRemoved) {
  std::string phrase, reading;
  // Makes one very long word: 85 characters, with a reading of 85 syllables of 6 letters and 84
  // spaces, 594 in all.
  for (int i = 0; i < 85; ++i) {
    phrase += "窗";
    reading += i == 0 ? "chuang" : " chuang";
  }
  context.fake()->setMyWords({{"zh", "你好", "ni hao", "wqvb", false},
                              {"zh", "柯尔娃键", "ke er wa jian", "", true},
                              {"zh", phrase, reading, "", false},
                              {"en", "Kolva IME", "", "", false}});
  open();
  press("my-words-commands", 1);
  auto* rows = find<QListWidget>("my-words-rows");
  ASSERT_TRUE(rows);
  ASSERT_TRUE(QTest::qWaitFor([&] { return rows->count() == 4; }, 30000));
  picture(find<Sheet>("edit-words"), "words-edit");
  // The search passes over the spaces between syllables: "kee" is found in "ke er wa jian" and in
  // no other word here.
  QTest::keyClicks(find<QLineEdit>("my-words-search"), "kee");
  ASSERT_TRUE(QTest::qWaitFor([&] { return rows->count() == 1; }, 30000));
  QTest::mouseClick(rows->viewport(), Qt::LeftButton, {},
                    rows->visualItemRect(rows->item(0)).center());
  auto* field = find<QLineEdit>("my-words-reading");
  EXPECT_EQ(field->text(), "ke er wa jian");
  // Readings are typed in plain letters, so the field keeps the input method off.
  EXPECT_FALSE(field->inputMethodQuery(Qt::ImEnabled).toBool());
  field->selectAll();
  QTest::keyClicks(field, "ke er wa lian");
  QTest::keyClick(field, Qt::Key_Return);
  EXPECT_EQ(context.fake()->myWordStore[1].syllables, "ke er wa lian");
  ASSERT_TRUE(QTest::qWaitFor([&] { return !field->isEnabled(); }, 30000));

  // The field went dead after the correction, so the row is selected again from the keyboard
  // before Delete. The search still holds, and the corrected word is its only row.
  QTest::keyClick(rows, Qt::Key_Space, Qt::ControlModifier);
  QTest::keyClick(rows, Qt::Key_Delete);
  answer(0);
  EXPECT_EQ(context.fake()->myWordStore.size(), 3U);
  QTest::keyClick(find<Sheet>("edit-words"), Qt::Key_Escape);
  settle();
  EXPECT_FALSE(lists().editWords());
}

TEST_F(WordListsPageTest, ManyListsAreAllShown) {
  // The names are long enough to need wrapping, and every second list has a guessed reading, so
  // rows with and without one are mixed.
  for (int i = 0; i < 130; ++i) {
    WordListInfo list;
    list.id = "list-" + std::to_string(i);
    for (int k = 0; k < 48; ++k) list.name += "名";
    list.language = "zh";
    list.added = i;
    list.guessed = i % 2;
    context.fake()->wordListStore.push_back(list);
  }
  context.fake()->setMyWords({{"zh", "你好", "ni hao", "wqvb", false}});
  open();
  picture(&window, "wordlists-many");
  int shown = 0;
  for (const Switch* one : window.detailPane()->findChildren<Switch*>()) shown += one->isVisible();
  // The 130 lists, and one switch that belongs to none of them.
  EXPECT_EQ(shown, 131);
  for (Row* row : window.detailPane()->findChildren<Row*>()) {
    if (!row->isVisible()) continue;
    // A row lower than its text needs at this width would cut off a wrapped name.
    ASSERT_GE(row->height(), row->heightForWidth(row->width()));
  }
  // The remark, the import button, the place of a remark, the first list.
  const auto rows = find<Row>("wordlists-list")->parent()->findChildren<Row*>();
  auto* import = rows.at(1)->findChild<QPushButton*>();
  import->setFocus();
  QTest::keyClick(import, Qt::Key_Tab);
  // Tab must go from the import button at 1 past the place at 2 to the first list at 3.
  EXPECT_TRUE(rows.at(3)->isAncestorOf(window.focusWidget()));
}

}  // namespace
}  // namespace kolva::settings
