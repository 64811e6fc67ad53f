#pragma once

// The glossary packs in the user's folder. Any thread.
//
// A pack is opened on a thread of its own: the first words that are looked up in a new
// mapping take longer than a key press may. Only the first look-up of all waits for that.

#include <chrono>
#include <future>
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
  // Has a pack ready before somebody types.
  void open_ahead(const std::string& source, const std::string& target);

  // Sees a pack that came, went or was replaced within two seconds.
  std::vector<GlossSense> lookup(const std::string& source, const std::string& target,
                                 std::string_view text, std::string_view reading);

 private:
  using Opened = std::shared_ptr<const Glossary>;
  struct Pack {
    Opened glossary;
    std::future<Opened> next;        // while it is opened
    kolva::platform::FileInfo file;  // that they come from
    std::optional<std::chrono::steady_clock::time_point> checked;
    bool asked = false;
  };
  // With the lock held.
  Pack& look_at(const std::string& source, const std::string& target);

  std::mutex mutex_;
  std::map<std::string, Pack> packs_;
};

GlossaryStore& glossary_store();

// What the packs say about a candidate, as a list that `decode_candidate_gloss` reads. Text
// of Latin letters counts as English wherever it came from.
std::string candidate_gloss(const std::string& chinese_target, const std::string& english_target,
                            std::string_view text, std::string_view reading, bool english);

}  // namespace mivora
