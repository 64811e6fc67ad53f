#pragma once

// Opens the dictionaries and spellings that the manifest of the data folder names,
// with the user's words and choices. Any thread; each call builds new objects.

#include <memory>
#include <string>
#include <string_view>

#include "engine/spelling/pinyin_resource_set.h"

namespace mivora {

class Dict;
struct DictionaryManifest;
struct PinyinSchemeDescriptor;

struct DictionaryResources {
  std::shared_ptr<Dict> pinyin;
  std::shared_ptr<Dict> wubi;
  std::shared_ptr<const PinyinResourceSet> full_pinyin;
  std::shared_ptr<const PinyinResourceSet> shuangpin;  // may be null
};

// The schemes are those of the settings. On failure `out` stays as it was.
bool load_dictionary_resources(const std::string& manifest_path, std::string_view pinyin_scheme,
                               std::string_view shuangpin_scheme, DictionaryResources* out);

// Null when the scheme's spellings do not load.
std::shared_ptr<const PinyinResourceSet> load_spelling_resources(
    const DictionaryManifest& manifest, const PinyinSchemeDescriptor& scheme);

// A built-in layout or an imported pack; Xiaohe when that does not load.
std::shared_ptr<const PinyinResourceSet> load_shuangpin_resources(
    const DictionaryManifest& manifest, std::string_view reference);

}  // namespace mivora
