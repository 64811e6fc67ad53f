#pragma once

// Sets of flags as scoped enumerations: `a | b`, `contains(set, a)`.

#include <type_traits>

namespace kolva {

// Specialised to true for each enumeration that is a set of flags.
template <class E>
inline constexpr bool isOptionSet = false;

template <class E>
concept OptionSet = isOptionSet<E>;

template <OptionSet E>
constexpr auto raw(E set) {
  return static_cast<std::underlying_type_t<E>>(set);
}

template <OptionSet E>
constexpr E operator|(E a, E b) {
  return static_cast<E>(raw(a) | raw(b));
}

template <OptionSet E>
constexpr E operator&(E a, E b) {
  return static_cast<E>(raw(a) & raw(b));
}

template <OptionSet E>
constexpr E& operator|=(E& a, E b) {
  return a = a | b;
}

// All flags of `flags` are in `set`.
template <OptionSet E>
constexpr bool contains(E set, E flags) {
  return (set & flags) == flags;
}

// At least one of them is.
template <OptionSet E>
constexpr bool intersects(E set, E flags) {
  return raw(set & flags) != 0;
}

}  // namespace kolva
