/*
 * Reads the small JSON records of installed models and refuses those whose names could lead out of
 * the folder. Both readers load the file as an object, take its members and check the names before
 * they hand out a record. They differ in how strict they are about the version.
 */
#include "formats/installed_model.h"

#include <algorithm>
#include <limits>

#include "platform/files.h"
#include "platform/json.h"

namespace mivora {
namespace {

using nlohmann::json;

constexpr size_t kFolderNameLimit = 32;
constexpr size_t kFileNameLimit = 128;

// Exactly one entry of the folder that it is looked up in, or that folder itself.
bool stays_inside(std::string_view name, size_t limit) {
  // The length is given as 4 because the zero belongs to the set and would otherwise end it. ".."
  // is refused anywhere in the name, so "a..b" fails too; spaces and letters beyond ASCII pass.
  // The limit counts bytes.
  return !name.empty() && name.size() <= limit &&
         name.find_first_of(std::string_view("/:\\\0", 4)) == name.npos &&
         name.find("..") == name.npos;
}

std::optional<json> read_object(const std::string& file) {
  std::string text;
  if (!kolva::platform::read_file(file, kModelRecordLimit, &text)) return std::nullopt;
  // With false for exceptions, broken JSON gives a discarded value, which is no object and so ends
  // in the next line.
  json record = json::parse(text, nullptr, false);
  if (!record.is_object()) return std::nullopt;
  return record;
}

// A missing member and one of another type both give an empty text, which stays_inside() then
// refuses for `dir` and `model`.
std::string text_member(const json& record, const char* key) {
  const auto found = record.find(key);
  return found != record.end() && found->is_string() ? found->get<std::string>() : std::string();
}

std::optional<uint32_t> version_of(const json& value) {
  // Numbers without a sign are kept as unsigned ones.
  if (!value.is_number_unsigned()) return std::nullopt;
  const uint64_t number = value.get<uint64_t>();
  // 4294967295 still passes. Without this check 4294967296 would turn into 0, the value for no
  // version.
  if (number > std::numeric_limits<uint32_t>::max()) return std::nullopt;
  return static_cast<uint32_t>(number);
}

}  // namespace

bool safe_file_name(std::string_view name, size_t limit) {
  // The test for an empty name must come before front(). Unlike stays_inside(), this lets "a..b"
  // pass.
  return !name.empty() && name.size() <= limit && name.front() != '.' &&
         std::all_of(name.begin(), name.end(), [](char c) {
           return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
                  c == '-' || c == '.' || c == '_';
         });
}

std::optional<ModelRecord> read_translator_record(const std::string& file) {
  const auto object = read_object(file);
  if (!object) return std::nullopt;
  ModelRecord record;
  record.dir = text_member(*object, "dir");
  record.model = text_member(*object, "model");
  record.name = text_member(*object, "name");
  record.prompt = text_member(*object, "prompt");
  if (const auto version = object->find("version"); version != object->end()) {
    // A version that doesn't read counts as none here, while the voice record is refused for it.
    record.version = version_of(*version).value_or(0);
  }
  // A prompt that is absent or no string passes and leaves `prompt` empty; a string other than
  // kStudentPrompt refuses the record.
  const bool known = object->count("prompt") == 0 || !object->at("prompt").is_string() ||
                     record.prompt == kStudentPrompt;
  if (!known || !stays_inside(record.dir, kFolderNameLimit) ||
      !stays_inside(record.model, kFileNameLimit)) {
    return std::nullopt;
  }
  return record;
}

std::optional<ModelRecord> read_voice_record(const std::string& file) {
  const auto object = read_object(file);
  if (!object) return std::nullopt;
  ModelRecord record;
  record.dir = text_member(*object, "dir");
  if (!stays_inside(record.dir, kFolderNameLimit)) return std::nullopt;
  if (const auto version = object->find("version"); version != object->end()) {
    const auto number = version_of(*version);
    // Only an absent version leaves 0; one that is negative, a fraction, a text or too large
    // refuses the record.
    if (!number) return std::nullopt;
    record.version = *number;
  }
  return record;
}

}  // namespace mivora
