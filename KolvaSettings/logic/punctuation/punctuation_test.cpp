/*
 * Tests how punctuation entries are parsed, how changes are merged into the settings list, and how
 * the controller carries them from typing to saving. The list tests compare serialized JSON, whose
 * object members come out sorted by name, so "half" stands before "key" whatever the input order.
 * The controller test runs against a fake backend and a temporary folder with a tiny built-in
 * table.
 */
#include <gtest/gtest.h>

#include <fstream>

#include "KolvaSettings/logic/fakes/fake_backend.h"
#include "KolvaSettings/logic/punctuation/punctuation_controller.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

using Kind = PunctEntry::Kind;

JSONValue::Array list(const char* json) { return *JSONValue::parsed(json)->arrayValue(); }
std::string text(const JSONValue::Array& list) { return JSONValue(list).serialized(); }

TEST(Punctuation, ReadsCellsAsPeopleTypeThem) {
  // Eight characters are the most a text may have, so the ninth makes the cell invalid. An
  // ideographic space separates like a plain one, three texts are too many, and a control
  // character is refused.
  const std::pair<const char*, std::optional<PunctEntry>> cases[] = {
      {"〈 〉", PunctEntry{Kind::pair, {"〈", "〉"}}},
      {" 〈　 〉 ", PunctEntry{Kind::pair, {"〈", "〉"}}},
      {"12345678", PunctEntry{Kind::commit, {"12345678"}}},
      {"123456789", {}},
      {"a b c", {}},
      {"\u0085", {}},
  };
  for (const auto& [cell, entry] : cases) EXPECT_EQ(PunctEntry::parseCell(cell), entry) << cell;
}

TEST(Punctuation, KeepsWhatItDoesNotUnderstandInTheList) {
  // Only "<" is understood here: 7 is not an object, and "/" is not among the keys that the user
  // may change.
  const auto before = list(
      R"([{"key":"<","half":"x","mine":1},7,{"key":"/","half":"y"},{"key":"<","half":["〈","〉"]}])");
  PunctSettings settings = PunctList::read(before);
  ASSERT_EQ(settings.size(), 1u);
  EXPECT_EQ(settings['<'].half, (PunctEntry{Kind::pair, {"〈", "〉"}})) << "the last one counts";

  // Takes the same steps as the controller's `save`: read the list, find the changes, apply them
  // to that list.
  const auto change = [&](const PunctSettings& to, const JSONValue::Array& in) {
    return text(PunctList::applying(PunctList::changes(PunctList::read(in), to), in));
  };
  PunctSettings more = settings;
  more['@'].join = false;
  // Both "<" elements stay as they were because that key didn't change; the new key goes to the
  // end.
  EXPECT_EQ(change(more, before),
            R"([{"half":"x","key":"<","mine":1},7,{"half":"y","key":"/"},)"
            R"({"half":["〈","〉"],"key":"<"},{"join_code":false,"key":"@"}])");
  // Of two elements for "<" both go, the earlier one's "mine" included. A single element loses
  // only "half" and stays for the sake of "mine".
  EXPECT_EQ(change({}, before), R"([7,{"half":"y","key":"/"}])");
  EXPECT_EQ(change({}, list(R"([{"key":"<","half":"x","mine":1}])")), R"([{"key":"<","mine":1}])");
}

TEST(Punctuation, EditsTheFileOnlyWhenItMeansTheSame) {
  const auto reported = list(R"([{"key":"<","half":"x"}])");
  // The extra 7 doesn't alter the meaning, so the file's list is the one to edit. With null in
  // place of the section, the reported list is used.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"punctuation":{"keys":[{"key":"<","half":"x"},7]}})", R"([{"half":"x","key":"<"},7])"},
      {R"({"punctuation":null})", R"([{"half":"x","key":"<"}])"},
      {R"({"punctuation":{"keys":{}}})", "mac.punct.not_a_list"},
      {R"({"punctuation":{"keys":[]}})", "mac.punct.differs"},
      {"[]", "mac.punct.unreadable"},
  };
  for (const auto& [file, expected] : cases) {
    const auto result = PunctUserFile::list(file, "p", reported);
    EXPECT_EQ(result ? text(*result) : *result.error().message().textKey(), expected) << file;
  }
}

TEST(PunctuationController, SavesWhatWasChanged) {
  const platform::TestFolder folder;
  std::ofstream(folder / "punctuation.json")
      << R"({"half_shape":{"<":{"commit":"《"}},"join_code":"@"})";
  const auto backend = std::make_shared<FakeBackend>();
  const auto model = std::make_shared<ConfigModel>(backend);
  const auto controller = std::make_shared<PunctuationController>(
      model, std::make_shared<FixedPhraseFolder>(folder.path()), folder / "punctuation.json");
  run_until_finished(controller->open());
  EXPECT_FALSE(controller->isOpen()) << "the settings aren't loaded";
  EXPECT_TRUE(controller->openFailure());

  run_until_finished(model->load());
  const auto saved = [&] { return model->value("punctuation.keys").serialized(); };
  run_until_finished(controller->open());
  ASSERT_TRUE(controller->isOpen());
  // Three texts can't be parsed, so `save` stops at `endEdit`, and the cell shows the built-in
  // text again.
  controller->type({'<', false}, "a b c");
  run_until_finished(controller->save());
  EXPECT_TRUE(controller->isOpen());
  EXPECT_TRUE(controller->notice());
  EXPECT_EQ(controller->value({'<', false}), "《");

  controller->type({'<', false}, "〈 〉");
  controller->toggleJoin('@');
  run_until_finished(controller->save());
  EXPECT_FALSE(controller->isOpen());
  // "@" precedes "<" as in `customKeys`, although its code is the larger one, 64 against 60.
  EXPECT_EQ(saved(), R"([{"join_code":false,"key":"@"},{"half":["〈","〉"],"key":"<"}])");

  // A key with its default again is no change.
  run_until_finished(controller->open());
  // Both cells now equal the built-in table, so their settings vanish from the draft and their
  // elements from the list.
  controller->type({'<', false}, "《");
  controller->toggleJoin('@');
  run_until_finished(controller->save());
  EXPECT_EQ(saved(), "[]");
}

}  // namespace
}  // namespace kolva::settings
