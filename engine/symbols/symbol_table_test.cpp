/*
 * Checks the symbol table through an in-memory JSON text: the merged word lists, the paging of
 * categories and symbols, and the refusal of faulty texts. The faulty ones are mostly made from
 * the good text by replacing one piece, so each such case has a single cause.
 */
#include "engine/symbols/symbol_table.h"

#include <gtest/gtest.h>

namespace mivora {
namespace {

// "，" stands twice in one category and ☺ in both word lists, which puts the dropping of repeats to
// use.
constexpr char kTable[] = R"({"version": 1,
  "categories": [{"code": "bd", "name": "标点", "candidates": ["，", "。", "，"]},
                 {"code": "jt", "name": "箭头", "candidates": ["→"]}],
  "emoji_words": {"笑": ["😀", "☺"]}, "symbol_words": {"笑": ["㋡", "☺"]}})";

// Replaces the first occurrence only. The piece must occur in the text, or replace throws for a
// position out of range.
std::string changed(std::string text, const std::string& from, const std::string& to) {
  return text.replace(text.find(from), from.size(), to);
}

TEST(SymbolTable, ListsCategoriesAndTheirSymbols) {
  SymbolTable table;
  ASSERT_TRUE(table.parse(kTable));
  EXPECT_EQ(*table.emoji_for("笑"), (std::vector<std::string>{"㋡", "☺", "😀"}));
  EXPECT_EQ(table.emoji_for("哭"), nullptr);

  const std::vector<SymbolCategory> extra{{"rq", "日期", {"今天"}}};
  TranslationRequest request;
  request.page_size = 2;
  TranslationResult categories = table.translate(request, extra);
  ASSERT_EQ(categories.entries.size(), 2u);
  // Two categories of the table and one extra make 3, so a page of 2 has more behind it.
  EXPECT_EQ(categories.extent.known_count, 3);
  EXPECT_EQ(categories.extent.state, ExtentState::has_more);
  EXPECT_EQ(categories.entries[0].comment, "/bd");
  EXPECT_EQ(std::get<ReplaceActiveInputAction>(categories.entries[1].action).input, "/jt");

  request.input = "bd";
  const TranslationResult marks = table.translate(request, extra);
  ASSERT_EQ(marks.entries.size(), 2u);
  EXPECT_EQ(marks.entries[1].text_action()->text, "。");
  EXPECT_EQ(marks.entries[1].text_action()->consumed, 3u);
  request.input = "rq";
  EXPECT_EQ(table.translate(request, extra).entries[0].candidate.source, CandidateSource::other);
  request.input = "xx";
  EXPECT_TRUE(table.translate(request, extra).entries.empty());

  request.input = "";
  request.page_size = 100;
  // With the table's two there are 14 categories, cut to 9 although 100 were asked for.
  const std::vector<SymbolCategory> many(12, extra[0]);
  EXPECT_EQ(table.translate(request, many).entries.size(), 9u);  // one for each digit
}

TEST(SymbolTable, RefusesAFileWithAnyFault) {
  const std::string good = kTable;
  for (const std::string& bad :
       {changed(good, "\"version\": 1", "\"version\": 2"), changed(good, "\"jt\"", "\"bd\""),
        changed(good, "\"jt\"", "\"Jt\""), changed(good, "\"→\"", "\"\""),
        changed(good, "\"→\"", ""), changed(good, "[\"㋡\", \"☺\"]", "7"),
        changed(good, "箭头", std::string(256, 'x')), std::string("{")}) {
    SymbolTable table;
    // Filling the table first shows that a refused text also clears the earlier content.
    ASSERT_TRUE(table.parse(good));
    EXPECT_FALSE(table.parse(bad)) << bad;
    EXPECT_TRUE(table.empty());
  }
  EXPECT_FALSE(SymbolTable().load("/no/such/file"));
}

}  // namespace
}  // namespace mivora
