#pragma once

// The symbols behind "/", by category, and the emoji and symbols that follow
// words. Read once from symbols.json, then shared by all sessions.

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/candidates/translation.h"

namespace mivora {

struct SymbolCategory {
  std::string code;  // two letters a-z
  std::string name;
  std::vector<std::string> candidates;
};

class SymbolTable {
 public:
  // A file with any fault leaves the table empty.
  bool load(const std::string& path);
  bool parse(const std::string& text);

  bool empty() const { return categories_.empty(); }
  const std::vector<std::string>* emoji_for(const std::string& word) const;  // null for none

  // The symbols of one category, or all categories for an empty code. `extra`
  // categories follow the table's own. A negative start means that of the page.
  CandidatePage translate_page(const std::string& code, int32_t page, int32_t page_size,
                               int32_t start, const std::vector<SymbolCategory>& extra) const;
  // For the input behind "/".
  TranslationResult translate(const TranslationRequest& request,
                              const std::vector<SymbolCategory>& extra) const;

 private:
  std::vector<SymbolCategory> categories_;
  std::unordered_map<std::string, std::vector<std::string>> emoji_;
};

}  // namespace mivora
