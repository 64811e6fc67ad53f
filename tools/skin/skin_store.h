#pragma once

// All that counts as a skin: two looks that are built in, the folders that came with the
// program, and the user's own, which may have names of their own.

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "engine/skins/skin_load.h"
#include "tools/skin/output.h"

namespace mivora {

enum class SkinOrigin : uint8_t { look = 0, built_in = 1, user = 2 };

inline constexpr const char* kSkinLightId = "@light";
inline constexpr const char* kSkinDarkId = "@dark";

struct SkinEntry {
  std::string id;
  SkinOrigin origin = SkinOrigin::user;
  std::string name;
  std::string name_en;
  std::string author;
  std::string version;
  std::string description;
  bool ok = false;
  size_t warnings = 0;
  std::string problem_zh;  // the first error
  std::string problem_en;
  std::string folder;  // ends in "/"; empty for the looks
  std::string base = "moon_light";
  std::shared_ptr<const SkinPackage> package;
};

// The looks, the user's skins, and those built-in ones that no skin of the user hides.
std::vector<SkinEntry> list_skins(const SkinRoots& roots);
SkinEntry skin_entry(const SkinRoots& roots, const std::string& id);  // without an id: none
SkinEntry builtin_skin_entry(bool dark);

// Names that the user gave to skins, by id: the file ".names.json" among them.
std::map<std::string, std::string> read_skin_names(const SkinRoots& roots);
void forget_skin_name(const SkinRoots& roots, const std::string& id);

// "Blue Theme (2)" is "blue-theme-2"; "skin" when nothing else is left.
std::string derive_skin_id(const std::string& text);
// The id itself, or with a number behind it.
std::string unused_skin_id(const SkinRoots& roots, const std::string& id);
bool skin_id_taken(const SkinRoots& roots, const std::string& id);

// Of the user's own skins. False with the reason.
bool remove_user_skin(const SkinRoots& roots, const std::string& id, skin_tool::Problem* problem);
bool rename_user_skin(const SkinRoots& roots, const std::string& id, const std::string& name,
                      skin_tool::Problem* problem);

}  // namespace mivora
