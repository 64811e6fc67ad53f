/*
 * Builds the page that checks for a release, shows it and installs it, and the prompt that offers
 * one over a window. Neither keeps state: texts, visibility and enabled states are read from the
 * update controller through callbacks, and presses go back to it. The check card starts a check,
 * and the release card fills once release() has a value. The prompt depends on prompt() instead,
 * and its install button opens the update page before it starts the update. Both take their notes
 * from the same helper, but the prompt cuts them to a limit.
 */
#include <QtWidgets/QPlainTextEdit>
#include <algorithm>

#include "KolvaSettings/ui/pages/pages.h"
#include "KolvaSettings/ui/parts/buttons.h"
#include "KolvaSettings/ui/parts/prompt.h"
#include "desktop/open.h"
#include "platform/graphemes.h"

namespace kolva::settings {
namespace {

using Activity = UpdateController::Activity;

constexpr int notesHeight = 140;

// Takes the notes for the current language and falls back to a translated line when they are
// empty, so the notes field and the prompt have something to show.
std::string notesOf(const PageParts& parts, const UpdateRelease& release) {
  const std::string notes = release.notesFor(parts.text->strings().language());
  return notes.empty() ? parts.text->tr("update.no_notes") : notes;
}

void addCheckCard(const PageParts& parts, Page& page) {
  const auto updates = parts.updates;
  const auto text = parts.text;
  Card& card = page.card(parts.say("update.card"));
  card.toggle(
          parts.say("update.notify"), [text, updates] { return text->tr(updates->notifyHint()); },
          parts.model->boolBinding("update.notify"))
      .anchor("update-notify")
      .shown([model = parts.model] { return model->loadState() == ConfigModel::LoadState::ready; });
  // Being unavailable wins over any status the controller may hold. No status gives an empty text.
  const auto status = [text, updates] {
    if (!updates->isAvailable()) return text->tr("mac.update.unavailable");
    return updates->status() ? text->tr(*updates->status()) : "";
  };
  const Text current = [text, updates] {
    return text->format("update.current", {updates->currentVersion()});
  };
  // The button is on only when idle, so a check cannot be started during another one or during a
  // download.
  card.button(current, status, parts.say("update.check"), [updates] { updates->check(); })
      .anchor("update-check")
      .enabled(
          [updates] { return updates->isAvailable() && updates->activity() == Activity::idle; });
}

void addReleaseCard(const PageParts& parts, Page& page) {
  const auto updates = parts.updates;
  const auto text = parts.text;
  const auto isKnown = [updates] { return updates->release().has_value(); };
  Card& card = page.card();

  const Text title = [text, updates] {
    // Dereferences release() and so needs a known release. The title's row is tied to isKnown for
    // that reason, and the notes below need the same.
    const UpdateRelease& release = *updates->release();
    // The separator belongs to the published part, so a release without one shows just its
    // version.
    return text->format("update.available", {release.version}) +
           (release.published.empty() ? "" : " · " + release.published);
  };
  card.widget(title, {}, nullptr).shown(isKnown);

  auto* notes = new QPlainTextEdit;
  notes->setReadOnly(true);
  notes->setFrameStyle(QFrame::NoFrame);
  // The viewport fills its own background by default; with that off, the card shows through behind
  // the notes.
  notes->viewport()->setAutoFillBackground(false);
  notes->setFixedHeight(notesHeight);
  notes->setMinimumWidth(560);
  card.widget({}, {}, notes).shown(isKnown).then([parts, updates, notes] {
    const QString now = QString::fromStdString(notesOf(parts, *updates->release()));
    // Comparing first keeps the reader's place: the controller can change while the notes are
    // being read, and setting the same text again would scroll back to the top.
    if (notes->toPlainText() != now) notes->setPlainText(now);
    notes->setAccessibleName(QString::fromStdString(parts.text->tr("update.notes")));
  });

  card.progress(parts.say("update.progress"),
                [updates] {
                  // Both numbers become doubles before the division, as whole numbers would give 0
                  // until the end. 50 of 200 gives 0.25, and 210 of 200 is capped at 1.0. A size
                  // of 0 also ends at 1.0, since min keeps its first argument unless the second is
                  // smaller.
                  const auto size = static_cast<double>(updates->release()->size);
                  return std::min(1.0, static_cast<double>(updates->done()) / size);
                })
      .shown([updates] { return updates->activity() == Activity::downloading; });
  // Gives way to the progress bar: the hint is hidden during a download and the bar is shown only
  // then.
  card.note(parts.say("update.install_hint")).shown([updates, isKnown] {
    return isKnown() && updates->activity() != Activity::downloading;
  });
  addButtons(card, {{parts.say("update.view_release"),
                     [updates] { desktop::openWithDesktop(updates->releasePage().value_or("")); },
                     {},
                     [updates] { return updates->releasePage().has_value(); }},
                    {[parts, updates] {
                       // One button for two jobs. The label follows the activity while the press
                       // goes to the same press() either way, so the controller decides between
                       // starting and cancelling. In activities other than idle and downloading
                       // the button is off.
                       const bool isLoading = updates->activity() == Activity::downloading;
                       return parts.text->tr(isLoading ? "update.cancel" : "update.install");
                     },
                     [updates] { updates->press(); },
                     [updates] {
                       return updates->activity() == Activity::idle ||
                              updates->activity() == Activity::downloading;
                     },
                     {}}})
      .shown(isKnown);
}

// Counts graphemes, not bytes, so the cut never falls inside a letter of several bytes or a joined
// emoji.
std::string cut(const std::string& notes) {
  const auto characters = platform::graphemes(notes);
  // Returning here also guards the lines below: past this point there is a grapheme at the limit's
  // index, and front() exists.
  if (characters.size() <= UpdateController::promptNotesLimit) return notes;
  // The graphemes must point into notes itself, because the distance between two of them is used
  // as a byte length. With a limit of 3, "añbc" has its fourth grapheme at byte 4, since ñ takes
  // two bytes, and the result is "añb…".
  const char* end = characters[UpdateController::promptNotesLimit].data();
  return notes.substr(0, static_cast<size_t>(end - characters.front().data())) + "…";
}

}  // namespace

Page* makeUpdatePage(const PageParts& parts) {
  auto* page = new Page(parts.say("nav.update"));
  addCheckCard(parts, *page);
  addReleaseCard(parts, *page);
  page->follow(*parts.model);
  page->follow(*parts.text);
  page->follow(*parts.updates);
  return page;
}

void askAboutUpdates(const PageParts& parts, QWidget* window) {
  // The return type is written out because the two returns, {} and a Question, would not give the
  // lambda one type.
  askWhile(window, *parts.updates, [parts]() -> std::optional<Question> {
    const auto& updates = parts.updates;
    const auto& text = parts.text;
    if (!updates->prompt()) return {};
    const UpdateRelease& release = *updates->prompt();
    const std::string title =
        text->format("update.prompt_main", {release.version, updates->currentVersion()});
    // The empty line sets the title apart from the notes.
    return Question{title + "\n\n" + cut(notesOf(parts, release)),
                    {{text->tr("update.install"),
                      [updates, router = parts.router] {
                        // The page is selected first, so that the progress and the cancel button
                        // are in view when the update starts.
                        router->select(SettingsPage::update);
                        updates->updateNow();
                      }},
                     {text->tr("update.prompt_skip"), [updates] { updates->skip(); }},
                     {text->tr("update.prompt_later"), [updates] { updates->later(); }}},
                    true};
  });
}

}  // namespace kolva::settings
