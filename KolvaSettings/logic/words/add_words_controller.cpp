/*
 * Previews the typed words and then adds them, telling observers of each change. setText() raises
 * version_ and starts a delay, after which preview() asks what becomes of each line and
 * showPreview() stores the result with the version it belongs to. add() sends the text only when
 * that preview is current and counts something new. The text can change while a coroutine waits,
 * so previews are matched to it by version.
 */
#include "KolvaSettings/logic/words/add_words_controller.h"

#include <algorithm>
#include <utility>

#include "KolvaSettings/logic/words/my_words_requests.h"
#include "KolvaSettings/logic/words/my_words_text.h"

namespace kolva::settings {

using MyWordsText::number;

void AddWordsController::setText(const std::string& text) {
  if (text == text_) return;
  text_ = text;
  ++version_;
  close();
  // Holds the controller weakly, so a waiting timer does not keep a closed panel alive.
  timer_ = scheduler_->schedule(previewDelay, [weak = weak_from_this()] {
    if (const auto self = weak.lock()) self->preview();
  });
  changed();
}

void AddWordsController::close() {
  if (const auto timer = std::exchange(timer_, nullptr)) timer->cancel();
}

void AddWordsController::showPreview(LocalText summary, std::vector<LocalText> rows, int newCount) {
  summary_ = std::move(summary);
  rows_ = std::move(rows);
  newCount_ = newCount;
  // Refusals and failures are stored this way too, with no rows and a newCount_ of 0. They count
  // as a current preview, and add() stops at them.
  previewed_ = version_;
  changed();
}

Task<void> AddWordsController::preview() {
  const auto self = shared_from_this();
  close();
  const int version = version_;
  const std::string box = MyWordOps::boxText(text_);
  const int count = MyWordOps::wordLineCount(box);
  const LocalText tooMany = LocalText::key(
      "words.too_many_lines", {}, {{"max", number(MyWordOps::maxLines)}, {"count", number(count)}});
  if (count == 0) {
    showPreview(LocalText::key("words.preview_empty"));
    co_return;
  }
  if (count > MyWordOps::maxLines || box.size() > MyWordOps::maxTextBytes) {
    showPreview(tooMany);
    co_return;
  }
  auto asking = MyWordRequests::previewWords(*requester_, box);
  const auto lines = co_await asking;
  // The text changed during the wait, so this answer is dropped and previewed_ stays behind
  // version_ until a later preview.
  if (version != version_) co_return;
  if (!lines) {
    const WordListRefusal* refusal = lines.error().refusal();
    const bool isTooMany = refusal && refusal->code == MyWordOps::errorTooManyLines;
    showPreview(isTooMany ? tooMany : MyWordsText::failure(lines.error(), "words.error_load"));
    co_return;
  }
  int chinese = 0, english = 0, known = 0, invalid = 0;
  std::vector<LocalText> rows;
  for (const MyWordLine& line : *lines) {
    // Statuses other than "added" and "invalid" count as known. One Chinese and one English word
    // added, one existing, one repeated and one invalid give added 2, known 2, invalid 1.
    if (line.status == "added") {
      ++(line.language == "en" ? english : chinese);
    } else {
      ++(line.status == "invalid" ? invalid : known);
    }
    rows.push_back(MyWordsText::previewRow(line));
  }
  const int added = chinese + english;
  showPreview(LocalText::key("words.summary", {},
                             {{"added", number(added)},
                              {"zh", number(chinese)},
                              {"en", number(english)},
                              {"known", number(known)},
                              {"invalid", number(invalid)}}),
              std::move(rows), added);
}

void AddWordsController::endAdding(std::optional<Prompt> prompt) {
  prompt_ = std::move(prompt);
  isAdding_ = false;
  changed();
}

Task<void> AddWordsController::add() {
  if (!canEdit()) co_return;
  const auto self = shared_from_this();
  // Set before the first wait, so canEdit() turns a second add() away until endAdding().
  isAdding_ = true;
  changed();
  if (!isPreviewCurrent()) {
    auto previewing = preview();
    co_await previewing;
  }
  // No wait lies between this check and the reading of text_ below, so the text that is sent is
  // the one that was previewed.
  if (!isPreviewCurrent() || newCount_ < 1) {
    endAdding(prompt_);
    co_return;
  }
  auto adding = MyWordRequests::addWords(*requester_, MyWordOps::boxText(text_));
  const auto lines = co_await adding;
  if (!lines) {
    const WordListRefusal* refusal = lines.error().refusal();
    const LocalText why = refusal && refusal->code == WordListOps::errorNothingNew
                              ? LocalText::key("words.nothing_new")
                              : MyWordsText::failure(lines.error(), "words.error_add");
    // isAdding_ stays set while the rows are refreshed. isAdded_ is still false, so the user can
    // edit and try again afterwards.
    auto previewing = preview();
    co_await previewing;
    endAdding(Prompt{Prompt::Kind::failed, why});
    co_return;
  }
  isAdded_ = true;
  const auto added = std::count_if(lines->begin(), lines->end(),
                                   [](const MyWordLine& line) { return line.status == "added"; });
  // With 10 lines answered and 8 added, 2 were skipped, and the panel stays open until
  // acknowledge().
  const auto skipped = static_cast<int64_t>(lines->size()) - added;
  isFinished_ = skipped == 0;
  std::optional<Prompt> prompt;
  if (!isFinished_) {
    prompt = Prompt{Prompt::Kind::addedPartly,
                    LocalText::key("words.added_partial", {},
                                   {{"added", number(added)}, {"skipped", number(skipped)}})};
  }
  endAdding(std::move(prompt));
}

void AddWordsController::acknowledge() {
  prompt_.reset();
  // After a failure isAdded_ is false, so the panel stays open.
  isFinished_ = isFinished_ || isAdded_;
  changed();
}

}  // namespace kolva::settings
