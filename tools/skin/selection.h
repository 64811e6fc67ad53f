#pragma once

// Which skin the candidate window wears. The running input method keeps the settings; the
// tool reads them and asks it for changes.

#include <nlohmann/json_fwd.hpp>
#include <string>

#include "tools/skin/output.h"
#include "tools/skin/skin_store.h"

namespace mivora {

struct SkinSelection {
  std::string skin;  // empty: a built-in look
  std::string theme = "moon_light";
};

SkinSelection select_skin_entry(const SkinEntry& entry, const SkinSelection& current);
std::string skin_entry_id(const SkinSelection& selection);  // "@light" and "@dark" for the looks

namespace skin_tool {

SkinSelection current_selection();
nlohmann::ordered_json user_settings();

// The settings that choose the skin.
nlohmann::ordered_json choosing_patch(const SkinEntry& entry, const SkinSelection& current);

// False after a message when the input method didn't take them.
bool patch_settings(const nlohmann::ordered_json& patch, const Environment& environment,
                    const Output& output);

// An empty object for a file that holds none.
nlohmann::ordered_json read_object(const std::string& path);

}  // namespace skin_tool
}  // namespace mivora
