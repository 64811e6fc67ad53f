#pragma once

// What the user does with English words: the letters kept as they were typed, and
// the words chosen in place of typed letters.
//
// One object for the process, in one JSON file. A thread of its own writes the
// file a few seconds after a change, so that recording never waits for the disk.
// Every function may be called from any thread.

#include <condition_variable>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

namespace mivora {

class EnglishLearning {
 public:
  struct UserWord {
    std::string text;
    int32_t count = 0;

    bool operator==(const UserWord&) const = default;
  };

  EnglishLearning() = default;
  ~EnglishLearning();
  EnglishLearning(const EnglishLearning&) = delete;
  EnglishLearning& operator=(const EnglishLearning&) = delete;

  // The store of the process; null before it is opened.
  static std::shared_ptr<EnglishLearning> shared();
  // Replaces a store of another path, whose changes are written first. False when
  // the file could not be read; the store then starts empty.
  static bool open_shared(const std::string& path);
  // Writes and ends the writer. The store stays, for readers.
  static bool close_shared();

  bool load(const std::string& path);
  void start_writer();
  void stop_writer();
  bool flush();
  std::string serialize() const;

  // The user committed the letters as typed. A common word is not worth learning.
  void record_kept(const std::string& word, bool common_word);
  // The user typed some letters and chose this word for them.
  void record_correction(const std::string& typed, const std::string& word);

  // The words chosen for these letters, the most frequent first.
  std::vector<UserWord> corrections_for(std::string_view typed) const;

  // Words count as learned when they were kept twice.
  bool is_user_word(std::string_view word) const;
  std::string user_word(std::string_view word) const;  // as the user writes it, or ""
  bool is_user_word_prefix(std::string_view prefix) const;
  std::vector<UserWord> user_words_with_prefix(std::string_view prefix, int max_count) const;

  // For backups. `merged` counts what was new or raised, and may be null.
  static bool validate_contents(const std::string& text);
  bool merge_contents_and_save(const std::string& text, uint32_t* merged);
  bool clear_and_save();

 private:
  struct Entry {
    std::string text;
    int32_t count = 0;
    uint64_t last = 0;  // `clock` when it was used
  };
  struct Contents {
    uint64_t clock = 0;                                     // rises with every recorded commit
    std::map<std::string, std::vector<Entry>> corrections;  // by the typed letters
    std::map<std::string, Entry> user_words;                // by the word in lower case

    bool parse(const std::string& text);
    std::string serialize() const;
    void evict();
  };

  static std::vector<UserWord> most_used(std::vector<Entry> entries);
  std::string path() const;
  void note_change();  // under `mutex_`
  void run_writer();

  // Held while the file is written, so that an older text never replaces a newer
  // one. Taken before `mutex_`.
  std::mutex file_mutex_;
  mutable std::mutex mutex_;  // guards everything below but the thread
  std::condition_variable wake_;
  bool stop_ = false;
  bool dirty_ = false;       // the file lacks a change
  bool unreadable_ = false;  // the file holds what we could not read
  std::string path_;
  Contents contents_;

  std::mutex writer_mutex_;  // guards the thread object
  std::thread writer_;
};

}  // namespace mivora
