#pragma once

// For tests: a folder of their own that goes away with the object.

#include <stdlib.h>

#include <filesystem>
#include <string>

namespace kolva::platform {

class TestFolder {
 public:
  explicit TestFolder(
      const std::filesystem::path& parent = std::filesystem::temp_directory_path()) {
    std::string name = parent / "kolva-test-XXXXXX";
    path_ = std::string(::mkdtemp(name.data())) + "/";
  }
  ~TestFolder() {
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
  }
  TestFolder(const TestFolder&) = delete;
  TestFolder& operator=(const TestFolder&) = delete;

  // Ends in "/".
  const std::string& path() const { return path_; }
  std::string operator/(const std::string& name) const { return path_ + name; }

 private:
  std::string path_;
};

}  // namespace kolva::platform
