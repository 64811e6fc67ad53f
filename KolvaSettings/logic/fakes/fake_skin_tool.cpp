/*
 * Answers skin commands from the `skins` vector, mostly as JSON. answer() looks up the second word
 * as a skin id before it chooses the command, and each command then decides what a failed lookup
 * means. Import, rename and remove change `skins`, while `configured` is only read here, to mark
 * the skin in use and to report one that is gone. "list" puts two fixed looks ahead of the stored
 * skins.
 */
#include "KolvaSettings/logic/fakes/fake_skin_tool.h"

#include <algorithm>
#include <filesystem>

#include "formats/skin_id.h"
#include "protocols/control_socket.h"

namespace kolva::settings {
namespace {

using Array = JSONValue::Array;
using Object = JSONValue::Object;

JSONValue message(const char* chinese, const char* english) {
  return Object{{"zh", chinese}, {"en", english}, {"pointer", ""}};
}

JSONValue unreadable() { return message("skin.json 读不出来", "skin.json cannot be read"); }

JSONValue colours(const std::vector<std::string>& look) {
  constexpr const char* kKeys[] = {"background", "border", "text", "highlight_background",
                                   "highlight_text"};
  Object object;
  // Colours and keys are paired by position, so the order of `look` matters. A look with three
  // colours yields the first three keys, and a sixth colour would be ignored.
  for (size_t i = 0; i < std::min(look.size(), std::size(kKeys)); ++i) {
    object.emplace(kKeys[i], look[i]);
  }
  return object;
}

// Choosing such a look clears the skin and sets a theme, while the patch of a stored skin names
// the skin and its base theme.
JSONValue builtInLook(const char* id, const char* theme, const std::vector<std::string>& look) {
  return Object{
      {"id", id},
      {"name", id},
      {"name_en", id},
      {"origin", "look"},
      {"ok", true},
      {"renamable", false},
      {"deletable", false},
      {"following_system", false},
      {"look", colours(look)},
      {"patch", Object{{"skin", ""}, {"theme", theme}, {"theme_follow_system", false}}},
  };
}

// A broken skin reports one fixed error, and its warnings are listed all the same.
JSONValue validated(const FakeSkinTool::Skin& skin) {
  Array warnings;
  for (const FakeSkinTool::Warning& warning : skin.warnings) {
    warnings.push_back(
        Object{{"zh", warning.chinese}, {"en", warning.english}, {"pointer", warning.pointer}});
  }
  return Object{{"ok", skin.ok},
                {"id", skin.id},
                {"errors", skin.ok ? Array{} : Array{unreadable()}},
                {"warnings", std::move(warnings)}};
}

}  // namespace

// Just builds the path; no folder is created here.
std::string FakeSkinTool::defaultFolder() {
  return mivora::control_socket_folder() + "/kolva-fake-skins";
}

std::optional<HelperOutput> FakeSkinTool::answer(const std::vector<std::string>& words) {
  const std::string command = words.empty() ? "" : words[0];
  // Empty when the word is missing, so the commands below can use it without counting the words
  // again.
  const std::string subject = words.size() > 1 ? words[1] : "";
  const auto skin =
      std::find_if(skins.begin(), skins.end(), [&](const Skin& one) { return one.id == subject; });
  const bool found = skin != skins.end();
  if (command == "list") return reply(list());
  // Plain text with a line end, not JSON like the other answers.
  if (command == "where") return HelperOutput{0, folder_ + "\n", ""};
  if (command == "import") return import(subject);
  if (command == "validate") {
    if (!found) return reply(Object{{"ok", false}}, 1);
    return reply(validated(*skin));
  }
  if (command == "rename") {
    if (!found || words.size() < 3) return reply(Object{{"ok", false}}, 1);
    skin->name = skin->englishName = words[2];
    return reply(Object{{"ok", true}, {"id", subject}});
  }
  if (command == "remove") {
    if (!found) {
      return reply(Object{{"ok", false}, {"error", message("没有这个皮肤", "no such skin")}}, 1);
    }
    // Invalidates the iterator `skin`, so the reply uses `subject`.
    std::erase_if(skins, [&](const Skin& one) { return one.id == subject; });
    // `configured` keeps the removed id, so the next "list" shows that skin as missing.
    return reply(Object{{"ok", true}, {"id", subject}, {"in_use", subject == configured}});
  }
  return unknownCommand();
}

JSONValue FakeSkinTool::list() const {
  Array list = {
      builtInLook("@light", "moon_light", {"#ffffff", "#c8c8c8", "#1f1f1f", "#2f6fd0", "#ffffff"}),
      builtInLook("@dark", "moon_dark", {"#242424", "#4a4a4a", "#eeeeee", "#3d7fe0", "#ffffff"}),
  };
  // Starts true if a skin is configured, and any stored skin with that id turns it false. With
  // "ink" configured and only "paper" stored it stays true, and a placeholder entry for "ink" is
  // added.
  bool missing = !configured.empty();
  for (const Skin& skin : skins) {
    list.push_back(entry(skin));
    missing &= skin.id != configured;
  }
  if (missing) {
    list.push_back(Object{{"id", configured},
                          {"origin", "user"},
                          {"ok", false},
                          {"missing", true},
                          {"name", configured},
                          {"name_en", configured}});
  }
  return list;
}

// A broken skin of the user can be deleted but not renamed; a built-in one allows neither.
JSONValue FakeSkinTool::entry(const Skin& skin) const {
  Object object = {
      {"id", skin.id},
      {"name", skin.name},
      {"name_en", skin.englishName},
      {"origin", skin.builtIn ? "built-in" : "user"},
      {"ok", skin.ok},
      {"base", skin.base},
      {"warnings", skin.warnings.size()},
      {"in_use", skin.id == configured},
      {"author", skin.author},
      {"version", skin.version},
      {"description", skin.summary},
      {"renamable", !skin.builtIn && skin.ok},
      {"deletable", !skin.builtIn},
      {"look", colours(skin.look)},
      {"patch", Object{{"skin", skin.id}, {"theme", skin.base}}},
  };
  // The member exists for broken skins only, so its absence means there is no problem to show.
  if (!skin.ok) object.emplace("problem", unreadable());
  return object;
}

HelperOutput FakeSkinTool::import(const std::string& path) {
  Skin skin;
  skin.id = packageID(path);
  // A loose skin.json is named after its folder.
  if (skin.id == "skin") {
    // For "ink/skin.json" the folder's name is "ink", and packageID is given "ink.x".
    skin.id = packageID(std::filesystem::path(path).parent_path().filename().string() + ".x");
  }
  if (!mivora::valid_skin_id(skin.id)) {
    return reply(
        Object{{"ok", false}, {"errors", Array{message("不是皮肤包", "not a skin package")}}}, 1);
  }
  const bool taken =
      std::any_of(skins.begin(), skins.end(), [&](const Skin& one) { return one.id == skin.id; });
  // Renaming wins if both options are given, and neither flag is set when the id is free.
  const bool renamed = taken && hasOption("--rename");
  const bool replaced = taken && !renamed && hasOption("--replace");
  if (taken && !renamed && !replaced) {
    // Ends with 2, where an invalid package ends with 1, so a caller can tell a question about the
    // id from a failure.
    return reply(
        Object{
            {"ok", false}, {"id_taken", true}, {"id", skin.id}, {"suggested_id", skin.id + "-2"}},
        2);
  }
  if (renamed) skin.id += "-2";
  // Runs before the new skin is added, which has the same id and would be erased too.
  if (replaced) std::erase_if(skins, [&](const Skin& one) { return one.id == skin.id; });
  // Taken from the final id, so an import renamed to "ink-2" is also called "ink-2".
  skin.name = skin.englishName = skin.id;
  skins.push_back(skin);
  return reply(Object{{"ok", true},
                      {"id", skin.id},
                      {"replaced", replaced},
                      {"warnings", Array{}},
                      {"errors", Array{}}});
}

}  // namespace kolva::settings
