#pragma once

// What is wrong with a scheme pack, said to the person who made it, in Chinese and English.
// The scheme tool and the settings application say the same.
//
// Checks report a code ("scheme.err_key") with arguments; the texts have room for them.
// Any thread.

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace mivora {

struct SchemeFindingText {
  std::string_view code;
  std::string_view zh;  // "{0}" is the first argument
  std::string_view en;
};

std::span<const SchemeFindingText> scheme_finding_texts();

struct SchemeWords {
  std::string zh;
  std::string en;
};

// The arguments as the texts want them: as many as they have room for, and what a check
// says in a few words said so that one knows what to do.
std::vector<SchemeWords> explain_scheme_finding(std::string_view code,
                                                const std::vector<std::string>& args);

// The whole sentence; empty for a code without a text.
SchemeWords scheme_finding_sentence(std::string_view code, const std::vector<std::string>& args);

// An entry's error is one text, "scheme.err_field: /kind, missing".
struct SchemeFinding {
  std::string code;
  std::vector<std::string> args;
};
SchemeFinding parse_scheme_error(std::string_view text);

}  // namespace mivora
