#pragma once

// Which entries of a page are welcome in front, and which belong behind the rest.

#include <cstddef>
#include <functional>
#include <string>
#include <vector>

#include "engine/candidates/candidate.h"

namespace mivora {

using SelectionAction = decltype(CandidateEntry::action);

// Whether choosing either does the same.
bool same_selection_action(const SelectionAction& a, const SelectionAction& b);

// Whether choosing the entry turns exactly the typed input into text.
bool selects_whole_input(const CandidateEntry& entry, size_t input_length);

// A word that has more syllables than were typed, for at least `length` typed bytes.
bool is_extension_word(const CandidateEntry& entry, size_t length);

// A character that few readers know and that the user never chose.
bool is_rare_entry(const CandidateEntry& entry);

// Takes out the entries that belong behind all others: extension words, of which
// three may stay counting the `kept` ones of former pages, and rare characters.
// Entries for which `keep` answers true stay.
std::vector<CandidateEntry> take_trailing_entries(
    std::vector<CandidateEntry>& entries, size_t length, int kept,
    const std::function<bool(const CandidateEntry&)>& keep = {});

// The reading of the page's first candidate for the whole input, as models know it:
// "ni'hao".
std::string model_pinyin(const std::string& input, const std::vector<CandidateEntry>& entries);

// Leaves at most five composed sentences for the whole input in front, and three of
// one reading; the others go behind the rest.
void move_extra_sentences_back(const std::string& input, std::vector<CandidateEntry>& entries);

}  // namespace mivora
