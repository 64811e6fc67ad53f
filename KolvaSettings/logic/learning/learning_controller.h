#pragma once

// What the page for translation shows: languages, what is missing for them, a preview, and
// whether the translation model works. Main thread only; made with std::make_shared, then
// `connect`ed.

#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "KolvaSettings/logic/models/models_controller.h"
#include "KolvaSettings/logic/packs/pack_controller.h"
#include "KolvaSettings/logic/packs/pack_workers.h"
#include "KolvaSettings/logic/settings/config_model.h"

namespace kolva::settings {

// One entry of a menu of languages. An empty code is off.
struct LanguageChoice {
  std::string code;
  LocalText title;
  bool canChoose = true;
  bool operator==(const LanguageChoice&) const = default;
};

// Three candidates as they look while typing.
struct GlossPreview {
  std::string typed;
  std::vector<std::pair<std::string, std::string>> rows;  // candidate and gloss
};

std::string nativeLanguageName(std::string_view code);

class LearningController : public Observable,
                           public std::enable_shared_from_this<LearningController> {
 public:
  LearningController(std::shared_ptr<ConfigModel> model, std::shared_ptr<PackController> packs,
                     std::shared_ptr<ModelsController> models);

  void connect();
  // Ends a trial and waits for it.
  void close() { workers_.close(); }

  bool isTesting() const { return testing_; }
  bool failed() const { return failed_; }  // the last trial; translation was switched off

  // `source` is "zh" or "en".
  std::vector<LanguageChoice> languages(const std::string& source) const;
  std::optional<LocalText> targetHint() const;
  std::vector<std::string> missingPacks() const;
  GlossPreview preview() const;

  bool canPressTranslator() const;
  bool canImport() const;
  bool canRemoveTranslator() const;

 private:
  std::string target(const std::string& source) const;
  bool available(const std::string& source, const std::string& target) const;
  void packChanged(const PackEvent& event);
  Task<void> tryTranslator();

  const std::shared_ptr<ConfigModel> model_;
  const std::shared_ptr<PackController> packs_;
  const std::shared_ptr<ModelsController> models_;
  bool testing_ = false;
  bool failed_ = false;
  Subscription packEvents_;
  // A trial that must wait for others would condemn a good model.
  PackWorkers workers_{PackWorkers::normalPriority};
};

}  // namespace kolva::settings
