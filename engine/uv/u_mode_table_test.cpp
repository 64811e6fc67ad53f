/*
 * Parses small tables written in the tests and checks which characters a code finds and in what
 * order; the last test loads a whole table from the test data instead. A helper reduces candidates
 * to their text where the comment does not matter.
 */
#include "engine/uv/u_mode_table.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace mivora {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

std::vector<std::string> texts(const UModeTable& table, std::string_view code) {
  std::vector<std::string> result;
  for (const UvCandidate& candidate : u_mode_candidates(table, code, 500)) {
    result.push_back(candidate.text);
  }
  return result;
}

// Rows to be dropped stand among the good ones: a remark, one with five columns and one without a
// character, which leaves three entries. 森 also has a way with an unknown part and one with a
// single part.
TEST(UModeTableTest, FindsByParts) {
  UModeTable table;
  ASSERT_TRUE(
      table.parse("# remark\n"
                  "木\thspn\tmù\tmu\t10\t\r\n"
                  "林\thspnhspn\tlín\tlin\t20\t木 木\n"
                  "森\thspnhspnhspn\tsēn\tsen\t30\t木 林;木 木 木;木 無;木\n"
                  "短\ths\t\t\t1\n"
                  "\ths\t\t\t1\t\n"));
  const struct {
    const char* code;
    std::vector<std::string> found;
  } cases[] = {
      {"mumu", {"林", "森"}},
      {"mu'mu", {"林", "森"}},
      {"mum", {"林", "森"}},
      {"hsmu", {"林", "森"}},
      {"mulin", {"森"}},
      {"mumumu", {"森"}},
      {"mumumumumumu", {}},
      {"hspn", {"木", "森", "林"}},
      {"muq", {}},
      {"linmu", {}},
  };
  for (const auto& c : cases) EXPECT_EQ(texts(table, c.code), c.found) << c.code;
  EXPECT_EQ(table.entries().size(), 3u);
  EXPECT_THAT(u_mode_candidates(table, "", 5),
              ElementsAre(UvCandidate{"u", "笔画 hspnz 拆字 uu符号"}));
}

TEST(UModeTableTest, FindsByStrokes) {
  UModeTable table;
  ASSERT_TRUE(table.parse("A\ths\ta,b,c,d\t\t10\t\nB\thsp\t\t\t100\t\nC\tsp,hs\t\t\t5\t\n"));
  // A and C have hs as their whole strokes, so both come before B despite its weight of 100.
  EXPECT_THAT(texts(table, "hs"), ElementsAre("A", "C", "B"));
  EXPECT_THAT(u_mode_candidates(table, "hs", 1), ElementsAre(UvCandidate{"A", "a,b,c"}));
  EXPECT_FALSE(UModeTable().parse("# nothing\n"));
}

// Long codes of short pieces can be cut in very many ways.
TEST(UModeTableTest, SplitsLongCodesQuickly) {
  std::string text;
  for (const char* code : {"h", "hs", "hsh", "s", "sh", "shs"}) {
    text += std::string(code) + "\thshs\t\t" + code + "\t1\th h h h h\n";
  }
  UModeTable table;
  ASSERT_TRUE(table.parse(text));
  std::string code;
  for (int i = 0; i < 30; ++i) code += "hs";
  // The x fits neither a code nor a stroke, so no cut succeeds and the search must rule out every
  // one.
  EXPECT_THAT(texts(table, code + "x"), IsEmpty());
}

TEST(UModeTableTest, ShippedTable) {
  UModeTable table;
  ASSERT_TRUE(table.load(KOLVA_TEST_DATA "/uv_chars.tsv"));
  const struct {
    const char* code;
    const char* first;
  } cases[] = {{"mumumu", "森"}, {"shuigu", "滑"}, {"huohuohuo", "焱"}, {"zphzsh", "好"}};
  // at() throws when nothing is found, which fails the test instead of reading from an empty list.
  for (const auto& c : cases) EXPECT_EQ(texts(table, c.code).at(0), c.first) << c.code;
}

}  // namespace
}  // namespace mivora
