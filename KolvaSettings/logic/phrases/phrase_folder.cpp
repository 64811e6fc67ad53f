/*
 * Answers where the user's data lies, either by asking the input method on each call or with one
 * fixed folder. A move that isn't settled is reported before the path is looked at.
 */
#include "KolvaSettings/logic/phrases/phrase_folder.h"

#include <sys/stat.h>

#include <cerrno>
#include <filesystem>

#include "KolvaSettings/logic/channel/staging_area.h"

namespace kolva::settings {

Task<Result<std::string, PhraseError>> InputMethodPhraseFolder::dataFolder() {
  auto query = client_.query();
  const auto info = co_await query;
  if (!info) co_return PhraseError{false, info.error()};
  if (info->lastMove.isUnsettled()) co_return PhraseError{true, {}};
  if (!info->path.starts_with('/')) {
    co_return PhraseError{false, SettingsError::malformedReply("no data folder")};
  }
  co_return info->path;
}

std::shared_ptr<FixedPhraseFolder> FixedPhraseFolder::fake() {
  const std::filesystem::path staging = StagingArea::fakeRoot();
  return std::make_shared<FixedPhraseFolder>(staging.parent_path() / "kolva-fake-data");
}

Task<Result<std::string, PhraseError>> FixedPhraseFolder::dataFolder() {
  // Makes one level only, so the parent must exist. A folder that is already there counts as
  // success.
  if (::mkdir(folder_.c_str(), 0700) != 0 && errno != EEXIST) {
    co_return PhraseError{false, SettingsError::systemErrno(errno, folder_)};
  }
  co_return folder_;
}

}  // namespace kolva::settings
