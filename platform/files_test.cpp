/*
 * Tests the file functions, and the mapped view beside them, on a real file system. Each test that
 * touches the disk has a TestFolder of its own. Several fill it with write_file_atomically or
 * append_file and look at it again through read_file or list_directory, so a fault in one of these
 * shows in more than one test. The longest test forks writers and kills them at random moments.
 */
#include "platform/files.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <random>

#include "platform/mapped_file.h"
#include "platform/system_facts.h"
#include "platform/test_folder.h"

namespace kolva::platform {
namespace {

using testing::ElementsAre;

// A failed read is reported and gives an empty text, as an ASSERT can't stand in a function that
// returns a value.
std::string contents(const std::string& path) {
  std::string text;
  int error = 0;
  EXPECT_TRUE(read_file(path, 1 << 24, &text, &error)) << path << ": " << error_text(error);
  return text;
}

std::vector<std::string> names_in(const std::string& folder) {
  std::vector<DirectoryEntry> entries;
  EXPECT_TRUE(list_directory(folder, &entries));
  std::vector<std::string> names;
  for (const DirectoryEntry& entry : entries) names.push_back(entry.name);
  return names;
}

mode_t mode_of(const std::string& path) {
  struct stat status = {};
  ::stat(path.c_str(), &status);
  return status.st_mode & 0777;
}

TEST(Files, ReadFileKeepsToItsLimitAndToRegularFiles) {
  TestFolder folder;
  ASSERT_TRUE(write_file_atomically(folder / "five", "12345"));
  ASSERT_TRUE(write_file_atomically(folder / "empty", ""));
  ::mkfifo((folder / "pipe").c_str(), 0600);
  // The empty name stands for the folder itself. The pipe has no writer, so a plain blocking open
  // would hang the test instead of failing.
  const struct {
    const char* name;
    uint64_t limit;
    int error;
    const char* text;
  } cases[] = {
      {"five", 5, 0, "12345"},    {"five", 4, EFBIG, ""}, {"empty", 0, 0, ""},
      {"missing", 9, ENOENT, ""}, {"", 9, EISDIR, ""},    {"pipe", 9, EINVAL, ""},
  };
  for (const auto& c : cases) {
    // Both start with values that no case expects, so read_file has to set them itself, on failure
    // too.
    std::string text = "old";
    int error = -1;
    EXPECT_EQ(read_file(folder / c.name, c.limit, &text, &error), c.error == 0) << c.name;
    EXPECT_EQ(error, c.error) << c.name;
    EXPECT_EQ(text, c.text) << c.name;
  }
}

TEST(Files, AtomicWriteKeepsTheModeAndLeavesNoTemporaryFile) {
  TestFolder folder;
  ASSERT_TRUE(write_file_atomically(folder / "a", "one"));
  EXPECT_EQ(mode_of(folder / "a"), 0600u);
  ::chmod((folder / "a").c_str(), 0644);
  // The second write must carry over the mode of the file that it replaces, not fall back to 0600.
  ASSERT_TRUE(write_file_atomically(folder / "a", "two"));
  EXPECT_EQ(mode_of(folder / "a"), 0644u);
  EXPECT_EQ(contents(folder / "a"), "two");

  int error = 0;
  ASSERT_TRUE(create_directory(folder / "b"));
  EXPECT_FALSE(write_file_atomically(folder / "b", "text", &error));  // a folder stands there
  EXPECT_EQ(error, EISDIR);
  // The exact list also shows that neither the finished writes nor the refused one left a
  // temporary file.
  EXPECT_THAT(names_in(folder.path()), ElementsAre("a", "b"));
}

// Whoever is killed while saving leaves the old file or the new one.
TEST(Files, AKillDuringAWriteNeverDamagesTheFile) {
  constexpr int kKills = 200;
  // In memory, where flushing costs nothing: a kill loses no written page anyway.
  const char* const memory = "/dev/shm";
  TestFolder folder(::access(memory, W_OK) == 0 ? memory : std::filesystem::temp_directory_path());
  const std::string path = folder / "settings";
  // Length and letter both differ, so a cut or mixed file equals neither text.
  const std::string first(300'000, 'a');
  const std::string second(200'000, 'b');
  ASSERT_TRUE(write_file_atomically(path, first));

  // The kills fall anywhere within the first two writes, however slow the disk is.
  const uint64_t before = monotonic_us();
  ASSERT_TRUE(write_file_atomically(path, first));
  // Twice the time of one write; the 1 keeps the modulo below from dividing by zero. A write of
  // 400 us gives 801 and so waits of 0 to 800 us.
  uint64_t longest_wait = 2 * (monotonic_us() - before) + 1;
  std::mt19937 random(7);
  int seen_second = 0;
  for (int i = 0; i < kKills; ++i) {
    int started[2];
    ASSERT_EQ(::pipe(started), 0);
    const pid_t writer = ::fork();
    if (writer == 0) {
      ::write(started[1], "x", 1);
      // The child never leaves this loop, so it can't run on into the parent's checks.
      for (;;) {
        write_file_atomically(path, second);
        write_file_atomically(path, first);
      }
    }
    char byte;
    // Waits for the child's byte, so that the random delay counts from when the writer runs, not
    // from the fork.
    ASSERT_EQ(::read(started[0], &byte, 1), 1);
    ::usleep(static_cast<useconds_t>(random() % longest_wait));
    ::kill(writer, SIGKILL);
    ::waitpid(writer, nullptr, 0);
    ::close(started[0]);
    ::close(started[1]);
    const std::string now = contents(path);
    ASSERT_TRUE(now == first || now == second) << "kill " << i << " left " << now.size();
    seen_second += now == second;
    // A bound of 801 grows to 801 + 100 + 1 = 902, and so on until a kill first finds the second
    // text.
    if (seen_second == 0) longest_wait += longest_wait / 8 + 1;  // the disk is slower by now
  }
  EXPECT_GT(seen_second, 0);  // else no write ever got through
}

TEST(Files, FoldersAreCreatedWithTheirParentsAndListedInOrder) {
  TestFolder folder;
  EXPECT_TRUE(create_directories(folder / "x/y/z/"));
  EXPECT_TRUE(create_directories(folder / "x/y/z"));
  EXPECT_EQ(mode_of(folder / "x/y"), 0700u);
  ASSERT_TRUE(append_file(folder / "x/b", "1"));
  ASSERT_TRUE(append_file(folder / "x/b", "2"));
  EXPECT_EQ(contents(folder / "x/b"), "12");
  EXPECT_FALSE(create_directories(folder / "x/b/c"));
  EXPECT_FALSE(create_directories(""));

  // A link to nothing must still be listed. "B" comes before "b" because bytes are compared, 0x42
  // before 0x62.
  std::filesystem::create_symlink("nowhere", folder / "x/B");
  std::vector<DirectoryEntry> entries;
  ASSERT_TRUE(list_directory(folder / "x", &entries));
  ASSERT_EQ(entries.size(), 3u);
  EXPECT_EQ(entries[0].name, "B");
  EXPECT_FALSE(entries[0].info.is_regular_file);
  EXPECT_EQ(entries[1].info.size, 2);
  EXPECT_TRUE(entries[2].info.is_directory);
}

TEST(Files, ALockIsHeldAgainstOthersUntilReleased) {
  TestFolder folder;
  FileLock first;
  FileLock second;
  int error = 0;
  ASSERT_TRUE(first.try_lock(folder / "lock"));
  // Two objects within one process must exclude each other as well, and a timeout of 0 reports the
  // held lock instead of waiting.
  EXPECT_FALSE(second.lock(folder / "lock", 0, &error));
  EXPECT_EQ(error, EWOULDBLOCK);
  first.unlock();
  EXPECT_TRUE(second.lock(folder / "lock", 0, &error));
}

TEST(Files, ErrorTextEndsInTheNumber) {
  EXPECT_EQ(error_text(ENOENT), "No such file or directory (2)");
  EXPECT_EQ(error_text(98765), "Error (98765)");
}

TEST(MappedFile, KeepsTheOldContentsOfAReplacedFile) {
  TestFolder folder;
  const std::string path = folder / "data";
  ASSERT_TRUE(write_file_atomically(path, "old"));
  mivora::MappedFile file;
  ASSERT_TRUE(file.open(path));
  ASSERT_TRUE(mivora::MappedFile::rename_away(path));
  EXPECT_TRUE(mivora::MappedFile::rename_away(path));
  ASSERT_TRUE(append_file(path, "newer"));
  mivora::MappedFile moved = std::move(file);
  EXPECT_EQ(std::string(moved.data(), moved.size()), "old");
  ASSERT_TRUE(moved.open(path));
  EXPECT_EQ(std::string(moved.data(), moved.size()), "newer");

  ASSERT_TRUE(write_file_atomically(folder / "empty", ""));
  // An empty file can't be opened as a view, and the failed attempt also gives up the earlier one.
  EXPECT_FALSE(moved.open(folder / "empty"));
  EXPECT_EQ(moved.data(), nullptr);
}

}  // namespace
}  // namespace kolva::platform
