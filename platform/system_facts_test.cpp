/*
 * Tests calendar conversion, process lookup, hashing and the mapping of errno values against fixed
 * expected results.
 */
#include "platform/system_facts.h"

#include <gtest/gtest.h>

#include "platform/sha256.h"
#include "platform/test_folder.h"
#include "platform/wire_errno.h"

#include <cerrno>

namespace kolva::platform {
namespace {

TEST(SystemFacts, ChineseCalendar) {
  // The second case is the day before a lunar new year and so still belongs to lunar 2023; the
  // third lies in the leap month that follows the second month of that year.
  const struct {
    int year, month, day;
    ChineseDate lunar;
  } cases[] = {
      {2024, 2, 10, {2024, 1, 1, false}},
      {2024, 2, 9, {2023, 12, 30, false}},
      {2023, 4, 1, {2023, 2, 11, true}},
      {1900, 1, 31, {1900, 1, 1, false}},
  };
  for (const auto& c : cases) {
    ChineseDate date;
    ASSERT_TRUE(chinese_calendar_date(c.year, c.month, c.day, &date));
    EXPECT_EQ(date.year, c.lunar.year);
    EXPECT_EQ(date.month, c.lunar.month);
    EXPECT_EQ(date.day, c.lunar.day);
    EXPECT_EQ(date.is_leap_month, c.lunar.is_leap_month);
  }
}

TEST(SystemFacts, ProcessRunning) {
  EXPECT_TRUE(process_running(process_id()));
  EXPECT_FALSE(process_running(0));
  // As a signed pid this is negative, which kill would read as a process group.
  EXPECT_FALSE(process_running(0x80000001));
}

TEST(Sha256, PiecesAndTheWholeAgree) {
  constexpr char kOfAbc[] = "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad";
  constexpr char kOfNothing[] = "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855";
  EXPECT_EQ(sha256_hex("abc"), kOfAbc);
  Sha256 hash;
  hash.update("a", 1);
  hash.update("bc", 2);
  EXPECT_EQ(sha256_hex(hash.finish()), kOfAbc);
  // Nothing was fed since the last finish(), so this is the digest of an empty message and shows
  // that the hasher began anew.
  EXPECT_EQ(sha256_hex(hash.finish()), kOfNothing);

  TestFolder folder;
  std::string hex = "old";
  std::string error;
  EXPECT_FALSE(sha256_file_hex(folder / "missing", &hex, &error));
  EXPECT_EQ(error, "open file failed: " + (folder / "missing") + ": No such file or directory (2)");
  // The old content must be gone even though the file never opened.
  EXPECT_EQ(hex, "");
  // A folder must fail too, be it at opening or at the first read.
  EXPECT_FALSE(sha256_file_hex(folder.path(), &hex, &error));
}

TEST(WireErrno, UsesTheNumbersOfItsPeers) {
  EXPECT_EQ(wire_errno(0), 0);
  EXPECT_EQ(wire_errno(ENOENT), 2);
  EXPECT_EQ(wire_errno(EAGAIN), 35);
  EXPECT_EQ(wire_errno(EILSEQ), 92);
  EXPECT_EQ(wire_errno(EOVERFLOW), 84);
  EXPECT_EQ(wire_errno(ECANCELED), 89);
  EXPECT_EQ(wire_errno(ENOKEY), EIO);
  // Some numbers mean different errors on the two sides: 35 is EAGAIN for the peers but EDEADLK on
  // Linux, and 84 is EOVERFLOW there but EILSEQ here. The round trip shows that they are not mixed
  // up.
  for (const int error : {ENOENT, EAGAIN, EDEADLK, ELOOP, EILSEQ, EOVERFLOW, ECANCELED}) {
    EXPECT_EQ(errno_from_wire(wire_errno(error)), error);
  }
}

}  // namespace
}  // namespace kolva::platform
