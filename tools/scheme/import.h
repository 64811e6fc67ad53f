#pragma once

// Scheme packs on their way to and from other people, as zip files.

#include <string>
#include <vector>

#include "engine/schemes/scheme_manifest.h"
#include "tools/scheme/pack_store.h"

namespace mivora::settings::schemes {

// When there is a pack of that id already.
enum class Collision { refuse = 0, replace = 1, rename = 2 };

struct ImportResult {
  bool ok = false;
  SchemeKind kind = SchemeKind::shuangpin;
  std::string id;
  bool id_taken = false;
  bool replaced = false;
  bool renamed = false;
  SchemeReport report;
  std::vector<std::string> ignored_files;
  std::string error_key;  // empty when the report says what is wrong
  std::vector<std::string> error_args;
};

// Checks the pack as the input method would, and installs it below `user_schemes`.
ImportResult import_zip(const std::string& zip, const std::string& user_schemes,
                        const std::vector<std::string>& syllables, Collision collision);

// "my-pack-2"; empty when all up to 99 are taken.
std::string free_id(const std::string& user_schemes, SchemeKind kind, const std::string& base);

// False with the reason in `error_key`; a file that was there stays as it was.
bool export_zip(const scheme_manager::Entry& entry, const std::string& zip, std::string* error_key);

}  // namespace mivora::settings::schemes
