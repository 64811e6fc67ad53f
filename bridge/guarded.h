#pragma once

#include <exception>
#include <string>

#include "service/service_log.h"

namespace kvb {

// The engine may throw, and the application must not see that. `failed` is the
// answer then.
template <typename Result, typename Call>
Result guarded(const std::string& name, Result failed, const Call& call) {
  try {
    return call();
  } catch (const std::exception&) {
    log_error(name + " failed: exception");
  } catch (...) {
    log_error(name + " failed: unknown exception");
  }
  return failed;
}

}  // namespace kvb
