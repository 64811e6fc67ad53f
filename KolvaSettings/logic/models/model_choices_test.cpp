/*
 * Checks the edits that ModelChoices proposes by applying them to a plain document and reading the
 * result back. Nothing is saved and no controller takes part: the calls get a document and return
 * edits. The first two tests carry one document from step to step, so each expectation there rests
 * on the steps before it and they can't be reordered.
 */
#include "KolvaSettings/logic/models/model_choices.h"

#include <gtest/gtest.h>

#include <string>

namespace kolva::settings {
namespace {

// The edits were worked out from the document as it was before any of them, and are then written
// in order, each on the result of the one before.
JSONValue applied(const ConfigEdits& edits, JSONValue document) {
  for (const auto& [key, value] : edits) document = document.setting(key.path, value);
  return document;
}

// A missing key and a value that isn't text both read as "", so an expected "" doesn't tell a
// removed key from an emptied one.
std::string text(const JSONValue& document, const char* key) {
  const JSONValue* value = document.value(ConfigKey(key).path);
  return value && value->stringValue() ? *value->stringValue() : "";
}

// Looks at the document alone: an absent key counts as not on, whatever the schema's default is.
bool isOn(const JSONValue& document, const char* key) {
  const JSONValue* value = document.value(ConfigKey(key).path);
  return value && *value == JSONValue(true);
}

TEST(ModelChoices, SwitchTranslationWithWhoeverServesIt) {
  const auto turn = [](bool on, JSONValue document) {
    return applied(ModelChoices::switching(ModelFeature::translate, on, document), document);
  };
  JSONValue document = turn(true, JSONValue::Object{});
  EXPECT_TRUE(isOn(document, "learning.translator"));
  EXPECT_EQ(text(document, "learning.translator_device"), "cpu");

  // A plugin takes over from the built-in translator, whose own switch must go off so that the two
  // don't both serve.
  document = applied(ModelChoices::choosing(ModelRole::translate, "smart", document), document);
  EXPECT_EQ(text(document, "plugins.translate"), "smart");
  EXPECT_TRUE(isOn(document, "plugins.enable"));
  EXPECT_FALSE(isOn(document, "learning.translator"));

  // Switching off moves the plugin's id to the paused key, and switching on moves it back.
  document = turn(false, document);
  EXPECT_EQ(text(document, "plugins.translate"), "");
  EXPECT_EQ(text(document, "plugins.translate_paused"), "smart");
  EXPECT_FALSE(isOn(document, "plugins.enable"));
  document = turn(true, document);
  EXPECT_EQ(text(document, "plugins.translate"), "smart");
  EXPECT_EQ(text(document, "plugins.translate_paused"), "");
  EXPECT_FALSE(isOn(document, "learning.translator"));

  document = applied(ModelChoices::clearing("smart", document), document);
  EXPECT_EQ(text(document, "plugins.translate"), "");
  EXPECT_FALSE(isOn(document, "plugins.enable"));
}

TEST(ModelChoices, FallBackToAnInstalledModel) {
  JSONValue document =
      applied(ModelChoices::switching(ModelFeature::voice, true, {}), JSONValue::Object{});
  std::string to;
  const auto onlyQwen = [](std::string_view value) { return value == RoleValue::qwen; };
  document =
      applied(ModelChoices::fallingBack(ModelFeature::voice, document, onlyQwen, &to), document);
  EXPECT_EQ(to, RoleValue::qwen);
  EXPECT_EQ(text(document, "voice.model"), "qwen3-asr");
  EXPECT_TRUE(isOn(document, "voice.enable"));
  const auto none = [](std::string_view) { return false; };
  // `to` still holds "@qwen" from the call above, so the check below also shows that it is emptied
  // when no model is left.
  document = applied(ModelChoices::fallingBack(ModelFeature::voice, document, none, &to), document);
  EXPECT_EQ(to, "");
  EXPECT_FALSE(isOn(document, "voice.enable"));
}

TEST(ModelChoices, ReadLengthsAsPeopleTypeThem) {
  // Spaces around the number and full-width digits are accepted. Twenty nines don't fit into 64
  // bits and still give the limit of 1024, while text that is no plain number gives the fallback,
  // here 7.
  const std::pair<const char*, int64_t> cases[] = {
      {" 512 ", 512}, {"３００", 300}, {"99999999999999999999", 1024},
      {"12a", 7},     {"", 7},         {"-1", 7}};
  for (const auto& [typed, number] : cases) {
    EXPECT_EQ(ModelChoices::contextLength(typed, 7), number) << typed;
  }
}

}  // namespace
}  // namespace kolva::settings
