#pragma once

// The user's files that somebody edited or that a killed program left.

#include <string>
#include <string_view>

namespace mivora {

// What an editor saved, as UTF-8 without a byte-order mark.
std::string text_from_editor(std::string bytes);

// Keeps `bytes`, the contents of a file that holds unreadable lines, beside it under
// a name with ".damaged", and names it in the problem log. Whoever reads on with the
// good lines may write `path` anew only when this is true.
bool keep_damaged_copy(const std::string& path, std::string_view bytes);

// Removes what killed programs left half written in the folder and in those directly
// in it.
void remove_half_written_files(const std::string& folder);

}  // namespace mivora
