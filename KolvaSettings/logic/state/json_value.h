#pragma once

// JSON as a plain value: the settings document, requests and answers, texts.
//
// Copies share what they hold and cost nothing; every change makes a new value. So
// comparing two versions of a document looks only at what differs. Values may be
// handed between threads.

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

namespace kolva::settings {

struct JSONError {
  int64_t offset = 0;  // in bytes, a byte-order mark included
  std::string reason;

  bool operator==(const JSONError&) const = default;
  std::string description() const;  // "JSON error at byte 7: expected a key"
};

class JSONValue {
 public:
  using Array = std::vector<JSONValue>;
  using Object = std::map<std::string, JSONValue, std::less<>>;
  using Path = std::span<const std::string>;  // one key a level

  // The deepest level at which a value is read.
  static constexpr int maxDepth = 64;

  JSONValue();  // null
  JSONValue(std::nullptr_t) : JSONValue() {}
  template <typename Bool>
  requires std::is_same_v<Bool, bool> JSONValue(Bool value) : content_(value) {}
  template <typename Integer>
  requires(std::is_integral_v<Integer> && !std::is_same_v<Integer, bool>) JSONValue(Integer value)
      : content_(static_cast<int64_t>(value)) {}
  JSONValue(double value) : content_(value) {}
  JSONValue(std::string value) : content_(std::move(value)) {}
  JSONValue(std::string_view value) : content_(std::string(value)) {}
  JSONValue(const char* value) : content_(std::string(value)) {}
  JSONValue(Array value);
  JSONValue(Object value);
  // Compiled once: g++ 12 warns falsely about a variant that it inlines.
  JSONValue(const JSONValue& other);
  JSONValue(JSONValue&& other) noexcept;
  JSONValue& operator=(const JSONValue& other);
  JSONValue& operator=(JSONValue&& other) noexcept;
  ~JSONValue();
  static JSONValue strings(const std::vector<std::string>& texts);

  // Strict. Bytes and texts are read alike.
  static std::variant<JSONValue, JSONError> parse(std::string_view bytes);
  // Absent when the text is no JSON.
  static std::optional<JSONValue> parsed(std::string_view bytes);
  // Compact, with sorted keys: one text for one value.
  std::string serialized() const;

  // Absent or null when the value is of another kind. Pointers live as long as the
  // value, so keep it: not `parse(...).objectValue()`.
  std::optional<bool> boolValue() const;
  std::optional<int64_t> intValue() const;  // also of 3.0
  const std::string* stringValue() const;
  const Array* arrayValue() const;
  const Object* objectValue() const;
  bool isNull() const { return content_.index() == 0; }
  bool isObject() const { return objectValue() != nullptr; }
  bool isInt() const { return std::holds_alternative<int64_t>(content_); }
  const double* doubleValue() const { return std::get_if<double>(&content_); }

  // What lies at the path; null when a step finds no object or no such key.
  const JSONValue* value(Path at) const;
  // The member of an object. Null when this is none, or lacks it.
  const JSONValue* member(std::string_view key) const;
  // The text of a member; empty when it is missing or no text.
  std::string text(std::string_view key) const;

  // Copies with a change. `setting` makes the objects on the way, in place of what
  // is no object.
  JSONValue setting(Path path, JSONValue to) const;
  JSONValue removing(Path path, bool pruneEmptyParents) const;
  // Without members that are null, at every depth. Nulls in arrays stay.
  JSONValue strippingNulls() const;

  // Numbers are equal by value: 1 and 1.0.
  bool operator==(const JSONValue& other) const;

 private:
  std::variant<std::monostate, bool, int64_t, double, std::string, std::shared_ptr<const Array>,
               std::shared_ptr<const Object>>
      content_;
};

// RFC 7396. A null in a patch deletes.
namespace MergePatch {
JSONValue apply(const JSONValue& patch, const JSONValue& to);
// The smallest patch; absent when nothing differs.
std::optional<JSONValue> diff(const JSONValue& from, const JSONValue& to);
// What a patch sets or deletes, in the order of the keys.
std::vector<std::vector<std::string>> leafPaths(const JSONValue& of);
}  // namespace MergePatch

}  // namespace kolva::settings
