#pragma once

// The list of the dictionary files in the data folder, with size and SHA-256 of
// each. Files are checked against it before they are opened, so that a damaged
// one is refused with a message that names it.
//
// Every function may be called from any thread. `error` may be null.

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace mivora {

struct DictionaryManifestFile {
  std::string role;
  std::string path;  // as written
  std::string full_path;
  std::string sha256;
  uint64_t size = 0;
  bool required = true;
};

struct DictionaryManifest {
  std::string path;
  std::string folder;
  std::string generation;
  std::vector<DictionaryManifestFile> files;

  const DictionaryManifestFile* find_role(std::string_view role) const;
};

std::string dictionary_manifest_path_for_dict(const std::string& dict_path);
std::string dictionary_manifest_default_path();

bool load_dictionary_manifest(const std::string& path, DictionaryManifest* manifest,
                              std::string* error);

// The files of these roles must be there as recorded; the others are not opened.
// Hashes several files at once.
bool validate_dictionary_manifest_files(const DictionaryManifest& manifest,
                                        const std::vector<std::string>& required_roles,
                                        std::string* error);

// Files that were checked and stay open, so that what is mapped later is what was
// hashed. One thread at a time.
class VerifiedDictionaryFiles {
 public:
  VerifiedDictionaryFiles() = default;
  ~VerifiedDictionaryFiles() { clear(); }
  VerifiedDictionaryFiles(VerifiedDictionaryFiles&& other) noexcept;
  VerifiedDictionaryFiles& operator=(VerifiedDictionaryFiles&& other) noexcept;

  void clear();
  bool has_path(const std::string& full_path) const;

  // The caller unmaps the region (kolva::platform::unmap_file).
  bool map(const std::string& full_path, const char** data, size_t* size) const;

 private:
  friend bool open_validated_dictionary_files(const DictionaryManifest& manifest,
                                              const std::vector<std::string>& required_roles,
                                              VerifiedDictionaryFiles* files, std::string* error);
  struct File {
    std::string full_path;
    int fd;
    uint64_t size;
  };
  std::vector<File> files_;
};

bool open_validated_dictionary_files(const DictionaryManifest& manifest,
                                     const std::vector<std::string>& required_roles,
                                     VerifiedDictionaryFiles* files, std::string* error);

// While it lives, `map_verified_dictionary_file` on this thread finds the files.
// Guards nest and go in reverse order.
class ScopedVerifiedDictionaryFiles {
 public:
  explicit ScopedVerifiedDictionaryFiles(const VerifiedDictionaryFiles& files);
  ~ScopedVerifiedDictionaryFiles();
  ScopedVerifiedDictionaryFiles(const ScopedVerifiedDictionaryFiles&) = delete;
  ScopedVerifiedDictionaryFiles& operator=(const ScopedVerifiedDictionaryFiles&) = delete;

 private:
  friend int map_verified_dictionary_file(const std::string& full_path, const char** data,
                                          size_t* size);
  const VerifiedDictionaryFiles& files_;
  const ScopedVerifiedDictionaryFiles* const outer_;
};

// 0: no guard lists the file, so map it by path. 1: mapped. 2: mapping failed.
int map_verified_dictionary_file(const std::string& full_path, const char** data, size_t* size);

bool compute_file_sha256(const std::string& path, std::string* hex, std::string* error);

}  // namespace mivora
