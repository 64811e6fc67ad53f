#pragma once

// How a download judges its sources: what their answers mean, how fast they are, which
// goes first. Seconds are those of the downloader's clock.

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "KolvaSettings/logic/packs/pack_source.h"

namespace kolva::settings {

struct PackTuning {
  double probeDeadline = 25;      // for a list, from both sources together
  double probeIdleTimeout = 10;   // of a list's requests, when there are two sources
  double switchIdleTimeout = 15;  // of a file's requests, when there are two sources
  // No source is slow before it has been receiving for both together.
  double warmup = 5;
  double slowWindow = 10;  // over which its rate is measured
  uint64_t slowBytesPerSecond = 262'144;
  double slowMinRemaining = 30;  // worth a change of source
  int maxReconnects = 20;        // while another source could take over
};

// Which source last delivered a good file. Shared by downloads; any thread.
class PackSourceMemory {
 public:
  std::optional<PackSource> last() const {
    const std::lock_guard lock(mutex_);
    return source_;
  }
  void remember(PackSource source) {
    const std::lock_guard lock(mutex_);
    source_ = source;
  }

 private:
  mutable std::mutex mutex_;
  std::optional<PackSource> source_;
};

// "bytes 100-199/1000", or "bytes */1000" for a range that was refused.
struct PackContentRange {
  bool unsatisfied = false;
  uint64_t first = 0;
  uint64_t last = 0;
  uint64_t total = 0;

  static std::optional<PackContentRange> parse(std::string_view text);
  bool operator==(const PackContentRange&) const = default;
};

// What an answer means for a file of which some bytes are there.
enum class PackReply {
  resume,         // goes on where they end
  restart,        // the whole file
  againFromZero,  // some other piece
  complete,       // nothing is left to fetch
  wrongFile,      // a file of another size
  missing,
  busy,  // for now
  badSource,
};

struct PackAnswer {
  int status = 0;
  std::optional<PackContentRange> range;
  std::optional<uint64_t> length;  // absent when nobody knows
  bool html = false;
};
PackReply classify(const PackAnswer& answer, uint64_t done, uint64_t size);

// One source during one download.
struct PackCandidate {
  PackSource source;
  std::string url;
  bool usable = true;
  bool wrongFile = false;
  bool connected = false;   // one of its answers was of use
  bool supplied = false;    // at least one byte
  bool restsFirst = false;  // it was busy: wait before it is asked again
  int stalls = 0;           // failures without progress, one after the other
  uint64_t furthest = 0;    // how far the file was after one of its requests broke off
  int reconnects = 0;
  double time = 0;  // spent on it, waiting included
  uint64_t bytes = 0;
  struct Sample {
    double time;
    uint64_t bytes;
  };
  std::vector<Sample> samples;

  void sample(double window);
  bool tooSlow(uint64_t remaining, const PackTuning& tuning) const;

  // In the order in which to ask them.
  static std::vector<PackCandidate> order(const std::string& gitHub,
                                          const std::optional<std::string>& mirror,
                                          std::optional<PackSource> last,
                                          std::optional<PackSource> checkedFrom);
};

}  // namespace kolva::settings
