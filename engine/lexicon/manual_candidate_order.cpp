/*
 * Keeps, for each typed code, a list of candidates in a chosen order, in memory and in a file that
 * begins with a header line. Strict parsing accepts or refuses a text as a whole; when it refuses
 * a file, load() falls back on the merge code to recover the readable lines. Changes are made on a
 * copy, checked, written to the file and then published, so memory never runs ahead of the disk
 * after a failed write. Functions that publish hold write_mutex_ throughout, and mutex_ guards the
 * short copies and swaps. The version is a hash of the serialized orders, which lets a caller
 * detect that they changed.
 */
#include "engine/lexicon/manual_candidate_order.h"

#include <algorithm>
#include <utility>

#include "engine/candidates/entry_checks.h"
#include "engine/lexicon/lexicon_merge.h"
#include "engine/lexicon/text_fields.h"
#include "platform/damaged_files.h"
#include "platform/fnv1a.h"
#include "platform/user_files.h"

namespace mivora {
namespace {

// Derived from the content, so the same orders have the same version after a reload. A hash of 0
// becomes 1, which leaves 0 unused by published orders.
uint64_t version_of(std::string_view text) {
  return std::max<uint64_t>(kolva::platform::fnv1a64(text), 1);
}

bool parse_position(std::string_view field, uint64_t* position) {
  // Rules out signs and blanks; an empty field passes this test and is left to parse_unsigned.
  return field.find_first_not_of("0123456789") == std::string_view::npos &&
         parse_unsigned(field, position);
}

bool valid_code(std::string_view code, UserDictKind kind) {
  return is_valid_user_dict_code(code) &&
         code.size() <= ManualCandidateOrder::max_code_length(kind);
}

}  // namespace

// Strict: any bad line fails the whole text, and out is assigned only on success.
bool ManualCandidateOrder::parse_contents(std::string_view text, UserDictKind kind, Orders* out) {
  if (out == nullptr) return false;
  Orders orders;
  // A completely empty text is valid and means no orders; any other text must start with the
  // header.
  if (!text.empty() && take_line(&text) != kHeader) return false;
  while (!text.empty()) {
    const std::string_view line = take_line(&text);
    if (line.empty()) continue;
    const std::vector<std::string_view> fields = split_tabs(line);
    uint64_t position = 0;
    if (fields.size() != 5 || !parse_position(fields[4], &position)) return false;
    Entries& entries = orders[std::string(fields[0])];
    // Positions must run 1, 2, 3 without gaps within a code. They are counted per code, so lines
    // of different codes may be mixed.
    if (position != entries.size() + 1) return false;
    entries.push_back({std::string(fields[1]), std::string(fields[2]), std::string(fields[3])});
  }
  // Runs before unsuitable texts are dropped, so the limits and the duplicate check cover those
  // entries too. Dropping the second of three entries then makes the third one second when the
  // orders are next serialized.
  if (!validate_orders(orders, kind)) return false;
  for (auto& [code, entries] : orders) {
    std::erase_if(entries, [](const auto& e) { return !is_ordinary_candidate_text(e.text); });
  }
  // Keeps the rule that a code in the map has at least one entry, which validate_orders() insists
  // on.
  std::erase_if(orders, [](const auto& order) { return order.second.empty(); });
  *out = std::move(orders);
  return true;
}

bool ManualCandidateOrder::validate_orders(const Orders& orders, UserDictKind kind) {
  size_t count = 0;
  for (const auto& [input_code, entries] : orders) {
    if (!valid_code(input_code, kind) || entries.empty() || entries.size() > kMaxEntriesPerCode) {
      return false;
    }
    count += entries.size();
    if (count > kMaxEntries) return false;
    for (auto entry = entries.begin(); entry != entries.end(); ++entry) {
      // The search covers the entries before this one and returns the iterator itself when none is
      // equal, so any other result means a duplicate.
      if (!is_valid_user_dict_text(entry->text) || !valid_code(entry->code, kind) ||
          !is_valid_user_dict_syllables(entry->syllables) ||
          std::find(entries.begin(), entry, *entry) != entry) {
        return false;
      }
    }
  }
  return true;
}

bool ManualCandidateOrder::validate_contents(std::string_view text, UserDictKind kind) {
  Orders ignored;
  // The size is checked first, so an oversized text is not parsed.
  return text.size() <= kMaxFileBytes && parse_contents(text, kind, &ignored);
}

std::string ManualCandidateOrder::serialize(const Orders& orders) {
  std::string text(kHeader);
  text += '\n';
  for (const auto& [input_code, entries] : orders) {
    int position = 0;
    for (const ManualCandidateOrderEntry& entry : entries) {
      append_fields(
          &text, {input_code, entry.text, entry.code, entry.syllables, std::to_string(++position)});
      text += '\n';
    }
  }
  return text;
}

// Callers hold write_mutex_, so no other writer can come between their copy of the orders and this
// swap.
void ManualCandidateOrder::publish(Orders orders, const std::string& path, uint64_t version) {
  std::unique_lock lock(mutex_);
  std::swap(orders_, orders);
  path_ = path;
  version_ = version;
}

bool ManualCandidateOrder::load(const std::string& path) {
  std::lock_guard writer(write_mutex_);
  std::string bytes;
  Orders orders;
  if (!read_user_data_file(path, &bytes)) return false;
  bool writable = true;
  // Either failure leaves orders empty. The recovery below puts a header in front of the text, so
  // that the merge reads on even if the file's own is missing; a header already there just becomes
  // one skipped line.
  if (bytes.size() > kMaxFileBytes || !parse_contents(bytes, kind_, &orders)) {
    // Merged into nothing, the lines that can be read are left.
    const std::string text = std::string(kHeader) + '\n' + text_from_editor(bytes);
    UserDataMergeResult readable;
    if (merge_lexicon_resource_contents(LexiconResource::manual_candidate_order, kind_, "", text,
                                        &readable)) {
      // If the merge fails, this is passed over and the store starts with no orders.
      parse_contents(readable.contents, kind_, &orders);
    }
    // Backups take only a clean file.
    writable =
        keep_damaged_copy(path, bytes) && write_user_data_file_atomically(path, serialize(orders));
  }
  // Computed first, because the next call moves orders away.
  const uint64_t version = version_of(serialize(orders));
  publish(std::move(orders), writable ? path : "", version);  // without a path nothing is written
  return true;
}

bool ManualCandidateOrder::merge_contents_and_save(const std::string& text,
                                                   UserDataMergeResult* result) {
  if (result == nullptr) return false;
  std::lock_guard writer(write_mutex_);
  std::string path;
  std::string current;
  {
    std::shared_lock lock(mutex_);
    path = path_;
    current = serialize(orders_);
  }
  Orders orders;
  // Fills orders during the check of the merged text, before the file is written. They are
  // published only if the write succeeds too.
  const auto parsed = [&](const std::string& merged) {
    return parse_contents(merged, kind_, &orders);
  };
  if (!merge_lexicon_file(LexiconResource::manual_candidate_order, kind_, path, current, text,
                          parsed, result)) {
    return false;
  }
  publish(std::move(orders), path, version_of(result->contents));
  return true;
}

ManualCandidateOrder::Entries ManualCandidateOrder::entries_for(
    const std::string& input_code) const {
  // The list is returned as a copy, so the caller needs no lock to use it; an unknown code gives
  // an empty list.
  std::shared_lock lock(mutex_);
  const auto found = orders_.find(input_code);
  return found == orders_.end() ? Entries() : found->second;
}

bool ManualCandidateOrder::contains(const std::string& input_code, const std::string& text,
                                    const std::string& code, const std::string& syllables) const {
  std::shared_lock lock(mutex_);
  const auto found = orders_.find(input_code);
  return found != orders_.end() &&
         std::find(found->second.begin(), found->second.end(),
                   ManualCandidateOrderEntry{text, code, syllables}) != found->second.end();
}

bool ManualCandidateOrder::replace_and_save(const std::string& input_code, const Entries& entries) {
  if (!valid_code(input_code, kind_)) return false;
  std::lock_guard writer(write_mutex_);
  return replace_with_writer_locked(input_code, entries);
}

// Replaces an order only if the store still has the version that the caller saw. A false return
// with *mismatch false means another failure, such as a bad code or a failed write. The version is
// compared under write_mutex_, which stays held through the replacement, so no other change can
// slip in between.
bool ManualCandidateOrder::replace_and_save_if_version(const std::string& input_code,
                                                       const Entries& entries,
                                                       uint64_t expected_version, bool* mismatch) {
  if (mismatch == nullptr) return false;
  *mismatch = false;
  if (!valid_code(input_code, kind_)) return false;
  std::lock_guard writer(write_mutex_);
  *mismatch = version_ != expected_version;
  return !*mismatch && replace_with_writer_locked(input_code, entries);
}

bool ManualCandidateOrder::replace_with_writer_locked(const std::string& input_code,
                                                      const Entries& entries) {
  // An unsuitable text refuses the whole request here, whereas parse_contents() drops such
  // entries.
  for (const ManualCandidateOrderEntry& entry : entries) {
    if (!is_ordinary_candidate_text(entry.text)) return false;
  }
  Orders orders;
  std::string path;
  {
    std::shared_lock lock(mutex_);
    orders = orders_;
    path = path_;
  }
  // An empty list removes the code, since validate_orders() refuses a code without entries.
  if (entries.empty()) {
    orders.erase(input_code);
  } else {
    orders[input_code] = entries;
  }
  // The whole map is checked and not just the new list, because kMaxEntries counts across all
  // codes.
  if (path.empty() || !validate_orders(orders, kind_)) return false;
  const std::string text = serialize(orders);
  // load() treats a file above kMaxFileBytes as damaged, so a larger one must not be written.
  if (text.size() > kMaxFileBytes || !write_user_data_file_atomically(path, text)) return false;
  publish(std::move(orders), path, version_of(text));
  return true;
}

}  // namespace mivora
