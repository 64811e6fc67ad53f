/*
 * Checks how texts are filled, how a language is chosen, and which message stands for which error.
 * The localizer is tested against real files in a temporary folder and a model on a fake backend,
 * so a change of the setting runs the whole way to the text that is read.
 */
#include <gmock/gmock.h>

#include "KolvaSettings/logic/fakes/fake_backend.h"
#include "KolvaSettings/logic/settings/config_model.h"
#include "KolvaSettings/logic/texts/localizer.h"
#include "platform/files.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

TEST(UIStrings, FillsTextsAndLeavesTheRestAsItStands) {
  const std::vector<std::string> ab = {"a", "b"};
  // In the third row position 2 is past the two arguments, so the named text "2" is used. In the
  // fifth, "a{b" names nothing, so its brace is copied and the inner "{b}" still gets filled. A
  // filled in "{0}" is not filled again.
  const struct {
    const char* text;
    std::vector<std::string> args;
    NamedTexts named;
    const char* filled;
  } cases[] = {
      {"{0} of {1}", {"3", "5"}, {}, "3 of 5"},
      {"{name} saved", {}, {{"name", "{0}"}}, "{0} saved"},
      {"{2}", ab, {{"2", "z"}}, "z"},
      {"{01}, {-1}, {} and {nothing}", ab, {}, "{01}, {-1}, {} and {nothing}"},
      {"{a{b}", {}, {{"b", "x"}}, "{ax"},
      {"}{", ab, {}, "}{"},
  };
  for (const auto& one : cases) {
    EXPECT_EQ(UIStrings::substitute(one.text, one.args, one.named), one.filled);
  }
}

TEST(UIStrings, ChoosesALanguageThatIsThere) {
  const std::vector<UILanguage> languages = {{"zh-CN", ""}, {"en-US", ""}};
  const auto resolve = [&](const char* setting, std::vector<std::string> system) {
    return UIStrings::resolveLanguage(setting, languages, system);
  };
  // No exact match, but "zh-Hant-TW" and "zh-CN" share the primary subtag "zh".
  EXPECT_EQ(resolve("auto", {"zh-Hant-TW"}), "zh-CN");
  // A setting that isn't offered counts like "auto": "de-DE" matches nothing, then "en-GB" finds
  // "en-US" by "en".
  EXPECT_EQ(resolve("fr", {"de-DE", "en-GB"}), "en-US");
  EXPECT_EQ(resolve("zh-CN", {"en-US"}), "zh-CN");
  EXPECT_EQ(resolve("auto", {"ja"}), "en-US");
}

TEST(Localizer, FollowsTheSettingAndFallsBackToEnglish) {
  const platform::TestFolder folder;
  // The number under "n" is no text, and the array in the "ja" file is no table, so that language
  // must not be listed. The "mac" file must not be listed as a language either.
  const std::pair<const char*, const char*> files[] = {
      {"ui.zh-CN.json", R"({"_language_name":"中文","a":"甲","n":3})"},
      {"ui.en-US.json", R"({"a":"A","b":"B {0}"})"},
      {"ui.mac.en-US.json", R"({"a":"A here"})"},
      {"ui.ja.json", "[]"},
  };
  for (const auto& [name, text] : files) platform::write_file_atomically(folder / name, text);
  const auto model = std::make_shared<ConfigModel>(std::make_shared<FakeBackend>());
  Localizer localizer(folder.path(), "auto", {"en-GB"});
  int changes = 0;
  const Subscription subscription = localizer.subscribe([&] { ++changes; });
  localizer.follow(model);
  model->load();
  EXPECT_THAT(localizer.languages(),
              testing::ElementsAre(UILanguage{"zh-CN", "中文"}, UILanguage{"en-US", "en-US"}));
  // The "mac" layer is asked before the general one of the same language.
  EXPECT_EQ(localizer.tr("a"), "A here");

  const LocalText text = LocalText::lines(
      {LocalText::key("a"), LocalText::filled("b", {LocalText::key("a")}), LocalText::key("n"),
       LocalText::byLanguage(LocalText::literal("中"), LocalText::literal("E")),
       LocalText::shortName(LocalText::literal("名字（说明）")),
       LocalText::failure(SettingsError::rejected())});
  EXPECT_EQ(localizer.tr(text), "A here\nB A here\nn\nE\n名字\nerror.save_rejected");
  EXPECT_TRUE(model->set("ui.language", "zh-CN"));
  // "b" exists in English only, yet its argument is read in Chinese. "a" no longer comes from the
  // "mac" file, since both Chinese layers go before the English ones.
  EXPECT_EQ(localizer.tr(text), "甲\nB 甲\nn\n中\n名字\nerror.save_rejected");
  EXPECT_TRUE(model->set("theme", "moon_dark"));
  // One notice for the whole test: neither loading the model nor setting the theme may add to it.
  EXPECT_EQ(changes, 1);
}

TEST(ErrorMessages, SayWhatHappened) {
  // The same code can read differently with a path and without one, as 2 and 13 do. For 62 the
  // expected message carries the words of the system and the number.
  const std::pair<SettingsError, ErrorMessage> cases[] = {
      {SettingsError::errnoCode(2), {"error.server_unavailable", {}}},
      {SettingsError::errnoCode(2, "/a"), {"mac.error.no_such_file", {"/a"}}},
      {SettingsError::errnoCode(13), {"mac.error.permission_socket", {""}}},
      {SettingsError::errnoCode(13, "/a"), {"mac.error.permission", {"/a"}}},
      {SettingsError::errnoCode(61, "/a"), {"error.server_unavailable", {}}},
      {SettingsError::errnoCode(62),
       {"mac.error.errno", {"Too many levels of symbolic links", "62"}}},
      {SettingsError::serverError(48), {"error.hotkey_taken", {}}},
      {SettingsError::serverError(92), {"error.save_rejected", {}}},
      {SettingsError::timedOut(), {"error.save_timeout", {}}},
  };
  for (const auto& [error, message] : cases) EXPECT_EQ(ErrorMessages::message(error), message);
}

}  // namespace
}  // namespace kolva::settings
