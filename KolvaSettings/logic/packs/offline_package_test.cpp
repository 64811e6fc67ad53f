/*
 * Tests of OfflinePackage with packages that TestRelease puts together and signs, written to a
 * temporary folder as files or as a zip. The same package is opened as a folder, as a zip and by
 * its list. Then it is changed, cut short or given another key, to see which error comes back. The
 * last test changes a file between open and extract, and expects the destination to stay as it
 * was.
 */
#include "KolvaSettings/logic/packs/offline_package.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cerrno>

#include "KolvaSettings/logic/packs/test_release.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

using Kind = PackError::Kind;

class Offline : public testing::Test {
 protected:
  Offline() { trust.publicKey = release.signer.publicKey(); }

  std::string write(const std::string& name, const std::string& bytes) {
    platform::write_file_atomically(folder / name, bytes);
    return folder / name;
  }
  // Nothing means that the package opened.
  std::optional<Kind> failure(const std::string& path) {
    const auto package = OfflinePackage::open(path, trust);
    return package ? std::nullopt : std::optional(package.error().kind);
  }

  TestRelease release;
  PackTrust trust;
  platform::TestFolder folder;
};

TEST_F(Offline, OpensFoldersZipFilesAndLists) {
  release.addGlossaries({"zh-en", "zh-ja", "zh-ko"}, 3);
  // One file grows by a byte and another is missing, so of the three glossaries in the list only
  // "zh-en" is left.
  release.package["zh-ja.v3.gloss"] += "x";
  release.package.erase("zh-ko.v3.gloss");
  release.writePackage(folder / "pack");
  // The capital letters of "pack.ZIP" show that the ending is compared without regard to case.
  for (const std::string& path :
       {folder / "pack", folder / "pack/glossary.json", write("pack.ZIP", release.zip())}) {
    const auto package = OfflinePackage::open(path, trust);
    ASSERT_TRUE(package) << path;
    ASSERT_EQ(package->glossaries.size(), 1u);
    const PackFile file = package->glossaries[0].packFile();
    ASSERT_TRUE(package->extract(file, folder / "out", {}, PackFiles::freeBytes, {}));
    EXPECT_TRUE(*PackFiles::matches(folder / "out", file, {}));
    EXPECT_EQ(package
                  ->extract(file, folder / "no", {},
                            [&](const std::string&) { return std::optional(file.size - 1); }, {})
                  .error(),
              PackError::disk(ENOSPC));
  }
  // A second kind: which one is meant?
  release.addVoice(VoiceModelKind::senseVoice, 1);
  release.writePackage(folder / "pack");
  EXPECT_EQ(failure(folder / "pack"), Kind::ambiguous);
  // The folder has two lists now, but the path names one of them, and that decides.
  EXPECT_EQ(OfflinePackage::open(folder / "pack/voice.json", trust)->kind.kind,
            PackageKind::Kind::voice);
  EXPECT_EQ(failure(write("two.zip", release.zip())), Kind::invalid);
}

TEST_F(Offline, TakesOnlyGenuineAndCompletePackages) {
  release.addTranslator(3, "weights");
  EXPECT_EQ(failure(write("good.zip", release.zip())), std::nullopt);
  for (const char* name : {"translator.json", "translator.json.sig", "m.gguf"}) {
    TestRelease changed = release;
    // A changed list or signature fails the verification, while the changed model fails by its
    // size.
    changed.package[name] += " x";
    EXPECT_EQ(failure(write("changed.zip", changed.zip())), Kind::invalid) << name;
    changed.package.erase(name);
    EXPECT_EQ(failure(write("missing.zip", changed.zip())), Kind::invalid) << name;
  }
  const std::string zip = release.zip();
  // Tries every shorter length, from the empty file on. Each has to end as invalid, not as a disk
  // error.
  for (size_t length = 0; length < zip.size(); ++length) {
    ASSERT_EQ(failure(write("cut.zip", zip.substr(0, length))), Kind::invalid) << length;
  }
  EXPECT_EQ(failure(folder / "nothing"), Kind::unreadable);
  // The bytes are those of a good zip, but neither the ending nor the name says so.
  EXPECT_EQ(failure(write("other.bin", zip)), Kind::invalid);
  trust.publicKey = TestSigner().publicKey();
  EXPECT_EQ(failure(folder / "good.zip"), Kind::invalid);
  trust.publicKey.clear();
  EXPECT_EQ(failure(folder / "good.zip"), Kind::noSource);
}

TEST_F(Offline, AFileThatChangedSinceIsNotTaken) {
  release.addTranslator(3, "weights");
  release.writePackage(folder / "pack");
  const auto package = OfflinePackage::open(folder / "pack", trust);
  ASSERT_TRUE(package);
  write("out", "before");
  std::stop_source stop;
  // The package still expects seven bytes and their hash. "Weights" has the right length and fails
  // by the hash, the second is too long and fails while it is copied, and "weig" fails at the end
  // as too short.
  for (const char* bytes : {"Weights", "weights and more", "weig"}) {
    write("pack/m.gguf", bytes);
    EXPECT_EQ(package
                  ->extract(package->translator->model, folder / "out", {}, PackFiles::freeBytes,
                            stop.get_token())
                  .error(),
              PackError::invalid());
  }
  // The file still holds "weig", which would be invalid, but the stop is noticed at the first
  // piece and so comes first.
  stop.request_stop();
  EXPECT_EQ(package
                ->extract(package->translator->model, folder / "out", {}, PackFiles::freeBytes,
                          stop.get_token())
                .error(),
            PackError::cancelled());
  std::string out;
  platform::read_file(folder / "out", 100, &out);
  EXPECT_EQ(out, "before");
  EXPECT_FALSE(platform::file_exists(folder / "out.import"));
}

}  // namespace
}  // namespace kolva::settings
