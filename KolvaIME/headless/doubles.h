#pragma once

// A text field, a candidate window, an indicator and a text measurer without a
// system behind them. The headless typing driver and the tests read their state.

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "KolvaIME/adapter/candidate_window.h"
#include "KolvaIME/adapter/text_client.h"
#include "KolvaIME/window/text_measuring.h"

namespace kolva {

class FieldClient : public TextClient {
 public:
  std::u16string document;
  std::optional<TextRange> marked;  // inside the document
  int64_t caret = 0;
  bool secure = false;
  bool keepsMarked = true;  // accepts marked text at all

  std::optional<std::string> bundleIdentifier() const override { return "headless.field"; }
  std::optional<std::string> clientIdentifier() const override { return "headless-field-1"; }
  int windowLevel() const override { return 0; }
  bool isSecureInputActive() const override { return secure; }
  TextRange selectedRange() override { return {caret, 0}; }
  TextRange markedRange() override { return marked.value_or(TextRange{notFound, 0}); }
  std::optional<std::u16string> text(TextRange range) override;
  std::optional<Rect> lineRect(int64_t characterIndex) override;
  std::optional<int64_t> documentLength() override;
  void insertText(const std::u16string& text, TextRange replacementRange) override;
  // Ignores the range: the marked text is replaced, else the caret is the place.
  void setMarkedText(const MarkedText& text, TextRange replacementRange) override;
  void clearMarkedText() override;
  bool moveCaret(int64_t location) override;  // not while text is marked
};

class RecordingWindow : public CandidateWindow {
 public:
  bool visible = false;
  std::optional<CandidateWindowContent> content;  // stays when the window is hidden
  CandidateWindowHandlers handlers;
  std::weak_ptr<const void> owner;

  bool isVisible() const override { return visible; }
  int displayedCandidateCount() const override;
  bool supportsExpandedPanel() const override { return true; }
  void update(const CandidateWindowContent& newContent) override { content = newContent; }
  void show(const Rect&, int) override { visible = true; }
  void move(const Rect&) override {}
  void hide() override { visible = false; }
  void resetPlacement() override {}
  void setHandlers(const std::shared_ptr<const void>& newOwner,
                   CandidateWindowHandlers newHandlers) override;
  void clearHandlers(const std::shared_ptr<const void>& oldOwner) override;
};

class RecordingIndicator : public StatusIndicator {
 public:
  std::vector<std::string> shown;  // every text ever

  void show(const std::string& text, const Rect&, int) override { shown.push_back(text); }
  void hide() override {}
};

// Every character is as wide and as high as the font is large.
class FixedMeasurer : public TextMeasuring {
 public:
  double width(std::string_view text, const FontSpec& font) const override;
  double lineHeight(const FontSpec& font) const override;
};

}  // namespace kolva
