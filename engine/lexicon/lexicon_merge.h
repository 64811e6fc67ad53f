#pragma once

// Merges a restored file into the text of the store that it belongs to. A usable
// restored record wins over the current one of the same identity; a bad one is
// counted and never costs a current record.

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "engine/lexicon/user_dict_types.h"

namespace mivora {

enum class LexiconResource : int32_t {
  user_lexicon = 0,
  candidate_preference = 1,
  disabled_system_lexicon = 2,
  manual_candidate_order = 3,
};

// False, with `result` untouched, when the current text is not valid or the
// outcome would be too large.
bool merge_lexicon_resource_contents(LexiconResource resource, UserDictKind kind,
                                     std::string_view current, std::string_view restored,
                                     UserDataMergeResult* result);

// The same into the store's own file: nothing is written, and `result` stays as it is, unless
// `accept` takes the merged text.
bool merge_lexicon_file(LexiconResource resource, UserDictKind kind, const std::string& path,
                        std::string_view current, std::string_view restored,
                        const std::function<bool(const std::string&)>& accept,
                        UserDataMergeResult* result);

}  // namespace mivora
