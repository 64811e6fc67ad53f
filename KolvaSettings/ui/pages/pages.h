#pragma once

// The pages of the window, and what they are made of. Main thread only.

#include <memory>

#include "KolvaSettings/logic/channel/helper_tool.h"
#include "KolvaSettings/logic/channel/staging_area.h"
#include "KolvaSettings/logic/data/backup_controller.h"
#include "KolvaSettings/logic/data/data_folder_flow.h"
#include "KolvaSettings/logic/diagnostics/diagnostics_controller.h"
#include "KolvaSettings/logic/guide/guide_controller.h"
#include "KolvaSettings/logic/learning/learning_controller.h"
#include "KolvaSettings/logic/models/models_controller.h"
#include "KolvaSettings/logic/navigation/router.h"
#include "KolvaSettings/logic/packs/pack_controller.h"
#include "KolvaSettings/logic/phrases/phrase_folder.h"
#include "KolvaSettings/logic/schemes/scheme_controller.h"
#include "KolvaSettings/logic/search/search_controller.h"
#include "KolvaSettings/logic/settings/config_model.h"
#include "KolvaSettings/logic/skins/skin_controller.h"
#include "KolvaSettings/logic/texts/localizer.h"
#include "KolvaSettings/logic/updates/update_controller.h"
#include "KolvaSettings/logic/voice/voice_controller.h"
#include "KolvaSettings/logic/words/word_lists_controller.h"
#include "KolvaSettings/ui/parts/page.h"

namespace kolva::settings {

// What all pages share. Lives as long as the program.
struct PageParts {
  std::shared_ptr<ConfigModel> model;
  std::shared_ptr<Router> router;
  std::shared_ptr<Localizer> text;
  std::shared_ptr<GuideController> guide;
  std::shared_ptr<SearchController> search;
  std::shared_ptr<PackController> packs;
  std::shared_ptr<ModelsController> models;
  std::shared_ptr<LearningController> learning;
  std::shared_ptr<VoiceController> voice;
  std::shared_ptr<DataFolderFlow> dataFolder;
  std::shared_ptr<BackupController> backup;
  std::shared_ptr<DiagnosticsController> diagnostics;
  std::shared_ptr<UpdateController> updates;
  std::shared_ptr<SkinController> skins;
  std::shared_ptr<SchemeController> schemes;
  std::shared_ptr<WordListsController> words;

  // For controllers of the user's files.
  std::shared_ptr<ControlRequester> requester;
  std::shared_ptr<StagingArea> staging;
  std::shared_ptr<PhraseFolderLocator> folder;
  std::shared_ptr<HelperTool> skinTool;    // null where there is none
  std::shared_ptr<HelperTool> schemeTool;  // the same
  std::optional<InputMethodHost> host;     // that this application came with

  std::string version;  // of this application; empty outside a bundle

  // A text by its key, in the language of the moment.
  Text say(const char* key) const {
    return [text = text, key] { return text->tr(std::string_view(key)); };
  }
};

Page* makeGeneralPage(const PageParts& parts);
Page* makeSkinPage(const PageParts& parts);
Page* makeFuzzyPage(const PageParts& parts);
Page* makeKeysPage(const PageParts& parts);
Page* makeGuidePage(const PageParts& parts);
Page* makePhrasesPage(const PageParts& parts);
Page* makeAdvancedPage(const PageParts& parts);
Page* makePrivacyPage(const PageParts& parts);
Page* makeAboutPage(const PageParts& parts);
Page* makeDictionaryPage(const PageParts& parts);
Page* makeUpdatePage(const PageParts& parts);
Page* makeLearningPage(const PageParts& parts);
Page* makeVoicePage(const PageParts& parts);
Page* makeModelsPage(const PageParts& parts);
Page* makeWordListsPage(const PageParts& parts);

// Cards that any page can have.
void addInstalledModelsCard(const PageParts& parts, Page& page);
void addDataFolderCard(const PageParts& parts, Page& page);
void addBackupCard(const PageParts& parts, Page& page);
void addDiagnosticsCard(const PageParts& parts, Page& page);
void addPunctuationCard(const PageParts& parts, Page& page);

// The menu of one kind of schemes, with the keyboard of the chosen layout.
void addSchemeRows(const PageParts& parts, Page& page, Card& card, SchemeKind kind);
// Their manager, questions and messages, once for a page.
void askAboutSchemes(const PageParts& parts, Page& page);
QWidget* makeSchemeManager(const PageParts& parts, QWidget* over);

// The panels in which people add and edit their own words.
void addMyWordsSheets(const PageParts& parts, Page& page);

// Tells of a new version, over whatever page is shown.
void askAboutUpdates(const PageParts& parts, QWidget* window);

// The two switches for what the input method records; `shown` may be empty.
void addRecordSwitches(const PageParts& parts, Page& page, Card& card,
                       const std::function<bool()>& shown);

// Null for a page that isn't built yet.
inline Page* makePage(SettingsPage page, const PageParts& parts) {
  switch (page) {
    case SettingsPage::general:
      return makeGeneralPage(parts);
    case SettingsPage::skin:
      return makeSkinPage(parts);
    case SettingsPage::fuzzy:
      return makeFuzzyPage(parts);
    case SettingsPage::keys:
      return makeKeysPage(parts);
    case SettingsPage::guide:
      return makeGuidePage(parts);
    case SettingsPage::phrases:
      return makePhrasesPage(parts);
    case SettingsPage::advanced:
      return makeAdvancedPage(parts);
    case SettingsPage::privacy:
      return makePrivacyPage(parts);
    case SettingsPage::about:
      return makeAboutPage(parts);
    case SettingsPage::dictionary:
      return makeDictionaryPage(parts);
    case SettingsPage::update:
      return makeUpdatePage(parts);
    case SettingsPage::learning:
      return makeLearningPage(parts);
    case SettingsPage::voice:
      return makeVoicePage(parts);
    case SettingsPage::models:
      return makeModelsPage(parts);
    case SettingsPage::wordlists:
      return makeWordListsPage(parts);
    default:
      return nullptr;
  }
}

}  // namespace kolva::settings
