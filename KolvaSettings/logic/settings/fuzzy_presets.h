#pragma once

// Fuzzy pinyin: which similar sounds count as one. The user takes the habit of a
// region, a set of their own with a name, or ticks single groups.

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "KolvaSettings/logic/state/json_value.h"

namespace kolva::settings {

using FuzzyGroups = std::vector<std::string>;  // "z_zh"

// In their fixed order, without strangers and repetitions.
FuzzyGroups canonicalGroups(const FuzzyGroups& groups);

struct FuzzyChoice {
  enum class Case { region, preset, custom };
  Case kind = Case::custom;
  int region = 0;      // index into FuzzyRules::regions()
  std::string preset;  // its name

  static FuzzyChoice ofRegion(int index) { return {Case::region, index, {}}; }
  static FuzzyChoice ofPreset(std::string name) { return {Case::preset, 0, std::move(name)}; }
  static FuzzyChoice custom() { return {}; }
  bool operator==(const FuzzyChoice&) const = default;
};

struct FuzzyRegion {
  std::string titleKey;
  FuzzyGroups groups;
};

struct FuzzyPreset {
  std::string name;
  FuzzyGroups groups;

  FuzzyPreset() = default;
  FuzzyPreset(std::string presetName, const FuzzyGroups& presetGroups)
      : name(std::move(presetName)), groups(canonicalGroups(presetGroups)) {}
  bool operator==(const FuzzyPreset&) const = default;

  // The name as it is kept, without blanks around; absent when empty or too long.
  static std::optional<std::string> savedName(std::string_view typed);
  // Strict.
  static std::optional<FuzzyPreset> read(const JSONValue& value);
  // Lenient: skips what does not read.
  static std::vector<FuzzyPreset> list(const JSONValue& value);
  JSONValue json() const;
};
using FuzzyPresets = std::vector<FuzzyPreset>;

namespace FuzzyRules {
const std::vector<FuzzyRegion>& regions();

// Absent for custom, and for a region or preset that is not there.
std::optional<FuzzyGroups> groups(const FuzzyChoice& of, const FuzzyPresets& presets);
FuzzyChoice choice(const FuzzyGroups& groups, const FuzzyPresets& presets);

struct SaveNote {
  std::optional<std::string> key;  // of a text
  bool canSave = false;
};
SaveNote saveNote(std::string_view name, const FuzzyGroups& groups, const FuzzyPresets& presets);
std::optional<FuzzyPresets> saving(std::string_view name, const FuzzyGroups& groups,
                                   const FuzzyPresets& presets);
JSONValue json(const FuzzyPresets& presets);
}  // namespace FuzzyRules

// What a page remembers while it is open: which of several equal choices the user
// made, and the groups they last ticked by hand.
class FuzzySelection {
 public:
  FuzzyChoice shown(const FuzzyGroups& groups, const FuzzyPresets& presets);
  // The groups to write, if any.
  std::optional<FuzzyGroups> choose(const FuzzyChoice& choice, const FuzzyGroups& groups,
                                    const FuzzyPresets& presets);
  void manual(const FuzzyGroups& groups);
  void saved(const std::string& name) { choice_ = FuzzyChoice::ofPreset(name); }
  void deleted(const FuzzyGroups& keeping) { manual(keeping); }

 private:
  std::optional<FuzzyChoice> choice_;
  FuzzyGroups custom_;
};

namespace FuzzyLayout {
const FuzzyGroups& initials();
const FuzzyGroups& finals();
std::string label(std::string_view group);  // "z = zh"
}  // namespace FuzzyLayout

}  // namespace kolva::settings
