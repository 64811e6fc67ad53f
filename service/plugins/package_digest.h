#pragma once

// One fingerprint of all files of a plugin's folder, the same on every machine. It
// changes with each byte, name and place of a file; folders, links refused, count only
// by what is in them. What systems and Python drop into folders by themselves is left
// out: "__pycache__", ".DS_Store" and "._*".

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

namespace mivora {

struct PackageDigest {
  bool ok = false;
  std::string sha256;  // 64 hexadecimal digits; this and the rest only when ok
  std::string error;   // for the user
  uint64_t file_count = 0;
  uint64_t byte_count = 0;
  bool stopped = false;
  std::string manifest_text;  // of the top "plugin.json" as it was read, up to 1 MiB
};

// Calls `stop` between files and pieces of them, and ends when it answers true.
PackageDigest plugin_package_digest(const std::string& path,
                                    const std::function<bool()>& stop = nullptr);

// Whether the digest leaves out this path, relative to the plugin's folder.
bool plugin_package_leaves_out(std::string_view path);

}  // namespace mivora
