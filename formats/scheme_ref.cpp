/*
 * Converts scheme references to and from their text form and derives file and folder names from
 * them. Ids follow the rule for skin folders, so one that passes is a single folder name.
 */
#include "formats/scheme_ref.h"

#include "formats/skin_id.h"
#include "platform/data_folders.h"
#include "platform/directories.h"

namespace mivora {

bool valid_scheme_id(std::string_view id) { return valid_skin_id(id); }

bool parse_scheme_ref(std::string_view text, SchemeRef* out) {
  // The prefix comes off once: "custom:custom:x" leaves "custom:x", which fails on its colon.
  const bool imported = text.starts_with(kCustomSchemePrefix);
  if (imported) text.remove_prefix(kCustomSchemePrefix.size());
  if (!valid_scheme_id(text)) return false;
  *out = {imported, std::string(text)};
  return true;
}

std::string scheme_ref_string(const SchemeRef& ref) {
  return ref.imported ? std::string(kCustomSchemePrefix) + ref.id : ref.id;
}

std::string flat_scheme_file_name(std::string_view id, std::string_view file) {
  return std::string(id) + "." + std::string(file);
}

std::string aux_supplement_file_name(const SchemeRef& ref) {
  return std::string("aux_user.") + (ref.imported ? "custom_" : "") + ref.id + ".tsv";
}

SchemeRoots default_shuangpin_roots() {
  return {data_path("schemes/shuangpin"), user_data_path("schemes/shuangpin")};
}

std::string shuangpin_pack_folder(const SchemeRef& ref, const SchemeRoots& roots) {
  const std::string& root = ref.imported ? roots.user : roots.builtin;
  // A SchemeRef can be filled without parse_scheme_ref, so the id is checked again before it joins
  // a path; "../x" would leave the root.
  if (root.empty() || !valid_scheme_id(ref.id)) return {};
  return kolva::platform::with_slash(root) + ref.id;
}

}  // namespace mivora
