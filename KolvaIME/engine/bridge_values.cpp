/*
 * Translates between the bridge's structures and the application's, field by field and without
 * keeping state. keyOutput is the widest path: it gathers the status, both preedits, the candidate
 * page and, if there is one, the expanded panel from the helpers above it. Numeric codes go
 * through lookups that may find nothing, and each such case has a fallback, so callers meet only
 * enumerators they know. bridged goes the other way and packs what is known about the caret into
 * flags.
 */
#include "KolvaIME/engine/bridge_values.h"

#include "platform/encodings.h"

namespace kolva {
namespace {

// An unknown status counts as a failure, so that a new code is not taken for success.
EngineStatus knownStatus(int rawValue) {
  return engineStatus(rawValue).value_or(EngineStatus::processFailed);
}

// The text is taken over as it is and the offsets are only cast to int, not recounted. They keep
// the unit in which the bridge counts.
PreeditUnits preeditUnits(const kvb::KVBPreedit& preedit) {
  return {.text = preedit.text,
          .cursor = static_cast<int>(preedit.cursor),
          .convertedPrefix = static_cast<int>(preedit.convertedPrefix),
          .focusedStart = static_cast<int>(preedit.focusedStart),
          .focusedEnd = static_cast<int>(preedit.focusedEnd),
          .auxSuffix = static_cast<int>(preedit.auxSuffix),
          .correctedStart = static_cast<int>(preedit.correctedStart),
          .correctedEnd = static_cast<int>(preedit.correctedEnd)};
}

// Filled by position, so the order has to follow the fields of CandidateItem.
CandidateItem candidateItem(const kvb::KVBCandidate& candidate) {
  return {candidate.text, candidate.comment, candidate.recommended, candidate.gloss};
}

// Codes 0 and 1 claim something definite about the end of the list. Another code, such as 5,
// claims neither and becomes indeterminate.
CandidateExtentState extentState(int rawValue) {
  if (rawValue == 0) return CandidateExtentState::exhausted;
  return rawValue == 1 ? CandidateExtentState::hasMore : CandidateExtentState::indeterminate;
}

// The page numbers and label style stay on the outer value, while the items and what describes
// their place in the list go into input.
CandidatePage candidatePage(const kvb::KVBCandidatePage& page) {
  CandidatePage result{.pageCurrent = static_cast<int>(page.pageCurrent),
                       .pageTotal = static_cast<int>(page.pageTotal),
                       .letterLabels = page.letterLabels};
  result.input.pageOffset = page.pageOffset;
  result.input.extent = {page.extentKnownCount, extentState(page.extentState), page.extentComplete};
  result.input.highlighted = page.highlighted;
  for (const auto& item : page.items) result.input.items.push_back(candidateItem(item));
  return result;
}

// Copies the measures of the grid first and then splits each cell into its candidate and its
// place.
ExpandedPanelInput expandedPanel(const kvb::KVBExpandedPanel& panel) {
  ExpandedPanelInput result{.revision = panel.revision,
                            .candidateRevision = panel.candidateRevision,
                            .allowed = panel.allowed,
                            .expandable = panel.expandable,
                            .open = panel.open,
                            .columns = panel.columns,
                            .row0Offset = panel.row0Offset,
                            .row0Count = panel.row0Count,
                            .gridOffset = panel.gridOffset,
                            .highlighted = panel.highlighted,
                            .firstIndex = panel.firstIndex,
                            .scrollRow = panel.scrollRow,
                            .knownRows = panel.knownRows,
                            .hasMore = panel.hasMore};
  // Both lists grow in step, so cells[i] belongs at places[i]. A cell at row 0, column 2 with span
  // 1 gives the place {0, 2, 1} at the same index as its text.
  for (const auto& cell : panel.cells) {
    result.cells.push_back(candidateItem(cell.candidate));
    result.places.push_back({cell.row, cell.column, cell.span});
  }
  return result;
}

}  // namespace

// Unknown modes fall back to pinyin and unknown styles to full, so an input mode of 3 reads as
// pinyin. The scheme number is handed on without such a check.
ImeStatus imeStatus(const kvb::KVBImeStatus& status) {
  return {.chineseMode = status.chineseMode,
          .capsLock = status.capsLock,
          .fullShape = status.fullShape,
          .chinesePunct = status.chinesePunct,
          .englishWords = status.englishWords,
          .inputMode = inputMode(status.inputMode).value_or(InputMode::pinyin),
          .pinyinStyle = pinyinStyle(status.pinyinStyle).value_or(PinyinStyle::full),
          .shuangpinScheme = static_cast<int>(status.shuangpinScheme),
          .revision = status.revision};
}

StatusOutput statusOutput(const kvb::KVBStatusResult& result) {
  return {knownStatus(result.status), imeStatus(result.imeStatus)};
}

KeyOutput keyOutput(const kvb::KVBKeyResult& result) {
  KeyOutput output;
  output.status = knownStatus(result.status);
  // An unknown result reads as rejected. It does not touch eaten or keyHandled, which are copied
  // from the bridge as they are.
  output.result = engineResult(result.result).value_or(EngineResult::rejected);
  output.eaten = result.eaten;
  output.keyHandled = result.keyHandled;
  output.keyUpHandled = result.keyUpHandled;
  // The bridge gives this text in UTF-8, and the application commits UTF-16.
  output.commitText = platform::utf8_to_utf16(result.commitText);
  output.composing = result.composing;
  output.predicting = result.predicting;
  output.displayPreedit = preeditUnits(result.displayPreedit);
  output.logicalPreedit = preeditUnits(result.logicalPreedit);
  output.hasSyllableBoundaries = result.hasSyllableBoundaries;
  output.auxError = result.auxError;
  output.page = candidatePage(result.page);
  output.candidateRevision = result.candidateRevision;
  output.imeStatus = imeStatus(result.imeStatus);
  output.voiceState = voiceState(result.voiceState).value_or(VoiceState::idle);
  output.caretShift = result.caretShift;
  // Without a panel from the bridge the optional stays empty, which differs from a panel that is
  // present but not open.
  if (result.expandedPanel) output.expanded = expandedPanel(*result.expandedPanel);
  return output;
}

// Bit 0 says readable and bit 1 says beforeOnly, so both together give 1 | 2 = 3. The characters
// go along whatever the flags say; the receiver has to look at the flags to know what they are
// worth.
kvb::KVBCaretText bridged(const CaretText& caret) {
  return {(caret.readable ? 1u : 0u) | (caret.beforeOnly ? 2u : 0u), caret.before, caret.after};
}

}  // namespace kolva
