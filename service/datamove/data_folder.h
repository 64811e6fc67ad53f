#pragma once

// Where the user's data lies: in its default place, or where the user moved it.
// A preference, the pointer, remembers the latter. Each data folder has a name,
// which is also the last component of its path.
//
// Folders end in "/" here. Any thread.

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "platform/volumes.h"

namespace kvb::datamove {

// Marks a folder whose copy is not complete.
inline constexpr const char* kIncompleteMarker = ".kolva-incomplete";

std::string default_dir(const std::string& name);  // empty when there is none
// Where the pointer is kept: under the bundle identifier, as other programs
// expect.
std::string pointer_domain();
std::string read_pointer(const std::string& name);
bool write_pointer(const std::string& name,
                   const std::string& folder);  // empty: removes it

struct Resolved {
  std::string path;  // the folder to use; empty when none can be named
  std::string pointed_path;
  bool pointer_unavailable = false;  // its folder is gone or cannot be written
};

Resolved resolve(const std::string& name);

// `resolve` remembers which name its folder has; only such a folder can be
// moved.
void remember(const std::string& folder, const std::string& name);
std::string name_for(const std::string& folder);

// Paths
std::string without_slash(std::string path);  // for the system; "/" stays
std::string real_dir(const std::string& path);
std::string parent_of(const std::string& path);
// By the letters of the paths, whatever their case: for refusals, where a false
// alarm costs less than lost data.
bool within(const std::string& path, const std::string& base);
// By what the paths lead to. A final link is not followed.
bool same_folder(const std::string& a, const std::string& b);

// Contents
bool is_dir(const std::string& path);  // a link to a folder is none
bool entries_of(const std::string& folder, std::vector<std::string>* names);
bool has_kolva_data(const std::string& folder);
uint64_t data_size(const std::string& folder);

struct TestHooks {
  std::string pointer_domain;  // empty: the program's own
  std::function<kolva::platform::VolumeKind(const std::string& folder)> volume_kind;
  int64_t free_bytes = -1;  // negative: as measured
  bool allow_temporary = false;
  int32_t fail_after_files = -1;  // negative: never
  bool fail_pointer_write = false;
  std::function<void(const char* step)> step;  // may be called from the mover's thread
};

TestHooks test_hooks();
void set_test_hooks(TestHooks hooks);
void move_step(const char* name);

}  // namespace kvb::datamove
