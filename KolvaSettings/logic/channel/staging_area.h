#pragma once

// A private folder through which files go to and from the input method and its tools: they
// never see a path that the user picked.
//
// It lies beside the control socket, which may be memory that the whole desktop session
// shares: whoever stages a file says how large it may be. Any thread.

#include <sys/types.h>

#include <cstdint>
#include <ctime>
#include <mutex>
#include <optional>
#include <set>
#include <string>

#include "KolvaSettings/logic/settings/settings_error.h"

namespace kolva::settings {

class StagingArea {
 public:
  // A folder of its own for one file.
  struct Item {
    std::string folder;
    std::string path;  // of the file, which may not be there yet
    bool operator==(const Item&) const = default;
  };

  static constexpr int64_t maxAge = 86400;  // seconds until what was left behind is removed
  static constexpr const char* exportSlotName = "export.kolva-backup";

  explicit StagingArea(std::optional<std::string> root);
  StagingArea(std::optional<std::string> root, uid_t uid) : root_(std::move(root)), uid_(uid) {}

  static std::optional<std::string> rootForSocketPath(const std::optional<std::string>& path);
  // Without an input method: in the folder of the user's sockets.
  static std::string fakeRoot();

  const std::optional<std::string>& root() const { return root_; }

  // A private copy. A file above `mostBytes` is refused unread.
  Result<Item> stage(const std::string& copyOf, uint64_t mostBytes);
  // An empty place for another program to write to.
  Result<Item> slot(const std::string& named);
  // Puts the file where the user wants it, whole or not at all. The item is gone then.
  Result<void> deliver(const Item& item, const std::string& to);

  void discard(const Item& item);
  void discardAll();
  // What earlier runs left behind; how many were removed.
  int removeStale(std::time_t now = std::time(nullptr));
  int liveCount() const;

 private:
  void drop(const std::string& folder);

  const std::optional<std::string> root_;
  const uid_t uid_;
  mutable std::mutex mutex_;
  std::set<std::string> live_;  // folders of items
};

}  // namespace kolva::settings
