// What the adapter reads of a client: the text before the caret, and where the
// caret is.

#include "KolvaIME/adapter/text_client.h"

#include <gtest/gtest.h>

#include "KolvaIME/adapter/caret_locator.h"
#include "KolvaIME/adapter/context_reader.h"
#include "KolvaIME/headless/doubles.h"

namespace kolva {
namespace {

using Kind = ContextReader::Result::Kind;
using ContextReader::Result;

struct Client : FieldClient {
  std::string program = "editor";
  std::optional<Rect> startRect = Rect{5, 5, 1, 18};  // of the marked text
  bool knowsSelection = true;

  std::optional<std::string> bundleIdentifier() const override { return program; }
  TextRange selectedRange() override {
    return knowsSelection ? FieldClient::selectedRange() : TextRange{notFound, 0};
  }
  std::optional<Rect> lineRect(int64_t index) override {
    return index == 0 ? startRect : FieldClient::lineRect(index);
  }
};

TEST(ContextReader, ReadsWhatStandsBeforeTheCaret) {
  Client client;
  client.document = u"\U0001F600abc";
  client.caret = 4;
  EXPECT_EQ(ContextReader::read(client), (Result{Kind::text, u"\U0001F600ab"}));
  EXPECT_EQ(ContextReader::read(client, 3), (Result{Kind::text, u"ab"})) << "no half emoji";
  EXPECT_EQ(ContextReader::read(client, 0), (Result{Kind::text, u""}));

  client.knowsSelection = false;
  EXPECT_EQ(ContextReader::read(client).kind, Kind::unavailable);
  client.program = "konsole";
  EXPECT_EQ(ContextReader::read(client).kind, Kind::skipped);
  client.program = "editor";
  client.secure = true;
  EXPECT_EQ(ContextReader::read(client).kind, Kind::skipped);
}

TEST(CaretLocator, PrefersTheStartOfTheMarkedText) {
  Client client;
  client.document = u"ab nihao";
  client.marked = {3, 5};
  client.caret = 6;
  const auto start = CaretLocator::locate(client, client.marked, 3);
  EXPECT_EQ(start.rect, client.startRect);
  EXPECT_EQ(start.markedStart, client.startRect);

  client.startRect = Rect{};
  const auto caret = CaretLocator::locate(client, client.marked, 3);
  EXPECT_EQ(caret.rect, client.FieldClient::lineRect(3));
  EXPECT_EQ(caret.markedStart, std::nullopt);

  client.knowsSelection = false;
  EXPECT_EQ(CaretLocator::rect(client, {}, 0), std::nullopt);
}

TEST(FieldClient, BehavesLikeATextField) {
  FieldClient field;
  field.setMarkedText({u"ni", {}, 2}, textRangeNotFound);
  EXPECT_FALSE(field.moveCaret(0)) << "not while text is marked";
  field.insertText(u"你", textRangeNotFound);
  EXPECT_EQ(field.document, u"你");
  EXPECT_EQ(field.markedRange(), (TextRange{notFound, 0}));
  EXPECT_TRUE(field.moveCaret(1));
  EXPECT_FALSE(field.moveCaret(2));
  EXPECT_EQ(field.text({0, 1}), u"你");
  EXPECT_EQ(field.text({0, 2}), std::nullopt);
  field.insertText(u"", {0, 1});
  EXPECT_EQ(field.document, u"");

  field.keepsMarked = false;
  field.setMarkedText({u"ni", {}, 2}, textRangeNotFound);
  EXPECT_EQ(field.document, u"");
}

}  // namespace
}  // namespace kolva
