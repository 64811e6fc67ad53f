/*
 * Picks the skin that the settings ask for, puts it on the configuration, and reports the outcome
 * in a status file and the problems log. A pass has a fixed order: the choice sets the mode, the
 * marker of an unfinished start is considered, and only then is the package loaded and its
 * pictures tried. A package that loads is remembered by id and stands in when a later load of that
 * id fails. Pictures that match the marker are not tried again, and the skin is applied without
 * them.
 */
#include "engine/config/skin_loader.h"

#include <ctime>

#include "engine/config/config.h"
#include "engine/skins/skin_load.h"
#include "engine/skins/skin_marker.h"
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
  // The braces pick the constructor from pointer and length, and strftime returns that length.
  // With a four-digit year the text takes 19 of the 32 characters.
  return {text, std::strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%S", &parts)};
}

// Gives one line at most: the first error, or else the note about images. Warnings do not reach
// the log this way, and an empty result means there is nothing to log.
std::string problem_line(const SkinStatus& status) {
  if (status.errors.empty()) {
    if (!status.images_disabled) return "";
    return "skin " + status.id + ": images are off, the last start did not finish drawing them";
  }
  const SkinDiagnostic& first = status.errors.front();
  std::string line = "skin " + status.id + ": " + first.en;
  if (!first.pointer.empty()) line += " at " + first.pointer;
  if (status.using_last_good) line += " (the version loaded before stays in use)";
  return line;
}

// Looks for the background in the base scheme, then in the configuration's scheme of the same
// name, and falls back to white.
SkinColor base_color(const SkinPackage& skin, const Config& config) {
  const SchemeColors* scheme = skin_base_scheme(skin.base);
  const auto own = config.color_schemes.find(skin.base);
  if (!scheme && own != config.color_schemes.end()) scheme = &own->second;
  if (!scheme) return {255, 255, 255, 255};
  const int color = scheme->back_color;
  return {static_cast<uint8_t>(color), static_cast<uint8_t>(color >> 8),
          static_cast<uint8_t>(color >> 16), 255};
}

// Colours that were chosen for a picture may be unreadable without it.
void take_pictures_off(SkinCandidate* candidate, SkinColor base) {
  std::optional<SkinColor>& background = candidate->colors.background;
  // From alpha 128 up, the background is made solid and the other colours stay, since they still
  // have their ground. A fainter one, or a picture alone, cannot carry them, so all colours are
  // dropped and those of the scheme remain. A skin with neither keeps its colours.
  if (background && background->a >= 128) {
    background = skin_flatten(*background, base);
  } else if (background || candidate->background_image) {
    candidate->colors = {};
  }
  candidate->background_image.reset();
  candidate->highlight_image.reset();
  candidate->preedit_icon.reset();
  candidate->shadow.reset();
  candidate->decorations.clear();
}

std::shared_ptr<const SkinPackage> without_pictures(const SkinPackage& skin, const Config& config) {
  // The package is shared with last_good, so the pictures are taken from a copy and the remembered
  // one keeps them.
  auto copy = std::make_shared<SkinPackage>(skin);
  copy->images_disabled = true;
  copy->image_signature.clear();
  const SkinColor base = base_color(skin, config);
  take_pictures_off(&copy->horizontal, base);
  take_pictures_off(&copy->vertical, base);
  return copy;
}

std::string local_file(const char* name) {
  const std::string folder = local_data_dir();
  // Nothing is put between folder and name, so the folder must end in a separator. An unknown
  // folder gives an empty path.
  return folder.empty() ? "" : folder + name;
}

}  // namespace

std::string SkinLoader::choose(const Config& config) {
  // A fixed skin wins over the pair, and one filled half is enough to follow the system. The other
  // half then yields an empty id, yet the mode is still recorded, so a later change of appearance
  // is noticed.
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

// Another choice ends what an earlier process has left.
void SkinLoader::mind_marker(const std::string& id) {
  const std::string path = local_file(skin_loading_marker_name);
  // The marker is read at the first choice only. Turning the skin off keeps what was read, but it
  // changes last_choice to empty, so choosing the same skin again counts as another choice and
  // gives its pictures a new try.
  if (!last_choice) {
    if (!id.empty()) crashed = read_skin_loading_marker(path);
  } else if (*last_choice != id && !id.empty() && !crashed.empty()) {
    crashed.clear();
    remove_skin_loading_marker(path);
  }
  last_choice = id;
}

std::shared_ptr<const SkinPackage> SkinLoader::load(const std::string& id, SkinStatus* status) {
  SkinLoadResult loaded = load_skin(default_skin_roots(), id);
  for (SkinDiagnostic& diagnostic : loaded.diagnostics) {
    (diagnostic.error ? status->errors : status->warnings).push_back(std::move(diagnostic));
  }
  const auto& skin = loaded.package;
  std::string failed;
  // Pictures that match the marker skip the check, because decoding them could end this process
  // too; the package is still returned, and apply strips it.
  if (skin && image_check && !skin->image_signature.empty() && skin->image_signature != crashed &&
      !image_check(*skin, &failed)) {
    status->errors.push_back({true, "", "图片解不开（文件损坏？）：" + failed,
                              "an image cannot be decoded (a damaged file?): " + failed});
    return nullptr;
  }
  return skin;
}

void SkinLoader::apply(Config* config) {
  if (!config) return;
  const std::string id = choose(*config);
  mind_marker(id);
  if (id.empty()) {
    // Clears the status of a skin that was in use before. Without such a status nothing is
    // written, so a user without skins gets no file.
    if (status_written) tell({.ok = true});
    status_written = false;
    last_problem.clear();
    return;
  }

  SkinStatus status{.id = id};
  std::shared_ptr<const SkinPackage> skin = load(id, &status);
  status.ok = skin != nullptr;
  if (skin) {
    // Stored before any pictures are taken off, so a later fallback has the complete skin. The
    // status stays not ok when an older package stands in.
    last_good[id] = skin;
  } else if (const auto before = last_good.find(id); before != last_good.end()) {
    skin = before->second;
    status.using_last_good = true;
  }
  if (skin) {
    // When the skin follows the system, the theme moves to the skin's base scheme. This must
    // precede apply_skin_to_config, which colours the scheme that the theme names.
    if (mode != Mode::fixed && config->color_schemes.contains(skin->base)) {
      config->theme = skin->base;
    }
    // Without the first test, a skin with no pictures would match, as its signature and the marker
    // would both be empty.
    if (!crashed.empty() && skin->image_signature == crashed) {
      skin = without_pictures(*skin, *config);
      status.images_disabled = true;
      status.warnings.push_back(
          {false, "",
           "上次启动没能画出这个皮肤的图片，现在只用颜色和布局；改动图片或重新选择皮肤后再试",
           "the last start did not finish drawing this skin's images; only its colors and geometry "
           "are used until the images change or it is chosen again"});
    }
    apply_skin_to_config(config, skin);
  }

  const std::string problem = problem_line(status);
  if (!problem.empty() && problem != last_problem) log_problem("skin", problem);
  // Also stored when empty, so a problem that returns after a good load is logged again.
  last_problem = problem;
  tell(std::move(status));
  status_written = true;
}

void SkinLoader::tell(SkinStatus status) {
  const std::string path = local_file(kSkinStatusName);
  if (path.empty()) return;
  status.time = local_time();
  if (!write_skin_status(path, status)) log_problem("skin", "cannot write skin_status.json");
}

bool SkinLoader::mode_outdated() const {
  // Read once, since apply may change the mode on another thread between the two comparisons.
  const Mode used = mode;
  return used != Mode::fixed && is_light() != (used == Mode::light);
}

}  // namespace mivora
