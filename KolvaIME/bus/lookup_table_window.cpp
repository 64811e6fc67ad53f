/*
 * Turns the candidate window's content into a `LookupTable` and hands it to the bus. `update`
 * builds the table even while hidden, and `show` sends the last one built. Clicks and page
 * requests from the bus go to the handlers, but only while the table is visible.
 */
#include "KolvaIME/bus/lookup_table_window.h"

#include <utility>

#include "KolvaIME/theme/candidate_style.h"
#include "KolvaIME/window/candidate_rows.h"
#include "KolvaIME/window/gloss_text.h"

namespace kolva {
namespace {

constexpr size_t kShownSenses = 2;

std::string shownText(const CandidateItem& item) {
  std::string text = item.text + formatCandidateComment(item.comment);
  const std::string gloss = glossDisplayText(item.gloss, kShownSenses);
  if (!gloss.empty()) text += "  " + gloss;
  return text;
}

}  // namespace

// Takes effect with the next `update`; a table already built keeps its direction.
void LookupTableWindow::configure(const CandidateStyle& style, const ThemeCatalog&) {
  isHorizontal_ = style.orientation == CandidateOrientation::horizontal;
}

void LookupTableWindow::update(const CandidateWindowContent& content) {
  // Starts from an empty table, so no candidates or note of the last content remain.
  table_ = {.isHorizontal = isHorizontal_};
  for (const CandidateItem& item : content.page.items) {
    const int index = static_cast<int>(table_.candidates.size());
    table_.candidates.push_back({candidateLabel(index, content.letterLabels), shownText(item)});
  }
  table_.highlighted = content.page.highlighted;
  table_.hasPreviousPage = content.pageCurrent > 1;
  table_.hasNextPage = content.pageCurrent < content.pageTotal;
  // The letters may stand nowhere else: the field can show the candidate in their place.
  if (content.preedit) table_.note = content.preedit->text;
  // Letters "ni'hao" on page 2 of 3 give "ni'hao  2/3"; a single page gives the letters alone.
  if (content.pageTotal > 1) {
    if (!table_.note.empty()) table_.note += "  ";
    table_.note += std::to_string(content.pageCurrent) + "/" + std::to_string(content.pageTotal);
  }
  if (isVisible_) bus_.showLookupTable(table_);
}

void LookupTableWindow::show(const Rect&, int) {
  isVisible_ = true;
  bus_.showLookupTable(table_);
}

void LookupTableWindow::hide() {
  // The bus is told once, however often `hide` is called.
  if (std::exchange(isVisible_, false)) bus_.hideLookupTable();
}

void LookupTableWindow::setHandlers(const std::shared_ptr<const void>& owner,
                                    CandidateWindowHandlers handlers) {
  owner_ = owner;
  handlers_ = std::move(handlers);
}

void LookupTableWindow::clearHandlers(const std::shared_ptr<const void>& owner) {
  // An owner that was replaced must not clear the handlers of its successor.
  if (owner_.lock() != owner) return;
  owner_.reset();
  handlers_ = {};
}

void LookupTableWindow::candidateClicked(int index) {
  // The handler may replace the handlers.
  const auto handler = handlers_.onCandidateSelected;
  // The index counts from 0 within the page now held, and one beyond it is dropped.
  if (isVisible_ && index >= 0 && index < displayedCandidateCount() && handler) handler(index);
}

void LookupTableWindow::pageRequested(bool forward) {
  const auto handler = handlers_.onPageRequested;
  if (!isVisible_ || !handler) return;
  handler(forward ? CandidatePageDirection::next : CandidatePageDirection::previous);
}

}  // namespace kolva
