/*
 * Feeds short character tables to read_aux_chars() and checks the codes kept and the issues
 * reported. The fixture holds one spec, one set of limits, one table and one report, which its
 * tests change step by step, so the order of statements inside a test matters. Faulty rows are
 * expected to be skipped with a warning while the rest of the file loads; faults of the whole
 * text, such as broken UTF-8 or a passed limit, make the read fail. The last test covers the hash
 * check, which runs apart from the reading.
 */
#include "engine/aux/aux_chars.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/schemes/scheme_manifest.h"

namespace mivora {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

class AuxCharsTest : public testing::Test {
 protected:
  AuxCharsTest() {
    spec_.alphabet = "abcd";
    spec_.max_code_len = 2;
  }

  // Empties the report on each call but hands over the same table_, so a supplement read works on
  // what the data read before it left there.
  bool read(std::string_view text, AuxCharsKind kind = AuxCharsKind::data) {
    report_ = {};
    return read_aux_chars(text, spec_, kind, &table_, &report_, limits_);
  }

  // An unknown character and one without codes both come back as an empty list; tests that care
  // about the difference ask table_.find() itself.
  std::vector<std::string> codes(char32_t character) const {
    const AuxCharsEntry* entry = table_.find(character);
    return entry ? entry->codes : std::vector<std::string>();
  }

  AuxCodeSpec spec_;
  AuxCharsLimits limits_;
  AuxCharsTable table_;
  SchemeReport report_;
};

TEST_F(AuxCharsTest, ReadsCodesAndHints) {
  spec_.hint_column = true;
  // The two rows for 中 merge: ab and c from the first, where the second ab is a duplicate, then
  // dd. With d for 国 that makes four codes in three rows. The first row's third column is blank,
  // so the hint comes from the later row, and its fourth column is ignored.
  EXPECT_TRUE(read("\xEF\xBB\xBF# remark\r\n\r\n 中 \tab, c,ab\t \r\n国\td\n中\tdd\tmiddle\tmore"));
  EXPECT_THAT(codes(U'中'), ElementsAre("ab", "c", "dd"));
  EXPECT_EQ(table_.find(U'中')->hint, "middle");
  EXPECT_EQ(table_.accepted_rows, 3u);
  EXPECT_EQ(table_.code_count, 4u);
  EXPECT_EQ(table_.find(U'文'), nullptr);
}

TEST_F(AuxCharsTest, SkipsBadRowsWholeAndSaysWhy) {
  const struct {
    const char* row;
    const char* reason;
  } cases[] = {
      {"中文\ta", "not one character"},
      {"\ta", "not one character"},
      {"\uE000\ta", "U+FFFD, private use"},
      {"a\ta", "not a Chinese character"},
      {"中", "no code"},
      {"中\t ", "no code"},
      {"中\ta,,b", "a code with keys outside the alphabet"},
      {"中\ta,", "a code with keys outside the alphabet"},
      {"中\ta,-b", "a code with keys outside the alphabet"},
      {"中\ta,x", "a code with keys outside the alphabet"},
  };
  for (const auto& c : cases) {
    EXPECT_TRUE(read("国\td\n" + std::string(c.row))) << c.row;
    ASSERT_TRUE(report_.find("scheme.warn_skipped")) << c.row;
    EXPECT_THAT(report_.find("scheme.warn_skipped")->args,
                ElementsAre("1", AllOf(StartsWith(c.reason), HasSubstr("; 2: "))))
        << c.row;
    EXPECT_EQ(table_.find(U'中'), nullptr) << c.row;
  }

  // Six bytes come before the filler: three for 中, two tabs and the a. The first row is thus 1024
  // bytes long and the second 1025.
  const std::string longest = "中\ta\t" + std::string(1024 - 6, 'x');
  EXPECT_TRUE(read(longest + "\n" + longest + "x"));
  EXPECT_THAT(codes(U'中'), ElementsAre("a"));
  // Examples are cut between characters.
  EXPECT_TRUE(read("国\td\n" + std::string(59, 'x') + "中\ta"));
  // 中 would take bytes 60 to 62, and the example ends before it instead of keeping part of it.
  EXPECT_THAT(report_.find("scheme.warn_skipped")->args[1],
              testing::EndsWith("2: " + std::string(59, 'x')));
}

TEST_F(AuxCharsTest, CutsFoldsAndDropsWithWarnings) {
  limits_.max_codes_per_char = 2;
  // U+F900 folds to U+8C48, so both rows feed one character. The code abc is cut to the two keys
  // the spec allows, b fills the second of two places, and c finds no room.
  EXPECT_TRUE(read("\uF900\tabc\n\u8C48\tb,c,b"));
  EXPECT_THAT(codes(0x8C48), ElementsAre("ab", "b"));
  EXPECT_THAT(report_.find("scheme.warn_truncated")->args, ElementsAre("1", "2"));
  EXPECT_THAT(report_.find("scheme.warn_compat_folded")->args, ElementsAre("1"));
  EXPECT_THAT(report_.find("scheme.warn_codes_dropped")->args, ElementsAre("1", "2"));
}

TEST_F(AuxCharsTest, SupplementAddsAndRemoves) {
  ASSERT_TRUE(read("中\tab,c"));
  // Removing a code from 国, which has none, creates no entry and does not count in removed_codes.
  // A minus without keys makes its row a skipped one.
  EXPECT_TRUE(read("中\t-ab,d\n国\t-a\n中\t-", AuxCharsKind::supplement));
  EXPECT_THAT(codes(U'中'), ElementsAre("c", "d"));
  EXPECT_EQ(table_.find(U'国'), nullptr);
  EXPECT_EQ(table_.removed_codes, 1u);
  EXPECT_EQ(report_.find("scheme.warn_skipped")->path, "aux_user.tsv");
  // A supplement may be without rows; the same text read as data is refused.
  EXPECT_TRUE(read("# nothing\n", AuxCharsKind::supplement));
  EXPECT_TRUE(report_.issues.empty());
}

TEST_F(AuxCharsTest, RefusesWholeFiles) {
  EXPECT_FALSE(read("# nothing\n\n"));
  EXPECT_TRUE(report_.find("scheme.err_no_rows"));

  EXPECT_FALSE(read("中\ta\n\n国\xE5\x9B\ta"));
  EXPECT_EQ(report_.issues[0].code, "scheme.err_encoding");
  EXPECT_EQ(report_.issues[0].path, "chars.tsv:3");

  limits_.max_rows = 1;
  EXPECT_FALSE(read("中\ta\n国\ta"));
  EXPECT_THAT(report_.issues[0].args, ElementsAre("2 lines", "1 lines"));

  // Earlier limits stay in force, so from here on the texts have a single row.
  limits_.max_total_codes = 2;
  EXPECT_FALSE(read("国\ta,b,c"));
  EXPECT_THAT(report_.issues[0].args, ElementsAre("3 codes", "2 codes"));

  limits_.max_bytes = 3;
  EXPECT_FALSE(read("中\ta"));
  EXPECT_THAT(report_.issues[0].args, ElementsAre("5 bytes", "64 MB"));

  // Without this reset the five bytes would still break the limit of three, and the empty alphabet
  // would not be what fails.
  limits_ = {};
  spec_.alphabet.clear();
  EXPECT_FALSE(read("中\ta"));
  EXPECT_EQ(report_.issues[0].code, "scheme.err_field");
}

TEST_F(AuxCharsTest, BuiltInDataNeedsItsHash) {
  // A built-in scheme must carry a hash of its data, while an imported one passes without.
  EXPECT_FALSE(check_aux_data_hash("abc", spec_, SchemeOrigin::builtin, &report_));
  EXPECT_EQ(report_.issues[0].code, "scheme.err_hash");
  EXPECT_TRUE(check_aux_data_hash("abc", spec_, SchemeOrigin::imported, &report_));
  spec_.data_sha256 = "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad";
  EXPECT_TRUE(check_aux_data_hash("abc", spec_, SchemeOrigin::builtin, &report_));
}

}  // namespace
}  // namespace mivora
