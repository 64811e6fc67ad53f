#pragma once

// What the codes of phrases offer: the user's own phrases, and date, time and weekday
// ("rq", "sj", "xq").
//
// The time is taken once for what is typed, so that its phrases stay as they are while
// somebody looks at them. The same letters typed again have a time of their own.

#include <cstdint>
#include <ctime>
#include <functional>
#include <string>
#include <vector>

#include "engine/candidates/slot_request.h"
#include "engine/symbols/symbol_table.h"

namespace mivora {

struct Config;

class PhraseCandidates {
 public:
  using Clock = std::function<std::tm()>;

  PhraseCandidates();  // with the local time
  explicit PhraseCandidates(Clock clock) : clock_(std::move(clock)) {}

  // `revision` is that of the composition which holds the input.
  std::vector<SlotRequest> requests(const std::string& input, uint64_t revision,
                                    const Config& settings, bool builtin_allowed);
  // Date, time and weekday among the symbols behind "/".
  std::vector<SymbolCategory> time_categories(const std::string& input, uint64_t revision);

 private:
  const std::tm& time(const std::string& input, uint64_t revision);

  Clock clock_;
  std::string input_;  // what the time was taken for; empty: nothing yet
  uint64_t revision_ = 0;
  std::tm time_{};
};

}  // namespace mivora
