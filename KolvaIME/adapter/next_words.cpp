#include "KolvaIME/adapter/caret_locator.h"
#include "KolvaIME/adapter/input_adapter.h"

namespace kolva {

void InputAdapter::showNextWords(const KeyOutput& output, TextClient& client) {
  const auto content = MarkedTextBuilder::presentNextWords(output);
  if (!content) return closeWindow();

  isPredicting_ = true;
  const auto rect =
      parts_.settings().showsNextWords ? CaretLocator::rectAtSelection(client) : std::nullopt;
  if (!rect) return closeNextWords(true);  // the engine forgets them too

  isAwaitingNextWords_ = false;
  shownRevision_ = output.candidateRevision;
  nextWordsSelection_ = client.selectedRange();
  parts_.window->update(*content);
  showWindow(*rect, client);
  followedRect_.reset();
  startWatch();
}

void InputAdapter::closeNextWords(bool hideWindow) {
  if (isComposing_ || (!isPredicting_ && !isAwaitingNextWords_)) return;
  isAwaitingNextWords_ = false;
  nextWordsSelection_.reset();
  if (session_) session_->clearComposition();
  if (!isPredicting_) return;
  isPredicting_ = false;
  stopWatch();
  if (hideWindow) parts_.window->hide();
}

bool InputAdapter::closeNextWordsIfSelectionMoved(TextClient& client) {
  if (!isPredicting_ || isComposing_ || !nextWordsSelection_ ||
      nextWordsSelection_->location == notFound) {
    return false;
  }
  const TextRange selection = client.selectedRange();
  if (selection.location == notFound || selection == nextWordsSelection_) return false;
  closeNextWords(true);
  return true;
}

}  // namespace kolva
