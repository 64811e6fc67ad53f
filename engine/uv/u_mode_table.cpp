/*
 * Finds characters for typed letters in a table parsed from text. parse keeps the whole text,
 * makes entries that view into it, and then resolves the ways of taking a character apart into
 * positions of other entries. lookup sends letters that are all strokes to a prefix search over
 * the entries; other letters go to lookup_parts, where Splitter cuts them into token lists that
 * are matched against the ways part by part. Both searches sort by ranks in which lower is better.
 * One table is shared by the process, loaded at most once and handed out under a mutex.
 */
#include "engine/uv/u_mode_table.h"

#include <algorithm>
#include <array>
#include <map>
#include <mutex>
#include <tuple>

#include "engine/aux/text_rows.h"
#include "platform/data_folders.h"
#include "platform/leading_integer.h"
#include "platform/user_files.h"

namespace mivora {
namespace {

constexpr uint64_t kFileLimit = 64 << 20;
constexpr size_t kColumns = 6;
// A code that needs more than five pieces finds nothing, and after 64 lists the Splitter stops
// adding more.
constexpr size_t kMostTokens = 5;
constexpr size_t kMostTokenLists = 64;

struct SharedTable {
  std::mutex mutex;
  std::once_flag once;
  std::shared_ptr<const UModeTable> table;
};

SharedTable& shared_table() {
  static SharedTable shared;
  return shared;
}

bool is_stroke(char c) { return std::string_view("hspnz").find(c) != std::string_view::npos; }

// Whether a piece of a list satisfies `accept`. The table is too large, and
// searched too often, to cut its lists into vectors.
template <typename Accept>
bool any_piece(std::string_view list, char separator, Accept accept) {
  // An empty list still has one piece, the empty one, so callers that mind must test for it.
  // Callers that want to visit every piece answer false each time.
  while (true) {
    const size_t end = list.find(separator);
    if (accept(list.substr(0, end))) return true;
    if (end == list.npos) return false;
    list.remove_prefix(end + 1);
  }
}

// Keeps the first `count` of the items in their order.
template <typename Item>
void keep_first(std::vector<Item>* items, size_t count) {
  count = std::min(count, items->size());
  std::partial_sort(items->begin(), items->begin() + static_cast<ptrdiff_t>(count), items->end());
  items->resize(count);
}

// Cuts typed letters into codes of parts and runs of strokes, longer pieces first
// and codes before strokes.
class Splitter {
 public:
  using Token = UModeTable::Token;

  Splitter(std::string_view code, const std::vector<std::string_view>& part_codes)
      : code_(code), part_codes_(part_codes), dead_((code.size() + 1) * (kMostTokens + 1)) {}

  // To be called once, as it moves the lists out. The tokens view the typed letters, so they may
  // outlive the Splitter but not the code.
  std::vector<std::vector<Token>> split() {
    go_on(0);
    return std::move(lists_);
  }

 private:
  void go_on(size_t pos) {
    while (pos < code_.size() && code_[pos] == '\'') ++pos;
    if (pos == code_.size()) {
      if (!tokens_.empty()) lists_.push_back(tokens_);
      return;
    }
    // Nothing was found from here with as many tokens taken, so nothing will be.
    const size_t state = pos * (kMostTokens + 1) + tokens_.size();
    // The count of tokens belongs to the state because it decides how many pieces may still follow
    // from the same position.
    if (tokens_.size() == kMostTokens || dead_[state]) return;
    const size_t lists_before = lists_.size();

    const std::string_view rest = code_.substr(pos, code_.find('\'', pos) - pos);
    for (size_t length = rest.size(); length > 0; --length) {
      if (is_code(rest.substr(0, length), pos + length)) take(pos, length, false);
    }
    const auto run = std::find_if_not(rest.begin(), rest.end(), is_stroke) - rest.begin();
    for (size_t length = static_cast<size_t>(run); length > 0; --length) take(pos, length, true);
    dead_[state] = lists_.size() == lists_before;
  }

  void take(size_t pos, size_t length, bool strokes) {
    if (lists_.size() == kMostTokenLists) return;
    const size_t end = pos + length;
    // An apostrophe at the end closes the last piece: in mu' the token stops short of the end of
    // the code, so it is not open and must be a complete code.
    tokens_.push_back({code_.substr(pos, length), strokes, end == code_.size()});
    go_on(end);
    tokens_.pop_back();
  }

  // The last piece may be the beginning of a code.
  bool is_code(std::string_view piece, size_t end) const {
    // In sorted order, codes that begin with the piece follow directly from its lower bound, so
    // looking at that one code answers both questions.
    const auto found = std::lower_bound(part_codes_.begin(), part_codes_.end(), piece);
    return found != part_codes_.end() &&
           (end == code_.size() ? found->starts_with(piece) : *found == piece);
  }

  std::string_view code_;
  const std::vector<std::string_view>& part_codes_;
  std::vector<Token> tokens_;
  std::vector<std::vector<Token>> lists_;
  std::vector<bool> dead_;  // by position and tokens taken
};

}  // namespace

std::shared_ptr<const UModeTable> UModeTable::shared() {
  SharedTable& holder = shared_table();
  std::call_once(holder.once, [&holder] {
    auto table = std::make_shared<UModeTable>();
    // A failed load uses up the flag as well, so the file is not tried again and callers get null
    // until set_shared provides a table.
    if (!table->load(data_path("uv_chars.tsv"))) return;
    const std::lock_guard lock(holder.mutex);
    holder.table = std::move(table);
  });
  const std::lock_guard lock(holder.mutex);
  return holder.table;
}

void UModeTable::set_shared(std::shared_ptr<const UModeTable> table) {
  SharedTable& holder = shared_table();
  // Waits for a load under way and uses up the flag, so that a later shared() cannot overwrite
  // this table.
  std::call_once(holder.once, [] {});
  const std::lock_guard lock(holder.mutex);
  holder.table.swap(table);
}

bool UModeTable::load(const std::string& path) {
  std::string text;
  return read_text_file_utf8(path, &text, kFileLimit) && parse(std::move(text));
}

bool UModeTable::parse(std::string text) {
  // Moved in before any view is taken, because the entries, the part codes and the local map all
  // point into this member; moving a short string later could put its characters elsewhere.
  text_ = std::move(text);
  entries_.clear();
  ways_.clear();
  parts_.clear();
  part_codes_.clear();

  const auto lines = static_cast<size_t>(std::count(text_.begin(), text_.end(), '\n'));
  std::unordered_map<std::string_view, uint32_t> characters;
  characters.reserve(lines);
  // Ways wait here until all lines are read, since a part may stand on a later line than the
  // character made of it.
  std::vector<std::pair<uint32_t, std::string_view>> all_ways;
  any_piece(text_, '\n', [&](std::string_view line) {
    if (line.ends_with('\r')) line.remove_suffix(1);
    std::array<std::string_view, kColumns> columns;
    size_t count = 0;
    any_piece(line, '\t', [&](std::string_view column) {
      columns[count] = column;
      return ++count == kColumns;
    });
    if (line.starts_with('#') || count < kColumns || columns[0].empty()) return false;
    const auto entry = static_cast<uint32_t>(entries_.size());
    entries_.push_back({columns[0], columns[1], columns[2], columns[3],
                        kolva::platform::leading_integer(columns[4])});
    // When a character has two lines, parts that name it resolve to the first.
    characters.emplace(columns[0], entry);
    if (!columns[5].empty()) all_ways.emplace_back(entry, columns[5]);
    return false;
  });
  for (const auto& [entry, ways] : all_ways) add_ways(entry, ways, characters);
  // ways_beginning_with relies on ways with the same first part lying next to each other.
  std::stable_sort(ways_.begin(), ways_.end(),
                   [](const Way& a, const Way& b) { return a.first_part < b.first_part; });

  std::vector<bool> is_part(entries_.size());
  for (const uint32_t part : parts_) is_part[part] = true;
  for (size_t part = 0; part < is_part.size(); ++part) {
    if (!is_part[part]) continue;
    // An entry without codes adds an empty one. It sorts to the front and matches nothing, as the
    // pieces looked up have at least one letter.
    any_piece(entries_[part].codes, ',', [this](std::string_view code) {
      part_codes_.push_back(code);
      return false;
    });
  }
  std::sort(part_codes_.begin(), part_codes_.end());
  part_codes_.erase(std::unique(part_codes_.begin(), part_codes_.end()), part_codes_.end());
  return !entries_.empty();
}

// Leaves out a way with a single part, or with one that is not in the table.
void UModeTable::add_ways(uint32_t entry, std::string_view ways,
                          const std::unordered_map<std::string_view, uint32_t>& characters) {
  any_piece(ways, ';', [&](std::string_view way) {
    const size_t start = parts_.size();
    const bool unknown = any_piece(way, ' ', [&](std::string_view name) {
      const auto found = characters.find(name);
      if (found == characters.end()) return true;
      parts_.push_back(found->second);
      return false;
    });
    const size_t count = parts_.size() - start;
    if (unknown || count < 2) {
      // Takes back the parts already appended, as for 木 無 when only the first of them is in the
      // table.
      parts_.resize(start);
    } else {
      ways_.push_back(
          {parts_[start], entry, static_cast<uint32_t>(start), static_cast<uint32_t>(count)});
    }
    return false;
  });
}

std::vector<size_t> UModeTable::lookup(std::string_view code, size_t max_count) const {
  if (code.empty()) return {};
  return std::all_of(code.begin(), code.end(), is_stroke) ? lookup_strokes(code, max_count)
                                                          : lookup_parts(code, max_count);
}

std::vector<size_t> UModeTable::lookup_strokes(std::string_view code, size_t max_count) const {
  // Whole characters before unfinished ones, then by weight.
  std::vector<std::tuple<bool, int64_t, size_t>> found;
  for (size_t i = 0; i < entries_.size(); ++i) {
    const Entry& entry = entries_[i];
    bool begins = false;
    const bool whole = any_piece(entry.strokes, ',', [&](std::string_view strokes) {
      begins = begins || (!strokes.empty() && strokes.starts_with(code));
      return !strokes.empty() && strokes == code;
    });
    // Sorting is ascending, so weights are negated, and widened first because the lowest int32_t
    // has no positive counterpart. The position settles ties in table order.
    if (begins) found.emplace_back(!whole, -int64_t{entry.weight}, i);
  }
  keep_first(&found, max_count);
  std::vector<size_t> result;
  for (const auto& item : found) result.push_back(std::get<size_t>(item));
  return result;
}

bool UModeTable::part_matches(size_t part, const Token& token) const {
  const Entry& entry = entries_[part];
  return any_piece(token.strokes ? entry.strokes : entry.codes, ',', [&](std::string_view code) {
    // Strokes may be unfinished in any token, a code only in the last one: the final m of mum is
    // enough for mu, but an m before other pieces is not.
    return token.strokes || token.open ? code.starts_with(token.text) : code == token.text;
  });
}

std::vector<UModeTable::Way> UModeTable::ways_beginning_with(const Token& token) const {
  std::vector<Way> found;
  for (auto way = ways_.begin(); way != ways_.end();) {
    const uint32_t part = way->first_part;
    const auto end =
        std::find_if(way, ways_.end(), [part](const Way& w) { return w.first_part != part; });
    if (part_matches(part, token)) found.insert(found.end(), way, end);
    way = end;
  }
  return found;
}

std::vector<size_t> UModeTable::lookup_parts(std::string_view code, size_t max_count) const {
  // Characters whose parts are all typed first, then those found by more codes
  // and fewer strokes, then by weight. The lowest rank of a character counts.
  using Rank = std::tuple<int, int, int64_t>;
  std::unordered_map<uint32_t, Rank> ranks;
  // Many token lists begin alike.
  std::map<std::pair<size_t, bool>, std::vector<Way>> beginnings;

  for (const std::vector<Token>& tokens : Splitter(code, part_codes_).split()) {
    // All lists start at the same letter, so the length of the first token fixes its text and
    // whether it is open; together with the kind that makes a full key.
    const auto [ways, is_new] = beginnings.try_emplace({tokens[0].text.size(), tokens[0].strokes});
    if (is_new) ways->second = ways_beginning_with(tokens[0]);
    int cost = 0;
    for (const Token& token : tokens) cost += token.strokes ? 1 : 2;

    for (const Way& way : ways->second) {
      bool fits = tokens.size() <= way.count;
      // The first part was matched when the way was picked. Order counts: linmu does not find a
      // character made of 木 林.
      for (size_t i = 1; fits && i < tokens.size(); ++i) {
        fits = part_matches(parts_[way.start + i], tokens[i]);
      }
      if (!fits) continue;
      // For mumu, a character of two parts ranks -1, -4 and comes before one of three parts at 0,
      // -4, whatever their weights.
      const Rank rank{tokens.size() == way.count ? -1 : 0, -cost,
                      -int64_t{entries_[way.entry].weight}};
      const auto [known, added] = ranks.emplace(way.entry, rank);
      if (!added) known->second = std::min(known->second, rank);
    }
  }

  std::vector<std::pair<Rank, size_t>> found;
  // Entry positions are unique, so equal ranks come out in table order, whatever order the map
  // has.
  for (const auto& [entry, rank] : ranks) found.emplace_back(rank, entry);
  keep_first(&found, max_count);
  std::vector<size_t> result;
  for (const auto& item : found) result.push_back(item.second);
  return result;
}

std::vector<UvCandidate> u_mode_candidates(const UModeTable& table, std::string_view code,
                                           size_t max_count) {
  constexpr size_t kShownReadings = 3;
  if (code.empty()) return {{"u", "笔画 hspnz 拆字 uu符号"}};
  std::vector<UvCandidate> candidates;
  for (const size_t index : table.lookup(code, max_count)) {
    const UModeTable::Entry& entry = table.entries()[index];
    std::vector<std::string_view> readings = split(entry.readings, ',');
    readings.resize(std::min(readings.size(), kShownReadings));
    std::string comment;
    for (const std::string_view reading : readings) {
      if (!comment.empty()) comment += ",";
      comment += reading;
    }
    candidates.push_back({std::string(entry.character), std::move(comment)});
  }
  return candidates;
}

}  // namespace mivora
