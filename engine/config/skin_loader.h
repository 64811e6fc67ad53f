#pragma once

// Dresses a configuration in the skin that the user chose.

#include <functional>
#include <memory>
#include <string>

namespace mivora {

struct Config;
struct SkinPackage;

class SkinLoader {
 public:
  using ImageCheck =
      std::function<bool(const std::shared_ptr<const SkinPackage>& package, std::string* error)>;
  using LightMode = std::function<bool()>;

  void set_image_check(ImageCheck check) { image_check = std::move(check); }
  void set_light_mode(LightMode light) { light_mode = std::move(light); }

  // Skins cannot be loaded yet: the configuration keeps its own colours.
  void apply(Config* config);

  // Whether the appearance of the system has changed since the skin was chosen.
  // Any thread.
  bool mode_outdated() const;

 private:
  ImageCheck image_check;
  LightMode light_mode;
};

}  // namespace mivora
