/*
 * Builds the settings page for voice input out of cards: the switch and its key, the built-in
 * models, the recognition options and the microphone. The widgets hold no settings of their own.
 * Labels, hints and conditions are callbacks that read `parts.model`, `parts.voice` and
 * `parts.packs`, and a press or a choice goes straight back to those objects. `makeVoicePage` adds
 * the cards in the order in which they are to appear and then lets the page follow the voice
 * object.
 */
#include <QtCore/QSignalBlocker>
#include <memory>

#include "KolvaSettings/ui/pages/pack_parts.h"
#include "KolvaSettings/ui/parts/controls.h"
#include "KolvaSettings/ui/parts/switch_keys_card.h"
#include "desktop/open.h"

namespace kolva::settings {
namespace {

// These strings are both the stored values and the ends of text keys: "tap" is shown as the text
// of "keys.voice_tap".
constexpr std::array keyModes = {"tap", "hold"};

// Whether the key is held or pressed twice; stands beside the key.
ChoiceBox* makeKeyMode(const PageParts& parts) {
  auto* control = new ChoiceBox;
  control->setObjectName("mode");
  // The visible text stays empty here and is filled in by `showKeyMode`, so that it can be looked
  // up anew. The item data carries the mode.
  for (const char* mode : keyModes) control->addItem("", mode);
  // `activated` comes only from a choice by the user, so setting the index in `showKeyMode`
  // doesn't write the setting back.
  QObject::connect(control, &QComboBox::activated, control,
                   [control, mode = parts.model->choiceBinding(VoiceKeys::keyMode)](int index) {
                     mode.set(control->itemData(index).toString().toStdString());
                   });
  return control;
}

void showKeyMode(const PageParts& parts, ChoiceBox* control) {
  // Renaming items and moving the index would otherwise send change signals, though nobody has
  // chosen anything.
  const QSignalBlocker silent(control);
  for (int i = 0; i < control->count(); ++i) {
    const std::string mode = control->itemData(i).toString().toStdString();
    control->setItemText(i, QString::fromStdString(parts.text->tr("keys.voice_" + mode)));
  }
  control->setAccessibleName(QString::fromStdString(parts.text->tr("keys.voice")));
  // A stored value that is not among the items gives -1, which leaves the box without a current
  // choice.
  control->setCurrentIndex(
      control->findData(QString::fromStdString(parts.model->string(VoiceKeys::keyMode))));
}

void addVoice(const PageParts& parts, Page& page) {
  const auto model = parts.model;
  const auto voice = parts.voice;
  const auto text = parts.text;
  Card& card = page.card(parts.say("voice.card"));
  card.toggle(parts.say("voice.enable"), parts.say("voice.enable_desc"),
              model->featureBinding(VoiceKeys::enable))
      .enabled([model] { return model->isEnabled(VoiceKeys::enable); })
      .anchor("voice-enable");
  // The text and the condition are separate callbacks, so the text checks for a problem itself
  // before it reads the optional.
  card.note(
          [voice, text] { return voice->problem() ? text->tr(*voice->problem()) : std::string(); },
          NoteKind::warning)
      .shown([voice] { return voice->problem().has_value(); });
  addModelInUse(parts, card, ModelRole::voice);
  card.note([voice, text] { return voice->plugin() ? text->tr(*voice->plugin()) : std::string(); })
      .shown([voice] { return voice->plugin().has_value(); });

  ChoiceBox* mode = makeKeyMode(parts);
  addSwitchKeys({model, text, parts.router}, page, card, SettingsPage::voice, mode);
  // The row is looked up by its object name and used at once, so `addSwitchKeys` has to run first
  // and make a `Row` called "voice-key".
  page.findChild<Row*>("voice-key")->then([parts, mode] { showKeyMode(parts, mode); });
  card.note(parts.say("voice.key_empty"), NoteKind::warning).shown([voice] {
    return voice->hasNoKey();
  });
  card.note(parts.say("voice.usage"));
}

void addModel(const PageParts& parts, Card& card, VoiceModelKind kind) {
  const auto packs = parts.packs;
  const auto voice = parts.voice;
  const auto text = parts.text;
  const PackSubject subject = PackSubject::voice(kind);
  // Asks for the card on each call instead of keeping it, so every label and condition below sees
  // the present state of the pack, or that there is none.
  const auto model = [packs, subject] { return packs->card(subject); };
  const auto idle = [voice] { return !voice->isTesting(); };
  addButtons(
      card, [voice, text, kind] { return text->tr(voice->rowName(kind)); },
      [model, voice, text, kind] {
        // With a card the hint has two lines, the status of the pack and then the hint of the
        // model; without one only the latter is left.
        const std::string status = model() ? text->tr(model()->status()) + "\n" : std::string();
        return status + text->tr(voice->hint(kind));
      },
      {{parts.say("voice.use_this"),
        [voice, kind] { voice->use(kind); },
        {},
        [voice, kind] { return voice->canUse(kind); }},
       {[model, text] { return model() ? text->tr(model()->button().title()) : std::string(); },
        [packs, subject] { packs->press(subject); },
        [voice, kind] { return voice->canPress(kind); }, idle},
       {parts.say("learning.remove"), [packs, subject] { packs->askRemove(subject); },
        [voice, kind] { return voice->canRemove(kind); },
        [model, idle] { return model() && model()->canRemove() && idle(); }}})
      .shown([packs, model] { return packs->ready() && model(); })
      .anchor(kind == VoiceModelKind::qwen ? "voice-model-qwen" : "voice-models");
}

void addModels(const PageParts& parts, Page& page) {
  const auto voice = parts.voice;
  const auto text = parts.text;
  Card& card = page.card(parts.say("voice.card_builtin"));
  addPackProblem(parts, card);
  for (const VoiceModelKind kind : allVoiceModelKinds) addModel(parts, card, kind);
  addOfflineRow(parts, page, card, PackImportPlace::voice, [voice] {
    return voice->canImport();
  }).anchor("voice-offline");
  // The kind of a note is fixed when it is made, so there is one for each outcome. Comparing
  // `trialFailed()` with `failed` shows at most one of them: after a failed trial the warning,
  // otherwise the hint.
  for (const bool failed : {false, true}) {
    card.note([voice,
               text] { return voice->trialLine() ? text->tr(*voice->trialLine()) : std::string(); },
              failed ? NoteKind::warning : NoteKind::hint)
        .shown([voice, failed] { return voice->trialLine() && voice->trialFailed() == failed; });
  }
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
            // The code is what the setting stores, and it completes the text key: "yue" is listed
            // under "voice.lang_yue".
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
  // Shared by the button and the note below, which both outlive this function.
  const auto failed = std::make_shared<bool>(false);
  Card& card = page.card(parts.say("mac.voice.microphone"));
  // The second program is tried only if the first doesn't start, and the flag is set only if
  // neither does. A later press that succeeds clears it again, and the refresh lets the note
  // follow.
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
  auto* page = new Page(parts.say("nav.voice"));
  addVoice(parts, *page);
  addModels(parts, *page);
  addRecognition(parts, *page);
  addMicrophone(parts, *page);
  showModels(parts, *page);
  page->follow(*parts.voice);
  return page;
}

}  // namespace kolva::settings
