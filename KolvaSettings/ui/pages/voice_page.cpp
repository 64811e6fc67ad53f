#include <array>
#include <memory>

#include "KolvaSettings/ui/pages/pack_parts.h"
#include "desktop/open.h"

namespace kolva::settings {
namespace {

void addModels(const PageParts& parts, Page& page) {
  const auto packs = parts.packs;
  const auto models = parts.models;
  Card& card = page.card(parts.say("voice.card_builtin"));
  addPackProblem(parts, card);
  for (const VoiceModelKind kind : allVoiceModelKinds) {
    const bool qwen = kind == VoiceModelKind::qwen;
    const std::string value(qwen ? RoleValue::qwen : RoleValue::senseVoice);
    const RowButton use{
        parts.say("voice.use_this"), [models, value] { models->choose(ModelRole::voice, value); },
        [models] { return !models->isBusy(); },
        [models, packs, kind, value] {
          const ModelCard* card = packs->card(PackSubject::voice(kind));
          return card && card->installed && models->shown(ModelRole::voice) != value;
        }};
    addModelRow(parts, card, PackSubject::voice(kind), {use})
        .anchor(qwen ? "voice-model-qwen" : "voice-models");
  }
  addOfflineRow(parts, page, card, PackImportPlace::voice, [packs] {
    return packs->ready() && packs->canImport(PackImportPlace::voice);
  }).anchor("voice-offline");
  card.note(parts.say("voice.card_builtin_hint"));
}

void addRecognition(const PageParts& parts, Page& page) {
  const auto model = parts.model;
  const auto text = parts.text;
  Card& card = page.card(parts.say("voice.card_recognize"));
  card.choice(
          parts.say("voice.language"), parts.say("voice.language_hint"),
          [text] {
            std::vector<Choice> languages;
            for (const std::string code : {"auto", "zh", "en", "yue"}) {
              languages.push_back({code, text->tr("voice.lang_" + code)});
            }
            return languages;
          },
          model->choiceBinding(VoiceKeys::language))
      .enabled([model] { return model->isEnabled(VoiceKeys::language); })
      .anchor("voice-language");
  card.toggle(parts.say("voice.itn"), parts.say("voice.itn_hint"),
              model->boolBinding(VoiceKeys::itn))
      .enabled([model] { return model->isEnabled(VoiceKeys::itn); })
      .anchor("voice-itn");
}

void addMicrophone(const PageParts& parts, Page& page) {
  const auto failed = std::make_shared<bool>(false);
  Card& card = page.card(parts.say("mac.voice.microphone"));
  const auto open = [failed, &page] {
    *failed = !desktop::startProgram("gnome-control-center", {"sound"}) &&
              !desktop::startProgram("pavucontrol", {});
    page.refreshSoon();
  };
  addButtons(card, {}, parts.say("mac.voice.microphone_hint"),
             {{parts.say("mac.voice.microphone_open"), open}})
      .anchor("microphone");
  card.note(parts.say("mac.voice.microphone_failed"), NoteKind::error).shown([failed] {
    return *failed;
  });
}

}  // namespace

Page* makeVoicePage(const PageParts& parts) {
  const auto model = parts.model;
  const auto models = parts.models;
  const auto text = parts.text;
  auto* page = new Page(parts.say("nav.voice"));
  Card& card = page->card(parts.say("voice.card"));
  card.toggle(parts.say("voice.enable"), parts.say("voice.enable_desc"),
              model->featureBinding(VoiceKeys::enable))
      .enabled([model] { return model->isEnabled(VoiceKeys::enable); })
      .anchor("voice-enable");
  card.choice(
          parts.say("keys.voice"), parts.say("keys.voice_hint"),
          [text] {
            return std::vector<Choice>{{"tap", text->tr("keys.voice_tap")},
                                       {"hold", text->tr("keys.voice_hold")}};
          },
          model->choiceBinding(VoiceKeys::keyMode))
      .anchor("voice-key");
  card.note(parts.say("voice.need_model"), NoteKind::warning).shown([models] {
    return !models->usable(ModelRole::voice, models->shown(ModelRole::voice));
  });
  card.note([models, text] {
    const std::string name =
        text->tr(models->choiceLabel(ModelRole::voice, models->shown(ModelRole::voice)));
    return text->format("models.now_using", {name});
  });
  addModels(parts, *page);
  addRecognition(parts, *page);
  addMicrophone(parts, *page);
  askAboutModels(parts, *page);
  page->onVisit([parts] {
    parts.packs->load();
    parts.models->refresh();
  });
  page->follow(*model);
  page->follow(*parts.packs);
  page->follow(*models);
  return page;
}

}  // namespace kolva::settings
