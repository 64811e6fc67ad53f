/*
 * Keeps the table of built-in layouts and turns ids or references into its rows. The lookups that
 * resolve fall back to a default row, so their callers need no null check; only the plain find can
 * return null. References go through parse_scheme_ref first, because an imported pack has no row
 * here. Returned descriptors point into the constant table and stay valid for the whole run.
 */
#include "engine/spelling/pinyin_schemes.h"

#include <algorithm>
#include <array>

#include "formats/scheme_ref.h"

namespace mivora {
namespace {

// The order of the rows is part of the contract. Row 0 is the default scheme, row 2 the default
// shuangpin, and shuangpin_scheme_index derives its numbers from the positions, so moving a row
// changes the numbers callers see.
constexpr std::array<PinyinSchemeDescriptor, 7> kBuiltInPinyinSchemes{{
    {"full_pinyin", L"全拼", PinyinSchemeKind::full_pinyin, "pinyin_spellings",
     "pinyin.spellings.bin", "ni'hao"},
    {"microsoft_shuangpin", L"微软双拼", PinyinSchemeKind::shuangpin,
     "pinyin_spellings_microsoft_shuangpin", "pinyin.microsoft-shuangpin.spellings.bin", "ni'hk"},
    {"xiaohe_shuangpin", L"小鹤双拼", PinyinSchemeKind::shuangpin,
     "pinyin_spellings_xiaohe_shuangpin", "pinyin.xiaohe-shuangpin.spellings.bin", "ni'hc"},
    {"ziranma_shuangpin", L"自然码双拼", PinyinSchemeKind::shuangpin,
     "pinyin_spellings_ziranma_shuangpin", "pinyin.ziranma-shuangpin.spellings.bin", "ni'hk"},
    {"sogou_shuangpin", L"搜狗双拼", PinyinSchemeKind::shuangpin,
     "pinyin_spellings_sogou_shuangpin", "pinyin.sogou-shuangpin.spellings.bin", "ni'hk"},
    {"abc_shuangpin", L"智能ABC双拼", PinyinSchemeKind::shuangpin, "pinyin_spellings_abc_shuangpin",
     "pinyin.abc-shuangpin.spellings.bin", "ni'hk"},
    {"shoudao_shuangpin", L"首道双拼", PinyinSchemeKind::shuangpin,
     "pinyin_spellings_shoudao_shuangpin", "pinyin.shoudao-shuangpin.spellings.bin", "ni'hd"},
}};
constexpr const PinyinSchemeDescriptor& kDefaultShuangpin = kBuiltInPinyinSchemes[2];
constexpr unsigned kImportedPackIndex = 7;

}  // namespace

std::span<const PinyinSchemeDescriptor> built_in_pinyin_schemes() { return kBuiltInPinyinSchemes; }

const PinyinSchemeDescriptor* find_pinyin_scheme(std::string_view id) {
  const auto* found = std::find_if(kBuiltInPinyinSchemes.begin(), kBuiltInPinyinSchemes.end(),
                                   [&](const auto& scheme) { return scheme.id == id; });
  return found == kBuiltInPinyinSchemes.end() ? nullptr : found;
}

const PinyinSchemeDescriptor& default_pinyin_scheme() { return kBuiltInPinyinSchemes[0]; }

// Ids are compared exactly, case included: "Xiaohe_shuangpin" matches no row and gives full
// pinyin.
const PinyinSchemeDescriptor& resolve_pinyin_scheme(std::string_view id) {
  const PinyinSchemeDescriptor* found = find_pinyin_scheme(id);
  return found ? *found : default_pinyin_scheme();
}

std::string normalize_pinyin_scheme_id(std::string_view id) {
  return std::string(resolve_pinyin_scheme(id).id);
}

const PinyinSchemeDescriptor& resolve_shuangpin_scheme(std::string_view id) {
  const PinyinSchemeDescriptor* found = find_pinyin_scheme(id);
  return found && found->kind == PinyinSchemeKind::shuangpin ? *found : kDefaultShuangpin;
}

// The resolved descriptor is a reference into the table, so pointer subtraction gives its row;
// taking off one skips full pinyin. Shoudao is in row 6 and gets 5. The result cannot wrap below
// 0, because only shuangpin rows are ever resolved here and row 0 is not one.
unsigned shuangpin_scheme_index(std::string_view reference) {
  SchemeRef ref;
  if (parse_scheme_ref(reference, &ref) && ref.imported) return kImportedPackIndex;
  const PinyinSchemeDescriptor* row = &resolve_shuangpin_scheme(reference);
  return static_cast<unsigned>(row - kBuiltInPinyinSchemes.data()) - 1;
}

std::string normalize_shuangpin_scheme_ref(std::string_view reference) {
  SchemeRef ref;
  // A well-formed id that no built-in layout has is kept, so "my.pack" stays as it is although its
  // index is that of Xiaohe. "full_pinyin" is a known id of the wrong kind and goes on to the
  // fallback below.
  if (parse_scheme_ref(reference, &ref) && (ref.imported || !find_pinyin_scheme(ref.id))) {
    return scheme_ref_string(ref);
  }
  return std::string(resolve_shuangpin_scheme(reference).id);
}

}  // namespace mivora
