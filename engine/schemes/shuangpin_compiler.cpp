/*
 * Turns a shuangpin layout and a syllabary into a serialized table from key codes to syllables,
 * with a description of the layout and warnings about it. Syllables are first encoded into a
 * shared map, which the search for missing codes may amend; the checks for crowding and collisions
 * then read it. Exact, single-letter and fuzzy spellings are merged by code and written out, and
 * only then is the layout described. An error ends the run at the next check of the count, while
 * warnings let it go on. The steps depend on this order.
 */
#include "engine/schemes/shuangpin_compiler.h"

#include <algorithm>
#include <bit>
#include <set>

#include "engine/schemes/fuzzy_aliases.h"
#include "engine/schemes/shuangpin_encoder.h"
#include "engine/schemes/spellings_trie.h"
#include "engine/spelling/spellings_index.h"
#include "engine/spelling/syllabifier.h"

namespace mivora {
namespace {

using Strings = std::vector<std::string>;
using Owners = std::map<std::string, std::set<std::string>>;  // of each code

// An exact spelling has weight 0, the logarithm of 1, so this stands for half of that.
constexpr double kSecondChoice = -0.6931471805599453;  // -ln 2
constexpr int kMaxEncodingPasses = 64;
// Serves both as the largest number of spellings one code may have and as the number shown for a
// code in messages.
constexpr size_t kMaxOwners = 8;
constexpr size_t kMaxImportedCollisions = 20;
// The share of syllables that must have a code before an imported layout may lack the rest.
constexpr double kMinImportedCoverage = 0.95;
constexpr size_t kMaxSpellingsPerCode = 255;
// All letters but a, e and o, which pass check_names only if the syllabary has them.
constexpr char kLetters[] = "bcdfghijklmnpqrstuvwxyz";

// Lists at most `limit` entries and then the full size: 25 entries with the default limit give 20
// and " … (25)". A list of exactly 20 is shown whole, because the limit is tested only when a
// further entry comes.
template <typename List>
std::string join(const List& list, size_t limit = 20, std::string_view separator = ", ") {
  std::string text;
  size_t taken = 0;
  for (const std::string& entry : list) {
    if (taken == limit) return text + " … (" + std::to_string(list.size()) + ")";
    if (taken++ > 0) text += separator;
    text += entry;
  }
  return text;
}

// Makes one entry for each code, such as "aa=a/ba".
Strings describe(const Owners& owners) {
  Strings entries;
  for (const auto& [code, syllables] : owners) {
    entries.push_back(code + "=" + join(syllables, kMaxOwners, "/"));
  }
  return entries;
}

// "lue" and "lve" are one syllable, and so are the ways to write an ü after j, q,
// x and y.
std::string normalized(const std::string& spelling) {
  if (spelling == "lue") return "lve";
  if (spelling == "nue") return "nve";
  // "juan" becomes "jvan" and "que" becomes "qve", but "lu" stays, as l is followed by either
  // vowel. The inner parentheses on the return line matter: a char added straight to the literal
  // "v" would be pointer arithmetic.
  const bool hidden_v = spelling.size() >= 2 && spelling[1] == 'u' &&
                        std::string_view("jqxy").find(spelling[0]) != std::string_view::npos;
  return hidden_v ? spelling[0] + ("v" + spelling.substr(2)) : spelling;
}

// Works in both directions, unlike normalized(), and gives an empty string for a syllable other
// than these four.
std::string twin_of(const std::string& syllable) {
  if (syllable == "lve" || syllable == "nve") return {syllable[0], 'u', 'e'};
  if (syllable == "lue" || syllable == "nue") return {syllable[0], 'v', 'e'};
  return {};
}

// What one code can stand for. The flags are those of the fuzzy group that led to it and are 0 for
// exact spellings and single letters.
struct Spelling {
  std::string text;
  int32_t kind;
  double weight;
  uint16_t flags;
};

// Collects the spellings of each code and holds every text at most once under a code. Without
// sorting, the order of insertion is the order in which the records are written.
class Script {
 public:
  void merge(const std::string& code, int32_t kind, double weight, const std::string& text,
             uint16_t flags) {
    // Creates the entry if the code is new, so merging is the only step needed to add a code.
    std::vector<Spelling>& spellings = codes[code];
    const auto known = std::find_if(spellings.begin(), spellings.end(),
                                    [&](const Spelling& other) { return other.text == text; });
    if (known == spellings.end()) {
      spellings.push_back({text, kind, weight, flags});
      return;
    }
    // This must come before the kind is lowered below, since it compares with the old one. Flags
    // are replaced and not combined: at equal kind, one group's flag wins over a set of two, and
    // on a tie the first stays.
    if (kind < known->kind ||
        (kind == known->kind && std::popcount(flags) < std::popcount(known->flags))) {
      known->flags = flags;
    }
    known->kind = std::min(known->kind, kind);
    known->weight = std::max(known->weight, weight);
  }

  std::map<std::string, std::vector<Spelling>> codes;
};

// Does the work of one compilation and is run once. It holds references to the spec, the options
// and both outputs, which must therefore outlive it.
class Compiler {
 public:
  Compiler(const ShuangpinSpec& spec, const Strings& syllabary,
           const ShuangpinCompileOptions& options, ShuangpinCompiled& compiled,
           SchemeReport& report)
      : spec_(spec),
        options_(options),
        compiled_(compiled),
        report_(report),
        errors_before_(report.error_count) {
    // Entries that are letter units go to a set of their own, because they get a code without
    // being encoded. Duplicates vanish in the sets.
    for (const std::string& entry : syllabary) {
      (is_letter_unit(entry) ? letters_ : syllables_).insert(entry);
    }
  }

  void run() {
    if (spec_.alphabet.empty()) {
      report_.error("scheme.err_field", {"/shuangpin/alphabet", "missing"});
      return;
    }
    check_names();
    if (failed()) return;
    encode_syllables();
    // Built only now, because excluded_ is final after the encoding passes. The steps below share
    // this encoder, so fuzzy spellings follow the same aliases as the syllables.
    const Encoder encoder(spec_, excluded_);
    find_missing(encoder);
    // An error from find_missing does not stop the run here, so missing and colliding codes can be
    // reported together; failed() below ends it.
    if (!check_crowded_codes(encoder)) return;
    check_collisions();
    if (failed()) return;

    // Encodes once more and ignores the codes, just to learn which initials and finals the final
    // set of aliases makes use of.
    std::set<std::string> used_initials, used_finals;
    for (const auto& [syllable, encoded] : encodings_) {
      encoder.encode(syllable, &used_initials, &used_finals);
    }
    add_exact_codes();
    add_fuzzy_codes(encoder);
    warn_split_aliases();
    // A failed write has cleared the result, so nothing may be filled in after it.
    if (!write_spellings()) return;
    describe_layout(encoder);
    warn_unused(used_initials, used_finals);
    warn_uv(encoder);
    check_example();
  }

 private:
  // The report may already hold errors of earlier checks, so only those added since construction
  // count.
  bool failed() const { return report_.error_count != errors_before_; }

  template <typename List>
  void warn_if_any(const char* code, const List& list) {
    if (!list.empty()) report_.warning(code, {join(list)});
  }

  void check_names();
  void encode_syllables();
  Owners unexpected_collisions() const;
  bool expected(const std::string& code, const std::set<std::string>& owners) const;
  void find_missing(const Encoder& encoder);
  bool check_crowded_codes(const Encoder& encoder);
  void check_collisions();
  void add_exact_codes();
  void add_fuzzy_codes(const Encoder& encoder);
  void warn_split_aliases();
  bool write_spellings();
  void describe_layout(const Encoder& encoder);
  void warn_unused(const std::set<std::string>& initials, const std::set<std::string>& finals);
  void warn_uv(const Encoder& encoder);
  void check_example();

  // Calls `visit` with each syllable, the spelling that a fuzzy rule makes of it,
  // and the rule's group.
  template <typename Visit>
  void for_each_alias(Visit visit) const {
    // The same alias can come from several syllables or groups, so visitors must bear repeats;
    // they do so with sets, maps and merge(). A rule that gives nothing or leaves the syllable
    // unchanged is passed over.
    for (const FuzzyGroup& group : kFuzzyGroups) {
      for (const std::string& syllable : syllables_) {
        for (const FuzzyRule& rule : group.rules) {
          const std::string alias = apply_rule(rule, syllable);
          if (!alias.empty() && alias != syllable) visit(syllable, alias, group.flag);
        }
      }
    }
  }

  const ShuangpinSpec& spec_;
  const ShuangpinCompileOptions& options_;
  ShuangpinCompiled& compiled_;
  SchemeReport& report_;
  const size_t errors_before_;
  std::set<std::string> syllables_;
  std::set<std::string> letters_;  // that stand for themselves
  // Grows from pass to pass in encode_syllables and is handed to each new encoder.
  std::set<FinalAlias> excluded_;
  // Holds every syllable that is not ignored, with an empty list of codes if the layout cannot
  // type it.
  std::map<std::string, Encoded> encodings_;
  Script script_;
};

void Compiler::check_names() {
  // A layout may name more than the syllabary has: single letters, spellings that arise only from
  // fuzzy rules, and the other way to write lüe and nüe, such as "lue" where the syllabary has
  // "lve".
  std::set<std::string> known = syllables_;
  for (const char letter : std::string_view(kLetters)) known.insert(std::string(1, letter));
  for (std::string& spelling : fuzzy_only_spellings({syllables_.begin(), syllables_.end()})) {
    known.insert(std::move(spelling));
  }
  for (const std::string& syllable : syllables_) {
    const std::string twin = twin_of(syllable);
    if (!twin.empty()) known.insert(twin);
  }
  // Goes on after an unknown name, so one run reports them all; run() stops afterwards.
  auto check = [&](const std::string& name, const std::string& path, const char* message) {
    if (!known.contains(name)) {
      report_.error("scheme.err_field", {"/shuangpin/" + path + "/" + name, message});
    }
  };
  constexpr char kNoSpelling[] = "not a syllable or a fuzzy spelling of one";
  for (const auto& [name, codes] : spec_.syllables) check(name, "syllables", kNoSpelling);
  for (const auto& [name, codes] : spec_.zero_initials) check(name, "zero_initials", kNoSpelling);
  for (const auto& [code, names] : spec_.expected_collisions) {
    for (const std::string& name : names) {
      check(name, "expected_collisions/" + code, "not a syllable");
    }
  }
}

// Default aliases of finals that make codes collide are dropped, one pass after
// the other.
void Compiler::encode_syllables() {
  for (int pass = 0; pass < kMaxEncodingPasses; ++pass) {
    // Every pass encodes afresh with the aliases dropped so far, since a code once made by an
    // alias must disappear from the map.
    const Encoder encoder(spec_, excluded_);
    encodings_.clear();
    for (const std::string& syllable : syllables_) {
      if (!is_ignored_syllable(syllable)) encodings_[syllable] = encoder.encode(syllable);
    }
    // Aliases that the layout gives itself are not dropped. Their collisions are left for
    // check_collisions to report.
    if (spec_.has_final_aliases) break;
    const size_t known = excluded_.size();
    for (const auto& [code, owners] : unexpected_collisions()) {
      for (const std::string& syllable : owners) {
        const Encoded& encoded = encodings_[syllable];
        for (size_t i = 0; i < encoded.codes.size(); ++i) {
          // codes and parts run in parallel. An empty first part marks a code that has no alias to
          // drop, so a collision between two such codes remains.
          if (encoded.codes[i] == code && !encoded.parts[i][0].empty()) {
            excluded_.insert(encoded.parts[i]);
          }
        }
      }
    }
    // Nothing new was dropped, so the map already agrees with excluded_ and another pass would
    // change nothing.
    if (excluded_.size() == known) break;
  }
  for (const auto& [initial, name, alias] : excluded_) {
    compiled_.dropped_aliases.push_back(initial + ":" + name + ">" + alias);
  }
  warn_if_any("scheme.warn_uv_dropped", compiled_.dropped_aliases);
}

bool Compiler::expected(const std::string& code, const std::set<std::string>& owners) const {
  // Spellings of one syllable do not collide: "ju" and "jv" both normalize to "jv". A code with
  // one owner passes here too, so the unexpected ones have at least two.
  const bool one_syllable = std::all_of(owners.begin(), owners.end(), [&](const auto& owner) {
    return normalized(owner) == normalized(*owners.begin());
  });
  if (one_syllable) return true;
  const auto listed = spec_.expected_collisions.find(code);
  // Every owner must be listed. One more syllable on the code makes the whole collision
  // unexpected, while a listed syllable that is absent does no harm.
  return listed != spec_.expected_collisions.end() &&
         std::all_of(owners.begin(), owners.end(), [&](const std::string& owner) {
           return std::find(listed->second.begin(), listed->second.end(), owner) !=
                  listed->second.end();
         });
}

Owners Compiler::unexpected_collisions() const {
  Owners owners;
  for (const auto& [syllable, encoded] : encodings_) {
    for (const std::string& code : encoded.codes) owners[code].insert(syllable);
  }
  std::erase_if(owners, [&](const auto& entry) { return expected(entry.first, entry.second); });
  return owners;
}

// Looks for syllables without a code. A built-in layout must type all of them; an imported one
// with finals may get a substitute code or lack a few. It changes the map itself, so substitutes
// take part in the later collision checks.
void Compiler::find_missing(const Encoder& encoder) {
  const bool imported = options_.origin == SchemeOrigin::imported;
  Strings missing, rescued;
  for (auto& [syllable, encoded] : encodings_) {
    if (!encoded.codes.empty()) continue;
    // Only syllables without a standard initial can be rescued, because the substitute is one of
    // the zero-initial modes: the layout's single key if it has one, otherwise the doubled first
    // letter.
    if (imported && spec_.has_finals && !has_standard_initial(syllable)) {
      Encoded fallback;
      encoder.zero_initial(
          syllable, spec_.zero_key ? ZeroInitialMode::fixed_key : ZeroInitialMode::double_first,
          &fallback);
      if (!fallback.codes.empty()) {
        encoded = std::move(fallback);
        compiled_.zero_initial_fallbacks.push_back(syllable);
        rescued.push_back(syllable + "=" + encoded.codes[0]);
        continue;
      }
    }
    missing.push_back(syllable);
  }
  const double all = static_cast<double>(encodings_.size());
  // Of 400 syllables, 20 may be missing, as 0.95 * 400 = 380 is not above 380; with 21 the test
  // fails. Rescued syllables do not count as missing.
  const bool few = imported && spec_.has_finals && !encodings_.empty() &&
                   kMinImportedCoverage * all <= all - static_cast<double>(missing.size());
  if (!missing.empty() && !few) {
    report_.error("scheme.err_missing", {std::to_string(missing.size()), join(missing)});
    return;
  }
  // The warning covers both groups: rescued syllables come first with their new code, such as
  // "a=aa", then those that stay without one.
  rescued.insert(rescued.end(), missing.begin(), missing.end());
  if (!rescued.empty()) {
    report_.warning("scheme.warn_missing", {std::to_string(rescued.size()), join(rescued)});
  }
}

// Limits how many spellings share a code. Fuzzy spellings count as well, and so do collisions the
// layout declares as expected, unlike in check_collisions.
bool Compiler::check_crowded_codes(const Encoder& encoder) {
  Owners owners;
  for (const auto& [syllable, encoded] : encodings_) {
    for (const std::string& code : encoded.codes) owners[code].insert(syllable);
  }
  for_each_alias([&](const std::string&, const std::string& alias, uint16_t) {
    // An alias that is itself a syllable was counted in the loop above.
    if (syllables_.contains(alias)) return;
    for (const std::string& code : encoder.encode(alias).codes) owners[code].insert(alias);
  });
  std::erase_if(owners, [](const auto& entry) { return entry.second.size() <= kMaxOwners; });
  if (owners.empty()) return true;
  report_.error("scheme.err_collision", {std::to_string(owners.size()), join(describe(owners))});
  return false;
}

void Compiler::check_collisions() {
  const Strings entries = describe(unexpected_collisions());
  if (entries.empty()) return;
  // An imported layout may have up to 20 unexpected collisions, and the codes then keep all their
  // syllables. The 21st makes it an error, as the first does for a built-in layout.
  if (options_.origin == SchemeOrigin::imported && entries.size() <= kMaxImportedCollisions) {
    report_.warning("scheme.warn_collision", {join(entries)});
  } else {
    report_.error("scheme.err_collision", {std::to_string(entries.size()), join(entries)});
  }
}

void Compiler::add_exact_codes() {
  for (const auto& [syllable, encoded] : encodings_) {
    for (const std::string& code : encoded.codes) {
      script_.merge(code, kExactSpelling, 0, syllable, 0);
    }
  }
  // A letter unit is its own code, but with the partial kind and the lower weight, so it does not
  // count as an exact spelling.
  for (const std::string& letter : letters_) {
    script_.merge(letter, kPartialSpelling, kSecondChoice, letter, 0);
  }
}

// The keys of a confusable spelling stand for the syllable that was meant.
void Compiler::add_fuzzy_codes(const Encoder& encoder) {
  std::set<std::string> without_codes;
  for_each_alias([&](const std::string& syllable, const std::string& alias, uint16_t flag) {
    // The map comes first because it may hold a substitute code from find_missing that the encoder
    // alone would not give.
    const auto known = encodings_.find(alias);
    const Strings codes =
        known != encodings_.end() ? known->second.codes : encoder.encode(alias).codes;
    if (codes.empty()) {
      if (!is_ignored_syllable(alias)) without_codes.insert(alias);
      return;
    }
    // Only aliases outside the syllabary are recorded here; the codes of real syllables go to
    // syllable_codes.
    if (!syllables_.contains(alias)) compiled_.fuzzy_codes[alias] = codes;
    for (const std::string& code : codes) {
      // The meant syllable is entered under the alias's code: if a rule makes "zang" of "zhang",
      // the keys of "zang" also offer "zhang".
      script_.merge(code, kFuzzySpelling, kSecondChoice, syllable, flag);
    }
  });
  warn_if_any("scheme.warn_fuzzy_partial", without_codes);
}

// Where a syllable has a code of its own, its alias is still typed by the rules.
void Compiler::warn_split_aliases() {
  if (!spec_.has_finals) return;
  Strings split;
  for (const auto& [syllable, codes] : spec_.syllables) {
    if (!syllables_.contains(syllable)) continue;
    for (const FuzzyAlias& alias : fuzzy_aliases_of(syllable)) {
      // An alias that is a syllable or has listed codes of its own does not depend on the rules
      // for its keys.
      if (syllables_.contains(alias.spelling) || spec_.syllables.contains(alias.spelling)) continue;
      split.push_back(syllable + ">" + alias.spelling);
    }
  }
  warn_if_any("scheme.warn_fuzzy_alias_split", split);
}

// Flattens the merged codes into records and serializes them. Codes with too many spellings are
// collected first, so that one error names them, up to the limit of join().
bool Compiler::write_spellings() {
  std::vector<SpellingRecord> records;
  Strings overfull;
  for (auto& [code, spellings] : script_.codes) {
    // Sorting by text makes the order independent of the order of merging. Otherwise exact
    // spellings come first, then letters, then fuzzy ones, as they were added.
    if (options_.order == SpellingOrder::by_syllable) {
      std::stable_sort(spellings.begin(), spellings.end(), [](const auto& a, const auto& b) {
        return a.text != b.text ? a.text < b.text : a.kind < b.kind;
      });
    }
    for (const Spelling& spelling : spellings) {
      records.push_back({code, spelling.text, spelling.kind, spelling.flags,
                         static_cast<float>(spelling.weight)});
    }
    if (spellings.size() > kMaxSpellingsPerCode) {
      overfull.push_back(code + " (" + std::to_string(spellings.size()) + ")");
    }
  }
  if (!overfull.empty()) {
    report_.error("scheme.err_too_big", {"spellings on one code: " + join(overfull),
                                         std::to_string(kMaxSpellingsPerCode)});
  } else {
    compiled_.spellings = serialize_spellings_trie(records);
    // An empty result is taken to mean that the records do not fit the format.
    if (!compiled_.spellings.empty()) {
      compiled_.spelling_count = records.size();
      return true;
    }
    report_.error("scheme.err_too_big",
                  {std::to_string(records.size()) + " spellings", "the file format"});
  }
  // Either failure discards everything gathered so far, including the dropped aliases, so no
  // half-filled result is left.
  compiled_ = {};
  return false;
}

void Compiler::describe_layout(const Encoder& encoder) {
  std::set<std::string> single_keys;
  for (const auto& [syllable, encoded] : encodings_) {
    // An imported layout may still have syllables without codes. Skipping them keeps every list in
    // syllable_codes non-empty, which the lookup of "ri" below relies on.
    if (encoded.codes.empty()) continue;
    compiled_.syllable_codes[syllable] = encoded.codes;
    for (const std::string& code : encoded.codes) {
      if (code.size() == 1) single_keys.insert(code);
    }
  }
  compiled_.uses_semicolon = spec_.alphabet.find(';') != std::string::npos;
  compiled_.single_key_codes = {single_keys.begin(), single_keys.end()};
  warn_if_any("scheme.warn_single_key", single_keys);

  // The encoder's key for r is taken before the one in the spec, because the second round only
  // fills a key that is still 0. If neither has one, the first key of "ri" serves.
  for (const auto* initials : {&encoder.initials(), &spec_.initials}) {
    const auto found = initials->find("r");
    if (compiled_.erhua_key == 0 && found != initials->end()) compiled_.erhua_key = found->second;
  }
  const auto ri = compiled_.syllable_codes.find("ri");
  if (compiled_.erhua_key == 0 && ri != compiled_.syllable_codes.end()) {
    compiled_.erhua_key = ri->second[0][0];
  }
  if (compiled_.erhua_key != 'r') {
    // The count is a bool, so the argument is the key itself, or an empty string when no key was
    // found.
    report_.warning("scheme.warn_erhua",
                    {std::string(compiled_.erhua_key != 0, compiled_.erhua_key)});
  }
}

void Compiler::warn_unused(const std::set<std::string>& initials,
                           const std::set<std::string>& finals) {
  Strings unused;
  for (const auto& [initial, key] : spec_.initials) {
    if (!initials.contains(initial)) unused.push_back("initials." + initial);
  }
  for (const auto& [name, keys] : spec_.finals) {
    if (!finals.contains(name)) unused.push_back("finals." + name);
  }
  // Compared with the syllabary alone, so an entry for a spelling known only through fuzzy rules
  // is listed too.
  for (const auto& [syllable, codes] : spec_.zero_initials) {
    if (!syllables_.contains(syllable)) unused.push_back("zero_initials." + syllable);
  }
  if (!unused.empty()) {
    report_.warning("scheme.warn_unused", {std::to_string(unused.size()), join(unused)});
  }
}

// "juan" may be typed as j + uan or as j + üan. Does a layout with aliases of its
// own take both?
void Compiler::warn_uv(const Encoder& encoder) {
  if (spec_.final_aliases_by_initial.empty() || !spec_.has_finals) return;
  Strings one_way;
  for (const std::string& syllable : syllables_) {
    const std::string initial = encoder.initial_of(syllable);
    if (initial.size() != 1 || std::string_view("jqxy").find(initial) == std::string_view::npos) {
      continue;
    }
    // Only syllables written with u can be read both ways, and only if the layout has keys for
    // both finals; for "juan" these are "uan" and "van".
    if (syllable.substr(1, 1) != "u") continue;
    const auto with_u = encoder.finals().find(syllable.substr(1));
    const auto with_v = encoder.finals().find("v" + syllable.substr(2));
    if (with_u == encoder.finals().end() || with_v == encoder.finals().end()) continue;
    // With the same keys, both ways give the same codes.
    if (with_u->second == with_v->second) continue;
    const Strings& codes = encodings_[syllable].codes;
    const char key = encoder.initials().at(initial);
    for (const auto& [name, keys] : {*with_u, *with_v}) {
      // Tries the first key of each final. With j on j, "uan" on r and "van" on t, "juan" needs
      // both "jr" and "jt"; if either is absent, the syllable is named once.
      if (std::find(codes.begin(), codes.end(), std::string{key, keys[0]}) != codes.end()) continue;
      one_way.push_back(syllable);
      break;
    }
  }
  warn_if_any("scheme.warn_uv", one_way);
}

void Compiler::check_example() {
  const std::string& keys = spec_.example_keys;
  // The keys are read in pairs, so an odd number fails at once, and an empty example passes
  // without a warning.
  bool typed = keys.size() % 2 == 0;
  for (size_t i = 0; typed && i < keys.size(); i += 2) {
    const auto found = script_.codes.find(keys.substr(i, 2));
    typed = found != script_.codes.end() &&
            std::any_of(found->second.begin(), found->second.end(), [](const Spelling& spelling) {
              return spelling.kind == static_cast<int32_t>(kExactSpelling);
            });
  }
  if (!typed) report_.warning("scheme.warn_example", {spec_.example_text, keys});
}

}  // namespace

bool compile_shuangpin(const ShuangpinSpec& spec, const std::vector<std::string>& syllabary,
                       const ShuangpinCompileOptions& options, ShuangpinCompiled* compiled,
                       SchemeReport* report) {
  *compiled = {};
  // The report may arrive with errors from earlier checks, so success means that none were added
  // here. After a failure the result may still be partly filled, for example with dropped aliases,
  // and must not be used.
  const size_t errors_before = report->error_count;
  Compiler(spec, syllabary, options, *compiled, *report).run();
  return report->error_count == errors_before;
}

}  // namespace mivora
