#pragma once

// Makes a glossary pack (see formats/glossary.h) from a table: word, reading, "usual" for the
// usual reading of a word with several, then one to three senses as "n. time", or with a
// blank in the first place where there is no label. The file's name tells the languages.

#include <string>
#include <string_view>
#include <vector>

#include "formats/glossary_writer.h"

namespace kolva::resources {

bool read_glossary_table(std::string_view text, std::vector<mivora::GlossaryEntry>* entries,
                         std::string* error);
bool write_glossary(const std::string& table, const std::string& pack, std::string* error);

}  // namespace kolva::resources
