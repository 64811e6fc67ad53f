#pragma once

// What all readers of skin.json share: messages for its author, each told once, and
// values with limits.
//
// Pointers are those of the section that is read; messages point to the place in
// skin.json where the value came from.

#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <set>
#include <string>
#include <tuple>
#include <vector>

#include "engine/skins/json_origins.h"
#include "engine/skins/skin_package.h"

namespace mivora {

// A message in both languages.
struct SkinText {
  std::string zh;
  std::string en;
};

inline const SkinText must_be_object{"应为对象 {…}", "must be an object {...}"};
inline const SkinText unknown_key{"不认识的键，已忽略", "unknown key, ignored"};

// The candidate section of one layout, merged from several places of the file.
struct SkinSection {
  const nlohmann::json& value;
  const JsonOrigins& origins;

  std::string origin(const std::string& pointer) const { return origins.of(pointer, "/candidate"); }
};

class SkinReader {
 public:
  explicit SkinReader(std::vector<SkinDiagnostic>* diagnostics) : diagnostics_(*diagnostics) {}

  bool failed() const { return failed_; }

  // These take pointers into skin.json.
  void fail(const std::string& pointer, const SkinText& text) { add(true, pointer, text); }
  void warn(const std::string& pointer, const SkinText& text) { add(false, pointer, text); }
  bool number(const nlohmann::json& value, const std::string& pointer, double smallest,
              double largest, double* out);

  void check_keys(const SkinSection& section, const std::string& path, const nlohmann::json& object,
                  const std::set<std::string>& known);
  // The object below a key; null when it is not there or is none.
  const nlohmann::json* object(const SkinSection& section, const char* key,
                               const std::set<std::string>& known);

  // An absent key is no failure and changes nothing. `object` is what stands at `path`.
  void whole(const SkinSection& section, const std::string& path, const nlohmann::json& object,
             const char* key, int largest, std::optional<int32_t>* out);
  bool member(const SkinSection& section, const std::string& path, const nlohmann::json& object,
              const char* key, double smallest, double largest, double* out);
  // [x, y]; one that is wrong keeps its value.
  void offset(const SkinSection& section, const std::string& path, const nlohmann::json& object,
              double largest, double* x, double* y);

 private:
  void add(bool error, const std::string& pointer, const SkinText& text);

  std::vector<SkinDiagnostic>& diagnostics_;
  std::set<std::tuple<bool, std::string, std::string>> told_;
  bool failed_ = false;
};

}  // namespace mivora
