/*
 * Translates between a listed skin and the settings that select it, and sends changes to the
 * running input method. Reading goes straight to default.json in the user data folder, by way of
 * read_object. Changing goes the other way round: choosing_patch builds a small JSON object from
 * an entry and the current selection, and patch_settings sends it over the control socket, so
 * nothing here writes the settings file.
 */
#include "tools/skin/selection.h"

#include <cerrno>

#include "platform/data_folders.h"
#include "platform/folder_walk.h"
#include "platform/ordered_json.h"
#include "platform/wire_errno.h"
#include "protocols/control_client.h"

namespace mivora {

using kolva::platform::OrderedJson;

// A built-in look has no skin id, just its theme. A skin brings its own base theme if it is ok and
// names one; otherwise the current theme stays.
SkinSelection select_skin_entry(const SkinEntry& entry, const SkinSelection& current) {
  if (entry.origin == SkinOrigin::look) return {"", entry.base};
  return {entry.id, entry.ok && !entry.base.empty() ? entry.base : current.theme};
}

// The way back from settings to an id. Without a skin, a theme other than "moon_dark", even an
// empty one, counts as light.
std::string skin_entry_id(const SkinSelection& selection) {
  if (!selection.skin.empty()) return selection.skin;
  return selection.theme == "moon_dark" ? kSkinDarkId : kSkinLightId;
}

namespace skin_tool {
namespace {

constexpr uint64_t kSettingsLimit = 64 << 20;

}  // namespace

OrderedJson read_object(const std::string& path) {
  std::string text;
  if (!kolva::platform::read_regular_file(path, kSettingsLimit, &text)) {
    return OrderedJson::object();
  }
  // With exceptions turned off, broken JSON gives a discarded value. That is not an object, so it
  // ends as an empty object just like an unreadable file.
  OrderedJson value = OrderedJson::parse(text, nullptr, false);
  return value.is_object() ? value : OrderedJson::object();
}

OrderedJson user_settings() { return read_object(user_data_path("default.json")); }

SkinSelection current_selection() {
  SkinSelection selection;
  const OrderedJson settings = user_settings();
  // A key that is missing or holds something other than a string leaves the default in place: no
  // skin, and the theme "moon_light".
  const auto take = [&](const char* key, std::string* target) {
    const auto value = settings.find(key);
    if (value != settings.end() && value->is_string()) *target = *value;
  };
  take("skin", &selection.skin);
  take("theme", &selection.theme);
  return selection;
}

// Holds just the keys to change. A look based on "moon_dark" gives an empty skin, that theme, and
// theme_follow_system false. For a skin theme_follow_system is left out, and so is an empty theme.
OrderedJson choosing_patch(const SkinEntry& entry, const SkinSelection& current) {
  const SkinSelection selection = select_skin_entry(entry, current);
  OrderedJson patch = {{"skin", selection.skin}};
  if (!selection.theme.empty()) patch["theme"] = selection.theme;
  if (entry.origin == SkinOrigin::look) patch["theme_follow_system"] = false;
  return patch;
}

bool patch_settings(const OrderedJson& patch, const Environment& environment,
                    const Output& output) {
  int error = 0;
  // Without a socket nothing is sent, and the message below carries the number 0.
  if (!environment.socket.empty()) {
    ControlMessage answer;
    ControlMutationResult result;
    error = kolva::platform::wire_errno(send_control_request(
        environment.socket, {}, {.connect_ms = 1500, .answer_ms = 10000},
        ControlMessageType::patchUserConfig, kolva::platform::json_text(patch), -1, &answer));
    // An answer of another type is reported as EILSEQ. For a mutation result, the input method's
    // own verdict decides, and its error code goes into the message.
    if (error == 0 && answer.type != ControlMessageType::mutationResult) {
      error = kolva::platform::wire_errno(EILSEQ);
    } else if (error == 0 && decode_control_mutation_result(answer.payload, &result)) {
      if (result.succeeded != 0) return true;
      error = static_cast<int>(result.error_code);
    }
  }
  const std::string number = std::to_string(error);
  output.fail(
      "柯瓦输入法没有接受设置（错误 " + number +
      "）：它没在运行时，先切换到柯瓦输入法再试 / Kolva IME did not take the setting (error " +
      number + "): if it is not running, switch to it and try again");
  return false;
}

}  // namespace skin_tool
}  // namespace mivora
