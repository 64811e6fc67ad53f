/*
 * Builds the general page from four cards: input, suggestions, interface and the data folder. Most
 * rows are bound to config keys, and menus whose setting is not a plain string convert it to and
 * from the menu's value in their binding. Lists and titles are produced in callbacks, so they
 * follow the language in use. The schemes and models have sources of their own, which the page
 * follows and loads again on a visit or return.
 */
#include "KolvaSettings/logic/texts/ui_strings.h"
#include "KolvaSettings/ui/pages/pages.h"

namespace kolva::settings {
namespace {

void addInputCard(const PageParts& parts, Page& page) {
  const auto& model = parts.model;
  const auto& text = parts.text;
  // Captures parts by reference, which is fine while the card is being built. The callbacks that
  // the rows keep take copies of the pointers instead.
  const auto say = [&](const char* key) { return parts.say(key); };
  Card& card = page.card(say("general.card_input"));

  card.choice(
          say("general.chinese_input"), say("general.input_style_hint"),
          [text = text] {
            std::vector<Choice> choices;
            // The schema decides which styles are offered and in what order; the style itself is
            // the menu's value, and its title key is derived from it.
            for (const std::string& style : ConfigSchema::inputStyles()) {
              choices.push_back({style, text->tr(InputStyleChoice::titleKey(style))});
            }
            return choices;
          },
          model->inputStyleBinding("engine.input_style"))
      .anchor("input-style");
  // Rows appear in the order of these calls, which puts the shuangpin rows after the input style
  // and the aux rows after their toggle.
  addSchemeRows(parts, page, card, SchemeKind::shuangpin);
  card.toggle(say("general.aux_code"), say("general.aux_code_hint"),
              model->boolBinding("advanced.aux_code"))
      .anchor("aux-code");
  addSchemeRows(parts, page, card, SchemeKind::aux);

  // The setting is a bool but is offered as a menu of two. True reads as "words" and false as
  // "letters"; on the way back, any value other than "words" is stored as false.
  const Binding<bool> words = model->boolBinding("english.word_mode");
  card.choice(say("general.english_input"), say("general.english_input_hint"),
              [text = text] {
                return std::vector<Choice>{{"words", text->tr("general.english_words")},
                                           {"letters", text->tr("general.english_letters")}};
              },
              {[words] { return std::string(words.get() ? "words" : "letters"); },
               [words](const std::string& value) { words.set(value == "words"); }})
      .anchor("english-input");

  // A table of toggles that differ in their texts, key and anchor. The key serves both the binding
  // and the test for being enabled, so the two cannot drift apart.
  struct Toggle {
    const char* title;
    const char* hint;
    const char* key;
    const char* anchor;
  };
  for (const Toggle& toggle :
       {Toggle{"general.english_correction", "general.english_correction_hint",
               "english.correction", "english-correction"},
        Toggle{"general.auto_space", "general.auto_space_hint", "engine.auto_space", "auto-space"},
        Toggle{"general.english_mixed", "general.english_mixed_hint", "english.mixed_in_sentence",
               "english-mixed"},
        Toggle{"general.emoji_candidates", "general.emoji_hint", "engine.emoji_candidates",
               "emoji"},
        Toggle{"general.slash_symbols", "general.slash_symbols_hint", "engine.slash_symbols",
               "slash"}}) {
    // The key is copied out of the entry because the list is gone after the loop. The pointer
    // itself stays valid, as it points to a string literal.
    card.toggle(say(toggle.title), say(toggle.hint), model->boolBinding(toggle.key))
        .anchor(toggle.anchor)
        .enabled([model = model, key = toggle.key] { return model->isEnabled(key); });
  }
}

void addSuggestionsCard(const PageParts& parts, Page& page) {
  const auto model = parts.model;
  const auto models = parts.models;
  const auto text = parts.text;
  Card& card = page.card(parts.say("general.card_recommend"));
  // The outer lambda is used within this function and may capture by reference. The inner one is
  // kept by the row, so it copies the model pointer and the key, which must be a string literal or
  // live as long.
  const auto toggle = [&](const char* title, const char* hint, const char* key,
                          const char* anchor) {
    card.toggle(parts.say(title), parts.say(hint), model->boolBinding(key))
        .anchor(anchor)
        .enabled([model, key] { return model->isEnabled(key); });
  };
  toggle("general.vexa_enable", "general.vexa_hint", "vexa.enable", "vexa");
  toggle("general.exact_pinyin", "general.exact_pinyin_hint", "vexa.exact_pinyin_first",
         "exact-pinyin");
  toggle("general.next_words", "general.next_words_hint", "vexa.next_words", "next-words");
  // Shown when there is no context model and both settings that are tested here are disabled. If
  // either of them is enabled, the note stays hidden.
  card.note(parts.say("mac.general.no_model")).shown([model] {
    return !model->hasContextModel() && !model->isEnabled("vexa.exact_pinyin_first") &&
           !model->isEnabled("vexa.next_words");
  });
  // The row tells which model is in use and, if a plugin has taken over, adds its message as the
  // hint. The button leads to a certain row of the models page, named by its anchor, and not just
  // to the page.
  card.button([models, text] { return text->tr(models->usingVexa()); },
              [models, text] {
                const auto plugins = models->pluginOwnsVexa();
                return plugins ? text->tr(*plugins) : std::string();
              },
              parts.say("models.change_model"),
              [router = parts.router] { router->show(SettingsPage::models, "model-rank"); });
}

void addInterfaceCard(const PageParts& parts, Page& page) {
  const auto& model = parts.model;
  const auto& text = parts.text;
  Card& card = page.card(parts.say("general.card_interface"));

  // The menu works with stored names: storedName turns the theme into one and storedTheme turns
  // the picked one back, so the two must stay inverse to each other.
  const Binding<SettingsTheme> theme = model->settingsThemeBinding("ui.settings_theme");
  card.choice(parts.say("general.settings_theme"), parts.say("general.settings_theme_hint"),
              [text = text] {
                std::vector<Choice> choices;
                for (const SettingsTheme one : allSettingsThemes) {
                  choices.push_back({storedName(one), text->tr(titleKey(one))});
                }
                return choices;
              },
              {[theme] { return storedName(theme.get()); },
               [theme](const std::string& value) { theme.set(storedTheme(value)); }})
      .anchor("settings-theme");
  card.choice(
          parts.say("general.language"), {},
          [text = text] {
            // Following the system comes first and has a translated title. The languages after it
            // show their own names untranslated, so users can find theirs whatever language is set
            // now.
            std::vector<Choice> choices = {
                {std::string(UIStrings::autoLanguage), text->tr("general.follow_system")}};
            for (const UILanguage& one : text->languages()) {
              choices.push_back({one.code, one.name});
            }
            return choices;
          },
          model->choiceBinding("ui.language"))
      .anchor("language");
}

}  // namespace

Page* makeGeneralPage(const PageParts& parts) {
  auto* page = new Page(parts.say("nav.general"));
  addInputCard(parts, *page);
  addSuggestionsCard(parts, *page);
  addInterfaceCard(parts, *page);
  addDataFolderCard(parts, *page);
  page->follow(*parts.schemes);
  page->follow(*parts.models);
  // Schemes and models can change while the user is elsewhere, so both are read again on return.
  // The callback copies parts, because the reference passed in need not outlive this call.
  page->onVisitOrReturn([parts] {
    parts.schemes->load();
    parts.models->refresh();
  });
  askAboutSchemes(parts, *page);
  page->follow(*parts.model);
  page->follow(*parts.text);
  return page;
}

}  // namespace kolva::settings
