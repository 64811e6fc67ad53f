/*
 * Checks the translation with hand-made bridge values, without an engine. The tests cover the
 * fallbacks for unknown codes, the pairing of panel cells with their places, and the flags for the
 * text around the caret.
 */
#include "KolvaIME/engine/bridge_values.h"

#include <gtest/gtest.h>

namespace kolva {
namespace {

TEST(BridgeValues, GiveUnknownCodesAFixedMeaning) {
  kvb::KVBKeyResult result;
  // The field has an enum type, so a number without an enumerator has to be cast in.
  result.status = static_cast<kvb::KVBStatus>(7);
  result.result = 11;
  result.voiceState = 9;
  result.page.extentState = 5;
  result.imeStatus.inputMode = 3;
  result.imeStatus.pinyinStyle = 1;
  const KeyOutput output = keyOutput(result);
  EXPECT_EQ(output.status, EngineStatus::processFailed);
  EXPECT_EQ(output.result, EngineResult::rejected);
  EXPECT_EQ(output.voiceState, VoiceState::idle);
  EXPECT_EQ(output.page.input.extent.state, CandidateExtentState::indeterminate);
  EXPECT_EQ(output.imeStatus.inputMode, InputMode::pinyin);
  EXPECT_EQ(output.imeStatus.pinyinStyle, PinyinStyle::full);
  EXPECT_FALSE(output.expanded);

  // Known codes must still get through, or a translation that always answers with the fallback
  // would pass.
  result.imeStatus.pinyinStyle = 2;
  result.status = kvb::KVBStatusStaleCandidates;
  EXPECT_EQ(keyOutput(result).imeStatus.pinyinStyle, PinyinStyle::shuangpin);
  EXPECT_EQ(keyOutput(result).status, EngineStatus::staleCandidate);
}

TEST(BridgeValues, PlaceEachCellOfTheExpandedPanel) {
  kvb::KVBKeyResult result;
  result.expandedPanel.emplace();
  // Each cell is candidate, row, column, span. The first starts at column 0 and spans 2, so the
  // second starts at column 2.
  result.expandedPanel->cells = {{{.text = "你好"}, 0, 0, 2}, {{.text = "你"}, 0, 2, 1}};
  const KeyOutput output = keyOutput(result);
  ASSERT_TRUE(output.expanded);
  ASSERT_EQ(output.expanded->cells.size(), 2u);
  EXPECT_EQ(output.expanded->cells[1].text, "你");
  EXPECT_EQ(output.expanded->places[1].column, 2);
  EXPECT_EQ(output.expanded->places[0].span, 2);
}

TEST(BridgeValues, TellWhatIsKnownAroundTheCaret) {
  EXPECT_EQ(bridged({.readable = true}).flags, 1u);
  EXPECT_EQ(bridged({.readable = true, .beforeOnly = true, .before = '(', .after = ')'}).flags, 3u);
  // The character is handed on even though readable is false.
  EXPECT_EQ(bridged({.beforeOnly = true, .before = '('}).before, uint32_t{'('});
}

}  // namespace
}  // namespace kolva
