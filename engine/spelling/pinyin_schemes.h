#pragma once

// The built-in pinyin layouts, and the codes that a user may give to words.

#include <span>
#include <string>
#include <string_view>

#include "engine/spelling/pinyin_resource_set.h"

namespace mivora {

struct PinyinSchemeDescriptor {
  std::string_view id;
  std::wstring_view display_name;
  PinyinSchemeKind kind;
  std::string_view manifest_role;   // of its spellings file in the dictionary manifest
  std::string_view spellings_file;  // beside the pinyin dictionary
  std::string_view sample_keys;     // that type "ni" and "hao"
};

// Full pinyin, the default, comes first.
std::span<const PinyinSchemeDescriptor> built_in_pinyin_schemes();

const PinyinSchemeDescriptor* find_pinyin_scheme(std::string_view id);  // null when unknown
const PinyinSchemeDescriptor& default_pinyin_scheme();
const PinyinSchemeDescriptor& resolve_pinyin_scheme(std::string_view id);
std::string normalize_pinyin_scheme_id(std::string_view id);

// Xiaohe for anything that is no built-in shuangpin layout.
const PinyinSchemeDescriptor& resolve_shuangpin_scheme(std::string_view id);

// 0 to 5 for the built-in shuangpin layouts, 7 for an imported pack.
unsigned shuangpin_scheme_index(std::string_view reference);
std::string normalize_shuangpin_scheme_ref(std::string_view reference);

// Whether a word's code is full pinyin and its syllables ("ni:hao", or empty)
// spell it.
bool is_canonical_pinyin_user_code(std::string_view code, std::string_view syllables);

// Turns a code typed in the layout of `set` (may be null) into full pinyin. The
// syllables stay empty when several readings fit.
bool canonicalize_pinyin_user_code(std::string_view code, PinyinSchemeKind kind,
                                   const PinyinResourceSet* set, std::string* out_code,
                                   std::string* out_syllables);

}  // namespace mivora
