#pragma once

// Translations beside candidates, for people who learn a language: at once what glossary
// packs and earlier translations know, later what the translator finds out.

#include <string>
#include <vector>

#include "protocols/translation.h"

namespace mivora {

struct Candidate;
struct Config;
struct SessionEntry;

// The settings name a language that candidates are translated into.
bool glosses_wanted(const Config& config);

// The language of a candidate's translation, or "".
const std::string& gloss_target(const Config& config, const Candidate& candidate);

// For one look at a session's candidates, with its lock held.
class CandidateGlosses {
 public:
  explicit CandidateGlosses(const SessionEntry& entry);

  // A list of translations as `decode_candidate_gloss` reads it, or "".
  std::string of(const Candidate& candidate);

  // The first translation without its label, or "".
  std::string first_translation(const Candidate& candidate);

  // Whether a translator could tell about candidates that `of` knew nothing of.
  bool can_ask() const { return !unknown_.empty() && may_ask_; }
  void ask();  // the translator's callback tells when it knows

 private:
  const Config& config_;
  bool translates_ = false;  // there is a translator
  bool may_ask_ = false;     // and this text field lets it know
  std::string context_;
  std::vector<mt::Item> unknown_;
};

}  // namespace mivora
