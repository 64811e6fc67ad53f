#pragma once

// Which segmentations of the typed letters are worth following, and whether a
// word respects the apostrophes that the user typed.

#include <string>
#include <string_view>
#include <vector>

#include "engine/candidates/candidate.h"
#include "engine/spelling/syllabifier.h"

namespace mivora {

class Dict;

namespace pinyin_internal {

// Whether the letters are the whole syllable. ü may be typed v, or u after l and n.
bool spelled_exactly(std::string_view typed, std::string_view syllable);

// The spans add up to the whole input. Paths without details never do.
bool path_consumes_entire_input(const std::string& input, const SegmentedPath& path);
bool path_has_letter_unit(const SegmentedPath& path);

// Whole syllables only, two or more. The normal form also compares the letters.
bool is_normal_composition_path(const std::string& input, const SegmentedPath& path);
bool is_complete_normal_path(const std::string& input, const SegmentedPath& path);

// "ggg", "nihaoxx": ends in a run of the same initial.
bool is_repeated_short_code_path(const std::string& input, const SegmentedPath& path);

// Whether every typed apostrophe falls between two syllables of "ni:hao".
bool respects_separators(const std::string& input, const std::string& reading);
void keep_separator_matches(const std::string& input, std::vector<Candidate>* candidates);

// Letters by themselves stay only where a word needs them, as in "t:xu" for T恤;
// then the paths that read less of the input go too.
void keep_letter_word_readings(const Dict& dict, std::vector<SegmentedPath>* paths);

}  // namespace pinyin_internal
}  // namespace mivora
