#pragma once

// A text field behind the input-method bus.
//
// The bus takes text and preedit, and tells little: no marked range, no length, no
// way to move the caret. So the client keeps a small document of its own, which is
// the text around the caret as the program last reported it, with the preedit in
// its place. Where a program reports nothing, the document holds what we put there.

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "KolvaIME/adapter/text_client.h"

namespace kolva {

// What a field can be told. Text is valid UTF-8, without NUL.
class BusOutput {
 public:
  virtual ~BusOutput() = default;

  virtual void commitText(const std::string& text) = 0;
  virtual void showPreedit(const MarkedText& marked) = 0;
  virtual void hidePreedit() = 0;
  // Characters around the caret; `offset` counts from it.
  virtual void deleteSurroundingText(int offset, int count) = 0;
};

// Valid UTF-8 for the bus, which ends a program that sends it anything else.
std::string busText(std::u16string_view text);
// The bus counts characters, not UTF-16 units.
int charactersOf(std::u16string_view text);

class BusTextClient : public TextClient {
 public:
  enum class Purpose { text, secret, terminal };

  // `output` outlives the client.
  BusTextClient(std::string field, BusOutput* output) : field_(std::move(field)), output_(output) {}

  // From the bus. Text goes out only between these two.
  void focusIn(std::optional<std::string> program);
  void focusOut();
  // The same for a program whose preedit the bus throws away. When the focus comes
  // back to the same text, the letters are put into it.
  void focusOutWithLoss();
  // The program took the preedit into its text, or dropped it.
  void preeditTaken();
  void setPurpose(Purpose purpose) { purpose_ = purpose; }
  void setCaretRect(const Rect& rect);
  // Places count characters.
  void setSurroundingText(std::string_view text, unsigned caret, unsigned anchor);
  // The caret may stand in another text now, of which nothing is known.
  void forgetSurroundingText();

  std::optional<std::string> bundleIdentifier() const override { return program_; }
  std::optional<std::string> clientIdentifier() const override { return field_; }
  int windowLevel() const override { return 0; }
  bool isSecureInputActive() const override { return purpose_ == Purpose::secret; }
  bool isTerminal() const override { return purpose_ == Purpose::terminal; }
  TextRange selectedRange() override;
  TextRange markedRange() override;
  std::optional<std::u16string> text(TextRange range) override;
  std::optional<Rect> lineRect(int64_t characterIndex) override;
  std::optional<int64_t> documentLength() override { return {}; }
  void insertText(const std::u16string& text, TextRange replacementRange) override;
  void setMarkedText(const MarkedText& marked, TextRange replacementRange) override;
  void clearMarkedText() override;
  bool moveCaret(int64_t) override { return false; }

 private:
  void deleteRange(TextRange range);
  bool isInMarkedText(const Rect& caret) const;

  const std::string field_;
  BusOutput* const output_;
  std::optional<std::string> program_;
  Purpose purpose_ = Purpose::text;
  bool hasFocus_ = false;

  std::u16string text_;  // without the preedit
  TextRange selection_;  // in it
  std::optional<MarkedText> marked_;
  // Where the marked text began to stand. Reports that come late, during a
  // composition, must not seem to move it.
  int64_t markedAt_ = 0;

  struct Loss {
    std::u16string letters;
    std::u16string text;
    TextRange selection;
  };
  std::optional<Loss> loss_;

  std::optional<Rect> caretRect_;
  std::optional<Rect> markedRect_;  // of the start of the marked text
  size_t longestMarked_ = 0;        // since then; carets are told of late
  bool isCaretRectOld_ = false;     // text was committed since
};

}  // namespace kolva
