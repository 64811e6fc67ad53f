#pragma once

// The text field that is typed into.

#include <cstdint>
#include <optional>
#include <string>

#include "KolvaIME/adapter/marked_text.h"
#include "KolvaIME/values/geometry.h"
#include "KolvaIME/values/text_range.h"

namespace kolva {

class TextClient {
 public:
  virtual ~TextClient() = default;

  virtual std::optional<std::string> bundleIdentifier() const = 0;  // of the application
  virtual std::optional<std::string> clientIdentifier() const = 0;  // of the field
  virtual int windowLevel() const = 0;
  virtual bool isSecureInputActive() const = 0;      // a password is typed
  virtual bool isTerminal() const { return false; }  // says so itself

  // Where the client knows no place, `notFound`.
  virtual TextRange selectedRange() = 0;
  virtual TextRange markedRange() = 0;
  virtual std::optional<std::u16string> text(TextRange range) = 0;
  // On the screen. The index counts from the start of the marked text when there
  // is one.
  virtual std::optional<Rect> lineRect(int64_t characterIndex) = 0;
  virtual std::optional<int64_t> documentLength() = 0;

  virtual void insertText(const std::u16string& text, TextRange replacementRange) = 0;
  virtual void setMarkedText(const MarkedText& marked, TextRange replacementRange) = 0;
  virtual void clearMarkedText() = 0;
  virtual bool moveCaret(int64_t location) = 0;
};

}  // namespace kolva
