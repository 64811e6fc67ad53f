/*
 * Builds small tables from text in memory and pins down how they read rows, pick a code for a
 * candidate and rank it. Parsing needs no files on disk, so a test sees just the rows it writes.
 * Schemes are named by text or by enum, and the length limit of a pack comes from the process-wide
 * table, which one test sets and must clear again.
 */
#include "engine/aux/aux_code_table.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace mivora {
namespace {

using testing::ElementsAre;

// Leaves the `present` flags false; the supplement's rows are still expected to take effect. The
// result can be null, so a caller that dereferences it relies on usable input.
std::shared_ptr<const AuxCodeTable> table_of(std::string base, std::string wubi_supplement = "") {
  AuxCodeFiles files;
  files.base_text = std::move(base);
  files.version = 7;
  files.wubi_text = std::move(wubi_supplement);
  return AuxCodeTable::parse(files);
}

// In `last` mode a whole code ranks 0 and a mere beginning 1. `any` adds 2 even when the last
// character is the one that fits: 好妈 with "v" gives 3 at offset 3. Equal fits go to the later
// character, but an exact one wins over position: "vbg" finds 好 at offset 0. Punctuation at the
// end is passed over, while a Latin letter or a digit there blocks the match.
TEST(AuxCodeTableTest, MatchesCandidates) {
  const auto table = table_of("好\tnz\tvbg\n吗\tkm\tkcg\n妈\tnm\tvcg,vc\n");
  const struct {
    const char* text;
    const char* letters;
    AuxMatchMode mode;
    const char* code;  // null when nothing fits
    size_t offset;
    int rank;
  } cases[] = {
      {"你好", "vbg", AuxMatchMode::last, "vbg", 3, 0},
      {"你好", "v", AuxMatchMode::last, "vbg", 3, 1},
      {"妈", "vc", AuxMatchMode::last, "vc", 0, 0},
      {"妈", "v", AuxMatchMode::last, "vcg", 0, 1},
      {"好吗", "vb", AuxMatchMode::last, nullptr, 0, 0},
      {"好吗", "vb", AuxMatchMode::any, "vbg", 0, 3},
      {"好好", "vbg", AuxMatchMode::any, "vbg", 3, 2},
      {"好妈", "vbg", AuxMatchMode::any, "vbg", 0, 2},
      {"好妈", "v", AuxMatchMode::any, "vcg", 3, 3},
      {"好。", "vb", AuxMatchMode::last, "vbg", 0, 1},
      {"好a", "vb", AuxMatchMode::last, nullptr, 0, 0},
      {"好1", "vb", AuxMatchMode::last, nullptr, 0, 0},
      {"好", "vbgx", AuxMatchMode::any, nullptr, 0, 0},
      {"好", "V", AuxMatchMode::any, nullptr, 0, 0},
      {"", "v", AuxMatchMode::any, nullptr, 0, 0},
  };
  for (const auto& c : cases) {
    const AuxMatch match = table->match(c.text, c.letters, AuxScheme::wubi, c.mode);
    ASSERT_EQ(match.matched, c.code != nullptr) << c.text << " " << c.letters;
    // A failed match has no expected code, offset or rank to compare.
    if (!c.code) continue;
    EXPECT_EQ(match.code, c.code) << c.text << " " << c.letters;
    EXPECT_EQ(match.offset, c.offset) << c.text << " " << c.letters;
    EXPECT_EQ(match.rank, c.rank) << c.text << " " << c.letters;
  }
  // Without letters there is nothing to narrow, so even a text without Han characters passes. The
  // next line asks a scheme for which the table has no column filled.
  EXPECT_TRUE(table->match("abc", "", AuxScheme::wubi, AuxMatchMode::last).matched);
  EXPECT_FALSE(table->match("好", "v", AuxScheme::strokes, AuxMatchMode::last).matched);
}

// The columns are components, wubi and strokes, and an empty one is allowed, so 国 counts as
// accepted but adds nothing to components. The four rejected rows have a Latin key, two
// characters, no code, and capital letters. In the supplement "-khk" removes a code and "kh" adds
// one, which leaves 中 with "kh"; the seven-letter code is dropped and "l" goes behind "lgyi".
TEST(AuxCodeTableTest, ReadsCombinedDataAndSupplements) {
  const auto table = table_of("中\tkk\tkhk\tszhs\n国\t\tlgyi\nx\tab\n中中\tab\n文\n字\tAB\n",
                              "中\t-khk,kh\n国\tabcdefg\n国\tl\n");
  ASSERT_TRUE(table);
  EXPECT_EQ(table->version, 7);
  EXPECT_THAT(table->codes(U'中', AuxScheme::wubi), ElementsAre("kh"));
  EXPECT_THAT(table->codes(U'国', AuxScheme::wubi), ElementsAre("lgyi", "l"));
  EXPECT_THAT(table->codes(U'中', AuxScheme::strokes), ElementsAre("szhs"));
  EXPECT_EQ(table->size(AuxScheme::components), 1u);
  const auto& base = table->sources[static_cast<size_t>(AuxCodeSource::base)];
  EXPECT_EQ(base.accepted_lines, 2u);
  EXPECT_EQ(base.rejected_lines, 4u);

  EXPECT_TRUE(table->ready_for("wubi"));
  EXPECT_FALSE(table->ready_for("user"));
  EXPECT_FALSE(table->ready_for("custom:abc"));
  EXPECT_FALSE(table_of("x\ty\n"));
  // A supplement without base data still yields a table, but does not make its scheme ready.
  EXPECT_FALSE(table_of("", "中\tkh\n")->ready(AuxScheme::wubi));
}

TEST(AuxCodeTableTest, NamesOfSchemes) {
  AuxScheme scheme = AuxScheme::user;
  EXPECT_TRUE(parse_aux_scheme("wubi", &scheme));
  EXPECT_EQ(scheme, AuxScheme::wubi);
  EXPECT_TRUE(parse_aux_scheme("custom:mycodes", &scheme));
  EXPECT_EQ(scheme, AuxScheme::pack);
  for (const char* bad : {"mycodes", "custom", "Wubi", "custom:My Codes", ""}) {
    EXPECT_FALSE(parse_aux_scheme(bad, &scheme)) << bad;
  }
  EXPECT_EQ(aux_scheme_name(AuxScheme::pack), "custom");

  // The order matters: 24 is the answer while no table is current, and 5 is that of the table set
  // below. Clearing it at the end keeps later tests from seeing this one.
  EXPECT_EQ(aux_code_max_length(AuxScheme::pack), 24u);
  auto table = std::make_shared<AuxCodeTable>();
  table->max_code_len = 5;
  AuxCodeTable::set_shared(table);
  EXPECT_EQ(aux_code_max_length(AuxScheme::pack), 5u);
  AuxCodeTable::set_shared(nullptr);
}

TEST(AuxCodeTableTest, JoinsShortHints) {
  EXPECT_EQ(aux_code_hint_with("", "ab"), "ab");
  EXPECT_EQ(aux_code_hint_with("hint", ""), "hint");
  // The separator takes four bytes, so 57 + 4 + 2 makes 63 and is kept. One more x makes 64, and
  // the hint gives way to the code.
  EXPECT_EQ(aux_code_hint_with(std::string(57, 'x'), "ab"), std::string(57, 'x') + " · ab");
  EXPECT_EQ(aux_code_hint_with(std::string(58, 'x'), "ab"), "ab");
}

}  // namespace
}  // namespace mivora
