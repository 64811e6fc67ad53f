#pragma once

// How the settings name a scheme pack: by its id when it came with the program,
// by "custom:" and its id when the user imported it.

#include <string>
#include <string_view>

namespace mivora {

inline constexpr std::string_view kCustomSchemePrefix = "custom:";

struct SchemeRef {
  bool imported = false;
  std::string id;

  bool operator==(const SchemeRef&) const = default;
};

bool valid_scheme_id(std::string_view id);

// Leaves `out` alone when the text is no reference.
bool parse_scheme_ref(std::string_view text, SchemeRef* out);
std::string scheme_ref_string(const SchemeRef& ref);

// "wubi86.chars.tsv"
std::string flat_scheme_file_name(std::string_view id, std::string_view file);
// "aux_user.wubi86.tsv", "aux_user.custom_wubi86.tsv"
std::string aux_supplement_file_name(const SchemeRef& ref);

// Where shuangpin packs lie; an empty path stands for no such folder.
struct SchemeRoots {
  std::string builtin;
  std::string user;
};

SchemeRoots default_shuangpin_roots();

// Empty when the reference has no folder. An imported pack never stands in for
// a built-in one of the same id, nor the reverse.
std::string shuangpin_pack_folder(const SchemeRef& ref, const SchemeRoots& roots);

}  // namespace mivora
