#pragma once

// The glossary packs in the user's folder, opened when they are first asked. Any thread.

#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "formats/glossary.h"
#include "platform/files.h"

namespace mivora {

std::string glossary_pack_path(std::string_view source, std::string_view target);

class GlossaryStore {
 public:
  // Sees a pack that came, went or was replaced within two seconds.
  std::vector<GlossSense> lookup(const std::string& source, const std::string& target,
                                 std::string_view text, std::string_view reading);

 private:
  struct Pack {
    std::unique_ptr<Glossary> glossary;
    kolva::platform::FileInfo file;  // that it was opened from
    std::optional<std::chrono::steady_clock::time_point> checked;
  };
  static void check(const std::string& source, const std::string& target, Pack* pack);

  std::mutex mutex_;
  std::map<std::string, Pack> packs_;
};

GlossaryStore& glossary_store();

// What the packs say about a candidate, as a list that `decode_candidate_gloss` reads. Text
// of Latin letters counts as English wherever it came from.
std::string candidate_gloss(const std::string& chinese_target, const std::string& english_target,
                            std::string_view text, std::string_view reading, bool english);

}  // namespace mivora
