#pragma once

// The user's phrases by their codes. A table never changes; a change of the file
// makes a new one, which replaces the table of the process.

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "formats/phrase_file.h"

namespace mivora {

class CustomPhraseTable {
 public:
  explicit CustomPhraseTable(std::vector<CustomPhrase> phrases);

  // Null before the first one is set.
  static std::shared_ptr<const CustomPhraseTable> shared();
  static void set_shared(std::shared_ptr<const CustomPhraseTable> table);

  // In the order of the file; null when the code has none.
  const std::vector<CustomPhrase>* lookup(const std::string& code) const;

 private:
  std::map<std::string, std::vector<CustomPhrase>> phrases_;
};

}  // namespace mivora
