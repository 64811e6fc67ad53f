#include "service/dictionary_resources.h"

#include <utility>

#include "engine/dict/dict.h"
#include "engine/dict/dictionary_manifest.h"
#include "engine/schemes/shuangpin_pack.h"
#include "engine/spelling/fuzzy_picks.h"
#include "engine/spelling/pinyin_schemes.h"
#include "engine/spelling/typo_suppressions.h"
#include "platform/data_folders.h"
#include "platform/problem_log.h"

namespace mivora {
namespace {

std::string role_path(const DictionaryManifest& manifest, std::string_view role) {
  const DictionaryManifestFile* file = manifest.find_role(role);
  return file ? file->full_path : std::string();
}

// `name` ends the names of the user's files: "pinyin" or "wubi". What cannot be read is
// left out and left alone: nobody loses typing over it, and a store without a path never
// writes.
void load_user_stores(Dict& dict, const std::string& name, bool words_loaded) {
  const auto check = [&name](bool loaded, const char* file) {
    if (loaded) return;
    log_problem("userdata", user_data_path(file + name + ".tsv") +
                                " cannot be read; typing goes on without it");
  };
  check(words_loaded, "user_");
  check(dict.load_candidate_preferences(user_data_path("learning_" + name + ".tsv")), "learning_");
  check(dict.load_manual_candidate_order(user_data_path("candidate_order_" + name + ".tsv")),
        "candidate_order_");
  check(dict.load_disabled_system_entries(user_data_path("disabled_" + name + ".tsv")),
        "disabled_");
}

std::shared_ptr<Dict> open_pinyin(const DictionaryManifest& manifest) {
  auto dict = std::make_shared<Dict>(UserDictKind::pinyin);
  const bool words_loaded =
      dict->open_bundle(role_path(manifest, "pinyin_dict"), user_data_path("user_pinyin.tsv"),
                        role_path(manifest, "pinyin_idx"), role_path(manifest, "pinyin_topn"));
  if (!dict->is_open()) return nullptr;
  load_user_stores(*dict, "pinyin", words_loaded);
  // Without these two typing only loses some convenience.
  dict->fuzzy_picks()->load(user_data_path("learning_fuzzy.txt"));
  dict->typo_suppressions()->load(user_data_path("learning_typo.txt"));
  return dict;
}

std::shared_ptr<Dict> open_wubi(const DictionaryManifest& manifest) {
  auto dict = std::make_shared<Dict>(UserDictKind::wubi);
  const bool words_loaded =
      dict->open_wubi_bundle(role_path(manifest, "wubi_dict"), user_data_path("user_wubi.tsv"),
                             role_path(manifest, "wubi_prefix_index"));
  if (!dict->is_open()) return nullptr;
  load_user_stores(*dict, "wubi", words_loaded);
  return dict;
}

}  // namespace

std::shared_ptr<const PinyinResourceSet> load_spelling_resources(
    const DictionaryManifest& manifest, const PinyinSchemeDescriptor& scheme) {
  return PinyinResourceSet::create(std::string(scheme.id), scheme.kind,
                                   role_path(manifest, scheme.manifest_role),
                                   PinyinSpellingRequirement::required);
}

std::shared_ptr<const PinyinResourceSet> load_shuangpin_resources(
    const DictionaryManifest& manifest, std::string_view reference) {
  std::vector<std::string> syllables;
  if (read_syllabary_file(role_path(manifest, "pinyin_spellings"), &syllables)) {
    ShuangpinLoadResult pack = load_shuangpin_pack(reference, default_shuangpin_roots(), syllables);
    if (pack.resources) {
      if (pack.fell_back) {
        log_problem("config", "shuangpin scheme " + pack.requested + " cannot be loaded (" +
                                  pack.error + "); using " + pack.resources->name());
      }
      return pack.resources;
    }
  }
  const PinyinSchemeDescriptor& built_in = resolve_shuangpin_scheme(reference);
  if (!validate_dictionary_manifest_files(manifest, {std::string(built_in.manifest_role)},
                                          nullptr)) {
    return nullptr;
  }
  return load_spelling_resources(manifest, built_in);
}

bool load_dictionary_resources(const std::string& manifest_path, std::string_view pinyin_scheme,
                               std::string_view shuangpin_scheme, DictionaryResources* out) {
  const PinyinSchemeDescriptor& scheme = resolve_pinyin_scheme(pinyin_scheme);
  DictionaryManifest manifest;
  std::string error;
  if (!load_dictionary_manifest(manifest_path, &manifest, &error) ||
      !validate_dictionary_manifest_files(
          manifest,
          {"pinyin_dict", "pinyin_idx", std::string(scheme.manifest_role), "pinyin_topn",
           "wubi_dict", "wubi_prefix_index"},
          &error)) {
    log_problem("dictionary", error);
    return false;
  }

  DictionaryResources built;
  built.pinyin = open_pinyin(manifest);
  if (!built.pinyin) return false;
  built.full_pinyin = load_spelling_resources(manifest, scheme);
  if (!built.full_pinyin) return false;
  built.wubi = open_wubi(manifest);
  if (!built.wubi) return false;
  built.shuangpin = load_shuangpin_resources(manifest, shuangpin_scheme);
  *out = std::move(built);
  return true;
}

}  // namespace mivora
