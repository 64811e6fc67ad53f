/*
 * Builds the JSON merge patches that take a plugin out of the settings or put it back, and makes
 * ids for plugins. The lookups and patches all walk kRoles, so a new row there reaches each of
 * them. Every patch also carries the next generation number.
 */
#include "service/plugins/model_roles.h"

#include <algorithm>
#include <iterator>

namespace mivora::settings::models {
namespace {

constexpr size_t kLongestId = 64;
constexpr int kLastGeneration = 999999;
constexpr int kMostNumbers = 9999;

// Ids and names need no escaping.
std::string patch_of(const std::string& members, int generation) {
  // `members` must be empty or end with a comma, since "generation" follows directly.
  return "{\"plugins\":{" + members + "\"generation\":" + std::to_string(generation) + "}}";
}

bool is_letter_or_digit(char c) { return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9'); }

void drop_last_marks(std::string* id) {
  while (!id->empty() && (id->back() == '-' || id->back() == '.')) id->pop_back();
}

// Windows reserves these names with any extension, so "con.txt" is cut to "con" before the test.
// Expects lower case.
bool is_device_name(std::string_view id) {
  const std::string_view name = id.substr(0, id.find('.'));
  const bool numbered = name.size() == 4 && (name.starts_with("com") || name.starts_with("lpt")) &&
                        name[3] >= '1' && name[3] <= '9';
  return numbered || name == "con" || name == "prn" || name == "aux" || name == "nul";
}

}  // namespace

bool uses_plugin(const Plugins& plugins, const std::string& id) {
  return !id.empty() && std::any_of(std::begin(kRoles), std::end(kRoles), [&](const Role& role) {
    return role.active && plugins.*role.id == id;
  });
}

bool names_plugin(const Plugins& plugins, const std::string& id) {
  return !id.empty() && std::any_of(std::begin(kRoles), std::end(kRoles),
                                    [&](const Role& role) { return plugins.*role.id == id; });
}

int next_generation(int generation) {
  // 999998 gives 999999, which gives 0, as does a negative number.
  return generation >= 0 && generation < kLastGeneration ? generation + 1 : 0;
}

std::string clear_patch(const Plugins& plugins, const std::string& id) {
  std::string members;
  for (const Role& role : kRoles) {
    if (!id.empty() && plugins.*role.id == id)
      members += "\"" + std::string(role.name) + "\":\"\",";
  }
  return patch_of(members, next_generation(plugins.generation));
}

std::string restore_patch(const Plugins& before, const Plugins& now, const std::string& id) {
  std::string members;
  bool enable = false;
  for (const Role& role : kRoles) {
    if (id.empty() || before.*role.id != id || !(now.*role.id).empty()) continue;
    members += "\"" + std::string(role.name) + "\":\"" + id + "\",";
    // Giving back a role that is only set aside doesn't switch plugins on.
    enable = enable || (role.active && before.enable);
  }
  if (enable) members += "\"enable\":true,";
  return patch_of(members, next_generation(now.generation));
}

// "My Plugin (v2)" becomes "my-plugin-v2-" in the loop, as a run of other characters gives a
// single "-", and then "my-plugin-v2".
std::string derive_plugin_id(std::string_view name) {
  std::string id;
  for (char c : name) {
    if (c >= 'A' && c <= 'Z') c = static_cast<char>(c | 0x20);
    if (is_letter_or_digit(c) || c == '.' || c == '_') {
      id += c;
    } else if (!id.ends_with('-')) {
      id += '-';
    }
  }
  id.erase(id.begin(), std::find_if(id.begin(), id.end(), is_letter_or_digit));
  if (id.size() > kLongestId) id.resize(kLongestId);
  // Comes after the cut, which can leave a mark at the end.
  drop_last_marks(&id);
  return id.empty() || is_device_name(id) ? "plugin" : id;
}

std::string unused_plugin_id(const std::string& id,
                             const std::function<bool(const std::string&)>& taken) {
  if (!taken(id)) return id;
  for (int number = 2; number <= kMostNumbers; ++number) {
    const std::string ending = "-" + std::to_string(number);
    // Makes room for the ending: with "-2", 62 of the 64 characters remain.
    std::string start = id.substr(0, kLongestId - ending.size());
    drop_last_marks(&start);
    const std::string candidate = (start.empty() ? "plugin" : start) + ending;
    if (!taken(candidate)) return candidate;
  }
  // With all numbers up to 9999 taken, the caller gets the taken id back.
  return id;
}

}  // namespace mivora::settings::models
