/*
 * Keeps the user's own words in memory and in a file of TAB-separated lines, and answers lookups
 * while they change. A change takes write_mutex_, edits a copy of the entries, rebuilds the
 * indexes with prepare_snapshot and swaps the result in, so a lookup under snapshot_mutex_ sees
 * one whole state. The plain changes only mark the state dirty for a later save, while import_file
 * and the methods ending in _and_save write the file first and publish only if that worked.
 * Deleted entries stay in the list with a mark, as the indexes hold positions in it.
 */
#include "engine/lexicon/user_lexicon.h"

#include <algorithm>
#include <limits>
#include <set>
#include <unordered_set>
#include <utility>

#include "engine/candidates/entry_checks.h"
#include "engine/lexicon/lexicon_merge.h"
#include "engine/lexicon/text_fields.h"
#include "engine/spelling/pinyin_schemes.h"
#include "platform/damaged_files.h"
#include "platform/user_files.h"

namespace mivora {
namespace {

constexpr uint64_t kMaxImportBytes = 64 * 1024 * 1024;
constexpr size_t kIndexedPrefixLength = 6;
constexpr size_t kMaxAbbreviations = 8;       // of one word
constexpr size_t kMaxAbbreviationWords = 64;  // behind one abbreviation

// Empty parts are left out, so ni::hao gives ni and hao, and initials_of can read a first letter
// from every part. The views point into the caller's string.
std::vector<std::string_view> split_syllables(std::string_view syllables) {
  std::vector<std::string_view> parts;
  while (!syllables.empty()) {
    const size_t colon = syllables.find(':');
    if (colon != 0) parts.push_back(syllables.substr(0, colon));
    if (colon == std::string_view::npos) break;
    syllables.remove_prefix(colon + 1);
  }
  return parts;
}

std::string initials_of(const std::vector<std::string_view>& parts, size_t first = 0) {
  std::string initials;
  for (size_t i = first; i < parts.size(); ++i) initials += parts[i][0];
  return initials;
}

bool has_two_letter_initial(std::string_view part) {
  return part.starts_with("zh") || part.starts_with("ch") || part.starts_with("sh");
}

// The shortened ways of typing a word that are worth an index entry, for
// zhong:hua:ren:min zhhrm, zhonghrm, zhonghuarm and zhuarm.
std::vector<std::string> abbreviations_of(const std::vector<std::string_view>& parts,
                                          std::string_view code) {
  if (parts.size() < 2) return {};
  std::set<std::string> keys;
  std::string sounds;
  for (const std::string_view part : parts) {
    sounds += part.substr(0, has_two_letter_initial(part) ? 2 : 1);
  }
  keys.insert(sounds);
  // From five syllables on the bare initials get a key too: zhong:hua:ren:min:gong gives zhrmg
  // beside zhhrmg.
  if (parts.size() >= 5) keys.insert(initials_of(parts));
  const std::string first(parts[0]);
  const std::string second(parts[1]);
  keys.insert(first + initials_of(parts, 1));
  if (parts.size() >= 3) {
    const std::string rest = initials_of(parts, 2);
    keys.insert(first + second + rest);
    keys.insert(first[0] + second + rest);
  }
  // Two letters of the first syllable and the other initials: hao:ren gives har, beside hr and
  // haor.
  if (first.size() >= 2) keys.insert(first.substr(0, 2) + initials_of(parts, 1));
  // The full spelling is no shortening: da:e yields dae, which is the whole word, and only de
  // remains.
  keys.erase(std::string(code));
  std::vector<std::string> list(keys.begin(), keys.end());
  if (list.size() > kMaxAbbreviations) list.resize(kMaxAbbreviations);
  return list;
}

}  // namespace

// The separator keeps pairs apart that would otherwise run together, such as code "a" with text
// "bc" and code "ab" with text "c".
std::string UserLexicon::entry_key(std::string_view text, std::string_view code) {
  std::string key(code);
  key += '\x1f';
  key += text;
  return key;
}

bool UserLexicon::acceptable(const std::string& text, const std::string& code,
                             const std::string& syllables) const {
  return is_valid_user_dict_entry(text, code, syllables) && is_ordinary_candidate_text(text) &&
         (kind_ != UserDictKind::pinyin || is_canonical_pinyin_user_code(code, syllables));
}

// Reading and writing the file.

bool UserLexicon::parse_entries(std::string_view text, bool strict, UserDictKind kind,
                                Snapshot* out) {
  std::unordered_map<std::string, size_t> positions;
  while (!text.empty()) {
    const std::string_view line = take_line(&text);
    if (line.empty()) continue;
    const std::vector<std::string_view> fields = split_tabs(line);
    int64_t frequency = 0;
    bool good = (fields.size() == 3 || fields.size() == 4) && parse_signed(fields[2], &frequency) &&
                frequency > 0;
    std::string_view syllables;
    if (good) {
      if (fields.size() == 4) syllables = trim_line_end(fields[3]);
      good = is_valid_user_dict_entry(fields[0], fields[1], syllables) &&
             (kind != UserDictKind::pinyin || is_canonical_pinyin_user_code(fields[1], syllables));
    }
    if (!good) {
      // A strict parse stops here with `out` partly filled, so a caller that wants to go on must
      // start from an empty snapshot, as load does.
      if (strict) return false;
      continue;
    }
    // Well-formed text that is no ordinary candidate is dropped in both modes and does not make a
    // strict parse fail.
    if (!is_ordinary_candidate_text(fields[0])) continue;
    Entry entry;
    entry.text = fields[0];
    entry.code = fields[1];
    entry.syllables = syllables;
    // Larger counts are lowered to the 32-bit maximum: 3000000000 becomes 2147483647.
    entry.frequency =
        static_cast<int32_t>(std::min<int64_t>(frequency, std::numeric_limits<int32_t>::max()));
    // The file holds no sequence, so the order of its lines supplies one, and a later line counts
    // as newer.
    entry.sequence = ++out->next_sequence;
    const auto [known, added] =
        positions.emplace(entry_key(entry.text, entry.code), out->entries.size());
    // A repeated text and code keeps the first entry with its reading and sequence, and takes the
    // larger frequency: 3 and then 7 give 7.
    if (added) {
      out->entries.push_back(std::move(entry));
    } else {
      int32_t& kept = out->entries[known->second].frequency;
      kept = std::max(kept, entry.frequency);
    }
  }
  return true;
}

bool UserLexicon::validate_contents(std::string_view text, UserDictKind kind) {
  Snapshot ignored;
  return parse_entries(text, true, kind, &ignored);
}

// Entries marked deleted end here. A line has three fields, or four when there is a reading, which
// are the two forms that parse_entries takes.
std::string UserLexicon::serialize_entries(const std::vector<Entry>& entries) {
  std::string text;
  for (const Entry& entry : entries) {
    if (entry.deleted) continue;
    append_fields(&text, {entry.text, entry.code, std::to_string(entry.frequency)});
    if (!entry.syllables.empty()) (text += '\t') += entry.syllables;
    text += '\n';
  }
  return text;
}

// Building a state and swapping it in. Callers hold `write_mutex`.

UserLexicon::Snapshot UserLexicon::snapshot() const {
  // Only the entries, the sequence counter and the path are copied. The indexes stay empty, so a
  // copy must go through prepare_snapshot before it is published.
  std::shared_lock lock(snapshot_mutex_);
  Snapshot copy;
  copy.entries = current_.entries;
  copy.next_sequence = current_.next_sequence;
  copy.path = current_.path;
  return copy;
}

void UserLexicon::insert_into_indexes(Snapshot* snapshot, uint32_t position) const {
  Entry& entry = snapshot->entries[position];
  // A pinyin entry without a reading gets one worked out from its code. The code that comes back
  // is not used, so the stored one stays as it was.
  if (kind_ == UserDictKind::pinyin && entry.syllables.empty()) {
    std::string code;
    canonicalize_pinyin_user_code(entry.code, PinyinSchemeKind::full_pinyin, nullptr, &code,
                                  &entry.syllables);
  }
  snapshot->by_code[entry.code].push_back(position);
  // A code is filed under each of its beginnings of up to six letters: nihao under n, ni, nih,
  // niha and nihao.
  for (size_t length = 1; length <= std::min(kIndexedPrefixLength, entry.code.size()); ++length) {
    snapshot->by_code_prefix[entry.code.substr(0, length)].push_back(position);
  }
  const std::vector<std::string_view> parts = split_syllables(entry.syllables);
  // A lone letter that is no syllable stands for one whose rest was never typed.
  entry.shortened = std::any_of(parts.begin(), parts.end(), [](std::string_view part) {
    return part.size() == 1 && part != "a" && part != "e" && part != "o";
  });
  if (!parts.empty()) {
    snapshot->by_initials[initials_of(parts)].push_back(position);
    // The joined letters let abbreviations_of leave out the full spelling. For ni:hao the initials
    // are nh, and the abbreviations are nh and nih.
    std::string letters;
    for (const std::string_view part : parts) letters += part;
    for (const std::string& key : abbreviations_of(parts, letters)) {
      snapshot->by_abbreviation[key].push_back(position);
    }
  }
  snapshot->order.push_back(position);
  // Words of one syllable and those with an untyped rest stay out of the list by reading.
  if (parts.size() > 1 && !entry.shortened) snapshot->by_reading.push_back(position);
}

// More frequent words come first, then newer ones. The position settles what is left, so no two
// entries tie and a rebuild gives the same order.
void UserLexicon::sort_bucket(const Snapshot& snapshot, Bucket* bucket) {
  std::sort(bucket->begin(), bucket->end(), [&](uint32_t a, uint32_t b) {
    const Entry& left = snapshot.entries[a];
    const Entry& right = snapshot.entries[b];
    if (left.frequency != right.frequency) return left.frequency > right.frequency;
    if (left.sequence != right.sequence) return left.sequence > right.sequence;
    return a < b;
  });
}

void UserLexicon::prepare_snapshot(Snapshot* snapshot) const {
  snapshot->by_key.clear();
  snapshot->order.clear();
  snapshot->by_reading.clear();
  for (Index* index : {&snapshot->by_text, &snapshot->by_code, &snapshot->by_code_prefix,
                       &snapshot->by_initials, &snapshot->by_abbreviation}) {
    index->clear();
  }
  for (uint32_t position = 0; position < snapshot->entries.size(); ++position) {
    Entry& entry = snapshot->entries[position];
    if (entry.deleted) continue;
    const auto [known, added] =
        snapshot->by_key.emplace(entry_key(entry.text, entry.code), position);
    // The earlier entry is already in the indexes when its frequency rises here, which is why the
    // buckets are sorted only after this loop.
    if (!added) {
      int32_t& kept = snapshot->entries[known->second].frequency;
      kept = std::max(kept, entry.frequency);
      entry.deleted = true;
      continue;
    }
    snapshot->by_text[entry.text].push_back(position);
    insert_into_indexes(snapshot, position);
  }
  for (Index* index : {&snapshot->by_code, &snapshot->by_code_prefix, &snapshot->by_initials,
                       &snapshot->by_abbreviation}) {
    for (auto& [key, bucket] : *index) sort_bucket(*snapshot, &bucket);
  }
  // Cutting has to follow the sorting, so that the 64 words kept are the most frequent, with the
  // newer ahead among equals.
  for (auto& [key, bucket] : snapshot->by_abbreviation) {
    if (bucket.size() > kMaxAbbreviationWords) bucket.resize(kMaxAbbreviationWords);
  }
  std::sort(snapshot->order.begin(), snapshot->order.end(), [&](uint32_t a, uint32_t b) {
    return snapshot->entries[a].code < snapshot->entries[b].code;
  });
  // Equal readings stand next to each other, the newest word first.
  std::sort(snapshot->by_reading.begin(), snapshot->by_reading.end(), [&](uint32_t a, uint32_t b) {
    const Entry& left = snapshot->entries[a];
    const Entry& right = snapshot->entries[b];
    return left.syllables != right.syllables ? left.syllables < right.syllables
                                             : left.sequence > right.sequence;
  });
}

// The whole state changes under the exclusive lock, so no lookup can meet new entries with old
// indexes. The version rises at each publication, whether or not the file has been written.
void UserLexicon::publish_snapshot(Snapshot snapshot, bool dirty) {
  std::unique_lock lock(snapshot_mutex_);
  std::swap(current_, snapshot);
  dirty_ = dirty;
  ++version_;
  // `snapshot`, a parameter, outlives the lock: freeing the old state keeps no lookup waiting.
}

// The indexes are built before the write, so that the file also gets the readings filled in there
// and no repeated entries. If the write fails nothing is published, and lookups keep the old
// state.
bool UserLexicon::persist_snapshot(Snapshot snapshot) {
  prepare_snapshot(&snapshot);
  if (snapshot.path.empty() ||
      !write_user_data_file_atomically(snapshot.path, serialize_entries(snapshot.entries))) {
    return false;
  }
  publish_snapshot(std::move(snapshot), false);
  return true;
}

// Changes to a copy.

bool UserLexicon::add_to_snapshot(Snapshot* snapshot, const std::string& text,
                                  const std::string& code, const std::string& syllables) const {
  if (!acceptable(text, code, syllables)) return false;
  // An entry marked deleted does not stand in the way, so a removed word can be added again.
  for (const Entry& entry : snapshot->entries) {
    if (!entry.deleted && entry.text == text && entry.code == code) return false;
  }
  Entry entry;
  entry.text = text;
  entry.code = code;
  entry.syllables = syllables;
  entry.sequence = ++snapshot->next_sequence;
  snapshot->entries.push_back(std::move(entry));
  return true;
}

bool UserLexicon::delete_from_snapshot(Snapshot* snapshot,
                                       const std::vector<LexiconEntryKey>& keys) {
  std::unordered_set<std::string> doomed;
  // One malformed key refuses the whole call before any entry is marked. A well-formed key without
  // an entry is passed over, and one deleted entry is enough for success.
  for (const LexiconEntryKey& key : keys) {
    if (!is_valid_user_dict_entry(key.text, key.code, "")) return false;
    doomed.insert(entry_key(key.text, key.code));
  }
  bool deleted = false;
  for (Entry& entry : snapshot->entries) {
    if (entry.deleted || !doomed.contains(entry_key(entry.text, entry.code))) continue;
    entry.deleted = true;
    deleted = true;
  }
  return deleted;
}

bool UserLexicon::replace_in_snapshot(Snapshot* snapshot, const LexiconEntryKey& old,
                                      const std::string& text, const std::string& code,
                                      const std::string& syllables) const {
  if (!acceptable(text, code, syllables)) return false;
  Entry* target = nullptr;
  for (Entry& entry : snapshot->entries) {
    if (entry.deleted) continue;
    // The old entry is tested first, so that a change of the reading alone is not taken for a
    // clash with itself. A clash with another live entry returns before anything is changed.
    if (entry.text == old.text && entry.code == old.code) {
      target = &entry;
    } else if (entry.text == text && entry.code == code) {
      return false;
    }
  }
  if (target == nullptr) return false;
  target->text = text;
  // The old reading survives only if the code stays and no new one is given. With a new code and
  // no reading it is emptied, and prepare_snapshot works one out for pinyin. This test must come
  // before the code is overwritten.
  if (target->code != code || !syllables.empty()) target->syllables = syllables;
  target->code = code;
  target->sequence = ++snapshot->next_sequence;
  return true;
}

// Operations.

bool UserLexicon::load(const std::string& path) {
  std::lock_guard writer(write_mutex_);
  std::string bytes;
  if (!read_user_data_file(path, &bytes)) return false;
  const std::string text = text_from_editor(bytes);
  Snapshot loaded;
  bool usable = true;
  if (!parse_entries(text, true, kind_, &loaded)) {
    // The failed strict pass may have left entries behind. They are cleared, and the second pass
    // collects the readable lines from the start.
    loaded = {};
    parse_entries(text, false, kind_, &loaded);
    usable = false;
  }
  // Without a path nothing is written.
  const bool damaged = !usable || text.size() != bytes.size();
  // A damaged file keeps its path only once its original bytes are copied aside, because a later
  // save replaces them. Text whose length differs from the bytes counts as damaged too, even if
  // every line could be read.
  if (!damaged || keep_damaged_copy(path, bytes)) loaded.path = path;
  prepare_snapshot(&loaded);
  publish_snapshot(std::move(loaded), damaged);  // backups take only a clean file
  return true;
}

bool UserLexicon::save() {
  // Every change takes this mutex too, so what is written here is still current
  // when the mark is cleared.
  std::lock_guard writer(write_mutex_);
  std::string path;
  std::string text;
  {
    std::shared_lock lock(snapshot_mutex_);
    // A clean state, or one without a path, returns true with nothing written.
    if (!dirty_ || current_.path.empty()) return true;
    path = current_.path;
    text = serialize_entries(current_.entries);
  }
  if (!write_user_data_file_atomically(path, text)) return false;
  dirty_ = false;
  return true;
}

bool UserLexicon::add_entry(const std::string& text, const std::string& code,
                            const std::string& syllables) {
  std::lock_guard writer(write_mutex_);
  Snapshot copy = snapshot();
  if (!add_to_snapshot(&copy, text, code, syllables)) return false;
  prepare_snapshot(&copy);
  publish_snapshot(std::move(copy), true);
  return true;
}

bool UserLexicon::delete_entries(const std::vector<LexiconEntryKey>& keys) {
  std::lock_guard writer(write_mutex_);
  Snapshot copy = snapshot();
  if (!delete_from_snapshot(&copy, keys)) return false;
  prepare_snapshot(&copy);
  publish_snapshot(std::move(copy), true);
  return true;
}

bool UserLexicon::replace_entry(const std::string& old_text, const std::string& old_code,
                                const std::string& text, const std::string& code,
                                const std::string& syllables) {
  std::lock_guard writer(write_mutex_);
  Snapshot copy = snapshot();
  if (!replace_in_snapshot(&copy, {old_text, old_code}, text, code, syllables)) return false;
  prepare_snapshot(&copy);
  publish_snapshot(std::move(copy), true);
  return true;
}

bool UserLexicon::add_entry_and_save(const std::string& text, const std::string& code,
                                     const std::string& syllables) {
  std::lock_guard writer(write_mutex_);
  if (!acceptable(text, code, syllables)) return false;
  {
    std::shared_lock lock(snapshot_mutex_);
    // A word that is already there counts as success and is not written again, whereas add_entry
    // returns false for it. Its reading is not compared.
    if (current_.by_key.contains(entry_key(text, code))) return true;
  }
  Snapshot copy = snapshot();
  return add_to_snapshot(&copy, text, code, syllables) && persist_snapshot(std::move(copy));
}

bool UserLexicon::delete_entries_and_save(const std::vector<LexiconEntryKey>& keys) {
  std::lock_guard writer(write_mutex_);
  Snapshot copy = snapshot();
  return delete_from_snapshot(&copy, keys) && persist_snapshot(std::move(copy));
}

bool UserLexicon::replace_entry_and_save(const std::string& old_text, const std::string& old_code,
                                         const std::string& text, const std::string& code,
                                         const std::string& syllables) {
  std::lock_guard writer(write_mutex_);
  Snapshot copy = snapshot();
  return replace_in_snapshot(&copy, {old_text, old_code}, text, code, syllables) &&
         persist_snapshot(std::move(copy));
}

bool UserLexicon::import_file(const std::string& path) {
  std::lock_guard writer(write_mutex_);
  std::string text;
  Snapshot imported;
  if (!read_existing_user_data_file(path, kMaxImportBytes, &text) ||
      !parse_entries(text, true, kind_, &imported)) {
    return false;
  }
  {
    std::shared_lock lock(snapshot_mutex_);
    // The imported words replace the whole list but go to the store's own file, not the one they
    // came from. Without a current path persist_snapshot fails and the old list stays.
    imported.path = current_.path;
  }
  return persist_snapshot(std::move(imported));
}

bool UserLexicon::merge_contents_and_save(const std::string& text, UserDataMergeResult* result) {
  if (result == nullptr) return false;
  std::lock_guard writer(write_mutex_);
  const Snapshot before = snapshot();
  UserDataMergeResult merge;
  Snapshot merged;
  merged.path = before.path;
  // The steps run from left to right and each needs the one before. The caller's result is filled
  // only after the merged text has been parsed strictly and written.
  if (merged.path.empty() ||
      !merge_lexicon_resource_contents(LexiconResource::user_lexicon, kind_,
                                       serialize_entries(before.entries), text, &merge) ||
      !parse_entries(merge.contents, true, kind_, &merged) ||
      !persist_snapshot(std::move(merged))) {
    return false;
  }
  *result = std::move(merge);
  return true;
}

// Listing and asking.

std::vector<UserDictEntryInfo> UserLexicon::query_entries(const std::string& filter, size_t offset,
                                                          size_t limit, size_t* total,
                                                          bool exact_text) const {
  std::vector<UserDictEntryInfo> rows;
  {
    std::shared_lock lock(snapshot_mutex_);
    for (const Entry& entry : current_.entries) {
      if (entry.deleted) continue;
      // An empty filter matches every live entry in a substring search and none in an exact one.
      const bool matches = exact_text ? !filter.empty() && entry.text == filter
                                      : entry.text.find(filter) != std::string::npos ||
                                            entry.code.find(filter) != std::string::npos;
      if (!matches) continue;
      rows.push_back({entry.text, entry.code, entry.frequency, entry.sequence, entry.syllables});
    }
  }
  // The rows are copies, so sorting them and cutting out the page need no lock.
  sort_newest_first(&rows);
  return entry_page(std::move(rows), offset, limit, total);
}

std::string UserLexicon::reverse_lookup(const std::string& text) const {
  std::shared_lock lock(snapshot_mutex_);
  const auto found = current_.by_text.find(text);
  // A bucket comes into being with its first position, so front() has something to read. These
  // buckets are not sorted by frequency: the answer is the code of the earliest live entry in the
  // list with this text.
  return found == current_.by_text.end() ? "" : current_.entries[found->second.front()].code;
}

bool UserLexicon::contains_text(const std::string& text) const {
  std::shared_lock lock(snapshot_mutex_);
  return current_.by_text.contains(text);
}

// The test runs under the reader lock on entries of the current state. It must not keep a
// reference to them, nor call a method that takes the same lock again.
template <typename Test>
bool UserLexicon::any_with_text(const std::string& text, Test test) const {
  std::shared_lock lock(snapshot_mutex_);
  const auto found = current_.by_text.find(text);
  return found != current_.by_text.end() &&
         std::any_of(found->second.begin(), found->second.end(),
                     [&](uint32_t position) { return test(current_.entries[position]); });
}

bool UserLexicon::contains_candidate(const std::string& text, const std::string& code,
                                     const std::string& syllables) const {
  // Either is enough, the same code or the same reading, and empty syllables leave only the code
  // to compare.
  return any_with_text(text, [&](const Entry& entry) {
    return entry.code == code || (!syllables.empty() && entry.syllables == syllables);
  });
}

bool UserLexicon::contains_candidate_identity(const std::string& text, const std::string& code,
                                              const std::string& syllables) const {
  // Both must agree here. Empty syllables match only an entry that has none, and a pinyin entry
  // saved without a reading may have been given one by insert_into_indexes.
  return any_with_text(
      text, [&](const Entry& entry) { return entry.code == code && entry.syllables == syllables; });
}

size_t UserLexicon::entry_count() const {
  std::shared_lock lock(snapshot_mutex_);
  // by_key has one key for each live pair of text and code, while the list itself may still hold
  // entries marked deleted.
  return current_.by_key.size();
}

}  // namespace mivora
