/*
 * Checks an engine answer and rewrites it for a text field. decode_process_key_result takes the
 * commit text first, then, while composing or predicting, the preedit and the candidate page, and
 * last decides who gets the key, because that choice reads the status and texts found before. A
 * bad candidate text is cut and a bad comment blanked, but a bad commit, cursor or highlight fails
 * the answer. decode_expanded_view handles the grid apart from this and shares the text repair. No
 * state outlives a call.
 */
#include "bridge/key_result_decoder.h"

#include <algorithm>

#include "engine/candidates/candidate.h"
#include "engine/candidates/text_limit.h"
#include "platform/encodings.h"

namespace kvb {

namespace {

using mivora::ProcessKeyResult;

constexpr size_t kMaxCommitBytes = 1 << 20;  // phrases of several pages are fine
constexpr size_t kMaxPageItems = 10;
constexpr size_t kMaxPanelCandidates = 50;
constexpr uint32_t kKnownPreeditFlags = 0x1F;

// An embedded NUL is refused along with malformed UTF-8; an empty text passes, which the loop in
// candidate_text relies on to end.
bool is_text(std::string_view text) {
  std::u16string units;
  return text.find('\0') == std::string_view::npos &&
         kolva::platform::utf8_to_utf16_strict(text, &units);
}

bool is_shown_text(std::string_view text) {
  return !text.empty() && text.size() <= mivora::kMaxCandidateText && is_text(text);
}

// A candidate keeps its place, so that a number chooses what stands beside it: of a text that
// no window can show, the beginning is shown.
std::string candidate_text(const std::string& text) {
  if (is_shown_text(text)) return text;
  constexpr std::string_view kCut = "…";
  // Room is left for the three bytes of the ellipsis. The loop then backs off while the cut splits
  // a character or keeps a bad byte: "好\xFF" goes from 4 bytes to 3 and becomes "好…". An empty
  // text comes out as the ellipsis alone.
  size_t end = std::min(text.size(), mivora::kMaxCandidateText - kCut.size());
  while (!is_text(std::string_view(text).substr(0, end))) --end;
  return text.substr(0, end).append(kCut);
}

std::string text_or_nothing(const std::string& text) { return is_text(text) ? text : ""; }

// Positions in a preedit, as bytes on the engine's side. The logical text is the
// shown one without the separators between syllables, which stand only between
// the converted prefix and the aux code.
class Preedit {
 public:
  // text_ is a view into the result, so a Preedit must not outlive it. The suffix is clamped to
  // the text, so the subtraction cannot wrap below zero.
  explicit Preedit(const ProcessKeyResult& result)
      : text_(result.preedit_text),
        converted_(result.converted_prefix),
        aux_start_(text_.size() - std::min<size_t>(result.aux_suffix, text_.size())),
        separated_(result.preedit_flags & mivora::kPreeditSyllables) {}

  bool on_boundary(size_t offset) const {
    // A byte of the form 10xxxxxx continues a character, so no position may stand before it; the
    // end of the text is allowed.
    return offset <= text_.size() &&
           (offset == text_.size() || (static_cast<uint8_t>(text_[offset]) & 0xC0) != 0x80);
  }
  size_t aux_start() const { return aux_start_; }

  // `offset` is on a boundary.
  uint64_t units(size_t offset) const {
    return kolva::platform::utf8_to_utf16(text_.substr(0, offset)).size();
  }
  uint64_t separators_before(size_t offset) const {
    // An offset inside the aux code counts the separators up to aux_start_ only, since an
    // apostrophe in the aux code stays in the logical text.
    const size_t end = std::min(offset, aux_start_);
    if (!separated_ || end <= converted_) return 0;
    return std::count(text_.begin() + converted_, text_.begin() + end, '\'');
  }
  std::string logical_text() const {
    std::string text(text_);
    if (!separated_) return text;
    text.erase(std::remove(text.begin() + converted_, text.begin() + aux_start_, '\''),
               text.begin() + aux_start_);
    return text;
  }

 private:
  const std::string_view text_;
  const size_t converted_;
  const size_t aux_start_;
  const bool separated_;
};

bool preedit_flags_consistent(const ProcessKeyResult& result) {
  const uint32_t flags = result.preedit_flags;
  const bool aux = flags & mivora::kPreeditAuxSuffix;
  return flags <= kKnownPreeditFlags && aux == (result.aux_suffix != 0) &&
         (aux || !(flags & mivora::kPreeditAuxError));
}

bool decode_preedits(const ProcessKeyResult& in, KVBKeyResult* out) {
  const std::string& text = in.preedit_text;
  const uint64_t size = text.size();
  const uint64_t converted = in.converted_prefix;
  // Both ends at zero mean that no focus was given; it then covers all behind the converted
  // prefix.
  const bool whole = in.focused_start == 0 && in.focused_end == 0;
  const uint64_t focused_start = whole ? converted : in.focused_start;
  const uint64_t focused_end = whole ? size : in.focused_end;
  // converted > size is tested first, so size - converted cannot wrap. A cursor past the end is
  // caught below by on_boundary.
  if (converted > size || converted > in.cursor || converted > focused_start ||
      focused_start > focused_end || focused_end > size || in.aux_suffix > size - converted ||
      size > mivora::kMaxCandidateText || !is_text(text) || !preedit_flags_consistent(in)) {
    return false;
  }
  const Preedit preedit(in);
  const uint64_t aux_start = preedit.aux_start();
  for (const uint64_t offset : {in.cursor, converted, focused_start, focused_end, aux_start}) {
    if (!preedit.on_boundary(offset)) return false;
  }
  // A bad corrected range is left out and does not fail the answer, unlike the offsets above.
  const bool corrected = in.corrected_start >= converted && in.corrected_end > in.corrected_start &&
                         in.corrected_end <= aux_start && preedit.on_boundary(in.corrected_start) &&
                         preedit.on_boundary(in.corrected_end);

  KVBPreedit& shown = out->displayPreedit;
  KVBPreedit& logical = out->logicalPreedit;
  shown.text = kolva::platform::utf8_to_utf16(text);
  logical.text = kolva::platform::utf8_to_utf16(preedit.logical_text());
  const auto set = [&](uint64_t KVBPreedit::*position, uint64_t offset) {
    shown.*position = preedit.units(offset);
    // A separator is one byte and one UTF-16 unit, so its count can be taken off directly. In
    // "😀ni'hao'a" with a 4-byte prefix and a 2-byte aux code, byte 11 is unit 9 as shown and unit
    // 8 in the logical text.
    logical.*position = shown.*position - preedit.separators_before(offset);
  };
  set(&KVBPreedit::cursor, in.cursor);
  set(&KVBPreedit::convertedPrefix, converted);
  set(&KVBPreedit::focusedStart, focused_start);
  set(&KVBPreedit::focusedEnd, focused_end);
  if (corrected) {
    set(&KVBPreedit::correctedStart, in.corrected_start);
    set(&KVBPreedit::correctedEnd, in.corrected_end);
  }
  shown.auxSuffix = logical.auxSuffix = shown.text.size() - preedit.units(aux_start);
  out->hasSyllableBoundaries = in.preedit_flags & mivora::kPreeditSyllables;
  out->auxError = in.preedit_flags & mivora::kPreeditAuxError;
  return true;
}

// Needs pageOffset and items filled in already. The total rounds up: 12 known candidates at 5 a
// page give (12 + 4) / 5 = 3 pages. While the extent is not exhausted, at least one candidate is
// assumed beyond this page, so 9 known at 9 a page count as 10 and give 2 pages.
void number_page(const mivora::CandidatePresentationPage& in, KVBCandidatePage* out) {
  const int64_t index = std::max(in.page_index, 0);
  const int64_t size = in.page_size < 1 ? 9 : in.page_size;
  const int64_t end = int64_t{out->pageOffset} + static_cast<int64_t>(out->items.size());
  const bool unfinished = in.extent_state != mivora::ExtentState::exhausted;
  const int64_t candidates = std::max<int64_t>(in.extent_known_count, end + unfinished);
  const int64_t pages = (candidates + size - 1) / size;
  const bool more = in.extent_known_count > end || unfinished;
  out->pageCurrent = static_cast<uint32_t>(index + 1);
  // The total is kept from falling below the current page, or below the next one while more is to
  // come.
  out->pageTotal = static_cast<uint32_t>(std::max(pages, index + (more ? 2 : 1)));
}

bool decode_page(const ProcessKeyResult& in, KVBCandidatePage* out) {
  const mivora::CandidatePresentationPage& page = in.page;
  const size_t count = std::min(page.items.size(), kMaxPageItems);
  out->items.reserve(count);
  for (size_t i = 0; i < count; ++i) {
    const mivora::CandidatePresentationItem& item = page.items[i];
    out->items.push_back({candidate_text(item.text), text_or_nothing(item.comment),
                          item.recommended, item.learned, text_or_nothing(item.gloss)});
  }
  const bool highlights =
      count != 0 && !(in.preedit_flags & (mivora::kPreeditAuxError | mivora::kPreeditNoHighlight));
  // -1 means no highlight; when there is one, a negative index from the engine becomes the first
  // candidate.
  out->highlighted = highlights ? std::max(page.highlighted, 0) : -1;
  if (out->highlighted >= static_cast<int32_t>(count)) return false;
  out->pageOffset = std::max(page.page_offset, 0);
  out->extentKnownCount =
      std::max(page.extent_known_count, out->pageOffset + static_cast<int32_t>(count));
  out->extentState = static_cast<int32_t>(page.extent_state);
  out->extentComplete = page.extent_complete;
  out->letterLabels = in.preedit_flags & mivora::kPreeditLetterLabels;
  number_page(page, out);
  return true;
}

bool decode_commit(const ProcessKeyResult& in, KVBKeyResult* out) {
  if (in.commit_text.size() > kMaxCommitBytes || !is_text(in.commit_text)) return false;
  out->commitText = normalize_commit_newlines(in.commit_text);
  if (in.composing || in.caret_shift == 0) return true;
  // Back into the text just committed, or over the one closing mark behind it.
  const auto length = static_cast<int64_t>(kolva::platform::utf8_to_utf16(out->commitText).size());
  // The shift is kept only if it stays in the text: "（）" is 2 units long, so -2 is kept and -3 is
  // dropped, leaving the field's default.
  if (in.caret_shift == 1 || (in.caret_shift < 0 && -int64_t{in.caret_shift} <= length)) {
    out->caretShift = in.caret_shift;
  }
  return true;
}

// Text or a composition takes the key whatever the status, short of an invalid session. A
// prediction alone takes it only if the key was handled; was_composing does not count there. A
// failed answer with no text or composition lets the key through even when it was handled.
void decide_who_gets_the_key(bool key_handled, bool was_composing, KVBKeyResult* out) {
  if (out->status == KVBStatusInvalidSession) return;
  if (!out->commitText.empty() || out->composing) {
    out->eaten = true;
  } else if (out->predicting) {
    out->eaten = key_handled;
  } else if (out->status == KVBStatusOK || out->status == KVBStatusStaleCandidates) {
    out->eaten = was_composing || key_handled;
  }
  out->keyUpHandled = out->status == KVBStatusOK && (key_handled || out->eaten);
}

}  // namespace

std::string normalize_commit_newlines(std::string_view text) {
  std::string out;
  out.reserve(text.size());
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '\r' && i + 1 < text.size() && text[i + 1] == '\n') continue;
    out += text[i];
  }
  return out;
}

KVBKeyResult decode_process_key_result(const ProcessKeyResult& in, bool key_handled,
                                       bool was_composing) {
  KVBKeyResult out;
  out.status = kvb_status(in.status);
  out.result = static_cast<int32_t>(in.result);
  out.keyHandled = key_handled;
  out.composing = in.composing;
  out.candidateRevision = in.candidate_revision;
  out.imeStatus = ime_status_from(in.ime_status);
  if (!decode_commit(in, &out)) {
    out.status = KVBStatusFailed;
  } else {
    out.predicting = in.predicting && !in.composing;
    if ((out.composing || out.predicting) &&
        !(decode_preedits(in, &out) && decode_page(in, &out.page))) {
      // A failed check can leave the preedits or the page half written, so they are reset
      // together. The commit text passed its own check and stays, so it still takes the key.
      out.status = KVBStatusFailed;
      out.displayPreedit = out.logicalPreedit = {};
      out.hasSyllableBoundaries = out.auxError = false;
      out.page = {};
    }
  }
  decide_who_gets_the_key(key_handled, was_composing, &out);
  return out;
}

std::optional<KVBExpandedPanel> decode_expanded_view(const mivora::ExpandedCandidateView& view) {
  const size_t count = view.candidates.size();
  if ((!view.open && !view.allowed) || count > kMaxPanelCandidates || count != view.places.size()) {
    return std::nullopt;
  }
  KVBExpandedPanel panel;
  panel.revision = view.revision;
  panel.candidateRevision = view.candidate_revision;
  panel.allowed = view.allowed;
  panel.expandable = view.expandable;
  panel.open = view.open;
  panel.columns = view.columns;
  panel.row0Offset = view.row0_offset;
  panel.row0Count = view.row0_count;
  panel.gridOffset = view.grid_offset;
  panel.highlighted = view.highlighted;
  panel.firstIndex = view.first_index;
  panel.scrollRow = view.scroll_row;
  panel.knownRows = view.known_rows;
  panel.hasMore = view.has_more;
  panel.cells.reserve(count);
  for (size_t i = 0; i < count; ++i) {
    const mivora::Candidate& candidate = view.candidates[i];
    const mivora::ExpandedCellPlace& place = view.places[i];
    panel.cells.push_back(
        {{candidate_text(candidate.text), text_or_nothing(candidate.comment), candidate.recommended,
          candidate.learned, text_or_nothing(candidate.gloss)},
         place.row,
         place.column,
         place.span});
  }
  // highlighted counts from the start of the whole list, the cells from first_index: 12 with
  // first_index 10 is cell 2. Outside the cells highlightRow keeps its default.
  const int64_t cell = int64_t{view.highlighted} - view.first_index;
  if (view.open && cell >= 0 && cell < static_cast<int64_t>(count)) {
    panel.highlightRow = panel.cells[cell].row;
  }
  return panel;
}

}  // namespace kvb
