#pragma once

// Regular expressions over UTF-8 texts, in ICU's syntax. Compiled once; any thread may use
// one, several at a time. Long texts are no danger.

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kolva::platform {

class Pattern {
 public:
  enum Case { exact, ignored };

  explicit Pattern(std::string_view expression, Case letters = exact);

  // What matches nothing but this text.
  static std::string escaped(std::string_view text);

  // The whole text and each group, when all of the text matches. A group that took no part
  // is empty.
  std::optional<std::vector<std::string>> match(std::string_view text) const;

  // `with` stands as it is. Absent when the text can't be searched.
  std::optional<std::string> replace(std::string_view text, std::string_view with) const;

 private:
  struct Compiled;
  std::shared_ptr<const Compiled> compiled_;
};

}  // namespace kolva::platform
