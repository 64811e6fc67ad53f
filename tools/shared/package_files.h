#pragma once

// Files of skins and schemes, which come from outside. Nothing here writes through a
// link or over something that appeared meanwhile.
//
// Paths are UTF-8; one that is empty or holds a NUL is refused. Failure is a return value.

#include <cstdint>
#include <string>
#include <vector>

namespace mivora::package_files {

// At most one of the three is true: sockets, pipes and devices are none of them.
struct Entry {
  std::string name;
  bool directory = false;
  bool link = false;
  bool regular = false;
  uint64_t size = 0;
  int64_t time = 0;  // the later of its creation and its last change, Unix seconds
};

// Absolute, without "." and "..", and without a final "/". Links are not resolved.
std::string full_path(const std::string& path);
std::string file_name(const std::string& path);
std::string parent_of(const std::string& path);  // empty when that is "/"

bool exists(const std::string& path);  // so does a link that leads nowhere
bool is_link(const std::string& path);

// With hidden entries, sorted by name.
bool list(const std::string& folder, std::vector<Entry>* entries);

// The file at `relative` below one folder, to the same place below another. Fails when
// there is a file already, when any part of the way is a link, and above `limit` bytes.
// With `replace` the new file takes the old one's place once it is whole.
bool copy_file_beneath(const std::string& from_root, const std::string& to_root,
                       const std::string& relative, uint64_t limit, bool replace);

// Never over an existing entry.
bool move_entry(const std::string& from, const std::string& to);
void remove_tree(const std::string& path);
bool remove_empty_folder(const std::string& path);

}  // namespace mivora::package_files
