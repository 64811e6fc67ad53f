#pragma once

// The user's own tables of shape codes, in the folder "auxcode" of their data: one that
// stands alone, and one beside each built-in scheme. The input method reads them; here
// their lines are only counted.

#include <cstddef>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "KolvaSettings/logic/phrases/phrase_folder.h"
#include "KolvaSettings/logic/state/observable.h"
#include "KolvaSettings/logic/texts/local_text.h"

namespace kolva::settings {

struct AuxUserTables {
  bool hasOwnTable = false;
  size_t characters = 0;  // lines that count
  size_t skipped = 0;     // lines that don't

  static constexpr const char* folderName = "auxcode";
  static constexpr uint64_t largestFile = 16 << 20;  // larger ones aren't counted

  // Any thread; reads the files.
  static AuxUserTables read(const std::string& folder);

  // A code in a table beside a scheme may start with "-", which takes it out of the scheme.
  void count(std::string_view text, bool isSupplement);

  bool operator==(const AuxUserTables&) const = default;
};

// What the settings say about them. Main thread only; made with std::make_shared.
class AuxUserTablesController : public Observable,
                                public std::enable_shared_from_this<AuxUserTablesController> {
 public:
  // `open` shows a folder to the user; false when nothing can.
  AuxUserTablesController(std::shared_ptr<PhraseFolderLocator> folder,
                          std::function<bool(const std::string&)> open)
      : folder_(std::move(folder)), open_(std::move(open)) {}

  std::optional<LocalText> status() const;  // absent when there are no tables
  const std::optional<LocalText>& failure() const { return failure_; }

  Task<void> load();
  // Makes the folder when it is missing.
  Task<void> openFolder();

 private:
  const std::shared_ptr<PhraseFolderLocator> folder_;
  const std::function<bool(const std::string&)> open_;
  std::optional<AuxUserTables> found_;
  std::optional<LocalText> failure_;
  int loads_ = 0;  // only the newest counts
};

}  // namespace kolva::settings
