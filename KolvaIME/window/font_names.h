#pragma once

// Settings often name a font of another system. This finds an installed family that
// looks like it.

#include <functional>
#include <string>
#include <string_view>

namespace kolva::FontNameMapper {

enum class Weight { light, regular, semibold, bold };
enum class Source { installedAsRequested, mapped, fallback };

struct Resolution {
  std::string family;  // empty: the system's own font for its interface
  Weight weight = Weight::regular;
  Source source = Source::fallback;

  bool operator==(const Resolution&) const = default;
};

using IsInstalled = std::function<bool(const std::string& family)>;

// Lower case, with single spaces.
std::string normalized(std::string_view name);
Resolution resolve(std::string_view name, const IsInstalled& isInstalled);

}  // namespace kolva::FontNameMapper
