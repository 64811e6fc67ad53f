#include "KolvaSettings/ui/pages/pack_parts.h"

#include "KolvaSettings/ui/parts/files.h"
#include "KolvaSettings/ui/parts/prompt.h"
#include "desktop/open.h"

namespace kolva::settings {
namespace {

std::optional<Question> packQuestion(const PageParts& parts) {
  const auto& packs = parts.packs;
  const auto& text = parts.text;
  if (packs->question()) {
    const bool imports = packs->question()->kind == PackQuestion::Kind::importOlder;
    return Question{text->tr(packs->question()->text),
                    {{text->tr(imports ? "offline.import_older" : "learning.remove"),
                      [packs] { packs->answer(true); }},
                     {text->tr("button.cancel"), [packs] { packs->answer(false); }}}};
  }
  return {};
}

std::optional<Question> modelsQuestion(const PageParts& parts) {
  const auto& models = parts.models;
  const auto& text = parts.text;
  const auto button = [&](const char* title, const char* choice) {
    return PromptButton{text->tr(std::string_view(title)),
                        [models, choice] { models->answer(choice); }};
  };
  if (models->failure()) {
    return Question{text->tr(*models->failure()),
                    {{text->tr("button.ok"), [models] { models->dismissFailure(); }}}};
  }
  if (!models->question()) return {};
  const std::string asked = text->tr(models->question()->text);
  if (models->question()->kind == ModelsQuestion::Kind::remove) {
    return Question{asked, {button("models.delete", "remove"), button("button.cancel", "")}};
  }
  return Question{asked,
                  {button("models.exists_replace", "replace"),
                   button("models.exists_both", "keep_both"), button("button.cancel", "")}};
}

}  // namespace

void addPackProblem(const PageParts& parts, Card& card) {
  const auto packs = parts.packs;
  card.note([parts, packs] { return packs->problem() ? parts.text->tr(*packs->problem()) : ""; },
            NoteKind::error)
      .shown([packs] { return packs->problem().has_value(); });
  addButtons(card, {{parts.say("mac.retry"), [packs] { packs->load(); }}}).shown([packs] {
    return !packs->ready();
  });
}

void addModelInUse(const PageParts& parts, Card& card, ModelRole role) {
  const auto models = parts.models;
  const auto text = parts.text;
  const std::string name(roleName(role));
  const auto isUsable = [models, role] { return models->usable(role, models->shown(role)); };
  const auto isPlugin = [models, role] {
    return RoleValue::plugin(models->shown(role)).has_value();
  };
  card.button(
      [models, text, role, isUsable, isPlugin] {
        std::string model = text->tr(models->choiceLabel(role, models->shown(role)));
        if (!isUsable() && !isPlugin()) model += text->tr("models.missing_mark");
        return text->format("models.now_using", {model});
      },
      {}, parts.say("models.change_model"),
      [router = parts.router, name] { router->show(SettingsPage::models, "model-" + name); });
  card.note(
          [text, name, isPlugin] {
            return text->tr(isPlugin() ? "models.gone_hint" : "models.need_download_" + name);
          },
          NoteKind::warning)
      .shown([isUsable] { return !isUsable(); });
  card.note([text, name] { return text->tr("models.plugin_private_" + name); })
      .shown([isUsable, isPlugin] { return isUsable() && isPlugin(); });
}

Row& addOfflineRow(const PageParts& parts, Page& page, Card& card, PackImportPlace place,
                   std::function<bool()> enabled) {
  const auto packs = parts.packs;
  const auto text = parts.text;
  const auto choose = [packs, text, place, &page] {
    askForFile(page.window(), text->tr("offline.pick_title"), {}, "zip",
               [packs, place](const std::string& path) { packs->importPackage(path, place); });
  };
  const auto open = [address = packs->trust().offlinePackagesPage()] {
    desktop::openWithDesktop(address);
  };
  return addButtons(card, parts.say("offline.link"), parts.say("offline.import_auto"),
                    {{parts.say("offline.open_page"), open},
                     {parts.say("offline.import"), choose, std::move(enabled)}});
}

void askAboutModels(const PageParts& parts, Page& page) {
  askWhile(&page, *parts.packs, [parts] { return packQuestion(parts); });
  askWhile(&page, *parts.models, [parts] { return modelsQuestion(parts); });
}

}  // namespace kolva::settings
