/*
 * Drives the settings window by keyboard and checks where the focus goes and what changes. One
 * test walks the listed pages with Tab and compares the widgets it reached with the visible,
 * enabled controls. The others press keys on a switch, and disable and enable buttons that hold
 * the focus. Window, router and model come from the fixture, and a page is settled after it is
 * selected, before its widgets are looked up.
 */
#include <QtWidgets/QAbstractItemView>
#include <QtWidgets/QComboBox>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QSpinBox>
#include <set>

#include "KolvaSettings/app/window_fixture.h"
#include "KolvaSettings/ui/parts/controls.h"

namespace kolva::settings {
namespace {

bool isControl(const QWidget* widget) {
  // A number's own field is part of it.
  if (qobject_cast<const QSpinBox*>(widget->parentWidget())) return false;
  // The casts go by base class, so a subclass of these widgets counts as a control as well.
  return qobject_cast<const QAbstractButton*>(widget) || qobject_cast<const QComboBox*>(widget) ||
         qobject_cast<const QLineEdit*>(widget) || qobject_cast<const QSpinBox*>(widget) ||
         qobject_cast<const QAbstractItemView*>(widget);
}

TEST_F(WindowTest, TabReachesEveryControl) {
  using enum SettingsPage;
  for (const SettingsPage id : {general, fuzzy, keys, phrases, advanced, privacy, guide, about}) {
    const PageInfo& page = PageRegistry::info(id);
    ASSERT_TRUE(context.parts().router->select(id));
    settle();
    settle();
    auto* field = window.findChild<QLineEdit*>();
    field->setFocus();
    std::set<const QWidget*> reached;
    // The walk ends at the first widget met twice, as insert then says false, or when nothing has
    // the focus. A closed Tab chain therefore can't go on forever.
    for (QWidget* at = field; at && reached.insert(at).second; at = window.focusWidget()) {
      QTest::keyClick(at, Qt::Key_Tab);
    }
    for (const QWidget* widget : window.findChildren<QWidget*>()) {
      if (!widget->isVisible() || !widget->isEnabled() || !isControl(widget)) continue;
      EXPECT_TRUE(reached.contains(widget)) << page.id << ": " << widget->metaObject()->className()
                                            << " " << widget->accessibleName().toStdString();
    }
  }
}

TEST_F(WindowTest, SpaceAndReturnWorkASwitch) {
  auto* emoji = control<Switch>("emoji");
  // Each key has to flip the value, so Return undoes what Space did.
  for (const auto key : {Qt::Key_Space, Qt::Key_Return}) {
    const bool before = model().boolean("engine.emoji_candidates");
    QTest::keyClick(emoji, key);
    EXPECT_NE(model().boolean("engine.emoji_candidates"), before);
  }
}

TEST_F(WindowTest, AControlThatWasOffGetsTheKeysBack) {
  QWidget panel;
  QPushButton first(&panel), second(&panel), third(&panel);
  panel.show();
  first.setFocus();
  for (QWidget* one : {&first, &second}) setControlEnabled(one, false);
  // Only third is still enabled. focusWidget() names the panel's own focus child, even while the
  // panel isn't the active window.
  ASSERT_EQ(panel.focusWidget(), &third);
  for (QWidget* one : {&first, &second}) setControlEnabled(one, true);
  EXPECT_EQ(panel.focusWidget(), &first);

  setControlEnabled(&first, false);
  third.setFocus();  // the user moved on
  setControlEnabled(&first, true);
  EXPECT_EQ(panel.focusWidget(), &third);
}

}  // namespace
}  // namespace kolva::settings
