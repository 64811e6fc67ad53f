/*
 * Joins the translation settings to the packs and plugins that can fulfil them. connect() hooks
 * into the model and the pack events; from there tryTranslator() starts a trial translation on a
 * worker and switches the translator off if it fails, and packChanged() drops a target language
 * that has lost its glossary. The remaining methods work out choices, hints and a preview from the
 * present state. `testing_` is true during a trial and holds back a second one, as well as imports
 * and removal. The object must be owned by a shared_ptr before connect() is called.
 */
#include "KolvaSettings/logic/learning/learning_controller.h"

#include <algorithm>
#include <stop_token>

#include "KolvaSettings/logic/packs/glossary_catalog.h"
#include "formats/glossary.h"
#include "protocols/llama_server.h"

namespace kolva::settings {
namespace {

constexpr const char* kSources[] = {"zh", "en"};

LocalText languageName(const std::string& code) { return LocalText::key("lang." + code); }

bool contains(const std::vector<std::string>& list, const std::string& text) {
  return std::find(list.begin(), list.end(), text) != list.end();
}

// One word through the model, on a server of its own.
bool translates(const mivora::mt::InstalledModel& model, const std::stop_token& stop) {
  constexpr int32_t kTimeoutMs = 10'000;
  mivora::mt::LlamaServer server;
  // Declared after the server and so destroyed before it: a stop request can't reach a server that
  // is gone, as the callback's destructor waits for a call in progress.
  const std::stop_callback cancel(stop, [&server] { server.cancel(); });
  if (!server.start(model, mivora::mt::kCpuDevice)) return false;
  // An empty translation counts as a failure, the same as a server that doesn't start.
  return !server.translate({{"en", "你好", "zh"}}, {}, kTimeoutMs).front().text.empty();
}

}  // namespace

std::string nativeLanguageName(std::string_view code) {
  constexpr std::pair<std::string_view, const char*> kNames[] = {
      {"zh", "简体中文"}, {"en", "English"}, {"ja", "日本語"},  {"ko", "한국어"},
      {"fr", "Français"}, {"de", "Deutsch"}, {"es", "Español"}, {"ru", "Русский"}};
  for (const auto& [known, name] : kNames) {
    if (known == code) return name;
  }
  // An unknown code gives an empty string.
  return {};
}

LearningController::LearningController(std::shared_ptr<ConfigModel> model,
                                       std::shared_ptr<PackController> packs,
                                       std::shared_ptr<ModelsController> models)
    : model_(std::move(model)), packs_(std::move(packs)), models_(std::move(models)) {}

void LearningController::connect() {
  // The model keeps these callbacks and this object keeps the model, so a strong pointer would
  // form a cycle that is never freed.
  const std::weak_ptr<LearningController> weak = weak_from_this();
  model_->translatorCheck = [weak] {
    const auto self = weak.lock();
    // While a trial runs the answer is no, and also while the translator's card is busy.
    if (!self || self->testing_ || !self->packs_->translatorServerAvailable()) return false;
    const ModelCard& card = self->packs_->translator();
    return card.installed && card.activity.isIdle();
  };
  // Replaces the model's handler but calls the earlier one first, so whoever set it still hears of
  // edits.
  model_->edited = [weak, before = model_->edited](const ConfigKey& key) {
    if (before) before(key);
    const auto self = weak.lock();
    if (self && (key == LearningKeys::translator || key == LearningKeys::device)) {
      self->tryTranslator();
    }
  };
  packEvents_ = packs_->events.subscribe([weak](const PackEvent& event) {
    if (const auto self = weak.lock()) self->packChanged(event);
  });
}

std::string LearningController::target(const std::string& source) const {
  return model_->string(LearningKeys::target(source));
}

// A target can come from an installed glossary or from a translation plugin; either is enough.
bool LearningController::available(const std::string& source, const std::string& target) const {
  return contains(packs_->installedTargets(source), target) ||
         contains(models_->translationTargets(source), target);
}

void LearningController::packChanged(const PackEvent& event) {
  if (event.kind == PackEvent::Kind::installed) {
    if (event.subject == PackSubject::translator()) tryTranslator();
    return;
  }
  for (const std::string source : kSources) {
    const std::string chosen = target(source);
    // Only the glossary of this very pair matters: losing zh to en leaves the target of en alone.
    // If a plugin still translates to the language, the choice stays.
    if (!chosen.empty() &&
        event.subject == PackSubject::glossary(GlossaryCatalog::id(source, chosen)) &&
        !contains(models_->translationTargets(source), chosen)) {
      model_->set(LearningKeys::target(source), "");
    }
  }
}

Task<void> LearningController::tryTranslator() {
  // Keeps the object alive until the trial is over, since callers don't wait for the task.
  const auto self = shared_from_this();
  // Remembered to tell afterwards whether the result still applies to the device that is set.
  const std::string device = model_->string(LearningKeys::device);
  const auto& server = packs_->application().translatorServer;
  if (testing_ || workers_.isClosed() || !model_->boolean(LearningKeys::translator) || !server ||
      !packs_->translatorServerAvailable() || !packs_->dataFolder() ||
      !ModelRules::featureOn(ModelFeature::translate, model_->document())) {
    co_return;
  }
  const auto installed = ModelStore{*packs_->dataFolder(), {}}.translatorModel();
  if (!installed) co_return;
  mivora::mt::InstalledModel tried;
  tried.server = *server;
  tried.model = installed->file;
  tried.prompt = installed->prompt;
  // Set before the first suspension, so a further call that arrives during the trial stops at the
  // check above.
  testing_ = true;
  failed_ = false;
  changed();
  // The worker gets a copy of `tried` and nothing of this object.
  auto trial =
      workers_.run([tried](const std::stop_token& stop) { return translates(tried, stop); });
  const bool works = co_await trial;
  testing_ = false;
  // A failure counts only if the workers are still open, the device is the same and the translator
  // is still on. If the user switched it off meanwhile, there is nothing to report.
  if (!works && !workers_.isClosed() && model_->string(LearningKeys::device) == device &&
      model_->boolean(LearningKeys::translator)) {
    failed_ = true;
    // Should this edit lead back here through the `edited` hook, the setting is already false and
    // the call ends at once.
    model_->set(LearningKeys::translator, false);
  }
  changed();
}

std::vector<LanguageChoice> LearningController::languages(const std::string& source) const {
  // The empty code stands for no target and comes first.
  std::vector<LanguageChoice> choices = {{"", LocalText::key("learning.off")}};
  const std::vector<std::string> installed = packs_->installedTargets(source);
  const std::vector<std::string> byPlugin = models_->translationTargets(source);
  const std::string chosen = target(source);
  const bool isOn = ModelRules::featureOn(ModelFeature::translate, model_->document());
  // An empty choice is already covered by that entry.
  bool known = chosen.empty();
  for (const std::string& code : GlossaryCatalog::targets(source)) {
    known |= code == chosen;
    const bool translated = contains(byPlugin, code);
    // Until the packs are ready nothing can be said about downloads, so no note is added, and the
    // flag is true only for languages a plugin translates.
    if (!packs_->ready() || contains(installed, code)) {
      choices.push_back({code, languageName(code), packs_->ready() || translated});
    } else {
      // Here no glossary is installed. Without a plugin the language is marked as not downloaded
      // and its flag is false; with one, the note depends on whether translation is switched on.
      const char* note = !translated ? "learning.not_downloaded"
                         : isOn      ? "learning.by_plugin"
                                     : "learning.by_plugin_off";
      choices.push_back(
          {code, LocalText::joined({languageName(code), LocalText::key(note)}, ""), translated});
    }
  }
  // A stored code that the catalog doesn't list is shown as it is, so the present setting doesn't
  // vanish from the list.
  if (!known) choices.push_back({chosen, LocalText::literal(chosen), false});
  return choices;
}

std::optional<LocalText> LearningController::targetHint() const {
  if (!packs_->ready()) return {};
  bool anyPack = false;
  bool anyTarget = false;
  for (const std::string source : kSources) {
    anyPack |= !packs_->installedTargets(source).empty();
    anyTarget |= !target(source).empty();
  }
  // With neither a pack nor a plugin a target would be useless, so this hint goes before the one
  // about choosing a target.
  if (!anyPack && !RoleValue::plugin(models_->shown(ModelRole::translate))) {
    return LocalText::key("learning.need_lang_pack");
  }
  const bool on = ModelRules::featureOn(ModelFeature::translate, model_->document());
  // One target for either source is enough to silence the hint.
  if (anyTarget || !on) return {};
  return LocalText::key("learning.need_target");
}

std::vector<std::string> LearningController::missingPacks() const {
  std::vector<std::string> missing;
  if (!packs_->ready()) return missing;
  for (const std::string source : kSources) {
    const std::string chosen = target(source);
    // If both sources want the same missing language, it is listed once.
    if (!chosen.empty() && !available(source, chosen) && !contains(missing, chosen)) {
      missing.push_back(chosen);
    }
  }
  return missing;
}

GlossPreview LearningController::preview() const {
  std::string source = "zh";
  const auto shown = [&](const std::string& of) {
    const std::string chosen = target(of);
    return available(of, chosen) ? chosen : std::string();
  };
  // Chinese is the example unless only English has a target that is available.
  if (shown("zh").empty() && !shown("en").empty()) source = "en";
  const std::string chosen = shown(source);

  mivora::Glossary glossary;
  if (!chosen.empty() && packs_->dataFolder()) {
    glossary.open(GlossaryStore{*packs_->dataFolder(), {}}.path(source, chosen));
  }
  // The file's header must name the wanted pair; otherwise the words are listed without glosses.
  const bool fits = glossary.header().source == source && glossary.header().target == chosen;
  GlossPreview preview{source == "en" ? "light" : "shijian", {}};
  using Words = std::vector<std::pair<std::string, std::string>>;
  const Words words = source == "en"
                          ? Words{{"light", ""}, {"lights", ""}, {"lighting", ""}}
                          : Words{{"时间", "shi:jian"}, {"事件", "shi:jian"}, {"实践", "shi:jian"}};
  for (const auto& [word, reading] : words) {
    std::string gloss;
    for (const mivora::GlossSense& sense :
         fits ? glossary.lookup(word, reading) : std::vector<mivora::GlossSense>()) {
      const std::string label = mivora::gloss_pos_label(sense.pos);
      // Senses are joined with " · ", and a label goes before its text: two senses, the first with
      // label "n.", give "n. light · lamp".
      if (!gloss.empty()) gloss += " · ";
      gloss += label.empty() ? sense.text : label + " " + sense.text;
    }
    // Added even if the gloss is empty, so the preview has three rows in any case.
    preview.rows.emplace_back(word, gloss);
  }
  return preview;
}

bool LearningController::canPressTranslator() const {
  if (testing_) return false;
  switch (packs_->translator().button().kind) {
    // A running action can be cancelled even if the server is missing or an import is going on.
    case PackButton::Kind::cancel:
      return true;
    case PackButton::Kind::checking:
      return false;
    default:
      return packs_->translatorServerAvailable() &&
             !packs_->importing().contains(PackImportPlace::translator) &&
             !packs_->importing().contains(PackImportPlace::learning);
  }
}

bool LearningController::canImport() const {
  return packs_->ready() && !testing_ && packs_->canImport(PackImportPlace::learning);
}

// The trial reads the model's file, so it can't be removed until that is over.
bool LearningController::canRemoveTranslator() const {
  return packs_->translator().canRemove() && !testing_ && packs_->importing().empty();
}

}  // namespace kolva::settings
