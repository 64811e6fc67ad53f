#pragma once

// Finds the skin in what somebody sent, a zip file or a folder, and takes its files: the
// description, pictures, and short texts. All else stays behind.

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "formats/safe_zip.h"
#include "tools/skin/output.h"

namespace mivora {

class SkinSource {
 public:
  // False with the reason. `path` is absolute. Writes nothing.
  bool open(const std::string& path, skin_tool::Problem* problem);
  // Into an existing folder, the description last.
  bool copy_to(const std::string& folder, skin_tool::Problem* problem);

  // What the skin may be called after, the best first.
  const std::vector<std::string>& names() const { return names_; }
  uint64_t ignored_files() const { return ignored_; }

 private:
  struct File {
    std::string path;  // in the skin
    uint64_t size = 0;
    ZipEntry entry;  // of a zip file
  };

  bool open_zip(const std::string& path, skin_tool::Problem* problem);
  bool open_folder(const std::string& folder, skin_tool::Problem* problem);
  bool walk(const std::string& relative, int depth, skin_tool::Problem* problem);
  bool choose(File file, skin_tool::Problem* problem);

  SafeZip zip_;
  bool is_zip_ = false;
  std::string prefix_;  // of the skin's files in the zip
  std::string root_;    // or the skin's folder
  std::vector<File> files_;
  uint64_t total_ = 0;
  uint64_t ignored_ = 0;
  std::vector<std::string> names_;
};

}  // namespace mivora
