// The whole window without an input method. With KOLVA_PICTURES=folder the walk leaves a
// picture of each page there, in both languages, light and dark.

#include <gtest/gtest.h>

#include <QtCore/QRegularExpression>
#include <QtTest/QTest>
#include <QtWidgets/QApplication>
#include <QtWidgets/QLabel>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QMessageBox>
#include <set>

#include "KolvaSettings/app/window_fixture.h"
#include "KolvaSettings/logic/fakes/fake_backend.h"
#include "KolvaSettings/ui/parts/controls.h"

namespace kolva::settings {
namespace {

TEST_F(WindowTest, AClickOnASwitchChangesTheSetting) {
  auto* emoji = control<Switch>("emoji");
  ASSERT_NE(emoji, nullptr);
  ASSERT_TRUE(model().boolean("engine.emoji_candidates"));
  QTest::mouseClick(emoji, Qt::LeftButton);
  EXPECT_FALSE(model().boolean("engine.emoji_candidates"));
  // Now the other way round: a change in the model must reach the switch.
  model().set("engine.emoji_candidates", true);
  settle();
  EXPECT_TRUE(emoji->isChecked());
}

TEST_F(WindowTest, FuzzyGroupsAreSwitchedAndSavedUnderAName) {
  const auto groups = [this] { return model().stringList("engine.fuzzy_groups"); };
  // Presses a push button of a row, counted from 0 in the order in which the row's children are
  // found, and lets the result reach the widgets.
  const auto click = [this](const char* row, int button) {
    auto* found = window.findChild<Row*>(row);
    ASSERT_NE(found, nullptr);
    QTest::mouseClick(found->findChildren<QPushButton*>().at(button), Qt::LeftButton);
    settle();
  };
  ASSERT_TRUE(context.parts().router->select(SettingsPage::fuzzy));
  settle();
  auto* region = control<ChoiceBox>("fuzzy-region");
  auto* last = window.findChild<Switch*>("f_h");
  ASSERT_TRUE(region && last);

  model().set("engine.fuzzy_groups", JSONValue::strings({"f_h"}));
  settle();
  // The click is on the only group that is on, and it must stay on: the last group can't be
  // switched off.
  QTest::mouseClick(last, Qt::LeftButton);
  EXPECT_TRUE(last->isChecked());
  QTest::mouseClick(window.findChild<Switch*>("n_l"), Qt::LeftButton);
  // n_l was switched on after f_h and still comes first, so the order is not that of the clicks.
  EXPECT_EQ(groups(), (FuzzyGroups{"n_l", "f_h"}));

  click("fuzzy-presets", 1);
  QTest::keyClicks(window.findChild<Row*>("fuzzy-naming")->findChild<QLineEdit*>(), " Home ");
  settle();
  // The name was typed with spaces around it and must be saved as "Home" without them.
  click("fuzzy-naming", 0);
  EXPECT_EQ(FuzzyPreset::list(model().value("engine.fuzzy_presets")),
            (FuzzyPresets{{"Home", {"n_l", "f_h"}}}));
  EXPECT_EQ(region->currentText(), "Home");

  // Removes the saved name only. The groups that are switched on stay as they were.
  click("fuzzy-presets", 0);
  EXPECT_TRUE(FuzzyPreset::list(model().value("engine.fuzzy_presets")).empty());
  EXPECT_EQ(groups(), (FuzzyGroups{"n_l", "f_h"}));
}

TEST_F(WindowTest, WhatIsTypedIsRecordedOnlyAfterAYes) {
  ASSERT_TRUE(context.parts().router->select(SettingsPage::privacy));
  settle();
  // Presses the button of the question that is open.
  const auto answer = [this](int button) {
    auto* question = window.findChild<QMessageBox*>();
    ASSERT_NE(question, nullptr);
    QTest::mouseClick(question->buttons().at(button), Qt::LeftButton);
    // Waits until the box is gone, or the next call could find the old question instead of the new
    // one.
    EXPECT_TRUE(QTest::qWaitFor([this] { return !window.findChild<QMessageBox*>(); }, 30000));
  };
  auto* collect = control<Switch>("collect-input");
  ASSERT_NE(collect, nullptr);
  // Button 1 says no and button 0 says yes. The no comes first, so that the setting is still off
  // when the question is asked again. Until the answer the setting must not change.
  for (const bool agrees : {false, true}) {
    QTest::mouseClick(collect, Qt::LeftButton);
    EXPECT_FALSE(model().boolean("privacy.collect_input"));
    answer(agrees ? 0 : 1);
    EXPECT_EQ(model().boolean("privacy.collect_input"), agrees);
  }
  // Switching off takes effect at once, without a question.
  QTest::mouseClick(collect, Qt::LeftButton);
  EXPECT_FALSE(model().boolean("privacy.collect_input"));

  const auto& backend = dynamic_cast<FakeBackend&>(*model().backend());
  auto* remove = window.findChild<Row*>("records")->findChildren<QPushButton*>().at(1);
  auto* deleted = window.findChild<Row*>("records-deleted");
  for (const bool agrees : {false, true}) {
    QTest::mouseClick(remove, Qt::LeftButton);
    answer(agrees ? 0 : 1);
    // The fake backend gathers its actions over both rounds: none after the no, one after the yes.
    EXPECT_EQ(backend.performedActions.size(), agrees ? 1U : 0U);
    EXPECT_TRUE(QTest::qWaitFor([&] { return deleted->isVisible() == agrees; }, 30000));
  }
}

TEST_F(WindowTest, TheWheelOverAMenuChangesNothing) {
  auto* style = control<ChoiceBox>("input-style");
  ASSERT_NE(style, nullptr);
  const QPointF middle = style->rect().center();
  // A turn of -120 is one notch of a common wheel towards the user, which a plain combo box would
  // take as a step to the next choice.
  QWheelEvent wheel(middle, style->mapToGlobal(middle), {}, {0, -120}, {}, {}, Qt::NoScrollPhase,
                    false);
  QCoreApplication::sendEvent(style, &wheel);
  EXPECT_EQ(model().string("engine.input_style"), "full");
}

TEST_F(WindowTest, AFoundRowIsScrolledToAndTheListOfPagesComesBack) {
  auto* field = window.findChild<QLineEdit*>();
  ASSERT_NE(field, nullptr);
  QTest::keyClicks(field, "language");
  ASSERT_FALSE(context.parts().search->results().empty());
  // Return goes to a result and empties the field. The router's target then names the row by its
  // anchor.
  QTest::keyClick(field, Qt::Key_Return);
  EXPECT_EQ(field->text(), "");
  ASSERT_TRUE(context.parts().router->target());
  EXPECT_EQ(context.parts().router->target()->anchor, "language");
  auto* row = window.findChild<Row*>("language");
  ASSERT_NE(row, nullptr);
  // A row that is scrolled out of view has an empty visible region, so this waits for the
  // scrolling and not just for the page.
  EXPECT_TRUE(QTest::qWaitFor([row] { return !row->visibleRegion().isEmpty(); }, 30000));
}

// Compares two lists: the rows that the search knows of, and the entries that it offers here. A
// row must be among the entries exactly when its page really has a widget with that anchor. Pages
// that can't be selected are passed over.
TEST_F(WindowTest, TheSearchFindsTheRowsThatThereAre) {
  std::set<std::string> found;
  for (const SearchEntry& entry : SettingsSearch::entries()) found.insert(entry.anchor);
  for (const SearchEntry& row : SettingsSearch::rows()) {
    if (!context.parts().router->select(row.page)) continue;
    settle();
    const bool isThere = window.detailPane()->findChild<Row*>(row.anchor.c_str()) != nullptr;
    EXPECT_EQ(found.contains(row.anchor), isThere) << row.anchor;
  }
}

// Walks through each page of the sidebar four times, for two languages and two looks. The language
// is changed through the setting, the look directly, and the window is refreshed before the pages
// are visited.
TEST_F(WindowTest, EveryPageHasItsTextsInBothLanguagesAndLooks) {
  const QString pictures = qEnvironmentVariable("KOLVA_PICTURES");
  for (const char* language : {"zh-CN", "en-US"}) {
    model().set("ui.language", language);
    for (const bool dark : {false, true}) {
      look::apply(application, dark);
      window.refresh();
      for (const PageInfo& page : PageRegistry::sidebar()) {
        ASSERT_TRUE(context.parts().router->select(page.page));
        settle();
        settle();
        auto* shown = qobject_cast<Page*>(window.detailPane());
        ASSERT_NE(shown, nullptr) << page.id;
        int texts = 0;
        // Missing texts are known by their form: lower-case parts joined by dots, such as
        // "voice.key_mode". Labels that are hidden or empty are not counted.
        for (const QLabel* label : shown->findChildren<QLabel*>()) {
          if (!label->isVisible() || label->text().isEmpty()) continue;
          ++texts;
          // A key without a text is shown as itself.
          EXPECT_FALSE(
              QRegularExpression("^[a-z_]+(\\.[a-z0-9_]+)+$").match(label->text()).hasMatch())
              << page.id << ": " << label->text().toStdString();
        }
        // Without this, a page that shows nothing would pass the check above.
        EXPECT_GT(texts, 3) << page.id;
        // The checks run in any case; only the pictures depend on the variable.
        if (pictures.isEmpty()) continue;
        window.grab().save(
            QString("%1/%2-%3-%4.png").arg(pictures, page.id, language, dark ? "dark" : "light"));
      }
    }
  }
}

}  // namespace
}  // namespace kolva::settings
