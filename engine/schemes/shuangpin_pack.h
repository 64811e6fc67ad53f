#pragma once

// Loads the shuangpin layout that the settings name: finds its pack, checks and
// compiles it, and falls back to Xiaohe when that fails. Any thread may call.

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/schemes/shuangpin_compiler.h"
#include "engine/spelling/pinyin_resource_set.h"
#include "engine/spelling/shuangpin_pack_info.h"
#include "formats/scheme_ref.h"

namespace mivora {

struct ShuangpinLoadResult {
  std::shared_ptr<const PinyinResourceSet> resources;  // empty when Xiaohe failed too
  std::string requested;
  bool fell_back = false;  // `resources` is Xiaohe, in place of `requested`
  std::string error;       // why the requested pack, and perhaps Xiaohe, did not load
};

ShuangpinLoadResult load_shuangpin_pack(std::string_view reference, const SchemeRoots& roots,
                                        const std::vector<std::string>& syllabary,
                                        SpellingOrder order = SpellingOrder::as_compiled);

// Differs whenever the pack's scheme.json has changed; empty when there is none.
// Far cheaper than loading the pack.
std::string shuangpin_pack_key(const SchemeRef& ref, const SchemeRoots& roots);

// The bytes of the scheme.json in a pack's folder. Links are refused. On failure
// `error` is a code, ": " and a reason.
bool read_scheme_json(const std::string& folder, std::string* text, std::string* error);

// Every syllable of full pinyin, from its spellings file.
bool read_syllabary_file(const std::string& path, std::vector<std::string>* syllables);

// What the input session shows after a failed load.
std::string scheme_load_failed_notice(bool chinese, bool aux);

}  // namespace mivora
