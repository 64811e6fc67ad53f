/*
 * Carries either a value at index 0 of a variant or an error at index 1, so that a failure is
 * returned like any other value and the caller tests it before reading.
 */
#pragma once

// A value, or why there is none.

#include <utility>
#include <variant>

namespace kolva::settings {

struct SettingsError;

template <typename T, typename Error = SettingsError>
class [[nodiscard]] Result {
 public:
  Result(T value) : content_(std::in_place_index<0>, std::move(value)) {}
  Result(Error error) : content_(std::in_place_index<1>, std::move(error)) {}

  explicit operator bool() const { return content_.index() == 0; }
  // Throws std::bad_variant_access on a failure, as error() does on a success.
  const T& operator*() const { return std::get<0>(content_); }
  const T* operator->() const { return &std::get<0>(content_); }
  const Error& error() const { return std::get<1>(content_); }

 private:
  std::variant<T, Error> content_;
};

template <typename Error>
class [[nodiscard]] Result<void, Error> {
 public:
  // Starts with std::monostate at index 0, which counts as success.
  Result() = default;
  Result(Error error) : content_(std::in_place_index<1>, std::move(error)) {}

  explicit operator bool() const { return content_.index() == 0; }
  const Error& error() const { return std::get<1>(content_); }

 private:
  std::variant<std::monostate, Error> content_;
};

}  // namespace kolva::settings
