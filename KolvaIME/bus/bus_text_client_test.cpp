#include "KolvaIME/bus/bus_text_client.h"

#include <gtest/gtest.h>

namespace kolva {
namespace {

struct Output : BusOutput {
  std::string told;
  void commitText(const std::string& text) override { told += "+" + text; }
  void showPreedit(const MarkedText& marked) override { told += "~" + busText(marked.text); }
  void hidePreedit() override { told += "-"; }
  void deleteSurroundingText(int offset, int count) override {
    told += "x" + std::to_string(offset) + "," + std::to_string(count);
  }
};

struct BusTextClientTest : testing::Test {
  Output output;
  BusTextClient client{"field", &output};
  BusTextClientTest() { client.focusIn("editor"); }
  void mark(const std::u16string& text) {
    client.setMarkedText({text, {}, static_cast<int>(text.size())}, textRangeNotFound);
  }
};

TEST_F(BusTextClientTest, KeepsADocumentAroundThePreedit) {
  client.setSurroundingText("𠮷a尾", 2, 2);
  EXPECT_EQ(client.selectedRange(), (TextRange{3, 0}));
  mark(u"ni");
  EXPECT_EQ(client.markedRange(), (TextRange{3, 2}));
  EXPECT_EQ(client.text({2, 4}), u"ani尾");

  // A report that comes late does not move the marked text.
  client.setSurroundingText("more 𠮷a尾", 7, 7);
  EXPECT_EQ(client.markedRange(), (TextRange{3, 2}));
  EXPECT_EQ(client.text(client.markedRange()), u"ni");

  client.insertText(u"你", textRangeNotFound);
  EXPECT_EQ(output.told, "~ni-+你") << "the preedit goes before the text comes";
  EXPECT_EQ(client.markedRange().location, notFound);
}

TEST_F(BusTextClientTest, ReplacesTextInCharacters) {
  client.setSurroundingText("𠮷（）", 2, 2);
  client.insertText({}, {2, 2});
  EXPECT_EQ(output.told, "x-1,2");
  EXPECT_EQ(client.text({0, 9}), u"𠮷");
}

// The program keeps the letters itself; a later commit would put them into the
// field that has the focus now.
TEST_F(BusTextClientTest, SaysNothingWithoutTheFocus) {
  mark(u"ni");
  client.focusOut();
  client.insertText(u"你", textRangeNotFound);
  client.clearMarkedText();
  mark(u"hao");
  EXPECT_EQ(output.told, "~ni");
}

TEST_F(BusTextClientTest, SendsOnlyValidText) {
  client.insertText(std::u16string(u"a\0b", 3) + char16_t(0xD842), textRangeNotFound);
  EXPECT_EQ(output.told, "+ab\uFFFD");
}

TEST_F(BusTextClientTest, KnowsWhereTheMarkedTextBegins) {
  client.setCaretRect({100, 50, 1, 20});
  mark(u"n");
  client.setCaretRect({110, 50, 1, 20});  // behind the letter
  EXPECT_EQ(client.lineRect(0)->x, 100);
  EXPECT_EQ(client.lineRect(1)->x, 110);
  client.setCaretRect({20, 20, 1, 20});  // the line was broken
  EXPECT_EQ(client.lineRect(0)->x, 20);
  client.setCaretRect({400, 20, 1, 20});  // the window had moved
  EXPECT_EQ(client.lineRect(0)->x, 400);
}

// The letters come back into the text that they were typed into, once, and into no other.
TEST_F(BusTextClientTest, BringsBackLostLetters) {
  for (const bool isSameText : {false, true}) {
    output.told.clear();
    client.setSurroundingText("a尾", 1, 1);
    mark(u"ni");
    client.focusOutWithLoss();
    client.focusIn("editor");
    client.setSurroundingText(isSameText ? "a尾" : "b尾", 1, 1);
    client.setSurroundingText("a尾", 1, 1);
    EXPECT_EQ(output.told, isSameText ? "~ni+ni" : "~ni");
  }
}

}  // namespace
}  // namespace kolva
