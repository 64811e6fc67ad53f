/*
 * Checks the settings rules with tables of cases: which values a setting accepts, which controls
 * are enabled, which further edits an edit brings along, when voice input is refused, and how
 * fuzzy presets are named, matched and saved. The tables hold JSON literals or short edit lists,
 * which two helpers turn into values and settings documents. Settings that a case leaves out take
 * their schema defaults wherever the lookup goes through `effectiveValue`, so changing a default
 * can change what a case means.
 */
#include "KolvaSettings/logic/settings/config_rules.h"

#include <gmock/gmock.h>

#include "KolvaSettings/logic/settings/config_schema.h"
#include "KolvaSettings/logic/settings/fuzzy_presets.h"

namespace kolva::settings {
namespace {

using testing::ElementsAre;

// The parse result is unwrapped at once, so a literal in the tables has to be valid JSON even when
// the schema is meant to refuse it.
JSONValue json(std::string_view text) { return JSONValue::parsed(text).value(); }

// Builds a sparse document that holds just the given edits. `setting` returns the changed
// document, so the result is assigned back on each round.
JSONValue document(const ConfigEdits& edits) {
  JSONValue changed = JSONValue::Object{};
  for (const auto& [key, value] : edits) changed = changed.setting(key.path, value);
  return changed;
}

// The refused values sit close to the accepted ones: 2 and 11 lie just outside the page size range
// of 3 to 10, and 7.0 is refused because the schema wants an integer, not merely a whole number.
TEST(ConfigSchema, AcceptsWhatEachSettingMayBe) {
  const struct {
    const char* key;
    std::vector<const char*> accepted;
    std::vector<const char*> refused;
  } cases[] = {
      {"engine.page_size", {"3", "10"}, {"2", "11", "7.0", "\"7\"", "null"}},
      {"engine.shuangpin_scheme",
       {"\"ziranma_shuangpin\"", "\"custom:mine\""},
       {"\"custom:\"", "\"mine\"", "\"custom:../x\""}},
      {"engine.fuzzy_groups",
       {"[]", R"(["z_zh","n_l"])"},
       {R"(["z_zh","z_zh"])", R"(["x"])", "[1]"}},
      {"ui.language",
       {"\"zh-CN\"", "\"auto\""},
       {"\"\"", "\"zh_CN\"", "\"中\"", "\"12345678901234567\""}},
      {"plugins.rank", {"\"\"", "\"my.plugin-1\""}, {"\"@qwen\"", "\"Plugin\""}},
      {"engine.fuzzy_presets",
       {R"([{"name":"a","groups":["n_l"]}])"},
       {R"([{"name":"a","groups":["n_l"]},{"name":"a","groups":["f_h"]}])",
        R"([{"name":" a","groups":["n_l"]}])", R"([{"name":"a","groups":[]}])"}},
      {"learning.translator_device", {"\"metal\"", "\"cpu\"", "\"\""}, {"\"gpu\""}},
  };
  for (const auto& one : cases) {
    const ConfigKeySpec* row = ConfigSchema::spec(one.key);
    // A missing row ends the test here, before the loops below would dereference null.
    ASSERT_TRUE(row) << one.key;
    for (const char* value : one.accepted) EXPECT_TRUE(row->accepts(json(value))) << value;
    for (const char* value : one.refused) EXPECT_FALSE(row->accepts(json(value))) << value;
  }
  EXPECT_EQ(ConfigSchema::spec("no.such.key"), nullptr);
}

// `accepts` is not applied when the table is built, so this is where a default outside its own
// range or choices shows up. The count of 62 has to change together with the rows in `makeSpecs`.
TEST(ConfigSchema, EveryDefaultIsAllowedAndInTheDocument) {
  const JSONValue defaults = ConfigSchema::defaultDocument();
  EXPECT_EQ(ConfigSchema::specs().size(), 62u);
  for (const ConfigKeySpec& row : ConfigSchema::specs()) {
    EXPECT_TRUE(row.accepts(row.defaultValue)) << row.key.description();
    const JSONValue* value = defaults.value(row.key.path);
    ASSERT_TRUE(value) << row.key.description();
    EXPECT_EQ(*value, row.defaultValue);
  }
}

// Each row lists only what differs from the defaults. The second row is disabled because the input
// style defaults to "full", and the third enables the same control by setting "shuangpin".
TEST(ControlRules, EnablesControlsThatDoSomething) {
  const struct {
    const char* key;
    ConfigEdits settings;
    bool enabled;
  } cases[] = {
      {"engine.page_size", {}, true},
      {"engine.shuangpin_scheme", {}, false},
      {"engine.shuangpin_scheme", {{"engine.input_style", "shuangpin"}}, true},
      {"style.expand_on_down", {{"style.layout", "horizontal"}}, true},
      {"advanced.aux_code_show", {}, false},
      {"vexa.next_words", {{"vexa.enable", true}}, false},  // no model
      {"vexa.next_words", {{"plugins.enable", true}, {"plugins.next", "mine"}}, true},
      {"vexa.next_words", {{"plugins.enable", true}, {"plugins.next", "@mine"}}, false},
      {"learning.translator_device", {{"learning.translator", true}}, true},
      {"learning.digits_type_translation", {}, false},
      {"learning.digits_type_translation", {{"learning.english_target", "zh"}}, true},
      {"voice.itn", {{"voice.model", "qwen3-asr"}}, false},
      {"plugins.rank", {}, false},  // the models page is busy
  };
  // These abilities hold for all rows: there is no context model and the models page is busy. A
  // row that expects true must therefore be enabled in spite of both.
  ControlRules::Abilities abilities;
  abilities.hasContextModel = false;
  abilities.modelsBusy = [] { return true; };
  for (const auto& one : cases) {
    const JSONValue settings = document(one.settings);
    EXPECT_EQ(ControlRules::isEnabled(one.key, abilities,
                                      [&](const ConfigKey& key) {
                                        // Falls back to the schema default, so an empty edit list
                                        // stands for a user who has changed nothing.
                                        return ConfigSchema::effectiveValue(settings, key);
                                      }),
              one.enabled)
        << one.key << " " << settings.serialized();
  }
}

// The document passed in is the one before the edit. In the third row the English target is still
// "zh" there while the edit clears it, and since the Chinese target is empty by default, the
// digits setting goes off too. In the last row the Chinese target is "en", so nothing follows.
TEST(ConfigRules, ChangesWhatBelongsToAnEdit) {
  const struct {
    const char* key;
    JSONValue value;
    ConfigEdits settings;
    ConfigEdits implied;
  } cases[] = {
      {"learning.translator", true, {}, {{"learning.translator_device", "cpu"}}},
      {"learning.translator", true, {{"learning.translator_device", "metal"}}, {}},
      {"learning.english_target",
       "",
       {{"learning.english_target", "zh"}, {"learning.digits_type_translation", true}},
       {{"learning.digits_type_translation", false}}},
      {"learning.english_target",
       "",
       {{"learning.english_target", "zh"},
        {"learning.chinese_target", "en"},
        {"learning.digits_type_translation", true}},
       {}},
  };
  for (const auto& one : cases) {
    EXPECT_EQ(ConfigRules::implied(one.key, one.value, document(one.settings)), one.implied)
        << one.key;
  }
}

// `installed` is reported for the qwen model alone; the other kind always counts as installed. The
// first case therefore passes with false, because the default model is "sensevoice", while an
// unknown state (`nullopt`) for qwen is refused.
TEST(VoiceRules, RefusesVoiceInputWithoutAModel) {
  const auto refuses = [](const ConfigEdits& settings, bool available,
                          std::optional<bool> installed) {
    return VoiceRules::refuses("voice.enable", true, document(settings), [=] {
      return VoiceGate{available, [=](VoiceModelKind kind) -> std::optional<bool> {
                         if (kind == VoiceModelKind::qwen) return installed;
                         return true;
                       }};
    });
  };
  EXPECT_FALSE(refuses({}, true, false));
  EXPECT_TRUE(refuses({}, false, true));
  EXPECT_TRUE(refuses({{"voice.model", "qwen3-asr"}}, true, std::nullopt));
  EXPECT_FALSE(refuses({{"voice.enable", true}}, false, false));  // it is on
  EXPECT_FALSE(refuses({{"plugins.voice_paused", "mine"}}, false, false));
}

// The six entries reduce to n_l, en_eng, in_ing, f_h, which are exactly the groups of region 1.
// Without a remembered choice the region wins over the equal preset "home"; after `saved` the
// preset is shown.
TEST(FuzzyPresets, KeepTheNameThatTheUserChose) {
  const FuzzyGroups groups = {"f_h", "n_l", "en_eng", "in_ing", "f_h", "?"};
  FuzzyPresets presets = {{"home", groups}};
  EXPECT_EQ(FuzzyRules::choice(groups, presets), FuzzyChoice::ofRegion(1));
  FuzzySelection selection;
  selection.saved("home");
  EXPECT_EQ(selection.shown(groups, presets), FuzzyChoice::ofPreset("home"));

  EXPECT_EQ(FuzzyPreset::savedName("  家\u3000"), "家");
  // One character over the limit of 20.
  EXPECT_EQ(FuzzyPreset::savedName(std::string(21, 'a')), std::nullopt);
  while (presets.size() < 20) presets.push_back({"p" + std::to_string(presets.size()), groups});
  // With 20 presets a new name is turned away, yet saving under an existing name still works,
  // because it replaces an entry and the size stays at 20.
  EXPECT_EQ(FuzzyRules::saving("new", groups, presets), std::nullopt);
  const auto replaced = FuzzyRules::saving(" home ", {"n_l"}, presets);
  ASSERT_TRUE(replaced);
  EXPECT_EQ(replaced->size(), 20u);
  EXPECT_THAT(replaced->front().groups, ElementsAre("n_l"));
  // Writing the presets to JSON and reading them back must lose nothing, neither order nor groups.
  EXPECT_EQ(FuzzyPreset::list(FuzzyRules::json(presets)), presets);
}

}  // namespace
}  // namespace kolva::settings
