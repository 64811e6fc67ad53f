#pragma once

// The codes that type one syllable in one shuangpin layout: explicit codes first,
// else the key of the initial with each key of the final, else the layout's rule
// for syllables without an initial.

#include <array>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "engine/schemes/scheme_manifest.h"

namespace mivora {

// Of pinyin, the longer ones first, so that "zhang" begins with zh.
inline constexpr std::array<std::string_view, 23> kStandardInitials = {
    "zh", "ch", "sh", "b", "p", "m", "f", "d", "t", "n", "l", "g",
    "k",  "h",  "j",  "q", "x", "r", "z", "c", "s", "y", "w"};

// An initial, its final, and the final typed in its place: ("j", "u", "v").
using FinalAlias = std::array<std::string, 3>;

struct Encoded {
  std::vector<std::string> codes;
  std::vector<FinalAlias> parts;  // of each code the alias that made it, or empty texts
};

class Encoder {
 public:
  // Both must outlive the encoder. `excluded` holds default aliases to do without.
  Encoder(const ShuangpinSpec& spec, const std::set<FinalAlias>& excluded);

  // The sets, when given, collect the initials and finals that made a code.
  Encoded encode(const std::string& syllable, std::set<std::string>* used_initials = nullptr,
                 std::set<std::string>* used_finals = nullptr) const;

  // Appends the codes of a syllable without an initial.
  void zero_initial(const std::string& syllable, ZeroInitialMode mode, Encoded* out) const;

  // Empty when there is none.
  std::string initial_of(std::string_view spelling) const;

  const std::map<std::string, char>& initials() const { return initials_; }
  const std::map<std::string, std::vector<char>>& finals() const { return finals_; }

 private:
  void add(Encoded* out, std::string code, FinalAlias part = {}) const;
  std::vector<FinalAlias> final_choices(const std::string& initial, const std::string& name) const;

  const ShuangpinSpec& spec_;
  const std::set<FinalAlias>& excluded_;
  std::map<std::string, char> initials_;
  std::map<std::string, std::vector<char>> finals_;
  std::map<std::string, std::map<std::string, std::vector<std::string>>> aliases_;
  bool default_aliases_ = false;
};

bool has_standard_initial(std::string_view spelling);

}  // namespace mivora
