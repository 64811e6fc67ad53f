/*
 * Reads word tables and writes binary dictionaries with their indexes for pinyin and wubi. Words
 * pass through write_dict, which merges repeats, to write_dict_file, which sorts them and packs
 * their strings into one pool. Indexes are made last, from the dictionary opened again, so that
 * they match the file as written. Failures come back as false, and the steps after them don't run.
 */
#include "resources/make/dict_writer.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <numeric>
#include <set>
#include <tuple>
#include <utility>
#include <vector>

#include "engine/dict/dict.h"
#include "platform/files.h"
#include "platform/little_endian.h"
#include "resources/make/top_n_writer.h"

namespace kolva::resources {

using platform::append_little;

namespace {

// A line is text, code and weight with tabs between. The weight must reach to the end of the line,
// so a fourth column or a carriage return is refused. On failure the word may be half filled, and
// the caller drops it.
bool read_word(std::string_view line, DictWord* word) {
  const size_t first = line.find('\t');
  if (first == std::string_view::npos) return false;
  const size_t second = line.find('\t', first + 1);
  if (second == std::string_view::npos) return false;
  word->text = line.substr(0, first);
  word->code = line.substr(first + 1, second - first - 1);
  const char* end = line.data() + line.size();
  const auto number = std::from_chars(line.data() + second + 1, end, word->weight);
  return !word->text.empty() && !word->code.empty() &&
         word->code.find_first_not_of("abcdefghijklmnopqrstuvwxyz:") == std::string::npos &&
         number.ec == std::errc() && number.ptr == end;
}

// For each piece the place of one that begins with it, or its own: whoever stores only
// the second kind has them all, since 你 is the beginning of 你好.
std::vector<uint32_t> holders(const std::vector<std::string_view>& pieces) {
  std::vector<uint32_t> sorted(pieces.size());
  std::iota(sorted.begin(), sorted.end(), 0);
  std::sort(sorted.begin(), sorted.end(), [&pieces](uint32_t a, uint32_t b) {
    const int order = pieces[a].compare(pieces[b]);
    return order != 0 ? order < 0 : a < b;
  });
  std::vector<uint32_t> found(pieces.size());
  // Once sorted, the pieces that begin with a given one follow it directly, so a look at the next
  // is enough. Going backwards, the holder of the next is already known: of 你, 你好 and 你好吗 the last
  // holds itself, and the other two get its place. Equal pieces come to share one holder in the
  // same way.
  for (size_t i = sorted.size(); i-- > 0;) {
    const bool held = i + 1 < sorted.size() && pieces[sorted[i + 1]].starts_with(pieces[sorted[i]]);
    found[sorted[i]] = held ? found[sorted[i + 1]] : sorted[i];
  }
  return found;
}

// Of repeated words the heaviest counts.
bool write_dict(const std::string& path, std::vector<DictWord> words) {
  std::map<std::pair<std::string, std::string>, int32_t> heaviest;
  for (DictWord& word : words) {
    // The strings are moved out even when the key is known already, so only the weight may be read
    // from the word afterwards.
    const auto [known, added] =
        heaviest.try_emplace({std::move(word.code), std::move(word.text)}, word.weight);
    if (!added) known->second = std::max(known->second, word.weight);
  }
  std::vector<ReadingTextWeight> entries;
  entries.reserve(heaviest.size());
  for (auto& [word, weight] : heaviest) entries.emplace_back(word.first, word.second, weight);
  return write_dict_file(path, std::move(entries));
}

// For each beginning of a code: the code itself first, then shorter codes, then
// heavier words; each text once.
bool write_wubi_prefix_index(const mivora::CandidateStoreView& store, const std::string& path) {
  std::vector<uint32_t> by_rank(store.entry_count);
  for (uint32_t entry = 0; entry < store.entry_count; ++entry) by_rank[entry] = entry;
  std::sort(by_rank.begin(), by_rank.end(), [&store](uint32_t a, uint32_t b) {
    const auto rank = [&store](uint32_t entry) {
      // Among the codes with a common beginning none is shorter than the beginning itself, so an
      // exact match comes first. The weight is widened before its sign is turned, as the lowest
      // 32-bit number has no positive counterpart.
      return std::tuple(store.reading(entry).size(), -int64_t{store.weight(entry)}, entry);
    };
    return rank(a) < rank(b);
  });
  std::map<uint32_t, std::vector<uint32_t>> buckets;
  std::map<uint32_t, std::set<std::string_view>> texts;
  for (const uint32_t entry : by_rank) {
    const std::string_view code = store.reading(entry);
    // A word with the code abc goes into the buckets of a, ab and abc.
    for (size_t length = 1; length <= code.size(); ++length) {
      const uint32_t packed = mivora::WubiPrefixIndex::pack(code.substr(0, length));
      if (packed == 0) return false;
      // Entries come in order of rank, so of a text with several codes the best entry for this
      // beginning stays.
      if (texts[packed].insert(store.text(entry)).second) buckets[packed].push_back(entry);
    }
  }

  std::string table;
  std::string entries;
  for (const auto& [packed, bucket] : buckets) {
    append_little(table, packed);
    // Where the bucket starts, counted in entries and not in bytes. The map goes through its keys
    // in ascending order, so the table is sorted by packed code.
    append_little(table, static_cast<uint32_t>(entries.size() / sizeof(uint32_t)));
    append_little(table, static_cast<uint32_t>(bucket.size()));
    for (const uint32_t entry : bucket) append_little(entries, entry);
  }
  constexpr size_t kHeaderSize = 48;
  // The length is given because the zero byte would otherwise end the text. These 8 bytes and ten
  // numbers of 4 make the 48 of the header.
  std::string file("MVWIDX\1\0", 8);
  for (const size_t number :
       {size_t{1}, kHeaderSize, kHeaderSize + table.size() + entries.size(),
        size_t{store.entry_count}, buckets.size(), entries.size() / sizeof(uint32_t), kHeaderSize,
        kHeaderSize + table.size(), sizeof(uint32_t), size_t{0}}) {
    append_little(file, static_cast<uint32_t>(number));
  }
  return platform::write_file_atomically(path, file + table + entries);
}

}  // namespace

bool read_word_table(std::string_view table, std::vector<DictWord>* words, std::string* error) {
  words->clear();
  for (size_t line_number = 1; !table.empty(); ++line_number) {
    const std::string_view line = table.substr(0, table.find('\n'));
    // The last line may have no newline; then one more than its length would reach past the table.
    table.remove_prefix(std::min(line.size() + 1, table.size()));
    // Skipped lines are counted all the same, so an error names the line as an editor shows it.
    if (line.empty() || line.starts_with('#')) continue;
    DictWord word;
    if (!read_word(line, &word)) {
      *error = "line " + std::to_string(line_number) + " is no word: " + std::string(line);
      return false;
    }
    words->push_back(std::move(word));
  }
  return true;
}

bool write_dict_file(const std::string& path, std::vector<ReadingTextWeight> words) {
  // The heaviest word of a reading first: a lookup that stops at its limit has the best.
  std::sort(words.begin(), words.end(), [](const auto& a, const auto& b) {
    const auto& [reading_a, text_a, weight_a] = a;
    const auto& [reading_b, text_b, weight_b] = b;
    // The weights change sides, which sorts them downwards while readings and texts go upwards.
    return std::tie(reading_a, weight_b, text_a) < std::tie(reading_b, weight_a, text_b);
  });
  // These views point into the words, which must not be changed or moved until the pool is built.
  std::vector<std::string_view> readings;
  std::vector<std::string_view> texts;
  for (const auto& [reading, text, weight] : words) {
    readings.push_back(reading);
    texts.push_back(text);
  }
  const std::vector<uint32_t> reading_holders = holders(readings);
  const std::vector<uint32_t> text_holders = holders(texts);
  // What stands beside each other in the dictionary is read together, and stays close.
  std::string pool;
  std::vector<uint32_t> reading_offsets(words.size());
  std::vector<uint32_t> text_offsets(words.size());
  for (uint32_t i = 0; i < words.size(); ++i) {
    if (reading_holders[i] == i) {
      reading_offsets[i] = static_cast<uint32_t>(pool.size());
      pool += readings[i];
    }
    if (text_holders[i] == i) {
      text_offsets[i] = static_cast<uint32_t>(pool.size());
      pool += texts[i];
    }
  }
  std::string entries;
  // A second pass, since a holder may come after the piece that uses it: the reading ni takes the
  // offset of ni:hao further down, with its own length of 2.
  for (uint32_t i = 0; i < words.size(); ++i) {
    const auto& [reading, text, weight] = words[i];
    append_little(entries, reading_offsets[reading_holders[i]]);
    append_little(entries, text_offsets[text_holders[i]]);
    append_little(entries, static_cast<uint32_t>(reading.size()));
    append_little(entries, static_cast<uint32_t>(text.size()));
    append_little(entries, weight);
  }
  constexpr size_t kHeaderSize = 28;
  // These 8 bytes and five numbers of 4 make the 28 of the header, behind which the entries begin.
  std::string file("MVDIC\2\0\0", 8);
  for (const size_t number :
       {size_t{2}, words.size(), pool.size(), kHeaderSize, kHeaderSize + entries.size()}) {
    append_little(file, static_cast<uint32_t>(number));
  }
  return platform::write_file_atomically(path, file + entries + pool);
}

bool write_pinyin_dict(const std::string& stem, std::vector<DictWord> words) {
  const std::string path = stem + ".dict.bin";
  WordSet runs;
  for (const DictWord& word : words) {
    if (word.is_run) runs.insert(word_id(word.text, word.code));
  }
  // Done after the first loop has ended, so that the order of the words doesn't matter, and before
  // they are moved away below.
  for (const DictWord& word : words) {
    if (!word.is_run) runs.erase(word_id(word.text, word.code));  // 充电宝 is a word all the same
  }
  if (!write_dict(path, std::move(words))) return false;
  // Without the old index file, the dictionary makes its index anew.
  mivora::MappedFile::rename_away(stem + ".dict.idx");
  mivora::Dict dict(mivora::UserDictKind::pinyin);
  // The first failure ends the chain; the dictionary written above stays in place.
  return dict.open_dict(path) && dict.write_id_index(stem + ".dict.idx") &&
         write_top_n_index(dict, runs, stem + ".topn.bin");
}

bool write_wubi_dict(const std::string& stem, std::vector<DictWord> words) {
  const std::string path = stem + ".dict.bin";
  if (!write_dict(path, std::move(words))) return false;
  // The prefix index stores entry numbers, which follow the sorted order of the file, so it
  // belongs to this very dictionary and must be made anew with it.
  mivora::Dict dict(mivora::UserDictKind::wubi);
  return dict.open_dict(path) &&
         write_wubi_prefix_index(dict.candidate_store(), stem + ".prefix.bin");
}

}  // namespace kolva::resources
