#pragma once

// A file that names the pictures being decoded. It outlives a crash: the next start
// then leaves the pictures of that skin out.
//
// A skin is named by the signature of its pictures, so that a repaired one is tried
// again. Several may be in use at once. Any thread.

#include <string>

namespace mivora {

inline constexpr const char* skin_loading_marker_name = "skin_loading";  // in the local data folder

// Without a path or a signature these do nothing.
void enter_skin_marker(const std::string& path, const std::string& signature);
void leave_skin_marker(const std::string& path, const std::string& signature);

// Empty when there is none.
std::string read_skin_loading_marker(const std::string& path);
void remove_skin_loading_marker(const std::string& path);

// Leaves on every way out.
class MarkerScope {
 public:
  MarkerScope(std::string path, std::string signature)
      : path_(std::move(path)), signature_(std::move(signature)) {
    enter_skin_marker(path_, signature_);
  }
  ~MarkerScope() { leave_skin_marker(path_, signature_); }
  MarkerScope(const MarkerScope&) = delete;
  MarkerScope& operator=(const MarkerScope&) = delete;

 private:
  std::string path_;
  std::string signature_;
};

}  // namespace mivora
