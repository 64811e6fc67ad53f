/*
 * Counts the words the user kept as typed and the words chosen for typed letters, and answers
 * lookups from these counts. Recording changes the contents under mutex_, evicts what exceeds the
 * limits and wakes the writer thread, which calls flush after a delay. flush copies the contents
 * as text under mutex_ and releases it before touching the disk. Locks are taken in the order
 * writer_mutex_, file_mutex_, mutex_. Call load before recording, since it replaces the contents,
 * and start_writer if changes are to reach the disk by themselves.
 */
#include "engine/english/english_learning.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <tuple>
#include <utility>

#include "engine/config/json_values.h"
#include "platform/ascii.h"
#include "platform/files.h"
#include "platform/json.h"
#include "platform/user_files.h"

namespace mivora {
namespace {

using nlohmann::json;

constexpr uint64_t kFileLimit = 4 << 20;
constexpr size_t kMaxCorrections = 2000;
constexpr size_t kMaxUserWords = 5000;
// Also bounds how long an old habit lasts: twenty opposite commits use up the highest count.
constexpr int32_t kMaxCount = 20;
constexpr int32_t kLearnedCount = 2;
constexpr size_t kMinWord = 3;
constexpr size_t kMaxWord = 32;
// Commits within this time share one write of the file.
constexpr auto kWriteDelay = std::chrono::seconds(3);
constexpr const char* kDamaged = ".damaged";

struct SharedLearning {
  std::mutex mutex;  // only for the pointer
  std::shared_ptr<EnglishLearning> store;
};

SharedLearning& shared_learning() {
  // Built once, on first use, even when two threads arrive together.
  static SharedLearning shared;
  return shared;
}

std::string lower(std::string_view text) { return kolva::platform::ascii_lower(std::string(text)); }

// The key of a word; empty for one that is not learned.
std::string learnable_key(std::string_view word) {
  // Sizes are in bytes. GitHub gives github, ab is too short, and x86 fails on its digits.
  if (word.size() < kMinWord || word.size() > kMaxWord) return {};
  std::string key = lower(word);
  const bool letters =
      std::all_of(key.begin(), key.end(), [](char c) { return c >= 'a' && c <= 'z'; });
  return letters ? key : std::string();
}

uint64_t read_number(const json& object, const char* key) {
  const json* value = json_values::find(object, key);
  // A negative number or a string gives 0, like a missing one.
  return value != nullptr && value->is_number_unsigned() ? value->get<uint64_t>() : 0;
}

template <typename Visit>
void for_each_object(const json& document, const char* key, Visit visit) {
  const json* array = json_values::find(document, key);
  if (array == nullptr || !array->is_array()) return;
  for (const json& element : *array) {
    if (element.is_object()) visit(element);
  }
}

}  // namespace

// The file.

bool EnglishLearning::Contents::parse(const std::string& text) {
  // Parsing without exceptions: damaged text gives a value that is not an object. The old contents
  // are cleared only after this test, so a failure leaves them alone.
  const json document = json::parse(text, nullptr, false);
  if (!document.is_object()) return false;
  corrections.clear();
  user_words.clear();
  clock = read_number(document, "clock");
  const auto read_entry = [](const json& element, const char* name) {
    Entry entry;
    json_values::read(element, name, &entry.text);
    json_values::read(element, "count", &entry.count);
    // A count of 50 in the file comes in as 20.
    entry.count = std::min(entry.count, kMaxCount);
    entry.last = read_number(element, "last");
    return entry;
  };
  for_each_object(document, "corrections", [&](const json& element) {
    std::string typed;
    json_values::read(element, "typed", &typed);
    const std::string key = learnable_key(typed);
    Entry entry = read_entry(element, "word");
    // Dropping counts below 1 keeps 0 free as the mark that evict uses.
    if (key.empty() || entry.text.empty() || entry.count < 1) return;
    corrections[key].push_back(std::move(entry));
  });
  for_each_object(document, "user_words", [&](const json& element) {
    Entry entry = read_entry(element, "text");
    const std::string key = learnable_key(entry.text);
    // Of two entries with the same key, such as Github and GitHub, the later one in the file wins.
    if (!key.empty() && entry.count >= 1) user_words[key] = std::move(entry);
  });
  evict();
  return true;
}

std::string EnglishLearning::Contents::serialize() const {
  json document = {{"version", 1}, {"clock", clock}};
  json& typed_corrections = document["corrections"] = json::array();
  for (const auto& [typed, words] : corrections) {
    for (const Entry& entry : words) {
      typed_corrections.push_back(
          {{"typed", typed}, {"word", entry.text}, {"count", entry.count}, {"last", entry.last}});
    }
  }
  json& words = document["user_words"] = json::array();
  for (const auto& [key, entry] : user_words) {
    words.push_back({{"text", entry.text}, {"count", entry.count}, {"last", entry.last}});
  }
  // Broken UTF-8 is replaced instead of raising an exception. The library sorts the keys of an
  // object, so equal contents give equal text.
  return document.dump(1, ' ', false, json::error_handler_t::replace);
}

// Forgets what was used least, and of equally used entries the oldest.
void EnglishLearning::Contents::evict() {
  struct Ranked {
    const std::string* key;
    Entry* entry;

    // Key and text settle ties, for instance between entries read without a "last".
    auto rank() const { return std::tie(entry->count, entry->last, *key, entry->text); }
    bool operator<(const Ranked& other) const { return rank() < other.rank(); }
  };
  // The entries to forget get a count of 0.
  const auto mark = [](std::vector<Ranked> ranked, size_t limit) {
    if (ranked.size() <= limit) return false;
    // With 2001 entries and a limit of 2000, this is index 1, and nth_element brings the lowest
    // entry to index 0. The rest needs no sorting.
    const auto kept = ranked.begin() + static_cast<ptrdiff_t>(ranked.size() - limit);
    std::nth_element(ranked.begin(), kept, ranked.end());
    std::for_each(ranked.begin(), kept, [](const Ranked& item) { item.entry->count = 0; });
    return true;
  };

  std::vector<Ranked> ranked;
  for (auto& [typed, words] : corrections) {
    for (Entry& entry : words) ranked.push_back({&typed, &entry});
  }
  // Marks first and erases afterwards, because the ranked items point into the containers.
  if (mark(std::move(ranked), kMaxCorrections)) {
    for (auto& [typed, words] : corrections) {
      std::erase_if(words, [](const Entry& entry) { return entry.count < 1; });
    }
    std::erase_if(corrections, [](const auto& item) { return item.second.empty(); });
  }
  // The vector was moved from, so its state is unspecified until it is cleared.
  ranked.clear();
  for (auto& [key, entry] : user_words) ranked.push_back({&key, &entry});
  if (mark(std::move(ranked), kMaxUserWords)) {
    std::erase_if(user_words, [](const auto& item) { return item.second.count < 1; });
  }
}

// The store of the process.

std::shared_ptr<EnglishLearning> EnglishLearning::shared() {
  SharedLearning& shared = shared_learning();
  const std::lock_guard lock(shared.mutex);
  // The returned copy keeps the store alive for its holder, even after open_shared has replaced
  // it.
  return shared.store;
}

bool EnglishLearning::open_shared(const std::string& path) {
  SharedLearning& shared = shared_learning();
  // Called before the lock below is taken, because shared() locks the same mutex.
  std::shared_ptr<EnglishLearning> old = EnglishLearning::shared();
  if (old && old->path() == path) {
    old->start_writer();  // it may have been closed
    return true;
  }
  if (old) {
    {
      // The pointer goes first, so shared() gives null while the old store writes its last
      // changes, and nobody waits for the disk on this mutex.
      const std::lock_guard lock(shared.mutex);
      shared.store.reset();
    }
    old->stop_writer();
  }
  auto store = std::make_shared<EnglishLearning>();
  const bool loaded = store->load(path);
  store->start_writer();
  const std::lock_guard lock(shared.mutex);
  shared.store = std::move(store);
  return loaded;
}

bool EnglishLearning::close_shared() {
  const std::shared_ptr<EnglishLearning> store = shared();
  if (!store) return true;
  store->stop_writer();
  // stop_writer drops the result of its own flush. This one returns true if nothing is left to
  // write, and otherwise tries once more.
  return store->flush();
}

// Reading and writing.

EnglishLearning::~EnglishLearning() { stop_writer(); }

std::string EnglishLearning::path() const {
  const std::lock_guard lock(mutex_);
  return path_;
}

bool EnglishLearning::load(const std::string& path) {
  std::string text;
  const bool read = read_user_data_file(path, kFileLimit, &text);
  const std::lock_guard lock(mutex_);
  path_ = path;
  dirty_ = false;
  contents_ = {};
  // The contents are empty here and a failed parse leaves them so. An empty text counts as a store
  // without entries. The flag tells flush to move the old file away before writing.
  unreadable_ = !read || (!text.empty() && !contents_.parse(text));
  return !unreadable_;
}

std::string EnglishLearning::serialize() const {
  const std::lock_guard lock(mutex_);
  return contents_.serialize();
}

bool EnglishLearning::flush() {
  const std::lock_guard file_lock(file_mutex_);
  std::string path;
  std::string text;
  bool unreadable = false;
  {
    const std::lock_guard lock(mutex_);
    // An unreadable file stays in place too, until there is a change to write.
    if (!dirty_) return true;
    path = path_;
    text = contents_.serialize();
    // Both flags are reset together with the copy, so a change recorded during the write sets
    // dirty_ again and is not lost.
    unreadable = std::exchange(unreadable_, false);
    dirty_ = false;
  }
  int error = 0;
  // A file that could not be read is moved to the damaged name first; ENOENT means there is
  // nothing to move. If the move fails, the write below is skipped, so the old text is not
  // overwritten.
  const bool aside = !unreadable ||
                     kolva::platform::atomic_replace(path, path + kDamaged, &error) ||
                     error == ENOENT;
  if (aside && write_user_data_file_atomically(path, text)) return true;
  const std::lock_guard lock(mutex_);
  dirty_ = true;
  // If the move worked and only the write failed, the next attempt has nothing left to move.
  unreadable_ = !aside;
  return false;
}

bool EnglishLearning::clear_and_save() {
  const std::lock_guard file_lock(file_mutex_);
  std::string path;
  std::string text;
  {
    const std::lock_guard lock(mutex_);
    // Only the entries go; the clock keeps its value.
    contents_.corrections.clear();
    contents_.user_words.clear();
    path = path_;
    text = contents_.serialize();
    // The user wants the data gone, so an unreadable file is overwritten, not set aside.
    unreadable_ = false;
    dirty_ = false;
  }
  const bool written = write_user_data_file_atomically(path, text);
  if (!written) {
    const std::lock_guard lock(mutex_);
    note_change();
  }
  // The removal stands before the test of `written`, so the damaged copy is removed even when the
  // write failed.
  return kolva::platform::remove_file(path + kDamaged) && written;
}

bool EnglishLearning::validate_contents(const std::string& text) {
  // True does not mean that every entry is usable, since parse skips the bad ones.
  return text.empty() || Contents().parse(text);
}

bool EnglishLearning::merge_contents_and_save(const std::string& text, uint32_t* merged) {
  Contents incoming;
  // Parsed before the lock is taken. A bad backup changes nothing, not even `merged`.
  if (!text.empty() && !incoming.parse(text)) return false;
  uint32_t changes = 0;
  {
    const std::lock_guard lock(mutex_);
    // An entry of ours keeps its text and its age.
    const auto raise = [&](Entry& ours, const Entry& theirs) {
      // The higher count wins and nothing is added up, so merging the same backup again changes
      // nothing.
      if (theirs.count <= ours.count) return;
      ours.count = theirs.count;
      ++changes;
    };
    const auto add = [&](const Entry& theirs) {
      ++changes;
      // The backup's "last" belongs to another clock and cannot be compared with ours, so a new
      // entry counts as used just now.
      return Entry{theirs.text, theirs.count, ++contents_.clock};
    };
    for (const auto& [typed, words] : incoming.corrections) {
      std::vector<Entry>& ours = contents_.corrections[typed];
      for (const Entry& word : words) {
        const auto known = std::find_if(
            ours.begin(), ours.end(), [&](const Entry& entry) { return entry.text == word.text; });
        if (known != ours.end()) {
          raise(*known, word);
        } else {
          ours.push_back(add(word));
        }
      }
    }
    for (const auto& [key, word] : incoming.user_words) {
      const auto known = contents_.user_words.find(key);
      if (known != contents_.user_words.end()) {
        raise(known->second, word);
      } else {
        contents_.user_words.emplace(key, add(word));
      }
    }
    if (changes > 0) {
      // Runs after the counting, so `merged` may include entries that are forgotten right here.
      contents_.evict();
      note_change();
    }
  }
  if (merged != nullptr) *merged = changes;
  // Even a merge without changes writes what was still waiting from earlier commits.
  return flush();
}

// The writer.

void EnglishLearning::start_writer() {
  const std::lock_guard writer_lock(writer_mutex_);
  if (writer_.joinable()) return;
  {
    const std::lock_guard lock(mutex_);
    // stop_writer leaves this true, and a new thread would end at once.
    stop_ = false;
  }
  writer_ = std::thread(&EnglishLearning::run_writer, this);
}

void EnglishLearning::stop_writer() {
  // Held until the thread has ended, so that start_writer cannot come in between.
  const std::lock_guard writer_lock(writer_mutex_);
  if (!writer_.joinable()) return;
  {
    const std::lock_guard lock(mutex_);
    stop_ = true;
  }
  wake_.notify_all();
  // mutex_ must be free here, because the writer needs it to wake up and see `stop_`.
  writer_.join();
  // The writer ends without writing, so the changes of the last seconds are saved here.
  flush();
}

void EnglishLearning::run_writer() {
  std::unique_lock lock(mutex_);
  while (true) {
    wake_.wait(lock, [&] { return dirty_ || stop_; });
    // The delay runs from the first change. Later ones wake the thread but do not prolong the
    // wait, as the condition looks at `stop_` alone.
    if (wake_.wait_for(lock, kWriteDelay, [&] { return stop_; })) return;
    // flush takes file_mutex_ and then mutex_ itself, so holding mutex_ here would block it.
    lock.unlock();
    flush();  // what fails stays for the next round
    lock.lock();
  }
}

void EnglishLearning::note_change() {
  dirty_ = true;
  wake_.notify_all();
}

// Recording.

void EnglishLearning::record_kept(const std::string& word, bool common_word) {
  const std::string key = learnable_key(word);
  if (key.empty()) return;
  const std::lock_guard lock(mutex_);
  ++contents_.clock;
  // Whoever keeps the letters now was wrongly corrected before.
  const auto corrected = contents_.corrections.find(key);
  // Remembered now, because the iterator is gone once its entry is erased.
  const bool had_corrections = corrected != contents_.corrections.end();
  if (had_corrections) {
    // Every word chosen for these letters loses one: "the" 3 and "tech" 1 become "the" 2.
    std::erase_if(corrected->second, [](Entry& entry) { return --entry.count < 1; });
    if (corrected->second.empty()) contents_.corrections.erase(corrected);
  }
  if (!common_word) {
    Entry& entry = contents_.user_words[key];
    // The old count is read before the assignment, so a new word goes from 0 to 1. The latest
    // spelling replaces the earlier one.
    entry = {word, std::min(entry.count + 1, kMaxCount), contents_.clock};
  }
  // Only the clock has moved, which is not worth a write.
  if (common_word && !had_corrections) return;
  contents_.evict();
  note_change();
}

void EnglishLearning::record_correction(const std::string& typed, const std::string& word) {
  const std::string key = learnable_key(typed);
  if (key.empty() || word.empty()) return;
  const std::lock_guard lock(mutex_);
  const uint64_t now = ++contents_.clock;
  std::vector<Entry>& words = contents_.corrections[key];
  const auto known = std::find_if(words.begin(), words.end(),
                                  [&](const Entry& entry) { return entry.text == word; });
  if (known != words.end()) {
    known->count = std::min(known->count + 1, kMaxCount);
    known->last = now;
  } else {
    words.push_back({word, 1, now});
  }
  const auto kept = contents_.user_words.find(key);
  // The counterpart of record_kept: a word kept twice falls to 1 and no longer counts as learned.
  if (kept != contents_.user_words.end() && --kept->second.count < 1) {
    contents_.user_words.erase(kept);
  }
  contents_.evict();
  note_change();
}

// Questions.

std::vector<EnglishLearning::UserWord> EnglishLearning::most_used(std::vector<Entry> entries) {
  std::stable_sort(entries.begin(), entries.end(), [](const Entry& a, const Entry& b) {
    // Comparing b with a puts the highest count first, and among equal counts the latest use.
    return std::tie(b.count, b.last) < std::tie(a.count, a.last);
  });
  std::vector<UserWord> words;
  words.reserve(entries.size());
  for (Entry& entry : entries) words.push_back({std::move(entry.text), entry.count});
  return words;
}

std::vector<EnglishLearning::UserWord> EnglishLearning::corrections_for(
    std::string_view typed) const {
  const std::lock_guard lock(mutex_);
  // Lower case is enough here: letters that learnable_key refuses are in no key and are simply not
  // found.
  const auto found = contents_.corrections.find(lower(typed));
  if (found == contents_.corrections.end()) return {};
  return most_used(found->second);
}

std::string EnglishLearning::user_word(std::string_view word) const {
  const std::lock_guard lock(mutex_);
  const auto found = contents_.user_words.find(lower(word));
  const bool learned = found != contents_.user_words.end() && found->second.count >= kLearnedCount;
  return learned ? found->second.text : std::string();
}

bool EnglishLearning::is_user_word(std::string_view word) const { return !user_word(word).empty(); }

bool EnglishLearning::is_user_word_prefix(std::string_view prefix) const {
  return !user_words_with_prefix(prefix, 1).empty();
}

std::vector<EnglishLearning::UserWord> EnglishLearning::user_words_with_prefix(
    std::string_view prefix, int max_count) const {
  if (max_count < 1) return {};
  const std::string key = lower(prefix);
  std::vector<Entry> entries;
  {
    const std::lock_guard lock(mutex_);
    // The map is sorted, so the words with this prefix stand together from here on. An empty
    // prefix visits all of them.
    for (auto word = contents_.user_words.lower_bound(key);
         word != contents_.user_words.end() && word->first.starts_with(key); ++word) {
      if (word->second.count >= kLearnedCount) entries.push_back(word->second);
    }
  }
  std::vector<UserWord> words = most_used(std::move(entries));
  // Cut only after sorting, so that the most used words remain.
  if (words.size() > static_cast<size_t>(max_count)) words.resize(static_cast<size_t>(max_count));
  return words;
}

}  // namespace mivora
