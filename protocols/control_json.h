#pragma once

// Members of the JSON documents on the control channel. For .cpp files only.

#include <limits>
#include <string>

#include "platform/json.h"
#include "protocols/control_frame.h"

namespace mivora::control_json {

using nlohmann::json;

// False when the text is too long for a frame or no JSON object.
inline bool parse(const std::string& text, json* out) {
  if (text.empty() || text.size() > kControlMaxPayload) return false;
  *out = json::parse(text, nullptr, false);
  return out->is_object();
}

// Compact, with the keys in their order. False when it doesn't fit into a frame or a
// text in it is no valid UTF-8.
inline bool write(const json& document, std::string* out) {
  out->clear();
  std::string text;
  try {
    text = document.dump();
  } catch (const json::exception&) {
    return false;
  }
  if (text.size() > kControlMaxPayload) return false;
  *out = std::move(text);
  return true;
}

// Reads members one after the other and remembers whether all were as they must be.
// The plain functions want the member, the `optional_` ones leave `out` as it is
// without one. Numbers are integers that fit, written without fraction or exponent.
class Reader {
 public:
  explicit Reader(const json& object) : object_(object), ok_(object.is_object()) {}

  bool ok() const { return ok_; }
  void require(bool condition) { ok_ = ok_ && condition; }

  void text(const char* key, std::string* out) { require(read_text(key, out)); }
  void flag(const char* key, bool* out) { require(read_flag(key, out)); }
  template <typename T>
  void number(const char* key, T* out) {
    require(read_number(key, out));
  }
  void optional_text(const char* key, std::string* out) {
    require(!has(key) || read_text(key, out));
  }
  void optional_flag(const char* key, bool* out) { require(!has(key) || read_flag(key, out)); }
  template <typename T>
  void optional_number(const char* key, T* out) {
    require(!has(key) || read_number(key, out));
  }
  // Null when it is no array, which `array` then holds against the document.
  const json* array(const char* key) {
    const json* found = find(key);
    require(found && found->is_array());
    return ok_ ? found : nullptr;
  }
  const json* find(const char* key) const {
    if (!object_.is_object()) return nullptr;
    const auto found = object_.find(key);
    return found == object_.end() ? nullptr : &*found;
  }

 private:
  bool has(const char* key) const { return find(key) != nullptr; }
  bool read_text(const char* key, std::string* out) const {
    const json* found = find(key);
    if (!found || !found->is_string()) return false;
    *out = found->get_ref<const std::string&>();
    return true;
  }
  bool read_flag(const char* key, bool* out) const {
    const json* found = find(key);
    if (!found || !found->is_boolean()) return false;
    *out = found->get<bool>();
    return true;
  }
  template <typename T>
  bool read_number(const char* key, T* out) const {
    const json* found = find(key);
    if (!found || !found->is_number_integer()) return false;
    if (found->is_number_unsigned()) {
      const uint64_t value = found->get<uint64_t>();
      if (value > static_cast<uint64_t>(std::numeric_limits<T>::max())) return false;
      *out = static_cast<T>(value);
      return true;
    }
    const int64_t value = found->get<int64_t>();
    if (std::numeric_limits<T>::min() == 0 ||
        value < static_cast<int64_t>(std::numeric_limits<T>::min())) {
      return false;
    }
    *out = static_cast<T>(value);
    return true;
  }

  const json& object_;
  bool ok_;
};

// Names of an enumeration that counts from `First`.
template <int First, size_t Count>
class Names {
 public:
  constexpr explicit Names(const char* const (&names)[Count]) : names_(names) {}

  template <typename Enum>
  bool parse(const std::string& name, Enum* out) const {
    for (size_t i = 0; i < Count; ++i) {
      if (name == names_[i]) {
        *out = static_cast<Enum>(First + static_cast<int>(i));
        return true;
      }
    }
    return false;
  }
  // Null for a value without a name.
  template <typename Enum>
  const char* of(Enum value) const {
    const int64_t index = static_cast<int64_t>(value) - First;
    return index < 0 || index >= static_cast<int64_t>(Count) ? nullptr : names_[index];
  }

 private:
  const char* const (&names_)[Count];
};

}  // namespace mivora::control_json
