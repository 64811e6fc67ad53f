/*
 * Merges restored text into a store's current text, by a rule that depends on the resource: words
 * are appended, keyed records are sorted, and manual orders are replaced by typed code. The
 * current text has to be valid as a whole, while restored lines are checked one at a time and
 * counted as added or skipped. The outcome is built in a local result, validated again and only
 * then handed over; the file variant also asks the caller's accept function and writes the file
 * before it touches the caller's result. Many steps work on views into the two input texts, which
 * must outlive the merge.
 */
#include "engine/lexicon/lexicon_merge.h"

#include <algorithm>
#include <map>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine/candidates/entry_checks.h"
#include "engine/lexicon/candidate_preference.h"
#include "engine/lexicon/disabled_system_lexicon.h"
#include "engine/lexicon/manual_candidate_order.h"
#include "engine/lexicon/text_fields.h"
#include "engine/lexicon/user_lexicon.h"
#include "platform/user_files.h"

namespace mivora {
namespace {

constexpr size_t kMaxTextBytes = 64 * 1024 * 1024;  // each line counted with its LF

// The views point into text, so the caller has to keep it alive while the lines are in use.
std::vector<std::string_view> filled_lines(std::string_view text) {
  std::vector<std::string_view> lines;
  while (!text.empty()) {
    const std::string_view line = take_line(&text);
    // An empty line may end in several CRs, and the last one counts as no text.
    if (line.find_first_not_of('\r') != line.npos) lines.push_back(line);
  }
  return lines;
}

// Neither part can hold an LF, because lines were split there, so the pairs "ab", "c" and "a",
// "bc" get different keys.
std::string make_key(std::string_view first, std::string_view second) {
  return std::string(first) + '\n' + std::string(second);
}

// A value outside the enum counts as invalid. Two of the formats do not depend on kind.
bool valid_contents(LexiconResource resource, UserDictKind kind, std::string_view text) {
  switch (resource) {
    case LexiconResource::user_lexicon:
      return UserLexicon::validate_contents(text, kind);
    case LexiconResource::candidate_preference:
      return CandidatePreference::validate_contents(text);
    case LexiconResource::disabled_system_lexicon:
      return DisabledSystemLexicon::validate_contents(text);
    case LexiconResource::manual_candidate_order:
      return ManualCandidateOrder::validate_contents(text, kind);
  }
  return false;
}

// The current words in their order, then the restored ones.
bool merge_words(std::string_view current, std::string_view restored, UserDictKind kind,
                 UserDataMergeResult* result) {
  std::vector<std::string_view> lines;  // emptied when a later one takes its place
  std::unordered_map<std::string, size_t> positions;
  // Bytes of the output so far, with one LF for each line; kept exact so that the limit can be
  // checked before a line is taken.
  size_t size = 0;
  for (const std::string_view line : filled_lines(current)) {
    const std::vector<std::string_view> fields = split_tabs(line);
    // Current lines that fail this check are left out without being counted.
    if (!is_ordinary_candidate_text(fields[0])) continue;
    positions[make_key(fields[0], fields[1])] = lines.size();
    lines.push_back(line);
    size += line.size() + 1;
  }
  if (size > kMaxTextBytes) return false;
  for (const std::string_view line : filled_lines(restored)) {
    const std::vector<std::string_view> fields = split_tabs(line);
    if (!UserLexicon::validate_contents(line, kind) || !is_ordinary_candidate_text(fields[0])) {
      ++result->skipped;
      continue;
    }
    const std::string key = make_key(fields[0], fields[1]);
    const auto held = positions.find(key);
    // Bytes given back when a held line is replaced. For "你好\tnihao\t1" that is 14 + 1 = 15, and
    // the same word with count 7 needs 15 again, so size does not change. The subtraction below
    // cannot wrap, because size already includes the held line.
    const size_t freed = held == positions.end() ? 0 : lines[held->second].size() + 1;
    // A line that does not fit is skipped and the loop goes on, since a later, shorter one may
    // still fit.
    if (size - freed + line.size() + 1 > kMaxTextBytes) {
      ++result->skipped;
      continue;
    }
    // The old slot is blanked and not erased, because positions holds indexes into lines. The
    // restored word thus moves to the end.
    if (held != positions.end()) lines[held->second] = {};
    positions[key] = lines.size();
    lines.push_back(line);
    size += line.size() + 1 - freed;
    // Counts accepted lines and not distinct words: the same word twice in the restored text adds
    // 2.
    ++result->added;
  }
  for (const std::string_view line : lines) {
    if (line.empty()) continue;
    result->contents += line;
    result->contents += '\n';
  }
  return true;
}

// The restored record with the larger count and the later clock of the two.
std::string combine_preferences(std::string_view current, std::string_view restored) {
  constexpr size_t kCount = 3;
  constexpr size_t kClock = 4;
  const std::vector<std::string_view> ours = split_tabs(current);
  const std::vector<std::string_view> theirs = split_tabs(restored);
  uint64_t numbers[4];
  // If any of the four numbers cannot be read, the restored record is taken unchanged.
  if (!parse_unsigned(ours[kCount], &numbers[0]) || !parse_unsigned(theirs[kCount], &numbers[1]) ||
      !parse_unsigned(ours[kClock], &numbers[2]) || !parse_unsigned(theirs[kClock], &numbers[3])) {
    return std::string(restored);
  }
  std::string line;
  for (size_t i = 0; i < theirs.size(); ++i) {
    if (i > 0) line += '\t';
    // With 5 and 100 held and 2 and 300 restored, the line gets 5 and 300; its other fields come
    // from the restored record.
    if (i == kCount) {
      line += std::to_string(std::max(numbers[0], numbers[1]));
    } else if (i == kClock) {
      line += std::to_string(std::max(numbers[2], numbers[3]));
    } else {
      line += theirs[i];
    }
  }
  return line;
}

// One record a line, sorted by their keys. Learned candidates sort by code first.
bool merge_records(LexiconResource resource, std::string_view current, std::string_view restored,
                   UserDataMergeResult* result) {
  const bool preferences = resource == LexiconResource::candidate_preference;
  const auto key_of = [&](std::string_view line, std::string* key) {
    // The kind passed here has no effect, since neither resource handled by this function uses it
    // in valid_contents().
    if (!valid_contents(resource, UserDictKind::pinyin, line)) return false;
    // A disabled text is its own key, so for that resource the merge is a plain union.
    if (!preferences) {
      *key = line;
      return true;
    }
    const std::vector<std::string_view> fields = split_tabs(line);
    *key = make_key(fields[1], fields[0]);
    return is_ordinary_candidate_text(fields[0]);
  };
  std::map<std::string, std::string> records;
  std::string key;
  for (const std::string_view line : filled_lines(current)) {
    if (key_of(line, &key)) records[key] = line;
  }
  size_t size = 0;
  // Measured from the map and not from the input, so lines that shared a key count once.
  for (const auto& [ignored, line] : records) size += line.size() + 1;
  if (size > kMaxTextBytes) return false;
  for (const std::string_view line : filled_lines(restored)) {
    if (!key_of(line, &key)) {
      ++result->skipped;
      continue;
    }
    // The held record may itself come from an earlier restored line, in which case preferences
    // combine step by step.
    const auto held = records.find(key);
    const size_t freed = held == records.end() ? 0 : held->second.size() + 1;
    std::string record = held != records.end() && preferences
                             ? combine_preferences(held->second, line)
                             : std::string(line);
    if (size - freed + record.size() + 1 > kMaxTextBytes) {
      ++result->skipped;
      continue;
    }
    size += record.size() + 1 - freed;
    records[key] = std::move(record);
    ++result->added;
  }
  for (const auto& [ignored, line] : records) result->contents += line + '\n';
  return true;
}

// All orders of a file by typed code, as lines with their positions counted anew.
struct OrderGroup {
  std::vector<ManualCandidateOrderEntry> entries;
  // The entries as they will be written, LF included; the size of this string feeds the check of
  // the file limit.
  std::string lines;
};
using OrderGroups = std::map<std::string, OrderGroup>;

OrderGroups read_order_groups(std::string_view text, UserDictKind kind, uint64_t* skipped) {
  const std::vector<std::string_view> lines = filled_lines(text);
  // Without the header no line can be relied on, so all of them count as skipped.
  if (lines.empty() || lines[0] != ManualCandidateOrder::kHeader) {
    *skipped += lines.size();
    return {};
  }
  const auto valid_code = [&](std::string_view code) {
    return is_valid_user_dict_code(code) &&
           code.size() <= ManualCandidateOrder::max_code_length(kind);
  };
  OrderGroups groups;
  for (size_t i = 1; i < lines.size(); ++i) {
    const std::vector<std::string_view> fields = split_tabs(lines[i]);
    uint64_t position = 0;
    // The field count is tested first because the checks after it index the fields. The position
    // only has to be in range; the rank comes from the order of the lines, so positions 5 and 9
    // become 1 and 2.
    if (fields.size() != 5 || !valid_code(fields[0]) || !is_ordinary_candidate_text(fields[1]) ||
        !valid_code(fields[2]) || !is_valid_user_dict_syllables(fields[3]) ||
        !parse_unsigned(fields[4], &position) || position < 1 ||
        position > ManualCandidateOrder::kMaxEntriesPerCode) {
      ++*skipped;
      continue;
    }
    // Reached only by a line that passed the checks, so no group stays empty: the first entry of a
    // new group is neither over the limit nor a duplicate.
    OrderGroup& group = groups[std::string(fields[0])];
    const ManualCandidateOrderEntry entry{std::string(fields[1]), std::string(fields[2]),
                                          std::string(fields[3])};
    if (group.entries.size() >= ManualCandidateOrder::kMaxEntriesPerCode ||
        std::find(group.entries.begin(), group.entries.end(), entry) != group.entries.end()) {
      ++*skipped;
      continue;
    }
    group.entries.push_back(entry);
    for (size_t field = 0; field < 4; ++field) (group.lines += fields[field]) += '\t';
    // The entry is already in the list, so its size is the entry's position, counted from 1.
    group.lines += std::to_string(group.entries.size()) + '\n';
  }
  return groups;
}

// A restored order replaces the current one of the same typed code whole.
void merge_orders(std::string_view current, std::string_view restored, UserDictKind kind,
                  UserDataMergeResult* result) {
  uint64_t ignored = 0;
  OrderGroups orders = read_order_groups(current, kind, &ignored);
  size_t count = 0;
  // The header line is written even when there are no orders.
  size_t size = ManualCandidateOrder::kHeader.size() + 1;
  for (const auto& [code, group] : orders) {
    count += group.entries.size();
    size += group.lines.size();
  }
  for (auto& [code, group] : read_order_groups(restored, kind, &result->skipped)) {
    // Creates an empty group for a new code. If the order is then skipped for size, that group has
    // no lines and leaves no trace in the output.
    OrderGroup& held = orders[code];
    // The held order is taken off before the restored one is added, so replacing 2 entries by 3
    // raises the count by 1.
    const size_t new_count = count - held.entries.size() + group.entries.size();
    const size_t new_size = size - held.lines.size() + group.lines.size();
    if (new_count > ManualCandidateOrder::kMaxEntries ||
        new_size > ManualCandidateOrder::kMaxFileBytes) {
      // An order is taken whole or not at all, so all its entries count as skipped.
      result->skipped += group.entries.size();
      continue;
    }
    count = new_count;
    size = new_size;
    result->added += group.entries.size();
    held = std::move(group);
  }
  result->contents = ManualCandidateOrder::kHeader;
  result->contents += '\n';
  for (const auto& [code, group] : orders) result->contents += group.lines;
}

}  // namespace

bool merge_lexicon_resource_contents(LexiconResource resource, UserDictKind kind,
                                     std::string_view current, std::string_view restored,
                                     UserDataMergeResult* result) {
  if (result == nullptr || current.size() > kMaxTextBytes ||
      !valid_contents(resource, kind, current)) {
    return false;
  }
  // Filled in place of the caller's result, which must stay untouched if a later check fails.
  UserDataMergeResult merged;
  bool fits = true;
  switch (resource) {
    case LexiconResource::user_lexicon:
      fits = merge_words(current, restored, kind, &merged);
      break;
    case LexiconResource::candidate_preference:
    case LexiconResource::disabled_system_lexicon:
      fits = merge_records(resource, current, restored, &merged);
      break;
    case LexiconResource::manual_candidate_order:
      // Needs no answer about size, because it skips the orders that would pass a limit.
      merge_orders(current, restored, kind, &merged);
      break;
  }
  // The store takes over only what it could load again.
  if (!fits || !valid_contents(resource, kind, merged.contents)) return false;
  *result = std::move(merged);
  return true;
}

bool merge_lexicon_file(LexiconResource resource, UserDictKind kind, const std::string& path,
                        std::string_view current, std::string_view restored,
                        const std::function<bool(const std::string&)>& accept,
                        UserDataMergeResult* result) {
  UserDataMergeResult merge;
  // The order matters: accept sees a text that is already validated, and the file is written only
  // after it agrees. Anything accept stores is still provisional, as the write can fail after it.
  if (path.empty() || !merge_lexicon_resource_contents(resource, kind, current, restored, &merge) ||
      !accept(merge.contents) || !write_user_data_file_atomically(path, merge.contents)) {
    return false;
  }
  *result = std::move(merge);
  return true;
}

}  // namespace mivora
