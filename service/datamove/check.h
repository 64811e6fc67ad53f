#pragma once

// Whether the user's data folder can move to a place, and what that would mean.

#include <cstdint>
#include <string>
#include <string_view>

namespace kvb::datamove {

// What happens to data that already lies at the new place.
enum class Mode : int32_t { none = 0, copy = 1, use_existing = 2, replace = 3 };

Mode mode_from(std::string_view word);
const char* mode_name(Mode mode);

// The folders that the service runs on, ending in "/".
struct Context {
  std::string name;         // of the user's folder; empty when it cannot be moved
  std::string current;      // the user's folder
  std::string data_folder;  // the package's own data
  std::string app_bundle;   // may be empty
};

struct Check {
  bool ok = false;
  std::string error;  // one snake_case word for the refusal
  std::string target;
  bool same = false;      // the data is there already: nothing to copy
  bool existing = false;  // other data of ours lies there
  bool to_default = false;
  uint64_t size_bytes = 0;
  uint64_t free_bytes = 0;
  uint64_t needed_bytes = 0;
};

// `chosen` is the folder that the data folder would lie in; `to_default` goes
// before it. Touches the disk, and leaves nothing behind but the parents of the
// default place.
Check check(const Context& context, const std::string& chosen, bool to_default, Mode mode);

}  // namespace kvb::datamove
