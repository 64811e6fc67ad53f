#include "KolvaIME/adapter/marked_text.h"

#include <algorithm>

#include "platform/encodings.h"

namespace kolva {

namespace Utf16Offsets {

int64_t boundary(int64_t offset, std::u16string_view text) {
  const auto n = static_cast<int64_t>(text.size());
  const int64_t at = std::clamp<int64_t>(offset, 0, n);
  if (at == 0 || at == n) return at;
  const bool insidePair = (text[at - 1] & 0xFC00) == 0xD800 && (text[at] & 0xFC00) == 0xDC00;
  return insidePair ? at - 1 : at;
}

int utf8Offset(int64_t offset, std::u16string_view text) {
  return static_cast<int>(
      platform::utf16_to_utf8(text.substr(0, static_cast<size_t>(boundary(offset, text)))).size());
}

}  // namespace Utf16Offsets

namespace MarkedTextBuilder {
namespace {

using Style = MarkedText::Style;

int length(const std::u16string& text) { return static_cast<int>(text.size()); }

MarkedText oneSegment(std::u16string text, Style style) {
  const int n = length(text);
  return {std::move(text), {{{0, n}, style}}, n};
}

MarkedText placeholderText() {
  return oneSegment(std::u16string(MarkedText::placeholder), Style::plain);
}

MarkedText marked(const PreeditUnits& preedit, bool auxError) {
  PreeditUnits p = normalized(preedit);
  if (p.text.empty()) return placeholderText();

  MarkedText result;
  const auto run = [&](int from, int to, Style style) {
    if (from < to) result.segments.push_back({{from, to - from}, style});
  };
  const auto runWithCorrection = [&](int from, int to, Style style) {
    const int start = std::max(from, p.correctedStart);
    const int end = std::min(p.correctedEnd, to);
    if (start >= end) return run(from, to, style);
    run(from, start, style);
    run(start, end, Style::corrected);
    run(end, to, style);
  };

  const int n = length(p.text);
  const int errorStart = auxError ? n - p.auxSuffix : n;
  run(0, std::min(errorStart, p.convertedPrefix), Style::converted);
  runWithCorrection(p.convertedPrefix, std::min(errorStart, p.focusedStart), Style::plain);
  runWithCorrection(p.focusedStart, std::min(errorStart, p.focusedEnd), Style::focused);
  runWithCorrection(p.focusedEnd, errorStart, Style::plain);
  run(errorStart, n, Style::error);

  result.text = std::move(p.text);
  result.cursor = p.cursor;
  return result;
}

// What the text would be if the highlighted candidate were taken.
MarkedText preview(const KeyOutput& output) {
  const PreeditUnits logical = normalized(output.logicalPreedit);
  const CandidatePageInput& page = output.page.input;
  if (output.auxError) return marked(logical, true);
  if (page.items.empty()) {
    return logical.convertedPrefix < 1 ? placeholderText() : marked(logical, false);
  }
  const bool highlights =
      page.highlighted >= 0 && page.highlighted < static_cast<int>(page.items.size());
  const CandidateItem& item = page.items[highlights ? page.highlighted : 0];
  std::u16string text =
      logical.text.substr(0, logical.convertedPrefix) + platform::utf8_to_utf16(item.text);
  return text.empty() ? placeholderText() : oneSegment(std::move(text), Style::focused);
}

std::optional<PreeditInput> preeditLine(const KeyOutput& output) {
  const PreeditUnits& p = output.displayPreedit;
  if (p.text.empty()) return {};
  const auto bytes = [&](int offset) { return Utf16Offsets::utf8Offset(offset, p.text); };

  const int n = length(p.text);
  const int aux = std::min(n, p.auxSuffix);
  const PreeditUnits ordered = normalized(p);
  return PreeditInput::make(platform::utf16_to_utf8(p.text),
                            {.cursor = bytes(p.cursor),
                             .convertedPrefix = bytes(p.convertedPrefix),
                             .focusedStart = bytes(p.focusedStart),
                             .focusedEnd = bytes(p.focusedEnd),
                             .hasSyllableBoundaries = output.hasSyllableBoundaries,
                             .auxSuffixBytes = aux < 1 ? 0 : bytes(n) - bytes(n - aux),
                             .correctedStart = bytes(ordered.correctedStart),
                             .correctedEnd = bytes(ordered.correctedEnd)});
}

}  // namespace

PreeditUnits normalized(PreeditUnits p) {
  const int n = length(p.text);
  const auto boundary = [&](int offset) {
    return static_cast<int>(Utf16Offsets::boundary(offset, p.text));
  };

  p.cursor = boundary(p.cursor);
  p.convertedPrefix = boundary(std::min(p.convertedPrefix, p.cursor));

  if (p.focusedStart == 0 && p.focusedEnd == 0) {
    p.focusedStart = p.convertedPrefix;
    p.focusedEnd = n;
  }
  p.focusedStart = std::max(boundary(p.focusedStart), p.convertedPrefix);
  p.focusedEnd = std::max(boundary(p.focusedEnd), p.focusedStart);

  p.auxSuffix = std::clamp(p.auxSuffix, 0, n - p.convertedPrefix);

  const bool keepsCorrection =
      p.convertedPrefix <= p.correctedStart && p.correctedStart < p.correctedEnd &&
      p.correctedEnd <= n - p.auxSuffix && boundary(p.correctedStart) == p.correctedStart &&
      boundary(p.correctedEnd) == p.correctedEnd;
  if (!keepsCorrection) p.correctedStart = p.correctedEnd = 0;
  return p;
}

Presentation present(const KeyOutput& output, std::string_view preeditType,
                     bool pinyinInCandidates) {
  const bool previews = preeditType == "preview";
  const CandidatePage& page = output.page;
  const bool hasCandidates = !page.input.items.empty();

  Presentation result;
  result.marked = previews ? preview(output) : marked(output.displayPreedit, output.auxError);

  std::optional<PreeditInput> line;
  if (previews || !hasCandidates || (pinyinInCandidates && output.imeStatus.chineseMode)) {
    line = preeditLine(output);
  }
  if (!hasCandidates && !line) return result;

  const auto& grid = output.expanded;
  result.window = CandidateWindowContent{
      .page = page.input,
      .pageCurrent = page.pageCurrent,
      .pageTotal = page.pageTotal,
      .preedit = std::move(line),
      .letterLabels = page.letterLabels,
      .auxError = output.auxError,
      .expanded = grid && (grid->allowed || grid->open) ? grid : std::nullopt,
  };
  return result;
}

std::optional<CandidateWindowContent> presentNextWords(const KeyOutput& output) {
  const CandidatePage& page = output.page;
  if (page.input.items.empty()) return {};
  return CandidateWindowContent{.page = page.input,
                                .pageCurrent = page.pageCurrent,
                                .pageTotal = page.pageTotal,
                                .letterLabels = page.letterLabels};
}

}  // namespace MarkedTextBuilder

}  // namespace kolva
