#include "engine/lexicon/candidate_preference.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <unordered_set>
#include <utility>

#include "engine/candidates/entry_checks.h"
#include "engine/lexicon/lexicon_merge.h"
#include "engine/lexicon/text_fields.h"
#include "engine/lexicon/typed_spelling.h"
#include "engine/lexicon/user_lexicon.h"
#include "platform/damaged_files.h"
#include "platform/system_facts.h"
#include "platform/user_files.h"

namespace mivora {
namespace {

constexpr double kDecayCommits = 200;
constexpr double kFadedScore = 0.35;  // below it, a candidate chosen once is forgotten
constexpr double kMaxScore = 20000;
constexpr int32_t kMaxCount = std::numeric_limits<int32_t>::max();
constexpr uint32_t kNowhere = std::numeric_limits<uint32_t>::max();

// Scores that the dictionary gives to plain words; others say nothing later.
constexpr int32_t kWordScoreBase = 30000000;
constexpr int32_t kWordScoreRange = 45000000;

// What lifts learned candidates above those of the dictionary.
constexpr int32_t kStrongBase = 210010000;
constexpr int32_t kWeakSentenceScore = 49999999;
constexpr double kStrongScore = 0.05;
constexpr int32_t kScoreUnit = 1000;
constexpr float kWeakSpellingUnit = 500000;
// Words that the letters spell in full begin above this.
constexpr int32_t kUnfinishedScore = 59999999;

int32_t remembered_score(const Candidate& candidate) {
  const int64_t above = int64_t{candidate.score} - kWordScoreBase;
  return above >= 0 && above < kWordScoreRange ? candidate.score : 0;
}

int32_t add_counts(int32_t a, int32_t b) { return a > kMaxCount - b ? kMaxCount : a + b; }

bool parse_score(std::string_view field, double* score) {
  return !field.starts_with('-') && parse_real(field, score) && *score >= 0 && *score <= kMaxScore;
}

void remove_position(std::vector<uint32_t>* positions, uint32_t position) {
  positions->erase(std::remove(positions->begin(), positions->end(), position), positions->end());
}

}  // namespace

double CandidatePreference::decayed_score(const Entry& entry, uint64_t now) {
  if (entry.clock >= now) return entry.score;
  return entry.score * std::exp(-static_cast<double>(now - entry.clock) / kDecayCommits);
}

bool CandidatePreference::faded(const Entry& entry, uint64_t now) {
  return entry.count <= 1 && decayed_score(entry, now) < kFadedScore;
}

// Reading and writing the file.

std::string CandidatePreference::serialize_entries(const std::vector<Entry>& entries,
                                                   uint64_t now) {
  std::string text;
  for (const Entry& entry : entries) {
    if (entry.deleted || faded(entry, now)) continue;
    append_fields(&text, {entry.text, entry.code, entry.candidate_code, std::to_string(entry.count),
                          std::to_string(entry.clock), entry.syllables, format_real(entry.score, 4),
                          std::to_string(entry.candidate_score)});
    text += entry.sentence ? "\ts\n" : "\n";
  }
  return text;
}

bool CandidatePreference::parse_entry(const std::vector<std::string_view>& fields, Entry* entry) {
  const size_t count = fields.size();
  if (count < 6 || count > 9 || (count == 9 && fields[8] != "s")) return false;
  const std::string_view syllables = trim_line_end(fields[5]);
  // What passes here passes validate_contents once it is written again.
  if (!is_ordinary_candidate_text(fields[0]) || !is_valid_user_dict_code(fields[1]) ||
      !is_valid_user_dict_code(fields[2]) || !is_valid_user_dict_syllables(syllables)) {
    return false;
  }
  entry->text = fields[0];
  entry->code = fields[1];
  entry->candidate_code = fields[2];
  entry->syllables = syllables;
  int64_t number = 0;
  if (parse_signed(fields[3], &number) && number >= 1) {
    entry->count = static_cast<int32_t>(std::min<int64_t>(number, kMaxCount));
  }
  if (!parse_unsigned(fields[4], &entry->clock) || entry->clock == 0) entry->clock = 1;
  entry->score = std::min<double>(entry->count, kMaxScore);
  if (count > 6 && !parse_score(fields[6], &entry->score)) return false;
  if (count > 7) {
    if (!parse_signed(fields[7], &number) || number < 0) return false;
    entry->candidate_score = static_cast<int32_t>(std::min<int64_t>(number, kMaxCount));
  }
  entry->sentence = count == 9 && !entry->syllables.empty();
  return true;
}

bool CandidatePreference::validate_contents(std::string_view text) {
  while (!text.empty()) {
    const std::string_view line = take_line(&text);
    if (line.empty()) continue;
    const std::vector<std::string_view> fields = split_tabs(line);
    int64_t count = 0;
    uint64_t clock = 0;
    double score = 0;
    int64_t candidate_score = 0;
    if (fields.size() < 6 || fields.size() > 9 ||
        !is_valid_user_dict_entry(fields[0], fields[1], fields[5]) ||
        !is_valid_user_dict_code(fields[2]) || !parse_signed(fields[3], &count) || count < 1 ||
        count > kMaxCount || !parse_unsigned(fields[4], &clock) || clock == 0 ||
        (fields.size() > 6 && !parse_score(fields[6], &score)) ||
        (fields.size() > 7 &&
         (!parse_signed(fields[7], &candidate_score) || candidate_score < 0)) ||
        (fields.size() > 8 && (fields[8] != "s" || fields[5].empty()))) {
      return false;
    }
  }
  return true;
}

bool CandidatePreference::load(const std::string& path) {
  std::lock_guard writer(write_mutex_);
  std::string bytes;
  if (!read_user_data_file(path, &bytes)) return false;
  const std::string text = text_from_editor(bytes);
  bool damaged = text.size() != bytes.size();
  std::vector<Entry> entries;
  for (std::string_view rest = text; !rest.empty();) {
    const std::string_view line = take_line(&rest);
    Entry entry;
    if (parse_entry(split_tabs(line), &entry)) {
      entries.push_back(std::move(entry));
    } else {
      damaged = damaged || !validate_contents(line);
    }
  }
  const bool writable = !damaged || keep_damaged_copy(path, bytes);
  std::unique_lock lock(entries_mutex_);
  install_locked(std::move(entries));
  path_ = writable ? path : "";  // without a path nothing is written
  writable_ = true;
  dirty_ = damaged;  // backups take only a clean file
  return true;
}

bool CandidatePreference::save() {
  std::lock_guard writer(write_mutex_);
  std::string path;
  std::string text;
  uint64_t version = 0;
  {
    std::shared_lock lock(entries_mutex_);
    if (!dirty_ || path_.empty()) return true;
    path = path_;
    text = serialize_entries(entries_, clock_);
    version = version_;
  }
  if (!write_user_data_file_atomically(path, text)) return false;
  std::unique_lock lock(entries_mutex_);
  if (version_ == version) {
    dirty_ = false;
  } else {
    last_change_ms_ = kolva::platform::monotonic_ms();  // a commit came during the write
  }
  return true;
}

bool CandidatePreference::save_if_due(uint64_t interval_ms) {
  if (!dirty_) return true;
  const uint64_t changed = last_change_ms_;
  if (changed != 0 && kolva::platform::monotonic_ms() - changed < interval_ms) return true;
  return save();
}

void CandidatePreference::freeze() {
  std::lock_guard writer(write_mutex_);
  std::unique_lock lock(entries_mutex_);
  writable_ = false;
}

bool CandidatePreference::merge_contents_and_save(const std::string& text,
                                                  UserDataMergeResult* result) {
  if (result == nullptr) return false;
  // A commit during the write would be lost: this one operation keeps them waiting.
  std::lock_guard writer(write_mutex_);
  std::unique_lock lock(entries_mutex_);
  UserDataMergeResult merge;
  if (path_.empty() ||
      !merge_lexicon_resource_contents(LexiconResource::candidate_preference, kind_,
                                       serialize_entries(entries_, clock_), text, &merge)) {
    return false;
  }
  std::vector<Entry> entries;
  for (std::string_view rest = merge.contents; !rest.empty();) {
    Entry entry;
    if (!parse_entry(split_tabs(take_line(&rest)), &entry)) return false;
    entries.push_back(std::move(entry));
  }
  if (!write_user_data_file_atomically(path_, merge.contents)) return false;
  install_locked(std::move(entries));
  *result = std::move(merge);
  return true;
}

// Indexes.

void CandidatePreference::install_locked(std::vector<Entry> entries) {
  entries_ = std::move(entries);
  clock_ = 0;
  for (const Entry& entry : entries_) clock_ = std::max(clock_, entry.clock);
  rebuild_indexes_locked();
  dirty_ = false;
  last_change_ms_ = 0;
  ++version_;
}

uint32_t CandidatePreference::find_locked(const std::string& text, const std::string& code,
                                          const std::string& syllables) const {
  const auto by_key = by_key_.find(UserLexicon::entry_key(text, code));
  if (by_key != by_key_.end()) return by_key->second;
  if (syllables.empty()) return kNowhere;
  const auto by_reading = by_reading_.find(UserLexicon::entry_key(text, syllables));
  return by_reading == by_reading_.end() ? kNowhere : by_reading->second;
}

void CandidatePreference::index_reading_locked(uint32_t position) {
  const Entry& entry = entries_[position];
  if (entry.syllables.empty()) return;
  by_reading_.emplace(UserLexicon::entry_key(entry.text, entry.syllables), position);
  by_syllable_initial_[entry.syllables[0]].push_back(position);
}

void CandidatePreference::index_locked(uint32_t position) {
  const Entry& entry = entries_[position];
  by_key_.emplace(UserLexicon::entry_key(entry.text, entry.code), position);
  by_code_[entry.code].push_back(position);
  index_reading_locked(position);
}

void CandidatePreference::rebuild_indexes_locked() {
  by_key_.clear();
  by_reading_.clear();
  by_code_.clear();
  by_syllable_initial_.clear();
  for (uint32_t position = 0; position < entries_.size(); ++position) {
    Entry& entry = entries_[position];
    if (entry.deleted) continue;
    const uint32_t earlier = find_locked(entry.text, entry.code, entry.syllables);
    if (earlier == kNowhere) {
      index_locked(position);
      continue;
    }
    Entry& kept = entries_[earlier];
    const uint64_t clock = std::max(kept.clock, entry.clock);
    kept.score = std::min(decayed_score(kept, clock) + decayed_score(entry, clock), kMaxScore);
    kept.count = add_counts(kept.count, entry.count);
    kept.clock = clock;
    kept.candidate_score = std::max(kept.candidate_score, entry.candidate_score);
    kept.sentence = kept.sentence && entry.sentence;
    if (kept.syllables.empty() && !entry.syllables.empty()) {
      kept.syllables = entry.syllables;
      index_reading_locked(earlier);
    }
    entry.deleted = true;
  }
  for (auto& [code, positions] : by_code_) {
    std::stable_sort(positions.begin(), positions.end(),
                     [&](uint32_t a, uint32_t b) { return entries_[a].clock > entries_[b].clock; });
  }
}

void CandidatePreference::mark_changed_locked() {
  // Not at every change: some people never pause, and would lose all at a crash.
  if (!dirty_) last_change_ms_ = kolva::platform::monotonic_ms();
  dirty_ = true;
  ++version_;
}

// Learning.

bool CandidatePreference::record(const Candidate& candidate, const std::string& code,
                                 CandidatePreferenceReceipt* receipt) {
  const bool sentence = candidate.kind == kSentence;
  if ((candidate.source != CandidateSource::pinyin && candidate.source != CandidateSource::wubi) ||
      (sentence && (kind_ != UserDictKind::pinyin || candidate.syllables.empty())) ||
      !is_valid_user_dict_entry(candidate.text, code, candidate.syllables) ||
      !is_valid_user_dict_code(candidate.code)) {
    return false;
  }
  std::unique_lock lock(entries_mutex_);
  if (!writable_) return false;
  CandidatePreferenceReceipt taken;
  taken.text = candidate.text;
  taken.code = code;
  ++clock_;
  const uint32_t position = find_locked(candidate.text, code, candidate.syllables);
  if (position != kNowhere) {
    Entry& entry = entries_[position];
    taken.code = entry.code;
    taken.count = entry.count;
    taken.score = entry.score;
    taken.clock = entry.clock;
    taken.sentence = entry.sentence;
    if (faded(entry, clock_)) {
      entry.count = 1;
      entry.score = 1.0;
    } else {
      entry.score = std::min(decayed_score(entry, clock_) + 1, kMaxScore);
      entry.count = add_counts(entry.count, 1);
    }
    entry.clock = clock_;
    if (entry.syllables.empty() && !candidate.syllables.empty()) {
      entry.syllables = candidate.syllables;
      index_reading_locked(position);
    }
    if (const int32_t score = remembered_score(candidate); score != 0) {
      entry.candidate_score = score;
    }
    entry.sentence = entry.sentence && sentence;
  } else {
    Entry entry;
    entry.text = candidate.text;
    entry.code = code;
    entry.candidate_code = candidate.code;
    entry.syllables = candidate.syllables;
    entry.clock = clock_;
    entry.candidate_score = remembered_score(candidate);
    entry.sentence = sentence;
    entries_.push_back(std::move(entry));
    index_locked(static_cast<uint32_t>(entries_.size() - 1));
    taken.created = true;
  }
  taken.clock_after = clock_;
  if (receipt != nullptr) *receipt = std::move(taken);
  mark_changed_locked();
  return true;
}

bool CandidatePreference::revoke(const CandidatePreferenceReceipt& receipt) {
  std::unique_lock lock(entries_mutex_);
  if (!writable_) return false;
  const auto found = by_key_.find(UserLexicon::entry_key(receipt.text, receipt.code));
  if (found == by_key_.end()) return false;
  const uint32_t position = found->second;
  Entry& entry = entries_[position];
  if (entry.clock != receipt.clock_after) return false;
  if (receipt.created) {
    // Somebody presses Backspace right now: no rebuilding of all indexes.
    entry.deleted = true;
    by_key_.erase(found);
    remove_position(&by_code_[entry.code], position);
    if (!entry.syllables.empty()) {
      const auto reading = by_reading_.find(UserLexicon::entry_key(entry.text, entry.syllables));
      if (reading != by_reading_.end() && reading->second == position) by_reading_.erase(reading);
      remove_position(&by_syllable_initial_[entry.syllables[0]], position);
    }
  } else {
    entry.count = receipt.count;
    entry.score = receipt.score;
    entry.clock = receipt.clock;
    entry.sentence = receipt.sentence;
  }
  mark_changed_locked();
  return true;
}

// Forgetting.

bool CandidatePreference::erase(const std::vector<LexiconEntryKey>& keys) {
  std::lock_guard writer(write_mutex_);
  std::unique_lock lock(entries_mutex_);
  if (!writable_) return false;
  bool erased = false;
  for (const LexiconEntryKey& key : keys) {
    const auto found = by_key_.find(UserLexicon::entry_key(key.text, key.code));
    if (found == by_key_.end()) continue;
    entries_[found->second].deleted = true;
    erased = true;
  }
  if (!erased) return false;
  rebuild_indexes_locked();
  mark_changed_locked();
  return true;
}

bool CandidatePreference::clear() {
  std::lock_guard writer(write_mutex_);
  std::unique_lock lock(entries_mutex_);
  if (!writable_ || entries_.empty()) return writable_;
  entries_.clear();
  rebuild_indexes_locked();
  clock_ = 0;
  mark_changed_locked();
  return true;
}

bool CandidatePreference::drop_and_save(const Positions& positions) {
  std::vector<uint64_t> clocks;
  std::string path;
  std::string text;
  uint64_t version = 0;
  {
    std::shared_lock lock(entries_mutex_);
    if (!writable_ || path_.empty()) return false;
    std::vector<Entry> left = entries_;
    for (const uint32_t position : positions) {
      left[position].deleted = true;
      clocks.push_back(left[position].clock);
    }
    path = path_;
    text = serialize_entries(left, clock_);
    version = version_;
  }
  if (!write_user_data_file_atomically(path, text)) return false;
  std::unique_lock lock(entries_mutex_);
  const bool current = version_ == version;
  bool changed = false;
  for (size_t i = 0; i < positions.size(); ++i) {
    Entry& entry = entries_[positions[i]];
    if (entry.deleted || entry.clock != clocks[i]) continue;
    entry.deleted = true;
    changed = true;
  }
  if (changed) {
    rebuild_indexes_locked();
    ++version_;
  }
  if (current) {
    dirty_ = false;
    last_change_ms_ = 0;
  }
  return true;
}

bool CandidatePreference::erase_and_save(const std::vector<LexiconEntryKey>& keys) {
  std::lock_guard writer(write_mutex_);
  Positions positions;
  {
    std::shared_lock lock(entries_mutex_);
    for (const LexiconEntryKey& key : keys) {
      const auto found = by_key_.find(UserLexicon::entry_key(key.text, key.code));
      if (found != by_key_.end()) positions.push_back(found->second);
    }
  }
  return !positions.empty() && drop_and_save(positions);
}

bool CandidatePreference::erase_code_and_save(const std::string& code) {
  std::lock_guard writer(write_mutex_);
  Positions positions;
  {
    std::shared_lock lock(entries_mutex_);
    const auto found = by_code_.find(code);
    if (found != by_code_.end()) positions = found->second;
  }
  return positions.empty() || drop_and_save(positions);
}

bool CandidatePreference::clear_and_save() {
  std::lock_guard writer(write_mutex_);
  Positions positions;
  {
    std::shared_lock lock(entries_mutex_);
    if (!writable_) return false;
    if (by_key_.empty() && !dirty_) return true;
    for (const auto& [key, position] : by_key_) positions.push_back(position);
  }
  return drop_and_save(positions);
}

// Listing.

std::vector<UserDictEntryInfo> CandidatePreference::query(const std::string& filter, size_t offset,
                                                          size_t limit, size_t* total) const {
  std::vector<UserDictEntryInfo> rows;
  {
    std::shared_lock lock(entries_mutex_);
    for (const Entry& entry : entries_) {
      if (entry.deleted || faded(entry, clock_)) continue;
      if (entry.text.find(filter) == std::string::npos &&
          entry.code.find(filter) == std::string::npos) {
        continue;
      }
      rows.push_back({entry.text, entry.code, entry.count, entry.clock, entry.syllables});
    }
  }
  sort_newest_first(&rows);
  return entry_page(std::move(rows), offset, limit, total);
}

bool CandidatePreference::contains(const std::string& text, const std::string& code) const {
  std::shared_lock lock(entries_mutex_);
  return by_key_.contains(UserLexicon::entry_key(text, code));
}

size_t CandidatePreference::entry_count() const {
  std::shared_lock lock(entries_mutex_);
  return by_key_.size();
}

// What was learned for an input.

Candidate CandidatePreference::learned_candidate(const Entry& entry, double decayed,
                                                 const TypedSpellingMatch& match,
                                                 CandidateSource source) {
  const float spelling = match.score;
  Candidate candidate;
  candidate.text = entry.text;
  candidate.code = entry.candidate_code;
  candidate.syllables = entry.syllables;
  candidate.source = source;
  candidate.learned = true;
  // 说 does not pass 书 for "shu", however often it was chosen.
  const bool strong = source == CandidateSource::wubi ||
                      (decayed >= kStrongScore && entry.count > 1 && !match.partial);
  const int32_t strong_score =
      kStrongBase + static_cast<int32_t>(std::min(decayed, kMaxScore) * kScoreUnit);
  const int32_t spelling_score = static_cast<int32_t>(spelling * kScoreUnit);
  if (entry.sentence) {
    candidate.kind = kSentence;
    candidate.score = (strong ? strong_score : kWeakSentenceScore) + spelling_score;
    candidate.weight = candidate.score;
  } else if (strong) {
    candidate.kind = kLearnedWord;
    candidate.score = strong_score + spelling_score;
  } else {
    candidate.kind = kLearnedWord;
    candidate.score = -1;  // whoever merges it in makes a score of the weight
    if (entry.candidate_score >= 1) {
      candidate.weight =
          std::max(entry.candidate_score + static_cast<int32_t>(spelling * kWeakSpellingUnit),
                   kWordScoreBase);
      if (match.partial) candidate.weight = std::min(candidate.weight, kUnfinishedScore);
    }
  }
  return candidate;
}

std::vector<Candidate> CandidatePreference::preferred_candidates(const std::string& input,
                                                                 CandidateSource source) const {
  if (input.empty()) return {};
  std::shared_lock lock(entries_mutex_);
  std::vector<std::pair<const Entry*, TypedSpellingMatch>> found;
  std::unordered_set<std::string_view> texts;
  if (const auto same_code = by_code_.find(input); same_code != by_code_.end()) {
    for (const uint32_t position : same_code->second) {
      found.emplace_back(&entries_[position], TypedSpellingMatch{});
      texts.insert(entries_[position].text);
    }
  }
  const auto same_initial = by_syllable_initial_.find(input[0]);
  if (source == CandidateSource::pinyin && same_initial != by_syllable_initial_.end()) {
    for (const uint32_t position : same_initial->second) {
      const Entry& entry = entries_[position];
      if (entry.code == input) continue;
      const TypedSpellingMatch match = match_typed_spelling(input, entry.syllables);
      if (match.matched && texts.insert(entry.text).second) found.emplace_back(&entry, match);
    }
  }
  std::vector<Candidate> candidates;
  for (const auto& [entry, match] : found) {
    if (faded(*entry, clock_)) continue;
    candidates.push_back(learned_candidate(*entry, decayed_score(*entry, clock_), match, source));
  }
  return candidates;
}

}  // namespace mivora
