#pragma once

// Reads a parsed scheme.json into a SchemeManifest. Every problem becomes an issue
// with the field's JSON pointer, and reading goes on with the next field; a field
// that fails keeps its default.

#include <initializer_list>
#include <map>
#include <nlohmann/json_fwd.hpp>
#include <string>
#include <string_view>
#include <vector>

#include "engine/schemes/scheme_manifest.h"

namespace mivora {

class ManifestReader {
 public:
  ManifestReader(const SchemeParseOptions& options, SchemeManifest& manifest, SchemeReport& report)
      : options_(options), manifest_(manifest), report_(report) {}

  void read(const nlohmann::json& document);

 private:
  using Json = nlohmann::json;
  using SpellingCodes = std::map<std::string, std::vector<std::string>>;

  struct TextRule {
    size_t min = 0;  // in characters
    size_t max = 0;
    bool strip = true;
    bool required = false;
  };

  void field_error(const std::string& path, const std::string& message);
  static std::string child(const std::string& path, std::string_view key);
  // Null, after an issue, for a field that is there and is no object.
  const Json* object_at(const Json& object, const char* key, const std::string& path);
  void unknown_keys(const Json& object, std::initializer_list<std::string_view> known,
                    const std::string& path);
  bool text(const Json& object, const char* key, const std::string& path, const TextRule& rule,
            std::string* target);
  void boolean(const Json& object, const char* key, const std::string& path, bool* target);

  void read_schema_version(const Json& document);
  bool read_kind(const Json& document);
  void read_id(const Json& document);
  void read_texts(const Json& document);
  void read_converted_from(const Json& document);

  void read_aux_code(const Json& section);
  void read_root_initial_keys(const Json& section, const std::string& path);
  void read_aux_example(const Json& section, const std::string& path);

  // In shuangpin_section.cpp.
  void read_shuangpin(const Json& section);
  bool read_alphabet(const Json& section);
  void read_initials(const Json& section);
  void read_finals(const Json& section);
  bool final_keys(const Json& value, const std::string& path, std::vector<char>* keys);
  void read_zero_initial(const Json& section);
  void read_final_aliases(const Json& section);
  void read_expected_collisions(const Json& section);
  void read_shuangpin_example(const Json& section);
  void check_finals_have_keys();
  bool key_char(const Json& value, const std::string& path, char* key);
  bool codes(const Json& value, const std::string& path, std::vector<std::string>* codes);
  void spelling_codes(const Json& section, const char* key, SpellingCodes* codes);

  const SchemeParseOptions& options_;
  SchemeManifest& manifest_;
  SchemeReport& report_;
};

}  // namespace mivora
