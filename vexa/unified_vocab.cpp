/*
 * Loads a vocabulary of units, letters and characters with their readings from JSON, and answers
 * look-ups between them. The constructor fills the tables and the optional settings; afterwards
 * unit_id turns a unit into a number, and allowed turns that number into a mask over the
 * characters. Masks are computed on first use and kept in a cache under a lock.
 */
#include "vexa/unified_vocab.h"

#include <algorithm>
#include <stdexcept>

#include "platform/files.h"
#include "platform/json.h"

namespace vexa {
namespace {

using nlohmann::json;

constexpr uint64_t kMaxBytes = 64 << 20;

// An absent key leaves the value as it was. A negative number becomes 0, because the cast alone
// would make it a huge size.
void read_limit(const json& document, const char* key, size_t* out) {
  const auto found = document.find(key);
  if (found != document.end())
    *out = static_cast<size_t>(std::max<int64_t>(found->get<int64_t>(), 0));
}

template <class T>
void read(const json& document, const char* key, T* out) {
  const auto found = document.find(key);
  if (found != document.end()) *out = found->get<T>();
}

}  // namespace

UnifiedVocab::UnifiedVocab(const std::string& path) {
  std::string text;
  if (!kolva::platform::read_file(path, kMaxBytes, &text)) {
    throw std::runtime_error("cannot read " + path);
  }
  const json document = json::parse(text);
  units = document.at("units").get<std::vector<std::string>>();
  for (size_t i = 0; i < units.size(); ++i) unit_table_[units[i]] = static_cast<int64_t>(i);
  read(document, "letters", &letters);

  chars = document.at("chars").get<std::vector<std::string>>();
  // A character that is not listed under the readings keeps an empty list, and no mask will ever
  // include it.
  readings.resize(chars.size());
  const json& known = document.at("readings");
  for (size_t i = 0; i < chars.size(); ++i) {
    char_table_[chars[i]] = static_cast<int32_t>(i);
    if (known.is_object() && known.contains(chars[i])) {
      readings[i] = known.at(chars[i]).get<std::vector<std::string>>();
    }
  }

  read_limit(document, "max_slots", &max_slots);
  read_limit(document, "max_context_tokens", &max_context_tokens);
  read(document, "context_prefix", &context_prefix);
  std::string format;
  read(document, "choice_format", &format);
  ctx_first = format == "ctx-first";
  read_limit(document, "choice_context_tokens", &choice_context_tokens);
  read_limit(document, "choice_candidate_tokens", &choice_candidate_tokens);
  read(document, "choice_compact", &choice_compact);
  read(document, "decoder", &decoder);
  read(document, "decoder_memory", &decoder_memory);
  read(document, "decoder_step", &decoder_step);
}

// Letters are numbered behind the units: with 400 units, the letter at position 2 gets 402.
// Whatever is not found becomes 0, for which allowed permits nothing.
int64_t UnifiedVocab::unit_id(const Unit& unit) const {
  if (unit.kind == 'l') {
    if (unit.text.size() != 1) return 0;
    const size_t at = letters.find(unit.text[0]);
    return at == std::string::npos ? 0 : static_cast<int64_t>(units.size() + at);
  }
  const auto found = unit_table_.find(std::string(1, unit.kind) + ":" + unit.text);
  return found == unit_table_.end() ? 0 : found->second;
}

int32_t UnifiedVocab::char_index(std::string_view character) const {
  const auto found = char_table_.find(std::string(character));
  return found == char_table_.end() ? -1 : found->second;
}

// The lock is held until the mask is filled, so no other thread sees half of it. The reference
// outlives the lock, so a finished mask must not be changed or moved.
const std::vector<uint8_t>& UnifiedVocab::allowed(int64_t id) const {
  std::lock_guard lock(allowed_lock_);
  const auto [entry, added] = allowed_cache_.try_emplace(id);
  std::vector<uint8_t>& mask = entry->second;
  if (!added) return mask;
  mask.assign(chars.size(), 0);
  if (id <= 0 || id >= static_cast<int64_t>(units.size())) return mask;
  const std::string& unit = units[static_cast<size_t>(id)];
  // The first two bytes are the kind and the colon that unit_id puts in front. With nothing behind
  // them, every character that has a reading matches.
  const std::string text = unit.size() < 3 ? "" : unit.substr(2);
  // "f:ma" takes only the reading "ma"; another kind with the same text also takes "man".
  const bool exact = !text.empty() && unit[0] == 'f';
  for (size_t i = 0; i < chars.size(); ++i) {
    mask[i] = std::any_of(readings[i].begin(), readings[i].end(), [&](const std::string& reading) {
      return exact ? reading == text : reading.starts_with(text);
    });
  }
  return mask;
}

}  // namespace vexa
