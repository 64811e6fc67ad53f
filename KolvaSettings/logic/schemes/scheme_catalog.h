#pragma once

// The schemes that there are: those that came with the program, those that the user
// imported, and the layout that the picture of the keyboard shows.
//
// The scheme tool lists them; without an answer the folders of the user's data are read.
// Main thread only; made with std::make_shared.

#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "KolvaSettings/logic/channel/helper_tool.h"
#include "KolvaSettings/logic/phrases/phrase_folder.h"
#include "KolvaSettings/logic/schemes/scheme_entry.h"
#include "KolvaSettings/logic/schemes/scheme_keyboard.h"
#include "KolvaSettings/logic/state/observable.h"
#include "KolvaSettings/logic/texts/local_text.h"

namespace kolva::settings {

// A pack as the menus offer it.
struct ImportedScheme {
  std::string id;
  std::string name;
  std::string englishName;
  bool hasData = false;  // false: a table of shape codes without its file

  const std::string& displayName(bool chinese) const {
    return chinese || englishName.empty() ? name : englishName;
  }
  bool operator==(const ImportedScheme&) const = default;
};

struct SchemeChoice {
  std::string value;  // as the settings have it
  LocalText title;
  bool operator==(const SchemeChoice&) const = default;
};

// What lies in the user's data, read without the tool. Any thread.
std::vector<ImportedScheme> importedSchemes(SchemeKind kind, const std::string& dataFolder);
std::set<std::string> builtInAuxTables(const std::string& folder);

class SchemeCatalog : public Observable, public std::enable_shared_from_this<SchemeCatalog> {
 public:
  struct Parts {
    std::shared_ptr<HelperTool> tool;  // null: only the folders are read
    std::shared_ptr<PhraseFolderLocator> folder;
    std::string builtInAuxFolder;  // of the input method; may be empty
  };
  explicit SchemeCatalog(Parts parts) : parts_(std::move(parts)) {}

  Task<void> load();
  const std::vector<SchemeEntry>& entries(SchemeKind kind) const;
  // The chosen one is always among them.
  std::vector<SchemeChoice> choices(SchemeKind kind, const std::string& chosen, bool chinese) const;
  // Whether the codes of the chosen scheme can be used; absent while nobody knows.
  std::optional<LocalText> auxStatus(const std::string& chosen) const;

  // Makes `keyboard` that of the scheme, if it isn't already or on its way.
  Task<void> showKeyboard(std::string ref);
  // Reads it again: the scheme may have changed under its name.
  void reloadKeyboard();
  const SchemeKeyboard& keyboard() const { return keyboard_; }

 private:
  struct Found {
    std::optional<SchemeListing> listed;
    std::vector<ImportedScheme> shuangpin;
    std::vector<ImportedScheme> aux;
    bool hasOwnTable = false;
    std::optional<std::set<std::string>> builtInAux;  // that have their files
    bool operator==(const Found&) const = default;
  };

  static Found readFolders(const std::string& dataFolder, const std::string& builtInAuxFolder);
  Task<std::optional<SchemeKeyboard>> readKeyboard(std::string ref);
  const char* listedStatus(const SchemeListing& listed, const std::string& chosen,
                           std::string* error) const;

  const Parts parts_;
  std::optional<Found> found_;
  int listing_ = 0;
  SchemeKeyboard keyboard_;
  std::string keyboardRef_;  // asked for last
  int keyboardRequest_ = 0;
};

}  // namespace kolva::settings
