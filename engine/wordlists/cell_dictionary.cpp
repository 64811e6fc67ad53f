/*
 * Recognises a binary cell dictionary and turns it into a list of words with their readings. The
 * syllable table is read first, because each group of words names its reading only by indexes into
 * that table. A bounded reader takes the pieces off the front, so a file that breaks off ends the
 * loops instead of being read past its end. Words that do not fit their reading are counted as
 * invalid and left out.
 */
#include "engine/wordlists/cell_dictionary.h"

#include <algorithm>
#include <string>
#include <unordered_map>

#include "engine/wordlists/list_text.h"
#include "platform/encodings.h"
#include "platform/little_endian.h"

namespace mivora {
namespace {

// One byte more than kWordsAtD (0x2628 is 9768), so every fixed offset up to there lies inside an
// accepted file. kWordsAtE is 9924 and may lie beyond the end.
constexpr size_t kSmallestFile = 9769;
constexpr uint32_t kMagic = 0x1540;
constexpr size_t kGroupCountAt = 0x120;
constexpr size_t kWordCountAt = 0x124;
constexpr size_t kTitleAt = 0x130;
constexpr size_t kTitleBytes = 0x208;
constexpr size_t kSyllablesAt = 0x1544;
constexpr size_t kWordsAtD = 0x2628;
constexpr size_t kWordsAtE = 0x26C4;

std::string decode(std::string_view bytes) {
  return kolva::platform::utf16_to_utf8(
      kolva::platform::utf16_from_bytes(bytes.data(), bytes.size(), false));
}

// Takes pieces off the front; one that is not there in full fails.
class Reader {
 public:
  explicit Reader(std::string_view bytes) : rest_(bytes) {}

  bool number(size_t* value) {
    std::string_view bytes;
    if (!piece(sizeof(uint16_t), &bytes)) return false;
    *value = kolva::platform::load_little<uint16_t>(bytes.data());
    return true;
  }
  bool piece(size_t size, std::string_view* bytes) {
    if (size > rest_.size()) return false;
    *bytes = rest_.substr(0, size);
    rest_.remove_prefix(size);
    return true;
  }
  // When the length is there but the piece is not, the two length bytes are already gone, so
  // callers stop at a failure and do not retry.
  bool sized_piece(std::string_view* bytes) {
    size_t size = 0;
    return number(&size) && piece(size, bytes);
  }

 private:
  std::string_view rest_;
};

using Syllables = std::unordered_map<size_t, std::string>;

Syllables read_syllables(std::string_view table) {
  Syllables syllables;
  Reader reader(table);
  size_t index = 0;
  std::string_view text;
  // An empty text ends the table as a cut-off entry does; zero bytes after the last entry read as
  // index 0 with length 0 and stop the loop here.
  while (reader.number(&index) && reader.sized_piece(&text) && !text.empty()) {
    std::string syllable = decode(text);
    for (char& c : syllable) {
      if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    }
    // Lower case comes first, so "LUE" is caught too. The spelling with v is the one
    // pinyin_syllables also produces.
    if (syllable == "lue") syllable = "lve";
    if (syllable == "nue") syllable = "nve";
    syllables[index] = std::move(syllable);
  }
  return syllables;
}

// "ni:hao", or empty when a syllable is missing from the table.
std::string reading_of(std::string_view indexes, const Syllables& syllables) {
  std::string reading;
  Reader reader(indexes);
  for (size_t index = 0; reader.number(&index);) {
    const auto syllable = syllables.find(index);
    if (syllable == syllables.end()) return {};
    if (!reading.empty()) reading += ':';
    reading += syllable->second;
  }
  return reading;
}

void read_words(std::string_view area, size_t group_count, size_t word_count,
                const Syllables& syllables, WordListSource* source) {
  Reader reader(area);
  for (size_t group = 0; group_count == 0 || group < group_count; ++group) {
    size_t words = 0;
    std::string_view indexes;
    // Each index has 2 bytes, so an odd length cannot be a list of indexes. Nothing marks where
    // the next group starts, so a bad group ends the whole reading.
    if (!reader.number(&words) || !reader.sized_piece(&indexes) || words == 0 || indexes.empty() ||
        indexes.size() % 2 != 0) {
      return;
    }
    const std::string reading = reading_of(indexes, syllables);
    for (; words > 0; --words) {
      std::string_view text;
      std::string_view other_data;
      // Both pieces are taken before the word is judged; otherwise skipping an invalid word would
      // leave the reader in the middle of its data.
      if (!reader.sized_piece(&text) || !reader.sized_piece(&other_data)) return;
      WordListWord word;
      word.text = decode(text);
      // One syllable for each character: 4 bytes of indexes are 2 syllables and need a word of 2
      // characters.
      if (reading.empty() || character_count(word.text) != indexes.size() / 2) {
        ++source->invalid;
        continue;
      }
      word.syllables = reading;
      source->words.push_back(std::move(word));
    }
    // Invalid words count towards the announced number as well. The test comes after a whole
    // group, so the last group may go past that number.
    if (word_count != 0 && source->words.size() + source->invalid >= word_count) return;
  }
}

}  // namespace

bool is_cell_dictionary(std::string_view bytes) {
  if (bytes.size() < kSmallestFile) return false;
  const std::string_view mark = bytes.substr(4, 3);
  return kolva::platform::load_little<uint32_t>(bytes.data()) == kMagic &&
         (mark == "DCS" || mark == "ECS");
}

// Needs at least kSmallestFile bytes, which is_cell_dictionary checks: the offsets are used here
// without another test, and substr throws when its start lies past the end.
WordListReadStatus parse_cell_dictionary(std::string_view bytes, WordListSource* source) {
  source->format = WordListFormat::scel;
  const std::string title = decode(bytes.substr(kTitleAt, kTitleBytes));
  source->name = trim_blanks(std::string_view(title).substr(0, title.find('\0')));

  // The file may end before the words begin.
  const size_t words_at = std::min(bytes[4] == 'D' ? kWordsAtD : kWordsAtE, bytes.size());
  const Syllables syllables = read_syllables(bytes.substr(kSyllablesAt, words_at - kSyllablesAt));
  if (syllables.empty()) return WordListReadStatus::bad_format;
  const char* header = bytes.data();
  read_words(bytes.substr(words_at), kolva::platform::load_little<uint32_t>(header + kGroupCountAt),
             kolva::platform::load_little<uint32_t>(header + kWordCountAt), syllables, source);
  return source->words.empty() ? WordListReadStatus::no_words : WordListReadStatus::ok;
}

}  // namespace mivora
