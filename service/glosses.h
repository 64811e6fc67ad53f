#pragma once

// Translations beside candidates, for people who learn a language.

#include <string>
#include <string_view>

namespace mivora {

struct Candidate;
struct Config;

// The settings name a language that candidates are translated into.
bool glosses_wanted(const Config& config);

// The language of a candidate's translation, or "".
const std::string& gloss_target(const Config& config, const Candidate& candidate);

// A list of translations as `decode_candidate_gloss` reads it, or "". There is no
// glossary and no translator yet, so it is always empty.
std::string shown_gloss(const Config& config, const Candidate& candidate);

// The first translation without its label, or "".
std::string first_translation(const Config& config, const Candidate& candidate);

}  // namespace mivora
