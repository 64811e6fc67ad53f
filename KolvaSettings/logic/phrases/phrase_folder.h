#pragma once

// Finds the folder of the user's data for the pages that read and write files there.
// Ask before each use: the user may have moved it.

#include <memory>
#include <string>

#include "KolvaSettings/logic/data/data_folder_client.h"

namespace kolva::settings {

// Why there is no folder.
struct PhraseError {
  bool moving = false;  // the input method is moving it; else see `error`
  SettingsError error;
  bool operator==(const PhraseError&) const = default;
};

class PhraseFolderLocator {
 public:
  virtual ~PhraseFolderLocator() = default;
  virtual Task<Result<std::string, PhraseError>> dataFolder() = 0;
};

class InputMethodPhraseFolder : public PhraseFolderLocator {
 public:
  explicit InputMethodPhraseFolder(DataFolderClient client) : client_(std::move(client)) {}
  Task<Result<std::string, PhraseError>> dataFolder() override;

 private:
  const DataFolderClient client_;
};

// One folder, made when it is missing: without an input method.
class FixedPhraseFolder : public PhraseFolderLocator {
 public:
  explicit FixedPhraseFolder(std::string folder) : folder_(std::move(folder)) {}
  // Beside the staging area of the same case.
  static std::shared_ptr<FixedPhraseFolder> fake();
  Task<Result<std::string, PhraseError>> dataFolder() override;

 private:
  const std::string folder_;
};

}  // namespace kolva::settings
