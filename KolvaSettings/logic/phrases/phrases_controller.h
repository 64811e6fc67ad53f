#pragma once

// The user's phrases, as the page shows and changes them.
//
// Nothing is kept between two changes: each reads the file anew, changes one thing in it,
// and replaces it, unless somebody else was faster. Main thread only; made with
// std::make_shared.

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "KolvaSettings/logic/phrases/phrase_draft.h"
#include "KolvaSettings/logic/phrases/phrase_folder.h"
#include "KolvaSettings/logic/state/observable.h"
#include "KolvaSettings/logic/state/task.h"

namespace kolva::settings {

enum class PhraseExportFormat { sogou, rime };
const char* titleKey(PhraseExportFormat format);
const char* fileName(PhraseExportFormat format);

class PhrasesController : public Observable,
                          public std::enable_shared_from_this<PhrasesController> {
 public:
  using Phrases = std::vector<CustomPhrase>;
  static constexpr size_t rowLimit = 150;

  // A question, or something to tell.
  struct Prompt {
    LocalText text;
    const char* yes = nullptr;  // the key of the button that does it; null: nothing to decide
    std::function<void()> act;
  };

  explicit PhrasesController(std::shared_ptr<PhraseFolderLocator> folder)
      : folder_(std::move(folder)), phrases_(std::make_shared<const Phrases>()) {}

  const Phrases& phrases() const { return *phrases_; }
  size_t rows() const { return std::min(phrases_->size(), rowLimit); }
  bool isLoaded() const { return isLoaded_; }
  bool isBusy() const { return isBusy_; }
  const std::optional<LocalText>& blocked() const { return blocked_; }  // why nothing may change
  const std::optional<Prompt>& prompt() const { return prompt_; }
  void dismissPrompt();
  bool canChange() const { return isLoaded_ && !blocked_ && !isBusy_; }
  bool canExport() const { return isLoaded_ && !phrases_->empty() && !isBusy_; }

  Task<void> load();

  // The phrase that is being written, while the editor is open.
  const std::optional<PhraseDraft>& editor() const { return editor_; }
  void beginAdd();
  void beginEdit(size_t index);
  void edit(const std::function<void(PhraseDraft&)>& change);
  void cancelEditor();
  Task<void> saveEditor();

  void askRemove(size_t index);
  void askClear();
  Task<void> importFile(std::string path);
  Task<void> exportTo(std::string path, PhraseExportFormat format);

  // For tests: runs on a worker just before the file is replaced.
  std::function<void()> beforeReplace;

 private:
  // Changes the document, which holds these phrases; the problem when it can't.
  using Change = std::function<std::optional<PhraseProblem>(PhraseDocument&, const Phrases&)>;

  Task<std::optional<PhraseProblem>> write(Change change);
  Task<void> writeOrReport(Change change);
  Task<void> report(const char* what, PhraseProblem why);
  void tell(LocalText text);
  void show(std::shared_ptr<const Phrases> phrases);

  const std::shared_ptr<PhraseFolderLocator> folder_;
  std::shared_ptr<const Phrases> phrases_;
  size_t beyondLimit_ = 0;
  bool isLoaded_ = false;
  bool isBusy_ = false;
  std::optional<LocalText> blocked_;
  std::optional<PhraseDraft> editor_;
  std::optional<Prompt> prompt_;
  int generation_ = 0;  // so that a load that is late replaces nothing newer
};

}  // namespace kolva::settings
