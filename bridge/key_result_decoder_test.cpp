/*
 * Feeds hand-made engine answers to the decoder and compares what a text field would get. The
 * helpers build a sound answer, which a test then changes; decode runs it as a key that was not
 * handled and came without marked text before it. Faults, page numbers and key ownership are
 * tested from tables.
 */
#include "bridge/key_result_decoder.h"

#include <gmock/gmock.h>

#include <functional>

namespace kvb {
namespace {

using mivora::ExtentState;
using mivora::IPCStatus;
using mivora::ProcessKeyResult;

ProcessKeyResult composing(const std::string& preedit) {
  ProcessKeyResult result;
  result.composing = true;
  result.preedit_text = preedit;
  result.cursor = preedit.size();
  return result;
}

// Only the list and the extent grow with count; the preedit stays "ni", two bytes, which the
// offsets in the fault table rely on.
ProcessKeyResult with_candidates(int count, int page_size = 9) {
  ProcessKeyResult result = composing("ni");
  result.page.items.assign(count, {"你", "", false, false, ""});
  result.page.page_size = page_size;
  result.page.extent_known_count = count;
  return result;
}

KVBKeyResult decode(const ProcessKeyResult& result) {
  return decode_process_key_result(result, false, false);
}

TEST(KeyResultDecoder, OneBadCandidateKeepsItsPlaceAndThePage) {
  ProcessKeyResult result = with_candidates(4);
  result.page.items[0].text = "";
  // The limit is 255 bytes: 252 letters and the 3 bytes of the ellipsis.
  result.page.items[1].text = std::string(300, 'a');
  result.page.items[2].text = "好\xFF";
  result.page.items[3].comment = "\xC0";
  const KVBKeyResult out = decode(result);
  EXPECT_EQ(out.status, KVBStatusOK);
  ASSERT_EQ(out.page.items.size(), 4u);
  EXPECT_EQ(out.page.items[0].text, "…");
  EXPECT_EQ(out.page.items[1].text, std::string(252, 'a') + "…");
  EXPECT_EQ(out.page.items[2].text, "好…");
  EXPECT_EQ(out.page.items[3].text, "你");
  EXPECT_EQ(out.page.items[3].comment, "");
}

TEST(KeyResultDecoder, CountsPreeditsInUnitsOfTheTextField) {
  // A converted emoji of 4 bytes and 2 units, and a shape code behind two syllables.
  ProcessKeyResult result = composing("😀ni'hao'a");
  // Bytes 0 to 3 are the emoji, 4 to 9 are ni'hao and 10 to 11 the aux code 'a, so the cursor
  // stands inside the aux code.
  result.cursor = 11;
  result.converted_prefix = 4;
  result.preedit_flags = mivora::kPreeditSyllables | mivora::kPreeditAuxSuffix;
  result.aux_suffix = 2;
  // The range from 7 to 10 is hao: units 5 to 8 as shown, 4 to 7 once the separator before it is
  // gone.
  result.corrected_start = 7;
  result.corrected_end = 10;
  const KVBKeyResult out = decode(result);
  EXPECT_EQ(out.status, KVBStatusOK);
  EXPECT_TRUE(out.hasSyllableBoundaries);
  const auto positions = [](const KVBPreedit& p) {
    return std::vector<uint64_t>{p.cursor,    p.convertedPrefix, p.focusedStart, p.focusedEnd,
                                 p.auxSuffix, p.correctedStart,  p.correctedEnd};
  };
  EXPECT_EQ(out.displayPreedit.text, u"😀ni'hao'a");
  EXPECT_THAT(positions(out.displayPreedit), testing::ElementsAre(9, 2, 2, 10, 2, 5, 8));
  // Only the separator between the syllables goes; the one that opens the aux code stays, so
  // auxSuffix is 2 in both.
  EXPECT_EQ(out.logicalPreedit.text, u"😀nihao'a");
  EXPECT_THAT(positions(out.logicalPreedit), testing::ElementsAre(8, 2, 2, 9, 2, 4, 7));
}

TEST(KeyResultDecoder, LetsNothingInconsistentThrough) {
  const std::string long_text(256, 'a');
  // Each entry breaks an answer with the preedit "ni" and three candidates. Cursor 3 and prefix 3
  // lie past the text, cursor 1 splits the three bytes of 你, and highlight 3 is one past the last
  // candidate. Flag 0x20 lies above the known bits.
  const std::function<void(ProcessKeyResult&)> faults[] = {
      [](auto& r) { r.preedit_text = "n\xFF"; },
      [&](auto& r) { r.preedit_text = long_text; },
      [](auto& r) { r.preedit_text = "你", r.cursor = 1; },
      [](auto& r) { r.cursor = 3; },
      [](auto& r) { r.converted_prefix = 3; },
      [](auto& r) { r.focused_start = 2, r.focused_end = 1; },
      [](auto& r) { r.preedit_flags = 0x20; },
      [](auto& r) { r.preedit_flags = mivora::kPreeditAuxError; },
      [](auto& r) { r.aux_suffix = 1; },
      [](auto& r) { r.preedit_flags = mivora::kPreeditAuxSuffix, r.aux_suffix = 3; },
      [](auto& r) { r.page.highlighted = 3; },
      [](auto& r) { r.commit_text = std::string((1 << 20) + 1, 'a'); },
      [](auto& r) { r.commit_text = std::string("a\0b", 3); },
  };
  // The unchanged answer has to pass, or the failures below would prove nothing.
  EXPECT_EQ(decode(with_candidates(3)).status, KVBStatusOK);
  for (size_t i = 0; i < std::size(faults); ++i) {
    ProcessKeyResult result = with_candidates(3);
    faults[i](result);
    const KVBKeyResult out = decode(result);
    EXPECT_EQ(out.status, KVBStatusFailed) << i;
    EXPECT_EQ(out.commitText, "") << i;
    EXPECT_EQ(out.displayPreedit.text, u"") << i;
    EXPECT_TRUE(out.page.items.empty()) << i;
    EXPECT_EQ(out.page.highlighted, -1) << i;
  }
}

TEST(KeyResultDecoder, NumbersPagesByTheSizeThatTheyWereMadeWith) {
  struct Case {
    int items, page_size, index, known;
    ExtentState state;
    uint32_t current, total;
  };
  // In the third row the page starts at 10 and holds 2, so 12 known give 3 pages. The fourth and
  // fifth differ only in the state: an unfinished extent counts one candidate more, 10 instead of
  // 9, hence a second page.
  const Case cases[] = {
      {5, 5, 0, 12, ExtentState::exhausted, 1, 3},    {5, 5, 1, 12, ExtentState::exhausted, 2, 3},
      {2, 5, 2, 12, ExtentState::exhausted, 3, 3},    {9, 9, 0, 9, ExtentState::exhausted, 1, 1},
      {9, 9, 0, 9, ExtentState::indeterminate, 1, 2}, {0, 9, 0, 0, ExtentState::exhausted, 1, 1},
      {5, 5, 0, 12, ExtentState::has_more, 1, 3},
  };
  for (const Case& c : cases) {
    ProcessKeyResult result = with_candidates(c.items, c.page_size);
    result.page.page_index = c.index;
    result.page.page_offset = c.index * c.page_size;
    result.page.extent_known_count = c.known;
    result.page.extent_state = c.state;
    const KVBCandidatePage page = decode(result).page;
    EXPECT_EQ(page.pageCurrent, c.current) << c.index;
    EXPECT_EQ(page.pageTotal, c.total) << c.index;
  }
  EXPECT_EQ(decode(with_candidates(12)).page.items.size(), 10u);
}

TEST(KeyResultDecoder, MovesTheCaretOnlyWithinTheCommittedText) {
  const auto shift = [](int32_t by, bool still_composing) {
    ProcessKeyResult result;
    // Two units in the text field, though six bytes in UTF-8, so -2 reaches its start and -3 would
    // leave it.
    result.commit_text = "（）";
    result.composing = still_composing;
    result.caret_shift = by;
    return decode(result).caretShift;
  };
  EXPECT_EQ(shift(-2, false), -2);
  EXPECT_EQ(shift(-3, false), 0);
  EXPECT_EQ(shift(1, false), 1);
  EXPECT_EQ(shift(2, false), 0);
  EXPECT_EQ(shift(-1, true), 0);
  EXPECT_EQ(normalize_commit_newlines("a\r\nb\rc\r"), "a\nb\rc\r");
}

TEST(KeyResultDecoder, SaysWhoGetsTheKey) {
  struct Case {
    IPCStatus status;
    bool commits, composes, predicts, handled, was_composing;
    bool eaten, key_up;
  };
  // The fourth row shows that earlier marked text does not take a key during a prediction. The
  // sixth eats the key but not its release, which needs an OK status. In the last neither the text
  // nor the composition counts, since the session is invalid.
  const Case cases[] = {
      {IPCStatus::ok, true, false, false, false, false, true, true},
      {IPCStatus::ok, false, true, false, false, false, true, true},
      {IPCStatus::ok, false, false, false, false, true, true, true},
      {IPCStatus::ok, false, false, true, false, true, false, false},
      {IPCStatus::ok, false, false, false, false, false, false, false},
      {IPCStatus::stale_candidates, false, false, false, false, true, true, false},
      {IPCStatus::failed, false, false, false, true, true, false, false},
      {IPCStatus::invalid_session, true, true, false, true, true, false, false},
  };
  for (const Case& c : cases) {
    ProcessKeyResult result;
    result.status = c.status;
    if (c.commits) result.commit_text = "你";
    result.composing = c.composes;
    result.predicting = c.predicts;
    const KVBKeyResult out = decode_process_key_result(result, c.handled, c.was_composing);
    EXPECT_EQ(out.eaten, c.eaten) << &c - cases;
    EXPECT_EQ(out.keyUpHandled, c.key_up) << &c - cases;
  }
}

TEST(KeyResultDecoder, ShowsTheGridOnlyWhole) {
  mivora::ExpandedCandidateView view;
  view.allowed = view.open = true;
  // Index 12 less the first index 10 is cell 2, the one in row 1.
  view.first_index = 10;
  view.highlighted = 12;
  for (int32_t row : {0, 0, 1}) {
    view.candidates.push_back({.text = "你", .comment = "\xFF"});
    view.places.push_back({row, 0, 1});
  }
  const auto panel = decode_expanded_view(view);
  ASSERT_TRUE(panel);
  EXPECT_EQ(panel->highlightRow, 1);
  EXPECT_EQ(panel->cells[2].candidate.comment, "");
  // allowed is still set, so a closed view decodes, but without a highlighted row.
  view.open = false;
  EXPECT_EQ(decode_expanded_view(view)->highlightRow, -1);
  view.places.pop_back();
  EXPECT_FALSE(decode_expanded_view(view));
  // Both lists have 51 entries, so only the limit of 50 refuses them.
  view.candidates.assign(51, {.text = "你"});
  view.places.resize(51);
  EXPECT_FALSE(decode_expanded_view(view));
}

}  // namespace
}  // namespace kvb
