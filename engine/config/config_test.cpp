/*
 * Checks how `Config` reads settings documents: which values it limits or replaces, how it treats
 * documents of former versions, and what the user's document may not set. Most tests load a short
 * JSON text and look at the fields or at the runtime settings written back from them. Others
 * compare whole configurations by their runtime text, which ties the shipped document to the
 * built-in defaults and shows that the runtime settings can be read back. The last one lays a skin
 * over a loaded theme and works out the mixed colours.
 */
#include "engine/config/config.h"

#include <gtest/gtest.h>

#include "engine/skins/skin_package.h"
#include "platform/json.h"

namespace mivora {
namespace {

using nlohmann::json;

// Parsed anew on each call, so tests compare values and not the layout of the text.
json runtime(const Config& config) { return json::parse(config.to_runtime_json()); }

// A value that is out of range or of the wrong type does not refuse the document: each case must
// load, and just the value read back differs.
TEST(Config, ReadsEveryValueWithinItsLimits) {
  const struct {
    // Numbers mostly move to the nearest limit, as page_size does from 0 to 1 and from 250 to 100.
    // The text "9" is no number and leaves the default of 7.
    const char* document;
    // Often not the place the document wrote to: a shuangpin scheme given as pinyin_scheme is read
    // back as shuangpin_scheme, and vexa.context_chars as context.compose.
    const char* pointer;  // into the runtime settings
    // JSON text, so strings carry their own quotes. A translate length of 400 shows as 256 under
    // its learning name, while under context the limit is 1024 and 4000 comes down to that.
    const char* expected;
  } cases[] = {
      {R"({"engine":{"page_size":0}})", "/engine/page_size", "1"},
      {R"({"engine":{"page_size":250}})", "/engine/page_size", "100"},
      {R"({"engine":{"page_size":7.9}})", "/engine/page_size", "7"},
      {R"({"engine":{"page_size":"9"}})", "/engine/page_size", "7"},
      {R"({"engine":{"page_size":1e99}})", "/engine/page_size", "100"},
      {R"({"engine":[5]})", "/engine/page_size", "7"},
      {R"({"engine":{"input_mode":1}})", "/engine/input_style", R"("wubi")"},
      {R"({"engine":{"input_mode":2}})", "/engine/input_style", R"("full")"},
      {R"({"engine":{"input_style":"shuangpin"}})", "/engine/input_style", R"("shuangpin")"},
      {R"({"engine":{"input_style":"WUBI"}})", "/engine/input_style", R"("full")"},
      {R"({"engine":{"pinyin_scheme":"sogou_shuangpin"}})", "/engine/shuangpin_scheme",
       R"("sogou_shuangpin")"},
      {R"({"engine":{"pinyin_scheme":"sogou_shuangpin"}})", "/engine/pinyin_scheme",
       R"("full_pinyin")"},
      {R"({"engine":{"shuangpin_scheme":"custom:my.pack"}})", "/engine/shuangpin_scheme",
       R"("custom:my.pack")"},
      {R"({"engine":{"fuzzy_groups":["l_r","z_zh",3,"x"]}})", "/engine/fuzzy_groups",
       R"(["z_zh","l_r"])"},
      {R"({"engine":{"fuzzy_presets":[{"name":" 南方 ","groups":["n_l"]},{"name":"x"},7]}})",
       "/engine/fuzzy_presets", R"([{"name":"南方","groups":["n_l"]}])"},
      {R"({"theme":"system"})", "/theme", R"("moon_light")"},
      {R"({"theme":"system"})", "/theme_follow_system", "true"},
      {R"({"theme":"system","theme_follow_system":false})", "/theme_follow_system", "false"},
      {R"({"voice":{"auto_stop_ms":0}})", "/voice/auto_stop_ms", "0"},
      {R"({"voice":{"auto_stop_ms":-5}})", "/voice/auto_stop_ms", "500"},
      {R"({"voice":{"language":"ja"}})", "/voice/language", R"("auto")"},
      {R"({"advanced":{"aux_code_key":"``"}})", "/advanced/aux_code_key", R"("`")"},
      {R"({"advanced":{"aux_code_scheme":"wubi86"}})", "/advanced/aux_code_scheme", R"("wubi")"},
      {R"({"advanced":{"aux_code_scheme":"../x"}})", "/advanced/aux_code_scheme",
       R"("components")"},
      {R"({"punctuation":{"keys":[{"key":",","half":"a"},{"key":"/","half":"b"},
           {"key":".","half":["x","y","z"]},{"key":"(","full":["<",">"]},
           {"key":",","join_code":true}]}})",
       "/punctuation/keys", R"([{"key":"(","full":["<",">"]},{"key":",","join_code":true}])"},
      {R"({"privacy":{"collect_input":true}})", "/privacy/collect_input", "false"},
      {R"({"shortcuts":{"page_up":"x","page_down":"]"}})", "/shortcuts/page_up", R"("")"},
      {R"({"shortcuts":{"activate_ime":"F5"}})", "/shortcuts/activate_ime", R"("F5")"},
      {R"({"plugins":{"enable":true,"voice":"a"}})", "/plugins/enable", "false"},
      {R"({"plugins":{"enable":true,"voice":"a"},"schema":{"version":"1.4"}})", "/plugins/voice",
       R"("a")"},
      {R"({"context":{"rank":300,"compose":100,"next":50,"translate":400}})",
       "/plugins/context_chars", "50"},
      {R"({"context":{"translate":400}})", "/learning/translator_context_chars", "256"},
      {R"({"context":{"translate":4000}})", "/context/translate", "1024"},
      {R"({"vexa":{"context_chars":90}})", "/context/compose", "90"},
      {R"({"vexa":{"next_beam":33}})", "/vexa/next_beam", "12"},
      {R"({"vexa":{"next_min_chars":5}})", "/vexa/next_min_chars", "1"},
      {R"({"vexa":{"next_relative_probability":1.5}})", "/vexa/next_relative_probability", "0.05"},
      {R"({"vexa":{"compose_beam":0}})", "/vexa/compose_beam", "1"},
      {R"({"diagnostics":{"log_max_files":99}})", "/diagnostics/log_max_files", "16"},
  };
  for (const auto& c : cases) {
    // A new `Config` each time, so that no value carries over from the case before.
    Config config;
    ASSERT_TRUE(config.load_json(c.document)) << c.document;
    // A pointer to a missing member yields null here, so a setting that is no longer written fails
    // the comparison.
    EXPECT_EQ(runtime(config)[json::json_pointer(c.pointer)], json::parse(c.expected))
        << c.document;
  }
  // What does refuse a load is the document itself: not an object, not valid JSON, empty, or not
  // there.
  EXPECT_FALSE(Config().load_json("[]"));
  EXPECT_FALSE(Config().load_json("{\"a\":1,}"));
  EXPECT_FALSE(Config().load_json(""));
  EXPECT_FALSE(Config().load("/nowhere/default.json"));
}

TEST(Config, CarriesFormerDefaultsForward) {
  // Each document asks for 0.4 and 0.01. The first value is kept from version 1.2 on and the
  // second from 1.3 on; earlier documents get 0 and 0.001 instead. The parts compare as numbers,
  // so 1.10 comes after 1.3. A version that cannot be read, or is not a string, is treated like
  // the oldest.
  const struct {
    const char* version;
    double rank_prior_weight;
    double next_min_probability;
  } cases[] = {{R"("1")", 0, 0.001},    {R"("1.0")", 0, 0.001},   {R"("1.2")", 0.4, 0.001},
               {R"("1.3")", 0.4, 0.01}, {R"("1.10")", 0.4, 0.01}, {R"("2.0")", 0.4, 0.01},
               {R"("1.x")", 0, 0.001},  {R"("v1.4")", 0, 0.001},  {"1.4", 0, 0.001}};
  for (const auto& c : cases) {
    Config config;
    // `version` goes in as raw JSON, quotes included, which lets the last case pass a bare number.
    ASSERT_TRUE(config.load_json(
        R"({"vexa":{"rank_prior_weight":0.4,"next_min_probability":0.01},"schema":{"version":)" +
        std::string(c.version) + "}}"));
    EXPECT_EQ(config.vexa.rank_prior_weight, c.rank_prior_weight) << c.version;
    EXPECT_EQ(config.vexa.next_min_probability, c.next_min_probability) << c.version;
  }
}

// Loading as the user's document is stricter than `load_json`: the 9 for log_max_files is passed
// over and 4 stays.
TEST(Config, TheUsersDocumentMayNotChooseEverything) {
  const std::string document = R"({"style":{"layout":"horizontal"},
                                   "diagnostics":{"trace_mode":"normal","log_max_files":9}})";
  Config config;
  ASSERT_TRUE(config.load_user_json(document));
  EXPECT_EQ(config.style_layout, "vertical");
  EXPECT_EQ(config.diagnostics.trace_mode, DiagnosticTraceMode::normal);
  EXPECT_EQ(config.diagnostics.log_max_files, 4);
  // The learning object makes the difference: without it the layout stayed vertical.
  // `ConfigStore::engine_user_json` adds an empty one to documents that lack a version.
  ASSERT_TRUE(config.load_user_json(R"({"style":{"layout":"horizontal"},"learning":{}})"));
  EXPECT_EQ(config.style_layout, "horizontal");
}

TEST(Config, SwitchKeysThatCollideGoBackToTheDefaults) {
  Config config;
  ASSERT_TRUE(config.load_json(
      R"({"shortcuts":{"activate_ime":"Ctrl+;","ascii_toggle":"F6","punct_toggle":"F6"},
          "ascii_composer":{"switch_key":{"Shift_L":"noop","Caps_Lock":"code"}}})"));
  EXPECT_EQ(config.english_style, KeyboardShortcut{});  // taken by activate_ime
  // F6 was given to two actions and neither keeps it: this one ends up without a shortcut, the
  // other with Ctrl+.
  EXPECT_EQ(config.ascii_toggle, KeyboardShortcut{});
  EXPECT_EQ(keyboard_shortcut_string(config.punct_toggle), "Ctrl+.");
  // The document asked for noop here, with code on Caps_Lock alone.
  EXPECT_EQ(config.switch_key["Shift_L"], "code");
  EXPECT_EQ(config.switch_key["Caps_Lock"], "code");
}

TEST(Config, FuzzyPresetsHaveShortNamesOfTheirOwn) {
  // U+3000 is the ideographic space. It is trimmed from both ends just like plain spaces and tabs.
  EXPECT_EQ(fuzzy_preset_name("\u3000 我的\t\u3000"), "我的");
  std::string name;
  // Each of these characters takes 3 bytes in UTF-8, so a name of 60 bytes still passes: the limit
  // is 20 characters, not bytes. One more gives an empty name instead of a shortened one.
  for (int i = 0; i < 20; ++i) name += "字";
  EXPECT_EQ(fuzzy_preset_name(name), name);
  EXPECT_EQ(fuzzy_preset_name(name + "字"), "");

  std::vector<FuzzyPreset> presets;
  // The groups are bits. 0x400 alone is refused, while 0x401 passes because it also holds bit 1.
  EXPECT_FALSE(add_fuzzy_preset(presets, "a", 0x400));
  EXPECT_TRUE(add_fuzzy_preset(presets, "a", 0x401));
  // Trimmed, the name is "a" again, which is taken.
  EXPECT_FALSE(add_fuzzy_preset(presets, " a", 2));
  // These 19 and the first one fill the list of 20, so the next is refused although its name is
  // new.
  for (int i = 1; i < 20; ++i) EXPECT_TRUE(add_fuzzy_preset(presets, std::to_string(i), 1));
  EXPECT_FALSE(add_fuzzy_preset(presets, "b", 1));
}

// Keeps the shipped document and the defaults in the code in step. Changing a default in just one
// of them fails here, unless the setting is among those evened out below.
TEST(Config, TheDocumentOfTheProgramHoldsTheDefaults) {
  Config shipped;
  ASSERT_TRUE(shipped.load(KOLVA_TEST_DATA "/default.json"));
  EXPECT_TRUE(shipped.fuzzy_pinyin);
  EXPECT_FALSE(shipped.vexa.enable);
  EXPECT_FALSE(shipped.context_explicit);
  // These two differ on purpose, as the checks above confirm, so they are set to the built-in
  // values before the comparison.
  shipped.fuzzy_pinyin = false;
  shipped.vexa.enable = true;
  Config defaults;
  // Weights of the model that comes with the program.
  defaults.vexa.compose_lm_weight = shipped.vexa.compose_lm_weight;
  // Copied from the shipped side, so these values may change with the model without touching the
  // code's defaults.
  defaults.vexa.model_sentence_margin = shipped.vexa.model_sentence_margin;
  defaults.vexa.model_sentence_ngram_weight = shipped.vexa.model_sentence_ngram_weight;
  defaults.vexa.next_ngram_weight = shipped.vexa.next_ngram_weight;
  defaults.vexa.ngram_weight = shipped.vexa.ngram_weight;
  defaults.vexa.rank_prior_weight = shipped.vexa.rank_prior_weight;
  defaults.vexa.sentence_score_weight = shipped.vexa.sentence_score_weight;
  defaults.vexa.threads = shipped.vexa.threads;
  // This `Config` has not been through a load, so its switch keys are filled in here.
  reset_switch_keys(defaults);
  EXPECT_EQ(shipped.to_runtime_json(), defaults.to_runtime_json());
}

TEST(Config, TheRuntimeSettingsReadBack) {
  Config config;
  ASSERT_TRUE(config.load_themes(KOLVA_TEST_DATA "/themes.json"));
  // The order of the themes is kept in a list of its own, apart from the map of schemes.
  EXPECT_EQ(config.color_scheme_order, (std::vector<std::string>{"moon_light", "moon_dark"}));
  EXPECT_EQ(config.color_schemes["moon_dark"], *skin_base_scheme("moon_dark"));
  // Both values differ from the defaults moon_light and 7, so a copy that ignored the text would
  // not match.
  config.theme = "moon_dark";
  config.page_size = 5;
  Config copy;
  ASSERT_TRUE(copy.load_runtime_json(config.to_runtime_json()));
  // Done on both sides, so that the switch keys do not decide the comparison.
  reset_switch_keys(copy);
  reset_switch_keys(config);
  EXPECT_EQ(copy.to_runtime_json(), config.to_runtime_json());
  // A `Config` that has loaded no themes writes settings without colour schemes, and those are
  // refused.
  EXPECT_FALSE(copy.load_runtime_json(Config().to_runtime_json()));  // without colours
}

TEST(Config, ASkinRewritesTheColoursInUse) {
  Config config;
  ASSERT_TRUE(config.load_themes(KOLVA_TEST_DATA "/themes.json"));
  auto skin = std::make_shared<SkinPackage>();
  // The skin builds on moon_dark while moon_light is the theme in use, which tells the two sources
  // of colours apart below.
  skin->base = "moon_dark";
  skin->glass = true;
  skin->vertical.colors.background = SkinColor{255, 0, 0, 255};
  skin->vertical.colors.text = SkinColor{0, 0, 255, 128};
  skin->vertical.padding_x = 30;
  apply_skin_to_config(&config, skin);

  const SchemeColors& colors = config.color_schemes["moon_light"];
  // Opaque red, with the red part in the low byte.
  EXPECT_EQ(colors.back_color, 0x0000FF);
  // Blue with alpha 128 over the red background gives 255 * 128 / 255 = 128 (0x80) of blue and 255
  // * 127 / 255 = 127 (0x7F) of red.
  EXPECT_EQ(colors.text_color, 0x80007F);  // half of it over the background
  // A colour that the skin leaves unset comes from its base, not from the theme it covers.
  EXPECT_EQ(colors.border_color, skin_base_scheme("moon_dark")->border_color);
  EXPECT_EQ(config.margin_x, 30);
  EXPECT_TRUE(runtime(config)["skin_glass"]);
  ASSERT_TRUE(config.unskinned);
  // The configuration as it was before the skin is kept alongside, so the theme's own colours are
  // not lost when its scheme is rewritten.
  EXPECT_EQ(config.unskinned->color_schemes.at("moon_light"), *skin_base_scheme("moon_light"));
}

}  // namespace
}  // namespace mivora
