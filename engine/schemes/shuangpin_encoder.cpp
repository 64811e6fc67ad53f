/*
 * Turns a syllable into the key codes of one layout. The constructor completes the layout's tables
 * with default keys and aliases; after that encode() only reads them. It tries explicit codes
 * first, then splits off the initial and pairs its key with each key of the final, or hands a
 * syllable without an initial to zero_initial(). Every code passes through add(), which drops
 * those that cannot be used.
 */
#include "engine/schemes/shuangpin_encoder.h"

#include <algorithm>

#include "engine/schemes/fuzzy_aliases.h"

namespace mivora {
// Looks at the spelling alone, whereas initial_of() also asks that the layout has a key for the
// initial.
bool has_standard_initial(std::string_view spelling) {
  return std::any_of(std::begin(kStandardInitials), std::end(kStandardInitials),
                     [&](std::string_view initial) { return spelling.starts_with(initial); });
}

Encoder::Encoder(const ShuangpinSpec& spec, const std::set<FinalAlias>& excluded)
    : spec_(spec), excluded_(excluded), finals_(spec.finals) {
  auto on_keyboard = [&](char key) { return spec.alphabet.find(key) != std::string::npos; };
  if (spec.has_finals) {
    for (const char vowel : std::string_view("aeiouv")) {
      // A vowel types itself unless the layout gave it keys, since try_emplace leaves existing
      // entries alone. The arguments 1 and vowel build a list of one key.
      if (on_keyboard(vowel)) finals_.try_emplace(std::string(1, vowel), 1, vowel);
    }
    // The ü finals borrow the keys of their u forms, not the other way round, and only where the
    // layout has none for them.
    static constexpr const char* kSameKeys[][2] = {{"van", "uan"}, {"vn", "un"}, {"ve", "ue"}};
    for (const auto& [name, other] : kSameKeys) {
      const auto found = finals_.find(other);
      if (found != finals_.end()) finals_.try_emplace(name, found->second);
    }
    for (const std::string_view name : kStandardInitials) {
      const std::string initial(name);
      const auto given = spec.initials.find(initial);
      if (given != spec.initials.end()) {
        initials_[initial] = given->second;
      } else if (initial.size() == 1 && on_keyboard(initial[0])) {
        // Single letters type themselves, but zh, ch and sh need a given key. Without one for zh,
        // initial_of("zhang") answers z and leaves hang as the final.
        initials_[initial] = initial[0];
      }
    }
  }
  // A layout's own aliases replace the default ones entirely; the two are not merged.
  if (spec.has_final_aliases) {
    aliases_ = spec.final_aliases_by_initial;
  } else {
    // After these the u is an ü.
    default_aliases_ = true;
    for (const char* initial : {"j", "q", "x", "y"}) {
      aliases_[initial] = {{"u", {"u", "v"}}, {"uan", {"van"}}, {"ue", {"ve"}}, {"un", {"vn"}}};
    }
  }
}

std::string Encoder::initial_of(std::string_view spelling) const {
  for (const std::string_view name : kStandardInitials) {
    if (spelling.starts_with(name) && initials_.contains(std::string(name))) {
      return std::string(name);
    }
  }
  return {};
}

// Unusable codes and repeats are dropped silently. Both lists grow together, so parts[i] belongs
// to codes[i], and a repeated code keeps the part of its first maker.
void Encoder::add(Encoded* out, std::string code, FinalAlias part) const {
  if (code.empty() || code.size() > 2 || code[0] == ';') return;
  if (code.find_first_not_of(spec_.alphabet) != std::string::npos) return;
  if (std::find(out->codes.begin(), out->codes.end(), code) != out->codes.end()) return;
  out->codes.push_back(std::move(code));
  out->parts.push_back(std::move(part));
}

// The finals to type for this one, each with the alias that it is.
std::vector<FinalAlias> Encoder::final_choices(const std::string& initial,
                                               const std::string& name) const {
  std::vector<FinalAlias> choices;
  const auto finals = aliases_.find(initial);
  if (finals != aliases_.end()) {
    const auto aliases = finals->second.find(name);
    if (aliases != finals->second.end()) {
      for (const std::string& alias : aliases->second) {
        FinalAlias choice{initial, name, alias};
        // Default aliases give way when excluded or without keys. The layout's own are kept here,
        // and encode() skips those that have no keys.
        if (default_aliases_ && (excluded_.contains(choice) || !finals_.contains(alias))) continue;
        choices.push_back(std::move(choice));
      }
    }
  }
  // With nothing to stand in for it, the final is typed as itself. When aliases do remain, the
  // final counts only if it is among them, as u is after j.
  if (choices.empty()) choices.push_back({initial, name, name});
  return choices;
}

Encoded Encoder::encode(const std::string& syllable, std::set<std::string>* used_initials,
                        std::set<std::string>* used_finals) const {
  Encoded out;
  if (is_ignored_syllable(syllable)) return out;
  // An explicit entry ends the search even if add() refuses all its codes, so the rules below
  // never add to it.
  for (const auto* explicit_codes : {&spec_.syllables, &spec_.zero_initials}) {
    const auto found = explicit_codes->find(syllable);
    if (found == explicit_codes->end()) continue;
    for (const std::string& code : found->second) add(&out, code);
    return out;
  }
  if (!spec_.has_finals) return out;

  const std::string initial = initial_of(syllable);
  if (initial.empty()) {
    zero_initial(syllable, spec_.zero_mode, &out);
    // The second rule appends to the codes of the first; add() drops what both produce.
    if (spec_.has_also) zero_initial(syllable, spec_.also_mode, &out);
    if (spec_.keep_literal && syllable.size() == 2) add(&out, syllable);
    if (used_finals && !out.codes.empty() && finals_.contains(syllable)) {
      used_finals->insert(syllable);
    }
    return out;
  }
  const std::string name = syllable.substr(initial.size());
  // A bare initial such as "b" has no final to pair with and gets no code.
  if (name.empty()) return out;
  // at() finds the key because initial_of() returns only names held in initials_.
  const char key = initials_.at(initial);
  for (const FinalAlias& choice : final_choices(initial, name)) {
    const auto keys = finals_.find(choice[2]);
    if (keys == finals_.end()) continue;
    if (used_initials) used_initials->insert(initial);
    if (used_finals) used_finals->insert(choice[2]);
    for (const char final_key : keys->second) {
      add(&out, {key, final_key}, choice[2] == name ? FinalAlias{} : choice);
    }
  }
  return out;
}

void Encoder::zero_initial(const std::string& syllable, ZeroInitialMode mode, Encoded* out) const {
  if (mode == ZeroInitialMode::explicit_codes || syllable.empty()) return;
  // A first byte from 0x80 up belongs to a multi-byte UTF-8 character, so it cannot serve as a
  // key.
  if (static_cast<unsigned char>(syllable[0]) >= 0x80) return;
  const bool fixed = mode == ZeroInitialMode::fixed_key;
  const char lead = fixed ? spec_.zero_key : syllable[0];
  if (lead == 0) return;
  const auto keys = finals_.find(syllable);

  if (mode == ZeroInitialMode::double_first && syllable.size() == 1) {
    add(out, syllable + syllable);
    return;
  }
  // er is typed as it stands only when it has no final key and the lead is not fixed. Other
  // two-letter syllables are under double_first, where they come before the final's keys: ai gives
  // "ai", then "al" if ai is on l.
  const bool literal = syllable == "er"
                           ? !fixed && keys == finals_.end()
                           : mode == ZeroInitialMode::double_first && syllable.size() == 2;
  if (literal) add(out, syllable);
  if (keys == finals_.end()) return;
  for (const char key : keys->second) add(out, {lead, key});
}

}  // namespace mivora
