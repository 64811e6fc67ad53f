/*
 * Builds the page for translations shown while typing: the target languages with a preview, the
 * glossary packs to install or remove, and the built-in translator. The rows hold functions that
 * read the learning, pack and model controllers whenever they are asked, and their buttons call
 * back into these controllers. Which source language's packs are listed is kept by the page
 * itself, not in the settings, so a change of it has to ask for a refresh.
 */
#include <memory>

#include "KolvaSettings/logic/packs/glossary_catalog.h"
#include "KolvaSettings/ui/pages/pack_parts.h"
#include "KolvaSettings/ui/parts/gloss_preview.h"

namespace kolva::settings {
namespace {

void addLanguage(const PageParts& parts, Card& card, const char* title, const char* anchor,
                 const std::string& source) {
  const auto learning = parts.learning;
  const auto text = parts.text;
  // The source is copied into the function because callers pass a literal, whose temporary string
  // is gone once this call returns. The same source picks both the list of languages and the
  // setting that the choice is bound to.
  card.choice(
          parts.say(title), {},
          [learning, text, source] {
            std::vector<Choice> choices;
            for (const LanguageChoice& choice : learning->languages(source)) {
              choices.push_back({choice.code, text->tr(choice.title), choice.canChoose});
            }
            return choices;
          },
          parts.model->choiceBinding(LearningKeys::target(source)))
      .anchor(anchor);
}

void addPreview(const PageParts& parts, Card& card) {
  const auto learning = parts.learning;
  auto* box = new GlossPreviewBox;
  card.widget(
          parts.say("learning.preview"), [learning] { return learning->preview().typed; }, box)
      .anchor("gloss-preview")
      .then([learning, box, model = parts.model] {
        // Only the exact value "horizontal" lays the preview out in a row; any other value of the
        // setting passes false. Reading it at each refresh keeps the preview in step with the
        // style.
        box->show(learning->preview().rows, model->string("style.layout") == "horizontal");
      });
}

void addTranslationCard(const PageParts& parts, Page& page) {
  const auto learning = parts.learning;
  const auto model = parts.model;
  const auto text = parts.text;
  Card& card = page.card(parts.say("learning.card_translation"));
  addLanguage(parts, card, "learning.chinese", "chinese-target", "zh");
  addLanguage(parts, card, "learning.english", "english-target", "en");
  card.note(parts.say("learning.hint"));
  card.note(
          [learning, text] {
            return learning->targetHint() ? text->tr(*learning->targetHint()) : std::string();
          },
          NoteKind::warning)
      .shown([learning] { return learning->targetHint().has_value(); });
  // One warning covers all missing packs, with a line for each. The language name comes from a key
  // made of the code, so "en" is looked up as "lang.en". The note is hidden when nothing is
  // missing.
  card.note(
          [learning, text] {
            std::string notes;
            for (const std::string& code : learning->missingPacks()) {
              if (!notes.empty()) notes += "\n";
              notes += text->format("mac.learning.pack_missing", {text->tr("lang." + code)});
            }
            return notes;
          },
          NoteKind::warning)
      .shown([learning] { return !learning->missingPacks().empty(); });
  addPreview(parts, card);
  // The switch is bound as a feature, while the one for digits further down is a plain boolean.
  // Both can be used only while the model reports their key as enabled.
  card.toggle(parts.say("learning.translator_switch"), parts.say("learning.translator_switch_desc"),
              model->featureBinding(LearningKeys::translator))
      .enabled([model] { return model->isEnabled(LearningKeys::translator); })
      .anchor("translator-switch");
  addModelInUse(parts, card, ModelRole::translate);
  card.note(parts.say("learning.translator_card_failed"), NoteKind::warning).shown([learning] {
    return learning->failed();
  });
  card.toggle(parts.say("learning.digits_translation"), parts.say("learning.keys_hint"),
              model->boolBinding(LearningKeys::digits))
      .enabled([model] { return model->isEnabled(LearningKeys::digits); })
      .anchor("digits-translation");
  card.note(parts.say("mac.learning.control_digits"));
}

void addPacksCard(const PageParts& parts, Page& page) {
  const auto packs = parts.packs;
  const auto text = parts.text;
  Card& card = page.card(parts.say("learning.card_packs"));
  addPackProblem(parts, card);

  // The chosen tab is shared by the choice and every pack row, and lives as long as one of their
  // functions does. It starts at "zh" whenever the page is built.
  const auto source = std::make_shared<std::string>("zh");
  card.choice(parts.say("learning.tab"), {},
              [text] {
                return std::vector<Choice>{{"zh", text->tr("learning.tab_chinese")},
                                           {"en", text->tr("learning.tab_english")}};
              },
              {[source] { return *source; },
               [source, &page](const std::string& chosen) {
                 *source = chosen;
                 // No controller knows of this value, so none would report the change; without
                 // this call the rows of the former tab would stay.
                 page.refreshSoon();
               }})
      .shown([packs] { return packs->ready(); });
  // Rows for all pairs are made once, and their shown condition picks those of the current tab.
  // Switching tabs therefore hides and shows rows rather than building them.
  for (const auto& [from, to] : GlossaryCatalog::pairs()) {
    const PackSubject subject = PackSubject::glossary(GlossaryCatalog::id(from, to));
    // Looks the pack up afresh on each call, as its state changes with downloads and removals. The
    // result can be empty, which is why each use below tests it first.
    const auto row = [packs, id = subject.pair] { return packs->row(id); };
    addButtons(
        card,
        [row, text, name = nativeLanguageName(to)] {
          // The pack's own language name comes first and the native one after it, as in "German
          // Deutsch". If both are the same, or there is no row, the native name stands alone.
          const std::string shown = row() ? text->tr(row()->languageName()) : name;
          return shown == name ? name : shown + "   " + name;
        },
        [row, text] { return row() ? text->tr(row()->status()) : std::string(); },
        {{[row, text] { return row() ? text->tr(row()->button().title()) : std::string(); },
          [packs, subject] { packs->press(subject); },
          [row, packs] { return row() && packs->canPress(*row()); }},
         {parts.say("learning.remove"),
          [packs, subject] { packs->askRemove(subject); },
          {},
          [row] { return row() && row()->canRemove(); }}})
        .shown([row, packs, source, from = from] {
          // A row needs loaded packs, the matching tab and an existing entry. The source code is
          // copied under its own name because a structured binding cannot be captured directly
          // before C++20.
          return packs->ready() && *source == from && row();
        })
        .anchor(("pack-" + subject.pair).c_str());
  }
  addOfflineRow(parts, page, card, PackImportPlace::learning, [learning = parts.learning] {
    return learning->canImport();
  }).anchor("packs");
  // This button stands below both tabs and checks all packs, not just those listed under the
  // current one.
  addButtons(card, {{parts.say("learning.check_all"), [packs] { packs->checkAllPacks(); },
                     [packs] { return packs->ready() && packs->canCheckAll(); }}});
}

void addTranslatorModel(const PageParts& parts, Card& card) {
  const auto packs = parts.packs;
  const auto learning = parts.learning;
  const auto text = parts.text;
  const PackSubject subject = PackSubject::translator();
  // While a test runs, its text takes the place of the pack's status. Pressing and removing are
  // allowed by the learning controller, whereas the button title and whether removal applies at
  // all come from the pack.
  addButtons(card, parts.say("models.row_translator"),
             [packs, learning, text] {
               return text->tr(learning->isTesting() ? LocalText::key("learning.translator_testing")
                                                     : packs->translator().status());
             },
             {{[packs, text] { return text->tr(packs->translator().button().title()); },
               [packs, subject] { packs->press(subject); },
               [learning] { return learning->canPressTranslator(); }},
              {parts.say("learning.remove"), [packs, subject] { packs->askRemove(subject); },
               [learning] { return learning->canRemoveTranslator(); },
               [packs] { return packs->translator().canRemove(); }}})
      .shown([packs] { return packs->ready(); })
      .anchor("translator-builtin");
}

void addTranslatorCard(const PageParts& parts, Page& page) {
  const auto model = parts.model;
  const auto text = parts.text;
  const auto packs = parts.packs;
  Card& card = page.card(parts.say("learning.card_translator_builtin"));
  addTranslatorModel(parts, card);
  card.choice(
          parts.say("learning.translator_device"), {},
          [model, text] {
            std::vector<Choice> devices = {{"cpu", text->tr("learning.device_cpu")}};
            const std::string chosen = model->string(LearningKeys::device);
            // The processor is the one device that can be chosen here. Any other stored value is
            // put in front as an entry that cannot be chosen, so the box can still show what is
            // set. An empty value reads as no device; a value such as "abc" is named in the text.
            if (chosen != "cpu") {
              const std::string title = chosen.empty()
                                            ? text->tr("mac.learning.device_none")
                                            : text->format("mac.learning.device_other", {chosen});
              devices.insert(devices.begin(), {chosen, title, false});
            }
            return devices;
          },
          model->choiceBinding(LearningKeys::device))
      .enabled([model] { return model->isEnabled(LearningKeys::device); })
      .anchor("translator-device");
  addOfflineRow(parts, page, card, PackImportPlace::learning, [learning = parts.learning] {
    return learning->canImport();
  }).anchor("translator-offline");
  card.note(parts.say("learning.card_translator_builtin_hint"));
  // Shown when the translate role is held by a plugin, since the built-in translator on this card
  // is then not the one in use.
  card.note(parts.say("learning.translator_not_used")).shown([models = parts.models] {
    return RoleValue::plugin(models->shown(ModelRole::translate)).has_value();
  });
  card.note(parts.say("mac.learning.no_translator"), NoteKind::warning).shown([packs] {
    return !packs->translatorServerAvailable();
  });
}

}  // namespace

// The cards appear in the order of these calls. Following the learning controller is left to this
// function, after showModels() has been given the page.
Page* makeLearningPage(const PageParts& parts) {
  auto* page = new Page(parts.say("nav.learning"));
  addTranslationCard(parts, *page);
  addPacksCard(parts, *page);
  addTranslatorCard(parts, *page);
  showModels(parts, *page);
  page->follow(*parts.learning);
  return page;
}

}  // namespace kolva::settings
