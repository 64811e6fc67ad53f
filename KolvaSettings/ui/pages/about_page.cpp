/*
 * Builds the about page: the app's name with its tagline, a version text the user can select and
 * copy, and the diagnostics card.
 */
#include "KolvaSettings/ui/pages/pages.h"

namespace kolva::settings {

Page* makeAboutPage(const PageParts& parts) {
  auto* page = new Page(parts.say("nav.about"));
  Card& card = page->card();
  card.widget(parts.say("app.name"), parts.say("about.tagline"), nullptr).anchor("about-version");

  // The input method may have been updated while this window is open.
  auto* version = plainLabel(nullptr);
  version->setWordWrap(false);
  version->setTextInteractionFlags(Qt::TextSelectableByMouse);
  card.widget(parts.say("about.version"), {}, version)
      .then([version, model = parts.model, own = parts.version] {
        // The version reported by the model wins; the one in parts is shown while the model's
        // string is empty.
        const std::string& running = model->info().version;
        version->setText(QString::fromStdString(running.empty() ? own : running));
      });
  addDiagnosticsCard(parts, *page);
  page->follow(*parts.model);
  page->follow(*parts.text);
  return page;
}

}  // namespace kolva::settings
