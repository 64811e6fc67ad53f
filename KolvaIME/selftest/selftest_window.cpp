/*
 * Builds the panel, the candidate window on top of it and the status indicator inside a real
 * QApplication, with or without a display, and checks their state instead of their pixels. One
 * panel and one window pass through the checks in turn, so a check that changes the style has to
 * set it back. The checks of the caret and the menu need neither of them and work on plain values
 * and IBus objects.
 */
#include "KolvaIME/selftest/selftest_window.h"

#include <ibus.h>

#include <QtWidgets/QApplication>
#include <QtWidgets/QStyle>
#include <cstdlib>
#include <limits>
#include <string>
#include <vector>

#include "KolvaIME/bus/menu_property.h"
#include "KolvaIME/menu/input_menu.h"
#include "KolvaIME/panel/candidate_panel.h"
#include "KolvaIME/panel/panel_candidate_window.h"
#include "KolvaIME/panel/panel_status_indicator.h"
#include "KolvaIME/panel/screen_space.h"
#include "KolvaIME/selftest/reporter.h"
#include "KolvaIME/selftest/system_event_checks.h"
#include "KolvaIME/values/engine_values.h"

namespace kolva {
namespace {

CandidateWindowContent threeCandidates() {
  CandidateWindowContent content;
  content.page.items = {{"你好"}, {"拟好"}, {"你"}};
  content.page.highlighted = 0;
  return content;
}

void checkContent(Reporter& reporter, CandidatePanel& panel, PanelCandidateWindow& window) {
  CandidateWindowContent content = threeCandidates();
  content.preedit = PreeditInput::plain("ni'hao");
  window.update(content);
  reporter.check(!window.isVisible(), "update shows nothing by itself");
  reporter.check(window.displayedCandidateCount() == 3,
                 "the window reports the candidates it holds");
  CandidateWindowContent empty;
  // Typed text without candidates is a page too, and must not keep the three from before.
  empty.preedit = PreeditInput::plain("zz");
  window.update(empty);
  reporter.check(window.displayedCandidateCount() == 0, "a page without candidates holds none");
  reporter.check(window.supportsExpandedPanel(), "the window draws the expanded panel");

  CandidateStyle horizontal;
  horizontal.orientation = CandidateOrientation::horizontal;
  window.configure(horizontal, {});
  content = threeCandidates();
  ExpandedPanelInput grid{.allowed = true,
                          .open = true,
                          .columns = 3,
                          .row0Count = 3,
                          .gridOffset = 3,
                          .highlighted = 4,
                          .knownRows = 3,
                          .cells = content.page.items};
  // Adds four cells to the page's three. With 3 columns the seven take 3 rows: cell 4 goes to row
  // 1, column 1, and cell 6 to row 2, column 0.
  for (const char* text : {"泥", "腻", "尼", "逆"}) grid.cells.push_back({text});
  for (int i = 0; i < static_cast<int>(grid.cells.size()); i++) {
    grid.places.push_back({i / 3, i % 3, 1});
  }
  content.expanded = grid;
  window.update(content);
  // Seven cells are in the grid, yet the count has to stay that of the page, 3.
  reporter.check(panel.layout().expandedOpen && window.displayedCandidateCount() == 3,
                 "with the expanded panel open the window reports the page's row");
  // Back to the default style for the checks that follow.
  window.configure({}, {});
}

void checkStar(Reporter& reporter, CandidatePanel& panel, PanelCandidateWindow& window) {
  window.update(threeCandidates());
  reporter.check(!panel.isSparkling(), "no star without a recommendation");
  CandidateWindowContent recommended = threeCandidates();
  recommended.page.items[1].recommended = true;
  window.update(recommended);
  // A duration of 0 means that the style wants no animations; the star must then stay still, and
  // the check expects that instead.
  const bool moves = QApplication::style()->styleHint(QStyle::SH_Widget_Animation_Duration) != 0;
  reporter.check(panel.isSparkling() == moves,
                 "a recommended candidate starts the star's animation");
  window.update(threeCandidates());
  reporter.check(!panel.isSparkling(), "a page without it ends the animation");
}

// Every handler writes its owner's name and its argument to one log, so the log shows who was
// called, in which order and with what.
void checkOwners(Reporter& reporter, CandidatePanel& panel, PanelCandidateWindow& window) {
  using Log = std::vector<std::string>;
  Log log;
  const auto handlers = [&log](const std::string& name) {
    // The log is shared by reference, but the name is copied: it is a parameter and would be gone
    // when a handler runs.
    return CandidateWindowHandlers{
        .onCandidateSelected = [&log, name](int i) { log.push_back(name + std::to_string(i)); },
        .onPageRequested = [&log, name](CandidatePageDirection) { log.push_back(name + "page"); },
        .onGlobalCandidateSelected =
            [&log, name](int i) { log.push_back(name + "global:" + std::to_string(i)); },
        .onExpandedPanelAction =
            [&log, name](ExpandedPanelAction action) {
              log.push_back(name + "panel:" + std::to_string(static_cast<int>(action)));
            },
    };
  };
  // The numbers are never read; the two pointers only serve as distinct owners.
  const auto first = std::make_shared<int>(1);
  const auto second = std::make_shared<int>(2);
  // A reference, not a copy, so each click reaches the handlers that are set at that moment.
  const CandidateWindowHandlers& current = panel.view().handlers;
  const auto click = [&](int index) {
    // Cleared handlers are empty, and calling an empty function would throw.
    if (current.onCandidateSelected) current.onCandidateSelected(index);
  };
  window.setHandlers(first, handlers("first:"));
  click(1);
  reporter.check(log == Log{"first:1"}, "the first owner gets the click");
  window.setHandlers(second, handlers("second:"));
  click(2);
  if (current.onPageRequested) current.onPageRequested(CandidatePageDirection::next);
  if (current.onGlobalCandidateSelected) current.onGlobalCandidateSelected(12);
  if (current.onExpandedPanelAction) current.onExpandedPanelAction(ExpandedPanelAction::open);
  reporter.check(
      log == Log{"first:1", "second:2", "second:page", "second:global:12", "second:panel:1"},
      "a new owner replaces the old one, the expanded panel's handlers too");
  window.clearHandlers(first);
  click(0);
  // Had the handlers been cleared, the click would add nothing and the last entry would still be
  // "second:panel:1".
  reporter.check(log.back() == "second:0", "the old owner cannot clear the new owner's handlers");
  window.clearHandlers(second);
  reporter.check(!current.onCandidateSelected && !current.onPageRequested &&
                     !current.onGlobalCandidateSelected && !current.onExpandedPanelAction,
                 "the owner clears its own handlers");
}

// A rectangle is replaced by the pointer's position, with no size, when it is all zero or not
// finite.
void checkCarets(Reporter& reporter) {
  constexpr Point mouse{640, 480};
  constexpr Rect caret{10, 20, 1, 18};
  reporter.check(resolvedCaret(caret, mouse) == caret, "a usable rectangle is kept");
  reporter.check(resolvedCaret({}, mouse) == Rect{640, 480, 0, 0},
                 "a zero rectangle becomes the pointer");
  constexpr double nowhere = std::numeric_limits<double>::quiet_NaN();
  reporter.check(resolvedCaret({nowhere, 0, 1, 1}, mouse) == Rect{640, 480, 0, 0},
                 "a rectangle that is not finite becomes the pointer");
  // Only all four zeros together mean that there is no caret; this one sits in the screen's
  // corner.
  reporter.check(resolvedCaret({0, 0, 1, 18}, mouse).height == 18,
                 "an origin of 0 with a size is a rectangle");
}

// The lines as the desktop's panel shows them, without separators.
std::vector<IBusProperty*> linesOf(IBusProperty* menu) {
  std::vector<IBusProperty*> lines;
  IBusPropList* all = ibus_property_get_sub_props(menu);
  // The list answers null past its end, which ends the loop. The lines still belong to the menu,
  // so they are valid only while it lives.
  for (guint i = 0; IBusProperty* line = ibus_prop_list_get(all, i); i++) {
    if (ibus_property_get_prop_type(line) != PROP_TYPE_SEPARATOR) lines.push_back(line);
  }
  return lines;
}

void checkMenu(Reporter& reporter) {
  const BusMenu menu{.face = "中",
                     .tooltip = "",
                     .entries = InputMethodMenu::withSettings(
                         {{"中文", static_cast<int64_t>(MenuCommand::chinese), true, false},
                          {"关于", static_cast<int64_t>(MenuCommand::about), false, true}},
                         true)};
  IBusProperty* shown = menuProperty(menu);
  // A new property has a floating reference. Sinking it makes the reference ours, and the unref at
  // the end releases it.
  g_object_ref_sink(shown);
  std::string titles;
  bool allLead = true;
  for (IBusProperty* line : linesOf(shown)) {
    titles += std::string(ibus_text_get_text(ibus_property_get_label(line))) + " ";
    // One line that is greyed out or leads nowhere makes the result false for good.
    allLead &= ibus_property_get_sensitive(line) && chosenTag(menu, ibus_property_get_key(line));
  }
  // The titles are compared first, so front() is reached only when there are lines. The expected
  // text also fixes the place of Settings, before the last entry.
  reporter.check(titles == "中文 设置… 关于 " &&
                     ibus_property_get_state(linesOf(shown).front()) == PROP_STATE_CHECKED,
                 "menu bar: the entries with the Settings line and the marks");
  reporter.check(allLead && !chosenTag(menu, "9999"),
                 "menu bar: every line, Settings too, leads to its command");
  g_object_unref(shown);
}

}  // namespace

int SelfTestWindow::run(int argc, char** argv) {
  const char* display = std::getenv("DISPLAY");
  // Has to happen before the QApplication is made, which reads the variable. A platform chosen
  // from outside is kept.
  if (!std::getenv("QT_QPA_PLATFORM")) {
    ::setenv("QT_QPA_PLATFORM", display && *display ? "xcb" : "offscreen", 1);
  }
  const QApplication application(argc, argv);
  Reporter reporter("selftest-window");
  // The window and the indicator refer to the panel, so it is made before them and destroyed after
  // them.
  CandidatePanel panel;
  PanelCandidateWindow window(panel);
  window.configure({}, {});
  checkContent(reporter, panel, window);
  checkStar(reporter, panel, window);
  checkOwners(reporter, panel, window);
  checkCarets(reporter);
  PanelStatusIndicator indicator([&] { return panel.readableLook(); });
  indicator.hide();
  reporter.check(!indicator.badge().isVisible(), "the indicator panel is made");
  checkMenu(reporter);
  checkSystemEvents(reporter);
  return reporter.finish();
}

}  // namespace kolva
