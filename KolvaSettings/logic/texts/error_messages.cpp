/*
 * Chooses a text key and its arguments for a failure, and looks up the words only in text().
 * message() sorts by kind and hands numbers to one of two tables. The tables are separate because
 * the same number reads differently in each: 16 is a busy file for messageForErrno() but a timeout
 * for messageForServerCode(). A number without a text of its own gets a general one, with the
 * system's description and the number as arguments.
 */
#include "KolvaSettings/logic/texts/error_messages.h"

#include <cstring>

#include "platform/wire_errno.h"

namespace kolva::settings {
namespace {

// The system's own words about a number of the wire, and the number.
std::vector<std::string> described(int32_t code) {
  char buffer[256];
  // The returned pointer is used, not the buffer, because the GNU strerror_r may return a fixed
  // string and leave the buffer untouched. The number shown is the one from the wire, not the
  // translated one.
  return {::strerror_r(platform::errno_from_wire(code), buffer, sizeof buffer),
          std::to_string(code)};
}

}  // namespace

namespace ErrorMessages {

ErrorMessage message(const SettingsError& error) {
  using Kind = SettingsError::Kind;
  // A missing text becomes an empty argument, so that "{0}" still has something to take.
  const std::vector<std::string> text = {error.text.value_or("")};
  switch (error.kind) {
    case Kind::errnoCode:
      // Passes the optional itself rather than the flattened text, since the lookup distinguishes
      // no path from an empty one.
      return messageForErrno(error.code, error.text);
    case Kind::fileWrite:
      return {"error.save_file", text};
    case Kind::malformedReply:
      return {"mac.error.protocol", text};
    case Kind::serverError:
      return messageForServerCode(error.code);
    case Kind::recordsUnreachable:
      return {"mac.privacy.records_unreachable", text};
    case Kind::cannotOpen:
      return {"mac.error.cannot_open", text};
    case Kind::timedOut:
      return {"error.save_timeout", {}};
    case Kind::serverUnavailable:
      return {"error.server_unavailable", {}};
    case Kind::rejected:
      return {"error.save_rejected", {}};
  }
  // Reached only by a value outside the kinds above; the key is then empty.
  return {};
}

ErrorMessage messageForErrno(int32_t code, const std::optional<std::string>& path) {
  const std::vector<std::string> file = {path.value_or("")};
  // Literal macOS numbers, which the host's macros need not match: EAGAIN is 35 here but 11 on
  // Linux.
  switch (code) {
    case 1:   // EPERM
    case 13:  // EACCES
      return {path ? "mac.error.permission" : "mac.error.permission_socket", file};
    case 2:  // ENOENT
      // Without a path, 2 is about the server; with one, it shares the text of 20.
      if (!path) return {"error.server_unavailable", {}};
      [[fallthrough]];
    case 20:  // ENOTDIR
      return {"mac.error.no_such_file", file};
    case 5:   // EIO
    case 6:   // ENXIO
    case 19:  // ENODEV
      return {"mac.error.io", file};
    case 16:  // EBUSY
    case 26:  // ETXTBSY
      return {"mac.error.busy", file};
    case 21:  // EISDIR
      // This text needs a file to speak of. Without a path, 21 leaves the switch and gets the
      // general text with its description and "21"; 22 and 27 do the same.
      if (path) return {"mac.error.is_folder", file};
      break;
    case 22:  // EINVAL
      if (path) return {"mac.error.not_a_file", file};
      break;
    case 27:  // EFBIG
      if (path) return {"mac.error.too_large", file};
      break;
    case 28:  // ENOSPC
    case 69:  // EDQUOT
      return {"mac.error.disk_full", file};
    case 30:  // EROFS
      return {"mac.error.read_only_volume", file};
    case 32:  // EPIPE
    case 53:  // ECONNABORTED
    case 54:  // ECONNRESET
    case 57:  // ENOTCONN
    case 58:  // ESHUTDOWN
    case 61:  // ECONNREFUSED
      return {"error.server_unavailable", {}};
    case 35:  // EAGAIN
    case 60:  // ETIMEDOUT
      return {"error.save_timeout", {}};
    case 63:  // ENAMETOOLONG
      return {"mac.error.name_too_long", file};
    default:
      break;
  }
  return {"mac.error.errno", described(code)};
}

ErrorMessage messageForServerCode(int32_t code) {
  switch (code) {
    case 16:  // EBUSY
    case 35:  // EAGAIN
    case 60:  // ETIMEDOUT
      return {"error.save_timeout", {}};
    case 22:  // EINVAL
    case 84:  // EOVERFLOW
    case 92:  // EILSEQ
      return {"error.save_rejected", {}};
    case 48:  // EADDRINUSE
      return {"error.hotkey_taken", {}};
    case 89:  // ECANCELED
      return {"error.server_unavailable", {}};
    default:
      return {"mac.error.server", described(code)};
  }
}

std::string text(const SettingsError& error, const UIStrings& strings) {
  const ErrorMessage found = message(error);
  return strings.format(found.key, found.args);
}

}  // namespace ErrorMessages
}  // namespace kolva::settings
