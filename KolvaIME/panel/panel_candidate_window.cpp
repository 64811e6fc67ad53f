/*
 * Passes the calls of the input adapters on to the shared panel. It adds three things: the number
 * of candidates in the page row, read after each new layout, a log of the geometry, and the owner
 * of the handlers, so that only the last one to set them can clear them.
 */
#include "KolvaIME/panel/panel_candidate_window.h"

#include <sstream>

#include "KolvaIME/app/log.h"
#include "KolvaIME/panel/candidate_panel.h"
#include "KolvaIME/panel/screen_space.h"

namespace kolva {
namespace {

std::ostream& operator<<(std::ostream& out, const Rect& rect) {
  return out << rect.x << ',' << rect.y << ',' << rect.width << ',' << rect.height;
}

}  // namespace

bool PanelCandidateWindow::isVisible() const { return panel_.isVisible(); }

void PanelCandidateWindow::update(const CandidateWindowContent& content) {
  panel_.update(content);
  shownCount_ = panel_.layout().row0Count;
}

void PanelCandidateWindow::configure(const CandidateStyle& style, const ThemeCatalog& catalog) {
  panel_.configure(style, catalog);
  // A new style lays the content out again and can change how many candidates fit the row.
  shownCount_ = panel_.layout().row0Count;
}

// The window stays above all others by itself: the level of the client's window
// only helps to read the log.
void PanelCandidateWindow::show(const Rect& caretRect, int clientWindowLevel) {
  // The caret as it came and the one used may differ, so the log gets both.
  const Rect used = resolvedCaret(caretRect);
  panel_.show(used);
  std::ostringstream line;
  line << "show caret=" << caretRect << " used=" << used.x << ',' << used.y
       << " frame=" << panel_.frame() << " level=" << clientWindowLevel;
  Log::geometry(line.str());
}

void PanelCandidateWindow::move(const Rect& caretRect) {
  panel_.move(caretRect);
  std::ostringstream line;
  line << "move caret=" << caretRect << " frame=" << panel_.frame();
  Log::geometry(line.str());
}

void PanelCandidateWindow::hide() { panel_.hide(); }
void PanelCandidateWindow::resetPlacement() { panel_.resetPlacement(); }

void PanelCandidateWindow::setHandlers(const std::shared_ptr<const void>& owner,
                                       CandidateWindowHandlers handlers) {
  handlerOwner_ = owner;
  panel_.setHandlers(std::move(handlers));
}

void PanelCandidateWindow::clearHandlers(const std::shared_ptr<const void>& owner) {
  // An owner that is gone locks to null, which would equal a null argument; hence null is turned
  // away first.
  if (!owner || handlerOwner_.lock() != owner) return;
  handlerOwner_.reset();
  panel_.setHandlers({});
}

}  // namespace kolva
