#pragma once

// Which file a plugin's command names, and whether it may run at all. Any thread.

#include <string>

#include "service/plugins/manifest.h"

namespace mivora::plugin {

// Where programs are looked for that are named without a folder; also the PATH that
// plugins get.
inline constexpr const char* kProgramSearchPath =
    "/usr/bin:/bin:/usr/sbin:/sbin:/opt/homebrew/bin:/usr/local/bin";

// The program as an absolute path. An empty `search_path` is the usual one; the folder
// `skip_folder` of it is left out. `error` may be null.
bool resolve_command(const Manifest& manifest, const std::string& skip_folder, std::string* program,
                     std::string* error, const std::string& search_path = "");

// Why this file may not run as a plugin, for the user; empty when it may. Only the
// system's own kind of programs can, and none of ours or a copy of them.
std::string program_refusal(const std::string& path);

struct ProgramSignature {
  // "apple": part of the system, since only an administrator can change it; "unsigned";
  // "broken": it can't be read.
  std::string state = "broken";
  std::string signer;
  std::string team;
  bool quarantined = false;
};
ProgramSignature program_signature(const std::string& path);

}  // namespace mivora::plugin
