/*
 * Turns a tab-separated table into the bytes of a glossary pack and writes them in one step. The
 * table is read into memory and split into entries, each with its senses, and the entries go to
 * mivora::glossary_pack with the two languages taken from the table's file name. The first bad
 * line ends the work before anything is written.
 */
#include "resources/make/glossary_table.h"

#include <cstdint>
#include <filesystem>

#include "platform/files.h"
#include "platform/text_lines.h"

namespace kolva::resources {
namespace {

using mivora::GlossPos;

constexpr uint64_t kMaxTableSize = 64 << 20;
// To be raised with the tables: an installed pack gives way to a newer one only.
constexpr uint32_t kVersion = 1;

// Splits at the first blank: "n. time" gives the label "n." and the text "time", while " time"
// gives an empty label. Later blanks stay in the text.
bool read_sense(std::string_view field, mivora::GlossSense* sense) {
  const size_t blank = field.find(' ');
  if (blank == std::string_view::npos || blank + 1 == field.size()) return false;
  const std::string_view label = field.substr(0, blank);
  auto pos = static_cast<uint8_t>(GlossPos::none);
  // Tries the labels by counting up from none, so the values of GlossPos must run without gaps and
  // determiner must stay the last. A new one behind it would be refused here.
  while (label != mivora::gloss_pos_label(static_cast<GlossPos>(pos))) {
    if (++pos > static_cast<uint8_t>(GlossPos::determiner)) return false;
  }
  *sense = {static_cast<GlossPos>(pos), std::string(field.substr(blank + 1))};
  return true;
}

}  // namespace

// Adds to `entries` without clearing it. After a failure the entries before the bad line are still
// there.
bool read_glossary_table(std::string_view text, std::vector<mivora::GlossaryEntry>* entries,
                         std::string* error) {
  for (std::string_view line; platform::next_line(&text, &line);) {
    const std::string_view whole = line;
    std::vector<std::string_view> fields;
    // The last field has no tab behind it: find gives npos, substr then takes the rest, and the
    // loop ends. "a\t" makes two fields, the second empty.
    for (size_t tab = 0; tab != std::string_view::npos;) {
      tab = line.find('\t');
      fields.push_back(line.substr(0, tab));
      line.remove_prefix(tab == std::string_view::npos ? line.size() : tab + 1);
    }
    mivora::GlossaryEntry entry;
    // Word, reading and mark come first, so a fourth field means at least one sense. The reading
    // may be empty, the word may not.
    bool good = fields.size() > 3 && !fields[0].empty();
    for (size_t i = 3; good && i < fields.size(); ++i) {
      good = read_sense(fields[i], &entry.senses.emplace_back());
    }
    if (!good) {
      *error = "no entry: " + std::string(whole);
      return false;
    }
    entry.word = fields[0];
    entry.reading = fields[1];
    entry.preferred = !fields[2].empty();
    entries->push_back(std::move(entry));
  }
  return true;
}

bool write_glossary(const std::string& table, const std::string& pack, std::string* error) {
  // "tables/zh-en.tsv" gives "zh-en", split at its first dash into "zh" and "en".
  const std::string pair = std::filesystem::path(table).stem();
  const size_t dash = pair.find('-');
  std::string text;
  int problem = 0;
  std::vector<mivora::GlossaryEntry> entries;
  if (dash == std::string::npos) {
    *error = table + ": the name tells no languages";
  } else if (!platform::read_file(table, kMaxTableSize, &text, &problem)) {
    *error = table + ": " + platform::error_text(problem);
  } else if (read_glossary_table(text, &entries, error)) {
    const std::string bytes =
        mivora::glossary_pack(pair.substr(0, dash), pair.substr(dash + 1), kVersion, entries);
    if (platform::write_file_atomically(pack, bytes, &problem)) return true;
    *error = pack + ": " + platform::error_text(problem);
  }
  return false;
}

}  // namespace kolva::resources
