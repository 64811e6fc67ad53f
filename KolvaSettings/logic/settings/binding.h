#pragma once

#include <functional>

namespace kolva::settings {

// What a control shows and what it does when the user changes it. It keeps no value:
// after `set`, ask `get` what has become of it.
template <typename T>
struct Binding {
  std::function<T()> get;
  std::function<void(T)> set;
};

}  // namespace kolva::settings
