#pragma once

// The candidate order that the user fixed by hand, for each typed code.
//
// File: the line "# kolva-candidate-order format=1", then one entry a line,
// fields separated by TAB: typed code, text, the candidate's own code, syllables
// and its position from 1. Of a damaged file the readable lines count.
//
// Any thread may call. The writer mutex is held while the file is written, the
// reader lock only to copy or to publish.

#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <vector>

#include "engine/lexicon/user_dict_types.h"

namespace mivora {

class ManualCandidateOrder {
 public:
  using Entries = std::vector<ManualCandidateOrderEntry>;
  using Orders = std::map<std::string, Entries>;  // by typed code

  static constexpr std::string_view kHeader = "# kolva-candidate-order format=1";
  static constexpr size_t kMaxEntriesPerCode = 16;
  static constexpr size_t kMaxEntries = 100000;
  static constexpr size_t kMaxFileBytes = 16 * 1024 * 1024;
  static size_t max_code_length(UserDictKind kind) { return kind == UserDictKind::wubi ? 4 : 64; }

  explicit ManualCandidateOrder(UserDictKind kind) : kind_(kind) {}

  static bool parse_contents(std::string_view text, UserDictKind kind, Orders* out);
  static bool validate_orders(const Orders& orders, UserDictKind kind);
  static bool validate_contents(std::string_view text, UserDictKind kind);
  static std::string serialize(const Orders& orders);

  // Until a load has succeeded nothing can be changed.
  bool load(const std::string& path);
  bool merge_contents_and_save(const std::string& text, UserDataMergeResult* result);

  Entries entries_for(const std::string& input_code) const;
  bool contains(const std::string& input_code, const std::string& text, const std::string& code,
                const std::string& syllables) const;

  // An empty list removes the code's order.
  bool replace_and_save(const std::string& input_code, const Entries& entries);
  // Only at the version that the caller saw; any other sets `mismatch`.
  bool replace_and_save_if_version(const std::string& input_code, const Entries& entries,
                                   uint64_t expected_version, bool* mismatch);

  // A hash of the file's text: equal contents have equal versions. 0: never loaded.
  uint64_t version() const { return version_; }

 private:
  bool replace_with_writer_locked(const std::string& input_code, const Entries& entries);
  void publish(Orders orders, const std::string& path, uint64_t version);

  const UserDictKind kind_;
  mutable std::shared_mutex mutex_;
  std::mutex write_mutex_;
  Orders orders_;
  std::string path_;
  std::atomic<uint64_t> version_{0};
};

}  // namespace mivora
