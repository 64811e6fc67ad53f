#pragma once

// The texts of the interface in one language, by key, with English behind them. Plain
// values; any thread.

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kolva::settings {

struct UILanguage {
  std::string code;  // "zh-CN"
  std::string name;  // in that language
  bool operator==(const UILanguage&) const = default;
};

using NamedTexts = std::map<std::string, std::string, std::less<>>;

class UIStrings {
 public:
  static constexpr std::string_view defaultLanguage = "zh-CN";
  static constexpr std::string_view fallbackLanguage = "en-US";
  static constexpr std::string_view autoLanguage = "auto";  // follow the system

  struct Layer {
    std::string name;  // of its file, without ".json"
    NamedTexts table;
  };

  UIStrings() = default;
  UIStrings(std::string language, std::vector<Layer> layers)
      : language_(std::move(language)), layers_(std::move(layers)) {}

  // Never fails: what can't be read is empty.
  static UIStrings load(const std::string& language, const std::string& from);
  static std::vector<UILanguage> availableLanguages(const std::string& in);
  static std::string resolveLanguage(const std::string& setting,
                                     const std::vector<UILanguage>& available,
                                     const std::vector<std::string>& systemLanguages);
  static bool isLanguageCode(std::string_view text);
  static std::string primarySubtag(std::string_view tag);
  static NamedTexts readTable(const std::string& at);

  const std::string& language() const { return language_; }
  const std::vector<Layer>& layers() const { return layers_; }
  bool isChinese() const { return language_.starts_with("zh"); }

  // The text, or the key when there is none.
  std::string operator()(std::string_view key) const;
  struct Resolution {
    std::string text;
    std::optional<std::string> layer;  // absent: the text is the key
  };
  Resolution resolution(std::string_view of) const;

  // Fills "{0}" and "{name}". What can't be filled stays as it stands.
  std::string format(std::string_view key, const std::vector<std::string>& args,
                     const NamedTexts& named = {}) const;
  static std::string substitute(std::string_view text, const std::vector<std::string>& args,
                                const NamedTexts& named = {});

 private:
  std::string language_;
  std::vector<Layer> layers_;
};

}  // namespace kolva::settings
