#include <memory>

#include "KolvaSettings/logic/models/model_choices.h"
#include "KolvaSettings/ui/pages/pack_parts.h"
#include "KolvaSettings/ui/parts/files.h"

namespace kolva::settings {
namespace {

void addContext(const PageParts& parts, Card& card, ModelRole role) {
  const auto model = parts.model;
  const std::string key = "context." + std::string(roleName(role));
  Row& row = card.text(parts.say("models.context"), {},
                       {[model, key] { return std::to_string(model->integer(key)); },
                        [model, key](const std::string& typed) {
                          const int64_t before = model->integer(key);
                          const int64_t length = ModelChoices::contextLength(typed, before);
                          if (length != before) model->set(key, length);
                        }});
  row.anchor(role == ModelRole::rank ? "model-context" : ("context-" + key.substr(8)).c_str());
}

void addRoles(const PageParts& parts, Page& page) {
  const auto models = parts.models;
  const auto model = parts.model;
  const auto text = parts.text;
  Card& card = page.card(parts.say("models.use_hint"));
  card.note(parts.say("mac.models.waiting"), NoteKind::warning).shown([models] {
    return models->isWaiting();
  });
  for (const ModelRole role : allModelRoles) {
    const std::string name(roleName(role));
    const std::string key = "plugins." + name;
    card.choice([text, title = "models." + name] { return text->tr(title); }, {},
                [models, text, role] {
                  std::vector<Choice> choices;
                  for (const RoleItem& item : models->items(role)) {
                    choices.push_back({item.value, text->tr(item.title), item.canChoose});
                  }
                  return choices;
                },
                model->roleBinding(key))
        .enabled([model, key] { return model->isEnabled(key); })
        .anchor(("model-" + name).c_str());
    if (role != ModelRole::voice) addContext(parts, card, role);
  }
  card.note(parts.say("models.context_hint"));
}

void addPlugins(const PageParts& parts, Page& page) {
  const auto models = parts.models;
  const auto text = parts.text;
  const auto selected = std::make_shared<std::string>();
  // What was chosen may be gone by now.
  const auto current = [models, selected] {
    for (const PluginRow& plugin : models->plugins()) {
      if (plugin.id == *selected) return *selected;
    }
    return models->plugins().empty() ? std::string() : models->plugins().front().id;
  };
  const auto any = [models] { return !models->plugins().empty(); };
  Card& card = page.card(parts.say("models.card_installed"));
  card.choice(parts.say("models.plugin"), parts.say("models.installed_hint"),
              [models, text] {
                std::vector<Choice> plugins;
                for (const PluginRow& plugin : models->plugins()) {
                  std::string title = text->tr(models->label(plugin.id));
                  if (!plugin.version.empty()) title += "   " + plugin.version;
                  plugins.push_back({plugin.id, std::move(title)});
                }
                return plugins;
              },
              {current,
               [selected, &page](const std::string& id) {
                 *selected = id;
                 page.refreshSoon();
               }})
      .shown(any);
  card.note([models, current] {
        for (const PluginRow& plugin : models->plugins()) {
          if (plugin.id == current()) return plugin.valid ? plugin.summary : plugin.error;
        }
        return std::string();
      })
      .shown(any);
  card.note(parts.say("models.no_plugins")).shown([any] { return !any(); });
  card.note([models, text] { return models->note() ? text->tr(*models->note()) : std::string(); })
      .shown([models] { return models->note().has_value(); });

  const auto import = [models, text, &page] {
    askForFile(page.window(), text->tr("models.import"), {}, "zip",
               [models](const std::string& path) { models->importPlugin(path); });
  };
  const auto idle = [models] { return models->canImport(); };
  addButtons(card, {{parts.say("models.import"), import, idle},
                    {parts.say("models.delete"),
                     [models, current] { models->askRemove(current()); }, idle, any},
                    {parts.say("plugins.reload"), [models] { models->reload(); }, idle}})
      .anchor("installed-models");
}

}  // namespace

Page* makeModelsPage(const PageParts& parts) {
  auto* page = new Page(parts.say("nav.models"));
  page->card(parts.say("models.card")).note(parts.say("models.privacy")).anchor("models-privacy");
  addRoles(parts, *page);
  addPlugins(parts, *page);
  askAboutModels(parts, *page);
  page->onVisit([parts] {
    parts.packs->load();
    parts.models->refresh();
  });
  page->follow(*parts.model);
  page->follow(*parts.packs);
  page->follow(*parts.models);
  return page;
}

}  // namespace kolva::settings
