/*
 * Turns an error number of this system into the wire's number before storing it.
 */
#include "KolvaSettings/logic/settings/settings_error.h"

#include "platform/wire_errno.h"

namespace kolva::settings {

SettingsError SettingsError::systemErrno(int system, std::optional<std::string> path) {
  return errnoCode(platform::wire_errno(system), std::move(path));
}

}  // namespace kolva::settings
