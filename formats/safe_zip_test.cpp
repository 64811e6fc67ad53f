/*
 * Tests opening, naming and extracting with small archives that are packed on the spot, some of
 * them changed byte by byte afterwards. The fixture writes each archive to the same path and opens
 * it with the same SafeZip, so a test with several archives also shows that opening starts afresh.
 * Refusals are recognized by a piece of their English text.
 */
#include "formats/safe_zip.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>

#include "formats/safe_zip_names.h"
#include "formats/zip.h"
#include "platform/files.h"
#include "platform/test_folder.h"

namespace mivora {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class SafeZipTest : public testing::Test {
 protected:
  // Packs empty files of these names; "" when they are welcome, else why not.
  std::string refusal(const std::vector<std::string>& names, const ZipLimits& limits = {}) {
    ZipWriter writer;
    for (const std::string& name : names) writer.add(name, "");
    save(writer.finish());
    return open(limits);
  }
  std::string open(const ZipLimits& limits = {}) {
    ZipError error;
    return zip_.open(path_, limits, &error) ? "" : error.en;
  }
  void save(const std::string& bytes) {
    // A failed ASSERT leaves only this function, so the test itself goes on.
    ASSERT_TRUE(kolva::platform::write_file_atomically(path_, bytes));
  }
  std::vector<std::string> names() const {
    std::vector<std::string> all;
    for (const ZipEntry& entry : zip_.files()) all.push_back(entry.name);
    return all;
  }

  const kolva::platform::TestFolder folder_;
  const std::string path_ = folder_ / "a.zip";
  SafeZip zip_;
};

// Packs each list of names into an archive of its own. The pairs at the limits are 8 and 9 levels,
// and 200 and 201 characters.
TEST_F(SafeZipTest, RefusesNamesThatCouldSurprise) {
  const std::pair<std::vector<std::string>, const char*> cases[] = {
      {{"a/b/c/d/e/f/g/h"}, ""},
      {{"a/b/c/d/e/f/g/h/i"}, "nested too deeply"},
      {{"../x"}, ". or .."},
      {{"a//b"}, "empty component"},
      {{"/a"}, "absolute path"},
      {{"a:b"}, "colon"},
      {{"a\x01"}, "control characters"},
      {{"a?"}, "Windows does not allow"},
      {{"x."}, "ends with a dot"},
      {{"aux.txt"}, "device name"},
      {{"lpt¹.log"}, "device name"},
      {{"COM10", "console"}, ""},
      {{std::string(200, 'a')}, ""},
      {{std::string(201, 'a')}, "too long"},
      {{"\xFF"}, "not valid UTF-8"},
      {{"Readme", "README"}, "differ only by case"},
      {{"é", "e\u0301"}, "differ only by case"}};
  for (const auto& [packed, expected] : cases) {
    const std::string why = refusal(packed);
    EXPECT_THAT(why, HasSubstr(expected)) << packed[0];
    // HasSubstr with an empty text fits any refusal, so this line is what makes a welcome name
    // count as welcome.
    EXPECT_EQ(why.empty(), std::string_view(expected).empty()) << packed[0] << why;
  }
  EXPECT_EQ(refusal({"a\\b.txt", "__MACOSX/._a", "x/._b"}), "");
  EXPECT_THAT(names(), ElementsAre("a/b.txt"));
  // Both "._" files are junk, one by its folder and one by its name alone.
  EXPECT_EQ(zip_.junk_entries(), 2u);
  ZipLimits few;
  few.max_entries = 1;
  EXPECT_EQ(refusal({"a"}, few), "");
  EXPECT_THAT(refusal({"a", "b"}, few), HasSubstr("too many"));
}

TEST_F(SafeZipTest, RefusesLinksAndWhatIsNoZipFile) {
  ZipWriter writer;
  writer.add("link", "/etc/passwd");
  std::string file = writer.finish();
  // The signature of a central directory record; the offsets below count from it.
  const size_t entry = file.find("PK\x01\x02");
  file[entry + 5] = 3;  // packed on Unix
  // The highest byte of the external attributes, which makes the Unix mode 0xA000. Shifted by 12
  // that is 10, a symbolic link.
  file[entry + 41] = static_cast<char>(0xA0);
  save(file);
  EXPECT_THAT(open(), HasSubstr("a link"));
  save("PK");
  EXPECT_THAT(open(), HasSubstr("not a valid zip"));
  // The link leads to an existing file; it is refused for being a link, before anything is read.
  std::filesystem::create_symlink(path_, folder_ / "link.zip");
  ZipError error;
  EXPECT_FALSE(zip_.open(folder_ / "link.zip", {}, &error));
  EXPECT_THAT(error.en, HasSubstr("cannot be opened"));
}

// Works on a record made by hand. C4 E3 can't be UTF-8, so the first name is GBK; the second is
// valid UTF-8 with bytes above 0xE0 and stays as it is.
TEST_F(SafeZipTest, ReadsChineseNamesOfOldPackers) {
  ZipRecord record;
  record.name = "\xC4\xE3\xBA\xC3.txt";
  EXPECT_TRUE(zip_names_are_gbk({record}));
  EXPECT_EQ(zip_entry_name(record, true), "你好.txt");
  record.name = "你好.txt";
  EXPECT_FALSE(zip_names_are_gbk({record}));
  EXPECT_EQ(zip_entry_name(record, false), "你好.txt");
}

TEST_F(SafeZipTest, ExtractsOnlyIntoItsFolder) {
  ZipWriter writer;
  writer.add("top/sub/a", "hello");
  writer.add("top/b", std::string(1000, 'x'));
  const std::string file = writer.finish();
  save(file);
  const std::string target = folder_ / "out";
  ASSERT_TRUE(kolva::platform::create_directory(target));
  ASSERT_EQ(open(), "");
  ZipError error;
  ASSERT_TRUE(zip_.extract(zip_.files()[0], target, "top/", &error)) << error.en;
  std::string text;
  EXPECT_TRUE(kolva::platform::read_file(target + "/sub/a", 9, &text));
  EXPECT_EQ(text, "hello");
  // The same entry again: its file exists now, and extract doesn't overwrite.
  EXPECT_FALSE(zip_.extract(zip_.files()[0], target, "top/", &error));
  EXPECT_THAT(error.en, HasSubstr("used twice"));
  EXPECT_FALSE(extract_zip_safely(path_, target, {}, &error));
  EXPECT_THAT(error.en, HasSubstr("empty folder"));

  // Through no link that was there before.
  const std::string trap = folder_ / "trap";
  ASSERT_TRUE(kolva::platform::create_directory(trap));
  // "top/b" would land in target if the link were followed, which is why target is looked at
  // below.
  std::filesystem::create_directory_symlink(target, trap + "/top");
  EXPECT_FALSE(zip_.extract(zip_.files()[1], trap, "", &error));
  EXPECT_FALSE(kolva::platform::file_exists(target + "/b"));

  ZipLimits small;
  // The files have 5 and 1000 bytes. After the first, 999 are left, so the second is refused
  // before either is written.
  small.max_total_size = 1004;
  const std::string clean = folder_ / "clean";
  ASSERT_TRUE(kolva::platform::create_directory(clean));
  EXPECT_FALSE(extract_zip_safely(path_, clean, small, &error));
  EXPECT_THAT(error.en, HasSubstr("too large when extracted"));
  EXPECT_TRUE(std::filesystem::is_empty(clean));
  EXPECT_TRUE(extract_zip_safely(path_, clean, {}, &error));

  std::string damaged = file;
  // Changes the content but not its length or any header, so opening still succeeds and only
  // extracting notices.
  damaged[damaged.find("hello")] = 'j';
  save(damaged);
  ASSERT_EQ(open(), "");
  EXPECT_FALSE(zip_.extract(zip_.files()[0], target, "", &error));
  // No earlier step wrote to this path, so a file here could only be a leftover of the failed
  // call.
  EXPECT_FALSE(kolva::platform::file_exists(target + "/top/sub/a"));
}

}  // namespace
}  // namespace mivora
