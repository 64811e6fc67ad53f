#pragma once

// Can plain letters stand for a word's reading ("zhong:guo") when syllables are
// shortened to their initials? No spellings file and no fuzzy rules.

#include <string_view>

namespace mivora {

// Each syllable in full or shortened: zhgr, zhonggr and zhongguoren for
// zhong:guo:ren.
bool pinyin_matches_mixed(std::string_view input, std::string_view reading);

// Every syllable shortened: zgr or zhgr.
bool pinyin_matches_initials(std::string_view input, std::string_view reading);

}  // namespace mivora
