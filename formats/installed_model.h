#pragma once

// What stands on disk when the user has installed a model: a root folder with a
// small JSON record and, beside it, the folder of the version that the record
// names. The settings application writes both; the input method follows the
// record. Every call looks at the disk anew.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace mivora {

inline constexpr uint64_t kModelRecordLimit = 64 * 1024;

// The prompt style of the translator models that we know how to ask.
inline constexpr std::string_view kStudentPrompt = "kolva-mt-1";

// What may be a file in a package: 1 to `limit` letters, digits, "-", "." and "_"
// of ASCII, and no "." first.
bool safe_file_name(std::string_view name, size_t limit = 128);

struct ModelRecord {
  std::string dir;       // the version folder's name
  uint32_t version = 0;  // 0 when the record has none
  // Of a translator only.
  std::string model;   // the model file's name
  std::string name;    // as people see it; may be empty
  std::string prompt;  // empty or kStudentPrompt
};

// The names in a record lead nowhere but into the root. Whoever removes or replaces
// folders by them asks safe_file_name() as well. Nothing when the record is missing
// or does not read; whether the model files are there is not looked at.
std::optional<ModelRecord> read_translator_record(const std::string& file);
std::optional<ModelRecord> read_voice_record(const std::string& file);

}  // namespace mivora
