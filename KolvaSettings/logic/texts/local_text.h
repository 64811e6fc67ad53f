#pragma once

// A text that is put into words only when it is shown, so that it follows the language.
// Controllers hand these out; pages resolve them through the Localizer at each refresh.

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "KolvaSettings/logic/settings/settings_error.h"
#include "KolvaSettings/logic/texts/error_messages.h"
#include "KolvaSettings/logic/texts/ui_strings.h"

namespace kolva::settings {

class LocalText {
 public:
  using Named = std::map<std::string, LocalText>;

  LocalText() : LocalText(Literal{}) {}

  static LocalText key(std::string key, std::vector<std::string> args = {}, Named named = {});
  static LocalText message(const ErrorMessage& message) { return key(message.key, message.args); }
  // Untouched: names, paths, what the input method says.
  static LocalText literal(std::string text);
  static LocalText joined(std::vector<LocalText> texts, std::string separator);
  static LocalText lines(std::vector<LocalText> texts) { return joined(std::move(texts), "\n"); }
  static LocalText failure(SettingsError error);
  static LocalText byLanguage(LocalText chinese, LocalText english);
  // The key's text, filled with texts.
  static LocalText filled(std::string key, std::vector<LocalText> texts);
  // Without what stands in parentheses.
  static LocalText shortName(LocalText text);
  static std::string shortened(std::string_view name);  // "Name (details)" → "Name"

  std::string resolve(const UIStrings& strings) const;
  // Of a key, a filled text or a failure.
  std::optional<std::string> textKey() const;

  bool operator==(const LocalText& other) const;

 private:
  struct Literal {
    std::string text;
    bool operator==(const Literal&) const;
  };
  struct Key {
    std::string key;
    std::vector<std::string> args;
    Named named;
    bool operator==(const Key&) const;
  };
  struct Joined {
    std::vector<LocalText> texts;
    std::string separator;
    bool operator==(const Joined&) const;
  };
  struct ByLanguage {
    std::vector<LocalText> texts;  // Chinese, English
    bool operator==(const ByLanguage&) const;
  };
  struct Filled {
    std::string key;
    std::vector<LocalText> texts;
    bool operator==(const Filled&) const;
  };
  struct ShortName {
    std::vector<LocalText> text;  // one
    bool operator==(const ShortName&) const;
  };
  using Content = std::variant<Literal, Key, Joined, SettingsError, ByLanguage, Filled, ShortName>;

  template <typename Case>
  explicit LocalText(Case content)
      : content_(std::make_shared<const Content>(std::move(content))) {}

  std::shared_ptr<const Content> content_;
};

}  // namespace kolva::settings
