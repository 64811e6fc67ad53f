/*
 * Builds the page on which each role, such as ranking or translating, is given a model. General
 * notices come first, then a choice per role with its context length where it has one, then the
 * installed models. Roles and lengths are read from and written to the settings model under keys
 * made from the role's name, while the models controller supplies the choices, notes and warnings.
 */
#include <QtWidgets/QLineEdit>
#include <memory>

#include "KolvaSettings/logic/models/model_choices.h"
#include "KolvaSettings/logic/models/plugin_texts.h"
#include "KolvaSettings/ui/pages/pack_parts.h"
#include "KolvaSettings/ui/parts/controls.h"

namespace kolva::settings {
namespace {

void addAbout(const PageParts& parts, Page& page) {
  const auto models = parts.models;
  const auto text = parts.text;
  Card& card = page.card(parts.say("models.card"));
  card.note(parts.say("models.privacy")).anchor("models-privacy");
  card.note([models, text] { return text->tr(PluginTexts::unavailable(models->service().reason)); },
            NoteKind::warning)
      .shown([models] { return !models->service().available; });
  // The problem is tested both in the text and in the condition, so the text never reads an absent
  // value.
  card.note([models, text] { return models->problem() ? text->tr(*models->problem()) : ""; },
            NoteKind::error)
      .shown([models] { return models->problem().has_value(); });
}

void addContext(const PageParts& parts, Card& card, ModelRole role) {
  const auto model = parts.model;
  const auto models = parts.models;
  const std::string key = "context." + std::string(roleName(role));
  Row& row = card.text(parts.say("models.context"), {},
                       {[model, key] { return std::to_string(model->integer(key)); },
                        [model, key](const std::string& typed) {
                          // The old value goes along with the typed text, and the setting is
                          // written only if the resulting length differs. Leaving the field
                          // unchanged thus causes no write.
                          const int64_t before = model->integer(key);
                          const int64_t length = ModelChoices::contextLength(typed, before);
                          if (length != before) model->set(key, length);
                        }});
  // This cast is unchecked: it holds only as long as Card::text() makes a QLineEdit as the row's
  // control.
  auto* field = static_cast<QLineEdit*>(row.control());
  field->setFixedWidth(64);
  field->setAlignment(Qt::AlignRight);
  // The length can be edited only if the role has a usable model. For the anchor, substr(8) cuts
  // off the eight characters of "context.", leaving the role's name; ranking has an anchor of its
  // own.
  row.enabled([models, role] { return models->row(role).usableCount > 0; })
      .anchor(role == ModelRole::rank ? "model-context" : ("context-" + key.substr(8)).c_str());
}

void addRole(const PageParts& parts, Card& card, ModelRole role) {
  const auto models = parts.models;
  const auto text = parts.text;
  const std::string name(roleName(role));
  // One role name yields several keys: for "abc" the setting is "plugins.abc", the title
  // "models.abc" and the anchor "model-abc".
  const std::string key = "plugins." + name;
  Row& row = card.choice(
      [text, title = "models." + name] { return text->tr(title); },
      [models, text, role] { return text->tr(LocalText::lines(models->rowNotes(role))); },
      [models, text, role] {
        std::vector<Choice> choices;
        for (const RoleItem& item : models->items(role)) {
          choices.push_back({item.value, text->tr(item.title), item.canChoose});
        }
        return choices;
      },
      parts.model->roleBinding(key));
  // As with the context field, the cast relies on the kind of control the card makes, here a
  // ChoiceBox.
  auto* box = static_cast<ChoiceBox*>(row.control());
  row.enabled([model = parts.model, key] { return model->isEnabled(key); })
      .then([models, role, box] { box->setPlain(models->row(role).isPlain()); })
      .anchor(("model-" + name).c_str());
  if (role != ModelRole::voice) addContext(parts, card, role);
  if (role == ModelRole::translate || role == ModelRole::voice) {  // the others always work
    addRoleNotes(parts, card, role, [models, role] { return models->rowWarnings(role); });
  }
}

void addRoles(const PageParts& parts, Page& page) {
  const auto models = parts.models;
  const auto text = parts.text;
  Card& card = page.card(parts.say("models.use_hint"));
  for (const ModelRole role : allModelRoles) addRole(parts, card, role);
  card.note([models, text] {
    // The fallback text is optional and goes on a line of its own below the hint.
    const auto fallback = models->fallbackText();
    return text->tr("models.context_hint") + (fallback ? "\n" + text->tr(*fallback) : "");
  });
}

}  // namespace

Page* makeModelsPage(const PageParts& parts) {
  auto* page = new Page(parts.say("nav.models"));
  addAbout(parts, *page);
  addRoles(parts, *page);
  addInstalledModelsCard(parts, *page);
  showModels(parts, *page);
  return page;
}

}  // namespace kolva::settings
