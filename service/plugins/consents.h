#pragma once

// Which plugins the user has allowed to run. A consent holds for exactly these files,
// this program and this machine; each change needs a new one. A plugin that hears the
// user speak needs an acknowledgement besides.
//
// One file, read and replaced whole at each change. Only one thread may change it;
// any may read.

#include <cstdint>
#include <map>
#include <string>

#include "service/plugins/manifest.h"

namespace mivora::plugin {

struct Consent {
  std::string hash;
  std::string command;    // absolute path of the program
  int64_t time = 0;       // seconds since the Unix epoch
  std::string voice_ack;  // the hash that the acknowledgement holds for; empty: none
};
using Consents = std::map<std::string, Consent>;  // by plugin id

// Empty without a digest or a machine to bind it to.
std::string consent_hash(const std::string& package_digest, const std::string& program);
std::string consent_hash(const std::string& package_digest, const std::string& program,
                         const std::string& machine);  // "00112233-4455-6677-8899-aabbccddeeff"

// A file that can't be read holds no consents.
Consents read_consents(const std::string& file);

bool grant_consent(const std::string& file, const Manifest& manifest, const std::string& program,
                   const std::string& package_digest);
bool grant_consent(const std::string& file, const Manifest& manifest, const std::string& program);
bool grant_voice_ack(const std::string& file, const std::string& id, const std::string& hash);
bool voice_acknowledged(const std::string& file, const std::string& id, const std::string& hash);
// True only when the file surely holds none for this plugin any more.
bool revoke_consent(const std::string& file, const std::string& id);

// Whether there is a consent whose program can still run; the files are not looked at.
// `reason` may stay empty.
bool consent_may_match(const std::string& file, const Manifest& manifest, std::string* reason);
// The whole test. `program` is what may be started.
bool consent_granted(const std::string& file, const Manifest& manifest,
                     const std::string& package_digest, std::string* program, std::string* reason);
bool consent_granted(const std::string& file, const Manifest& manifest, std::string* program,
                     std::string* reason);

}  // namespace mivora::plugin
