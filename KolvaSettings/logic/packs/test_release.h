/*
 * Builds signed releases in memory as maps from path to bytes: a main source, a mirror and a flat
 * package. The add methods take or make file bytes, store them with addFile, describe them with
 * entry, and pass the manifest to list, which signs the exact text it stores. Each new signer
 * makes its own key, so the public key must come from the signer of the same release. zip and
 * writePackage read the package as it stands, so they come last.
 */
#pragma once

// For tests: packs of one's own, signed and laid out as the sources have them.

#include <openssl/ecdsa.h>
#include <openssl/evp.h>

#include <array>
#include <filesystem>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "KolvaSettings/logic/packs/pack_manifests.h"
#include "KolvaSettings/logic/packs/pack_trust.h"
#include "KolvaSettings/logic/state/json_value.h"
#include "formats/glossary_writer.h"
#include "formats/zip.h"
#include "platform/files.h"
#include "platform/sha256.h"

namespace kolva::settings {

// Copies share one key through the pointer, so a copied release still signs for the same public
// key.
class TestSigner {
 public:
  std::string publicKey() const {
    std::array<uint8_t, 65> point;  // a mark, then both numbers
    size_t size = 0;
    // An uncompressed P-256 point has 1 + 32 + 32 = 65 bytes. Skipping the first leaves the 64
    // that base64() reads.
    EVP_PKEY_get_octet_string_param(key_.get(), "pub", point.data(), point.size(), &size);
    return base64(point.data() + 1);
  }

  std::string sign(std::string_view bytes) const {
    std::array<uint8_t, 128> envelope;
    size_t size = envelope.size();
    EVP_MD_CTX* context = EVP_MD_CTX_new();
    EVP_DigestSignInit(context, nullptr, EVP_sha256(), nullptr, key_.get());
    EVP_DigestSign(context, envelope.data(), &size, reinterpret_cast<const uint8_t*>(bytes.data()),
                   bytes.size());
    EVP_MD_CTX_free(context);
    const uint8_t* at = envelope.data();
    // The signature comes as DER, whose length varies. Parsing moves the pointer it is given,
    // hence the separate `at`.
    ECDSA_SIG* numbers = d2i_ECDSA_SIG(nullptr, &at, static_cast<long>(size));
    std::array<uint8_t, 64> raw;
    // Zeros in front fill each number up to 32 bytes. Without them a short r would leave s in the
    // wrong place.
    BN_bn2binpad(ECDSA_SIG_get0_r(numbers), raw.data(), 32);
    BN_bn2binpad(ECDSA_SIG_get0_s(numbers), raw.data() + 32, 32);
    ECDSA_SIG_free(numbers);
    return base64(raw.data()) + "\n";
  }

 private:
  static std::string base64(const uint8_t* bytes) {
    // 64 bytes make 22 groups of three, the last one padded: 22 * 4 = 88 characters, and the
    // closing zero.
    std::array<uint8_t, 89> text;
    EVP_EncodeBlock(text.data(), bytes, 64);
    return reinterpret_cast<const char*>(text.data());
  }

  std::shared_ptr<EVP_PKEY> key_{EVP_EC_gen("P-256"), EVP_PKEY_free};
};

// Files by the paths that they have at a source, and by their names in a package.
struct TestRelease {
  TestSigner signer;
  std::map<std::string, std::string> primary;
  std::map<std::string, std::string> mirror;
  std::map<std::string, std::string> package;

  static JSONValue::Object entry(const std::string& name, const std::string& bytes) {
    return {{"file", name}, {"size", bytes.size()}, {"sha256", platform::sha256_hex(bytes)}};
  }

  void list(const std::string& folder, const std::string& name, const JSONValue& manifest) {
    const std::string bytes = manifest.serialized();
    // Both sources have the manifest at the same path, unlike the files of addFile. ECDSA draws a
    // random number for each signature, so the stored signatures can differ.
    for (auto* files : {&primary, &mirror}) {
      (*files)[folder + name] = bytes;
      (*files)[folder + name + ".sig"] = signer.sign(bytes);
    }
    package[name] = bytes;
    package[name + ".sig"] = signer.sign(bytes);
  }

  // Translator versions share one path in `primary`, so the later model replaces the earlier one
  // there, while `mirror` keeps v1/m.gguf and v2/m.gguf.
  void addFile(const std::string& path, const std::string& mirrorPath, const std::string& name,
               const std::string& bytes) {
    primary[path + name] = bytes;
    mirror[mirrorPath + name] = bytes;
    package[name] = bytes;
  }

  static std::string glossary(const std::string& source, const std::string& target,
                              uint32_t version) {
    return mivora::glossary_pack(source, target, version, {{"你好", "ni:hao", {{{}, "hello"}}}});
  }

  // Pairs such as "zh-en", all of one version.
  void addGlossaries(const std::vector<std::string>& pairs, uint32_t version,
                     const std::string& minApp = "") {
    JSONValue::Array packs;
    for (const std::string& pair : pairs) {
      const std::string source = pair.substr(0, 2), target = pair.substr(3);
      const std::string name = pair + ".v" + std::to_string(version) + ".gloss";
      const std::string bytes = glossary(source, target, version);
      JSONValue::Object pack = entry(name, bytes);
      pack["id"] = pair;
      pack["source"] = source;
      pack["target"] = target;
      pack["version"] = version;
      pack["format"] = 1;
      pack["min_app"] = minApp;
      packs.push_back(std::move(pack));
      addFile("glossary/", "glossary/", name, bytes);
    }
    // The manifest lists the pairs of this call alone: a second call replaces it and doesn't add
    // to it.
    list("glossary/", "glossary.json", JSONValue::Object{{"packs", std::move(packs)}});
  }

  void addTranslator(uint32_t version, const std::string& model,
                     const std::string& prompt = "kolva-mt-1", const std::string& minApp = "") {
    addFile("translator/", "translator/v" + std::to_string(version) + "/", "m.gguf", model);
    list("translator/", "translator.json",
         JSONValue::Object{{"version", version},
                           {"prompt", prompt},
                           {"min_app", minApp},
                           {"model", entry("m.gguf", model)}});
  }

  void addVoice(VoiceModelKind kind, uint32_t version) {
    JSONValue::Array files;
    for (const std::string& name : requiredFiles(kind)) {
      // The version is part of the content, so the same file has another hash in another version.
      const std::string bytes = name + std::to_string(version);
      files.push_back(entry(name, bytes));
      addFile("voice/", "voice/" + folderName(kind) + "/v" + std::to_string(version) + "/", name,
              bytes);
    }
    list("voice/", manifestName(kind),
         JSONValue::Object{{"version", version}, {"files", std::move(files)}});
  }

  std::string zip() const {
    mivora::ZipWriter writer;
    for (const auto& [name, bytes] : package) writer.add(name, bytes);
    return writer.finish();
  }
  void writePackage(const std::string& folder) const {
    std::filesystem::create_directories(folder);
    for (const auto& [name, bytes] : package) {
      platform::write_file_atomically(folder + "/" + name, bytes);
    }
  }
};

}  // namespace kolva::settings
