/*
 * Keeps the user's consents in one JSON file and tests plugins against them. Granting stores a
 * hash over package digest, program path and machine id; testing computes it again from the stored
 * path and the present digest, so a change to any of the three ends the consent. The voice
 * acknowledgement is a copy of that hash and ends with it. Each change reads the file, alters one
 * record and writes everything back, which is why two threads must not do it at once.
 */
#include "service/plugins/consents.h"

#include <ctime>
#include <optional>

#include "platform/files.h"
#include "platform/folder_walk.h"
#include "platform/json.h"
#include "platform/sha256.h"
#include "service/plugins/package_digest.h"
#include "service/plugins/program_check.h"

namespace mivora::plugin {
namespace {

using nlohmann::json;

constexpr uint64_t kLargestFile = 1'048'576;

// In the form of a UUID; empty when this machine has no id.
std::string machine_id() {
  std::string id;
  if (!kolva::platform::read_regular_file("/etc/machine-id", 64, &id)) return "";
  while (!id.empty() && id.back() == '\n') id.pop_back();
  // Anything but 32 lowercase hex digits counts as no id, and without one no consent can be
  // granted or matched.
  if (id.size() != 32 || id.find_first_not_of("0123456789abcdef") != std::string::npos) return "";
  // Each position already counts the hyphens before it, which gives groups of 8, 4, 4, 4 and 12
  // digits.
  for (const size_t hyphen : {8, 13, 18, 23}) id.insert(hyphen, 1, '-');
  return id;
}

std::string text_of(const json& object, const char* key) {
  const auto found = object.find(key);
  return found != object.end() && found->is_string() ? found->get<std::string>() : "";
}

// False when there is a file that can't be understood.
bool parse_consents(const std::string& file, Consents* consents) {
  std::string text;
  if (!kolva::platform::read_regular_file(file, kLargestFile, &text)) {
    int error = 0;
    // A file that isn't there holds no consents and is fine. Any other failure to read may hide
    // some, so it must be reported.
    return !kolva::platform::get_file_info(file, nullptr, &error) && error == ENOENT;
  }
  const json document = json::parse(text, nullptr, false);
  if (!document.is_object()) return false;
  for (const auto& [id, entry] : document.items()) {
    if (!entry.is_object() || !entry.contains("hash") || !entry["hash"].is_string() ||
        !entry.contains("command") || !entry["command"].is_string()) {
      // An incomplete entry is skipped without spoiling the others. It is gone from the file after
      // the next write, which knows only what was read.
      continue;
    }
    Consent consent{entry["hash"], entry["command"], 0, text_of(entry, "voice_ack")};
    const auto time = entry.find("time");
    if (time != entry.end() && time->is_number_integer()) consent.time = *time;
    consents->emplace(id, std::move(consent));
  }
  return true;
}

bool write_consents(const std::string& file, const Consents& consents) {
  json document = json::object();
  for (const auto& [id, consent] : consents) {
    json& entry = document[id];
    entry = {{"hash", consent.hash}, {"command", consent.command}, {"time", consent.time}};
    if (!consent.voice_ack.empty()) entry["voice_ack"] = consent.voice_ack;
  }
  // Invalid UTF-8 is replaced in the output; by default dump() would throw on it.
  return kolva::platform::write_file_atomically(
      file, document.dump(2, ' ', false, json::error_handler_t::replace) + "\n");
}

// An empty `reason` without a record means there is no usable consent entry; otherwise it says why
// the program can't run. `reason` must not be null here.
std::optional<Consent> usable_record(const Consents& consents, const Manifest& manifest,
                                     std::string* reason) {
  reason->clear();
  const auto found = consents.find(manifest.id);
  if (found == consents.end() || !found->second.command.starts_with('/')) return std::nullopt;
  const std::string& program = found->second.command;
  *reason = kolva::platform::file_exists(program)
                ? program_refusal(program)
                : "program not found: " + program +
                      " (confirmed earlier; confirm the plugin again in Settings)";
  if (!reason->empty()) return std::nullopt;
  return found->second;
}

}  // namespace

std::string consent_hash(const std::string& package_digest, const std::string& program) {
  return consent_hash(package_digest, program, machine_id());
}

std::string consent_hash(const std::string& package_digest, const std::string& program,
                         const std::string& machine) {
  if (package_digest.empty() || machine.empty()) return "";
  // The zero bytes keep the parts apart: without them "ab" and "c" would give the same hash as "a"
  // and "bc".
  return kolva::platform::sha256_hex(package_digest + '\0' + program + '\0' + machine);
}

Consents read_consents(const std::string& file) {
  Consents consents;
  if (!parse_consents(file, &consents)) consents.clear();
  return consents;
}

bool grant_consent(const std::string& file, const Manifest& manifest, const std::string& program,
                   const std::string& package_digest) {
  const std::string hash = consent_hash(package_digest, program);
  if (hash.empty() || program.empty() || !valid_plugin_id(manifest.id)) return false;
  Consents consents = read_consents(file);
  // An existing record is reused so that its voice acknowledgement survives when the same files
  // and program are confirmed again.
  Consent& consent = consents[manifest.id];
  consent.hash = hash;
  consent.command = program;
  consent.time = std::time(nullptr);
  // After a change of the plugin the new hash differs from the acknowledged one, and the user has
  // to be asked about voice again.
  if (consent.voice_ack != hash) consent.voice_ack.clear();
  return write_consents(file, consents);
}

// Takes the digest of the folder as it is now. A caller that has shown the user a certain state
// passes that digest to the overload above.
bool grant_consent(const std::string& file, const Manifest& manifest, const std::string& program) {
  const PackageDigest digest = plugin_package_digest(manifest.folder);
  return digest.ok && grant_consent(file, manifest, program, digest.sha256);
}

bool grant_voice_ack(const std::string& file, const std::string& id, const std::string& hash) {
  Consents consents = read_consents(file);
  const auto found = consents.find(id);
  // Only the hash that the consent holds now can be acknowledged, so the consent has to be granted
  // first.
  if (hash.empty() || found == consents.end() || found->second.hash != hash) return false;
  if (found->second.voice_ack == hash) return true;
  found->second.voice_ack = hash;
  return write_consents(file, consents);
}

bool voice_acknowledged(const std::string& file, const std::string& id, const std::string& hash) {
  const Consents consents = read_consents(file);
  const auto found = consents.find(id);
  // Without the first test an empty hash would match a record that has no acknowledgement.
  return !hash.empty() && found != consents.end() && found->second.voice_ack == hash;
}

bool revoke_consent(const std::string& file, const std::string& id) {
  Consents consents;
  // Not read_consents(), which turns a damaged file into an empty list: the plugin would then seem
  // to be revoked already.
  if (!parse_consents(file, &consents)) return false;
  return consents.erase(id) == 0 || write_consents(file, consents);
}

bool consent_may_match(const std::string& file, const Manifest& manifest, std::string* reason) {
  std::string unused;
  return usable_record(read_consents(file), manifest, reason ? reason : &unused).has_value();
}

bool consent_granted(const std::string& file, const Manifest& manifest,
                     const std::string& package_digest, std::string* program, std::string* reason) {
  std::string unused;
  const auto record = usable_record(read_consents(file), manifest, reason ? reason : &unused);
  if (!record) return false;
  const std::string hash = consent_hash(package_digest, record->command);
  // A mismatch leaves `reason` empty: the user simply hasn't allowed this state. `program` is set
  // only on success.
  if (hash.empty() || hash != record->hash) return false;
  if (program) *program = record->command;
  return true;
}

bool consent_granted(const std::string& file, const Manifest& manifest, std::string* program,
                     std::string* reason) {
  // The cheap test comes first, so the folder is read and hashed only for a plugin whose record
  // could still match.
  if (!consent_may_match(file, manifest, reason)) return false;
  const PackageDigest digest = plugin_package_digest(manifest.folder);
  if (!digest.ok && reason) *reason = "the plugin folder cannot be read: " + digest.error;
  return digest.ok && consent_granted(file, manifest, digest.sha256, program, reason);
}

}  // namespace mivora::plugin
