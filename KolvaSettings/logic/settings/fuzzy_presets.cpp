/*
 * Turns sets of fuzzy sound groups into something a user can pick: a region, a named preset or a
 * custom set. Groups are brought into one fixed order first, so that two sets can be compared with
 * plain equality. Presets are read from JSON either strictly or leniently, and `FuzzyRules`
 * matches and saves them without changing the list it is given. `FuzzySelection` adds memory on
 * top, because equal groups alone can't tell which of several matching choices the user made.
 */
#include "KolvaSettings/logic/settings/fuzzy_presets.h"

#include <algorithm>

#include "KolvaSettings/logic/settings/config_schema.h"
#include "formats/visible_text.h"

namespace kolva::settings {
namespace {

bool contains(const FuzzyGroups& groups, const std::string& group) {
  return std::find(groups.begin(), groups.end(), group) != groups.end();
}

// A template so that it works on const and mutable lists alike. Gives the end iterator when no
// preset has exactly this name.
template <typename Presets>
auto named(Presets& presets, const std::string& name) {
  return std::find_if(presets.begin(), presets.end(),
                      [&](const FuzzyPreset& preset) { return preset.name == name; });
}

}  // namespace

FuzzyGroups canonicalGroups(const FuzzyGroups& groups) {
  FuzzyGroups canonical;
  // Walks the schema's list instead of the input, which orders, filters and removes repetitions in
  // one go: {"f_h", "n_l", "f_h", "?"} gives {"n_l", "f_h"}.
  for (const std::string& group : ConfigSchema::fuzzyGroups()) {
    if (contains(groups, group)) canonical.push_back(group);
  }
  return canonical;
}

std::optional<std::string> FuzzyPreset::savedName(std::string_view typed) {
  constexpr std::string_view kBlanks[] = {" ", "\t", "\n", "\r", "\u3000"};
  // `exchange` hands out the flag and clears it, so the loop goes on only while the last pass
  // removed something. One pass takes at most one of each blank from each end, so two leading
  // spaces need two passes.
  for (bool trimmed = true; std::exchange(trimmed, false);) {
    for (const std::string_view blank : kBlanks) {
      if (typed.starts_with(blank)) {
        // Removes the whole blank by its length in bytes, as the ideographic space takes more than
        // one.
        typed.remove_prefix(blank.size());
        trimmed = true;
      }
      if (typed.ends_with(blank)) {
        typed.remove_suffix(blank.size());
        trimmed = true;
      }
    }
  }
  // The limit counts characters, not bytes, so 20 Chinese characters fit although they take 60
  // bytes in UTF-8.
  if (typed.empty() || mivora::utf8_length(typed) > ConfigSchema::maxFuzzyPresetNameChars)
    return {};
  return std::string(typed);
}

std::optional<FuzzyPreset> FuzzyPreset::read(const JSONValue& value) {
  const JSONValue* name = value.member("name");
  const JSONValue* groups = value.member("groups");
  if (!name || !name->stringValue() || !groups || !groups->arrayValue()) return {};
  // The name must already be in its saved form. " a" is refused because it would be kept as "a",
  // and an empty or overlong name has no saved form at all.
  if (savedName(*name->stringValue()) != *name->stringValue()) return {};
  FuzzyGroups read;
  for (const JSONValue& element : *groups->arrayValue()) {
    const std::string* group = element.stringValue();
    if (!group || contains(read, *group)) return {};
    read.push_back(*group);
  }
  FuzzyPreset preset(*name->stringValue(), read);
  // The constructor drops unknown groups. Repetitions were refused above, so a smaller count can
  // only mean an unknown group. A different order is accepted and put right.
  if (read.empty() || preset.groups.size() != read.size()) return {};
  return preset;
}

FuzzyPresets FuzzyPreset::list(const JSONValue& value) {
  FuzzyPresets presets;
  if (!value.arrayValue()) return presets;
  for (const JSONValue& element : *value.arrayValue()) {
    // Counts the presets kept so far, so skipped elements don't use up the limit.
    if (presets.size() >= ConfigSchema::maxFuzzyPresets) break;
    auto preset = read(element);
    // Of several presets with one name the first is kept.
    if (preset && named(presets, preset->name) == presets.end()) presets.push_back(*preset);
  }
  return presets;
}

JSONValue FuzzyPreset::json() const {
  return JSONValue::Object{{"name", name}, {"groups", JSONValue::strings(groups)}};
}

namespace FuzzyRules {

// A region is referred to by its position here. Each list must be in canonical order, because
// `choice` compares it with canonical groups; in another order the region would never be
// recognised.
const std::vector<FuzzyRegion>& regions() {
  static const std::vector<FuzzyRegion> all = {
      {"fuzzy.region_southwest", {"z_zh", "c_ch", "s_sh", "n_l", "en_eng", "in_ing", "f_h"}},
      {"fuzzy.region_huguang", {"n_l", "en_eng", "in_ing", "f_h"}},
      {"fuzzy.region_east", {"z_zh", "c_ch", "s_sh", "an_ang", "en_eng", "in_ing"}},
      {"fuzzy.region_mintai", {"z_zh", "c_ch", "s_sh", "en_eng", "in_ing", "f_h"}},
      {"fuzzy.region_guangdong", {"z_zh", "c_ch", "s_sh", "n_l", "en_eng", "in_ing"}},
  };
  return all;
}

std::optional<FuzzyGroups> groups(const FuzzyChoice& of, const FuzzyPresets& presets) {
  if (of.kind == FuzzyChoice::Case::region) {
    const auto index = static_cast<size_t>(of.region);
    // The sign is tested on the original int, and the cast index is used only when it lies within
    // the list.
    if (of.region >= 0 && index < regions().size()) return regions()[index].groups;
  }
  if (of.kind == FuzzyChoice::Case::preset) {
    const auto preset = named(presets, of.preset);
    if (preset != presets.end()) return preset->groups;
  }
  return {};
}

// Regions are tried before presets, and earlier presets before later ones. No groups at all count
// as custom.
FuzzyChoice choice(const FuzzyGroups& groups, const FuzzyPresets& presets) {
  const FuzzyGroups canonical = canonicalGroups(groups);
  if (canonical.empty()) return FuzzyChoice::custom();
  for (size_t i = 0; i < regions().size(); ++i) {
    if (regions()[i].groups == canonical) return FuzzyChoice::ofRegion(static_cast<int>(i));
  }
  for (const FuzzyPreset& preset : presets) {
    if (preset.groups == canonical) return FuzzyChoice::ofPreset(preset.name);
  }
  return FuzzyChoice::custom();
}

SaveNote saveNote(std::string_view name, const FuzzyGroups& groups, const FuzzyPresets& presets) {
  if (groups.empty()) return {"fuzzy.preset_empty", false};
  const auto saved = FuzzyPreset::savedName(name);
  // Comes before the check for a full list, so that an existing preset can still be overwritten
  // when there are 20.
  if (saved && named(presets, *saved) != presets.end()) return {"fuzzy.preset_replace", true};
  if (presets.size() >= ConfigSchema::maxFuzzyPresets) return {"fuzzy.preset_full", false};
  // An unusable name gives no note but can't be saved either.
  return {{}, saved.has_value()};
}

std::optional<FuzzyPresets> saving(std::string_view name, const FuzzyGroups& groups,
                                   const FuzzyPresets& presets) {
  if (!saveNote(name, groups, presets).canSave) return {};
  // `canSave` is true only when the name has a saved form, so the optional can be dereferenced.
  const FuzzyPreset preset(*FuzzyPreset::savedName(name), groups);
  FuzzyPresets saved = presets;
  // A new name is appended and then replaced by itself; an existing one is replaced where it
  // stands and keeps its place in the list.
  if (named(saved, preset.name) == saved.end()) saved.push_back(preset);
  std::replace_if(
      saved.begin(), saved.end(), [&](const FuzzyPreset& old) { return old.name == preset.name; },
      preset);
  return saved;
}

JSONValue json(const FuzzyPresets& presets) {
  JSONValue::Array list;
  for (const FuzzyPreset& preset : presets) list.push_back(preset.json());
  return list;
}

}  // namespace FuzzyRules

FuzzyChoice FuzzySelection::shown(const FuzzyGroups& groups, const FuzzyPresets& presets) {
  const FuzzyGroups canonical = canonicalGroups(groups);
  // The remembered choice stays as long as it still stands for the current groups. A custom
  // choice, or a preset that is gone, is compared by `custom_`. If the groups have changed
  // otherwise, both the choice and `custom_` are worked out afresh.
  if (choice_ && FuzzyRules::groups(*choice_, presets).value_or(custom_) == canonical) {
    return *choice_;
  }
  custom_ = canonical;
  choice_ = FuzzyRules::choice(canonical, presets);
  return *choice_;
}

std::optional<FuzzyGroups> FuzzySelection::choose(const FuzzyChoice& choice,
                                                  const FuzzyGroups& groups,
                                                  const FuzzyPresets& presets) {
  // On first use this puts the current groups into `custom_`, so that going back to custom later
  // restores them. It must precede the assignment below, which it would otherwise overwrite.
  if (!choice_) shown(groups, presets);
  choice_ = choice;
  FuzzyGroups chosen = FuzzyRules::groups(choice, presets).value_or(custom_);
  // Nothing to write, for example when custom is chosen and no group was ticked; the choice itself
  // is remembered all the same.
  if (chosen.empty()) return {};
  return chosen;
}

void FuzzySelection::manual(const FuzzyGroups& groups) {
  choice_ = FuzzyChoice::custom();
  // Kept in canonical order because `shown` compares it with canonical groups.
  custom_ = canonicalGroups(groups);
}

namespace FuzzyLayout {

// Together with `finals` this covers the ten groups of the schema, each once. A group added there
// must be added to one of the two lists as well.
const FuzzyGroups& initials() {
  static const FuzzyGroups groups = {"z_zh", "c_ch", "s_sh", "n_l", "l_r", "f_h"};
  return groups;
}

const FuzzyGroups& finals() {
  static const FuzzyGroups groups = {"an_ang", "en_eng", "in_ing", "wang_huang"};
  return groups;
}

std::string label(std::string_view group) {
  std::string text;
  // Puts " = " in place of an underscore, so "wang_huang" becomes "wang = huang".
  for (const char c : group) text += c == '_' ? std::string(" = ") : std::string(1, c);
  return text;
}

}  // namespace FuzzyLayout
}  // namespace kolva::settings
