#pragma once

// Dresses a configuration in the skin that the user chose. A skin that breaks while
// it is in use keeps its last good look, and one whose pictures ended the program is
// worn without them.

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>

namespace mivora {

struct Config;
struct SkinPackage;
struct SkinStatus;

class SkinLoader {
 public:
  // Decodes every picture. `failed` receives one that cannot be decoded.
  using ImageCheck = std::function<bool(const SkinPackage& package, std::string* failed)>;
  using LightMode = std::function<bool()>;  // any thread

  void set_image_check(ImageCheck check) { image_check = std::move(check); }
  void set_light_mode(LightMode light) { light_mode = std::move(light); }

  // One thread at a time.
  void apply(Config* config);

  // Whether the appearance of the system has changed since the skin was chosen.
  // Any thread.
  bool mode_outdated() const;

 private:
  enum class Mode { fixed, light, dark };  // of a pair that follows the system

  bool is_light() const { return !light_mode || light_mode(); }
  std::string choose(const Config& config);
  void mind_marker(const std::string& id);
  std::shared_ptr<const SkinPackage> load(const std::string& id, SkinStatus* status);
  void tell(SkinStatus status);

  ImageCheck image_check;
  LightMode light_mode;
  std::map<std::string, std::shared_ptr<const SkinPackage>> last_good;  // by id
  std::optional<std::string> last_choice;                               // none before the first
  std::string crashed;  // the pictures that ended an earlier process
  bool status_written = false;
  std::string last_problem;  // in the problems log; not repeated
  std::atomic<Mode> mode = Mode::fixed;
};

}  // namespace mivora
