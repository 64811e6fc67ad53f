#pragma once

// The panel in which people type new words, a line each, and see beforehand what becomes
// of them. One for each time that it opens. Main thread only; made with std::make_shared.

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "KolvaSettings/logic/settings/settings_backend.h"
#include "KolvaSettings/logic/state/observable.h"
#include "KolvaSettings/logic/state/scheduler.h"
#include "KolvaSettings/logic/texts/local_text.h"

namespace kolva::settings {

class AddWordsController : public Observable,
                           public std::enable_shared_from_this<AddWordsController> {
 public:
  static constexpr double previewDelay = 0.4;  // seconds after the last change

  struct Prompt {
    enum class Kind { addedPartly, failed };
    Kind kind = Kind::failed;
    LocalText text;
    bool operator==(const Prompt&) const = default;
  };

  AddWordsController(std::shared_ptr<ControlRequester> requester,
                     std::shared_ptr<Scheduler> scheduler)
      : requester_(std::move(requester)), scheduler_(std::move(scheduler)) {}

  const std::string& text() const { return text_; }
  // What becomes of each line, and of all together.
  const std::vector<LocalText>& rows() const { return rows_; }
  const LocalText& summary() const { return summary_; }
  int newCount() const { return newCount_; }
  bool canAdd() const { return newCount_ > 0 && canEdit(); }
  bool canEdit() const { return !isAdding_ && !isAdded_; }
  bool isAdding() const { return isAdding_; }
  bool isFinished() const { return isFinished_; }  // the panel closes
  const std::optional<Prompt>& prompt() const { return prompt_; }

  void setText(const std::string& text);
  Task<void> preview();
  Task<void> add();
  void acknowledge();  // the prompt
  void close();

 private:
  bool isPreviewCurrent() const { return previewed_ == version_; }
  void showPreview(LocalText summary, std::vector<LocalText> rows = {}, int newCount = 0);
  void endAdding(std::optional<Prompt> prompt);

  const std::shared_ptr<ControlRequester> requester_;
  const std::shared_ptr<Scheduler> scheduler_;
  std::shared_ptr<ScheduledWork> timer_;
  std::optional<Prompt> prompt_;
  std::string text_;
  std::vector<LocalText> rows_;
  LocalText summary_ = LocalText::key("words.preview_empty");
  int newCount_ = 0;
  bool isAdding_ = false;
  bool isAdded_ = false;
  bool isFinished_ = false;
  int version_ = 0;    // of the text
  int previewed_ = 0;  // the version that the preview is about
};

}  // namespace kolva::settings
