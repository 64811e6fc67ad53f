/*
 * Checks how edges are read from UTF-8 text and how SpacedText carries an edge from one piece to
 * the next, with spacing on and off.
 */
#include "engine/candidates/text_edges.h"

#include <gtest/gtest.h>

namespace mivora {
namespace {

TEST(TextEdges, ReadTheCharactersAtBothEnds) {
  EXPECT_TRUE(first_edge("Apple", true).latin);
  EXPECT_FALSE(first_edge("Apple", false).latin);
  EXPECT_FALSE(first_edge("3D", true).latin);
  EXPECT_EQ(first_edge("你好", true).code_point, U'你');
  EXPECT_EQ(last_edge("ok好", true).code_point, U'好');
  // The lead byte announces three bytes and only two are there, so the replacement character is
  // expected.
  EXPECT_EQ(last_edge("\xE5\xA5", true).code_point, 0xFFFDu);  // cut short
  EXPECT_EQ(last_edge("", true).code_point, 0u);
}

TEST(TextEdges, SpacesStandBetweenLatinWordsAndTheirNeighbours) {
  SpacedText text{{true, {}}, ""};
  text.append("我用", false, false);
  text.append("vim", true, true);
  text.append("写", false, false);
  text.append("code", false, false);  // no English word: typed letters of another kind
  text.append("吧", false, false);
  EXPECT_EQ(text.text, "我用 vim 写code吧");

  // The typed letters clear the edge, so no space follows them either.
  text.append_as_typed("ok");
  text.append("好", false, false);
  EXPECT_EQ(text.text, "我用 vim 写code吧ok好");

  // Spacing is off by default, yet the edge is still updated, as the last check shows.
  SpacedText plain;
  plain.append("vim", true, true);
  plain.append("写", false, false);
  EXPECT_EQ(plain.text, "vim写");
  EXPECT_FALSE(plain.spacing.edge.latin);
}

}  // namespace
}  // namespace mivora
