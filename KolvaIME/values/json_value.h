#pragma once

// Reads the small JSON documents of the application layer: settings, colour
// schemes, skin looks. A malformed document has no value at all; the readers then
// keep their defaults.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

namespace kolva {

class JSONValue {
 public:
  using Array = std::vector<JSONValue>;
  using Object = std::vector<std::pair<std::string, JSONValue>>;  // as written, doubles included
  using Payload = std::variant<std::nullptr_t, bool, int64_t, double, std::string, Array, Object>;

  static constexpr int maximumDepth = 64;  // of open arrays and objects

  JSONValue(Payload payload = nullptr);

  static std::optional<JSONValue> parse(std::string_view text);

  // A member of an object, the last one of that name; null when there is none.
  const JSONValue* operator[](std::string_view key) const;
  const Object* entries() const { return std::get_if<Object>(&payload_); }
  const Array* items() const { return std::get_if<Array>(&payload_); }

  std::optional<std::string> stringValue() const;
  std::optional<bool> boolValue() const;
  bool isNumber() const;
  std::optional<double> doubleValue() const;  // none when not finite
  // The low 32 bits of an integer; a fraction is cut off and the rest clamped.
  std::optional<int32_t> int32Value() const;

  const Payload& payload() const { return payload_; }
  bool operator==(const JSONValue&) const = default;

 private:
  Payload payload_;
};

}  // namespace kolva
