#include "engine/config/skin_loader.h"

#include <ctime>

#include "engine/config/config.h"
#include "engine/skins/skin_load.h"
#include "engine/skins/skin_status.h"
#include "platform/data_folders.h"
#include "platform/problem_log.h"

namespace mivora {
namespace {

std::string local_time() {
  const std::time_t now = std::time(nullptr);
  std::tm parts{};
  char text[32];
  ::localtime_r(&now, &parts);
  return {text, std::strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%S", &parts)};
}

std::string problem_line(const SkinStatus& status) {
  if (status.errors.empty()) return "";
  const SkinDiagnostic& first = status.errors.front();
  std::string line = "skin " + status.id + ": " + first.en;
  if (!first.pointer.empty()) line += " at " + first.pointer;
  if (status.using_last_good) line += " (the version loaded before stays in use)";
  return line;
}

}  // namespace

std::string SkinLoader::choose(const Config& config) {
  const bool follows = config.skin.empty() && config.theme_follow_system &&
                       !(config.skin_light.empty() && config.skin_dark.empty());
  if (!follows) {
    mode = Mode::fixed;
    return config.skin;
  }
  const bool light = is_light();
  mode = light ? Mode::light : Mode::dark;
  return light ? config.skin_light : config.skin_dark;
}

void SkinLoader::apply(Config* config) {
  if (!config) return;
  const std::string id = choose(*config);
  if (id.empty()) {
    if (status_written) tell({.ok = true});
    status_written = false;
    last_problem.clear();
    return;
  }

  SkinStatus status{.id = id};
  SkinLoadResult loaded = load_skin(default_skin_roots(), id);
  for (SkinDiagnostic& diagnostic : loaded.diagnostics) {
    (diagnostic.error ? status.errors : status.warnings).push_back(std::move(diagnostic));
  }
  status.ok = loaded.package != nullptr;
  if (status.ok) last_good[id] = loaded.package;
  if (const auto package = last_good.find(id); package != last_good.end()) {
    status.using_last_good = !status.ok;
    const std::string& base = package->second->base;
    if (mode != Mode::fixed && config->color_schemes.contains(base)) config->theme = base;
    apply_skin_to_config(config, package->second);
  }

  const std::string problem = problem_line(status);
  if (!problem.empty() && problem != last_problem) log_problem("skin", problem);
  last_problem = problem;
  tell(std::move(status));
  status_written = true;
}

void SkinLoader::tell(SkinStatus status) {
  const std::string folder = local_data_dir();
  if (folder.empty()) return;
  status.time = local_time();
  if (!write_skin_status(folder + kSkinStatusName, status))
    log_problem("skin", "cannot write skin_status.json");
}

bool SkinLoader::mode_outdated() const {
  const Mode used = mode;
  return used != Mode::fixed && is_light() != (used == Mode::light);
}

}  // namespace mivora
