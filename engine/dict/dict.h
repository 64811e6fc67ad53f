#pragma once

// One system dictionary, pinyin or wubi, with the user's words and choices of its
// kind and the words of imported lists.
//
// The files are mapped and read in place. Opening and closing happen before the
// dictionary is shared; afterwards any thread may look up. Whoever reloads builds
// a new Dict. The user's stores outlive opening and closing, and lock themselves.

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <tuple>
#include <unordered_map>
#include <vector>

#include "engine/candidates/candidate.h"
#include "engine/candidates/query_budget.h"
#include "engine/dict/candidate_store.h"
#include "engine/dict/extension_lexicon.h"
#include "engine/dict/short_code_cache.h"
#include "engine/dict/span_lookup.h"
#include "engine/dict/user_stores.h"
#include "engine/dict/wubi_prefix_index.h"
#include "platform/mapped_file.h"

namespace mivora {

struct QueryTrace;

class Dict : public UserStores {
 public:
  static constexpr uint32_t kUnknownSyllable = 0xFFFFFFFF;

  explicit Dict(UserDictKind kind) : UserStores(kind) {}  // destruction saves nothing

  // Opening. A failure leaves the dictionary closed. An empty user path means the
  // user's own file in the data folder.

  // x.dict.bin, with x.dict.idx and x.topn.bin beside it when they are there.
  bool open(const std::string& dict_path, const std::string& user_path);
  bool open_dict(const std::string& dict_path);
  // Exactly these files. An empty index path builds the index in memory; an empty
  // Top-N path does without.
  bool open_bundle(const std::string& dict_path, const std::string& user_path,
                   const std::string& id_index_path, const std::string& top_n_path);
  bool open_wubi_dict(const std::string& dict_path, const std::string& prefix_index_path);
  bool open_wubi_bundle(const std::string& dict_path, const std::string& user_path,
                        const std::string& prefix_index_path);
  void unload_dict();
  void close();  // saves the user's words, choices and disabled entries first

  bool is_open() const { return store_.entries != nullptr; }
  bool has_wubi_prefix_index() const { return wubi_prefixes_.loaded(); }
  const CandidateStoreView& candidate_store() const { return store_; }
  const ShortCodeCache& short_codes() const { return short_codes_; }
  const std::vector<std::string>& syllabary() const { return syllabary_; }

  // By syllables. Results are best first; the trace and the budget may be null.

  uint32_t syllable_to_id(std::string_view syllable) const;
  // Whether any word begins with these syllables.
  bool has_prefix(std::span<const uint32_t> ids, QueryTrace* trace = nullptr) const;
  // Words of exactly these syllables first, then longer ones.
  std::vector<Candidate> lookup_by_ids(std::span<const uint32_t> ids, int limit,
                                       QueryTrace* trace = nullptr,
                                       const QueryBudget* budget = nullptr,
                                       bool exact_only = false) const;
  // The same words one after another, in no order and with repeats: for lists so long
  // that making every candidate takes too much time.
  class WordVisitor {
   public:
    virtual ~WordVisitor() = default;
    virtual void system_word(uint32_t entry) = 0;
    virtual void list_word(Candidate candidate) = 0;
  };
  void visit_by_ids(std::span<const uint32_t> ids, QueryTrace* trace, const QueryBudget* budget,
                    WordVisitor* visitor) const;
  // With the user's words.
  std::vector<Candidate> lookup_by_syllables(const std::vector<std::string>& syllables, int limit,
                                             QueryTrace* trace = nullptr) const;
  std::vector<Candidate> lookup_by_syllables(const std::vector<std::string>& syllables, int limit,
                                             const QueryBudget& budget,
                                             QueryTrace* trace = nullptr) const;

  // The words of ids[begin, end), disabled ones included. True when any word
  // begins with that stretch, so that a longer one is worth asking for.
  bool lookup_exact_span(std::span<const uint32_t> ids, size_t begin, size_t end,
                         const SpanLookupLimits& limits, const QueryDeadline& deadline,
                         std::vector<Candidate>* out, SpanLookupStats* stats) const;
  // Of every stretch that starts at `begin`, the shortest first.
  void lookup_exact_spans(std::span<const uint32_t> ids, size_t begin,
                          const SpanLookupLimits& limits, const QueryDeadline& deadline,
                          std::vector<SpanCandidate>* out, SpanLookupStats* stats) const;

  // By typed code, for wubi: the code itself, longer codes, the user's words.
  std::vector<Candidate> lookup(const std::string& code, int limit,
                                QueryTrace* trace = nullptr) const;
  std::vector<Candidate> lookup(const std::string& code, int limit, const QueryBudget& budget,
                                QueryTrace* trace = nullptr) const;

  // How many readings begin with the code, the user's included.
  int count(const std::string& code, QueryTrace* trace = nullptr) const;
  bool contains_system_entry(std::string_view text, std::string_view reading) const;
  std::string reverse_lookup(const std::string& text) const;  // a reading or code, or ""
  // Sets text, reading, code, weight and score; the rest stays.
  void fill_system_candidate(uint32_t entry, Candidate* candidate, int32_t bonus) const;

  // Word lists. Replaced whole, while others look up.

  void set_extension(std::vector<ExtensionWord> words, std::vector<std::string> switched_off);
  std::shared_ptr<const ExtensionLexicon> extension() const;
  std::vector<Candidate> lookup_extension_key(std::string_view key, int limit,
                                              int32_t min_score) const;
  uint64_t user_dict_version() const;  // changes with the user's words and the word lists

  // The user's choices, applied to the candidates of one typed input.

  // Moves learned candidates up, adds those that are missing, sorts by score and
  // cuts to the limit. One whose word is gone is left out, or kept at the end.
  void apply_candidate_preferences(const std::string& input, CandidateSource source,
                                   std::vector<Candidate>* candidates, int limit,
                                   bool keep_unavailable) const;
  bool preference_candidate_available(const Candidate& candidate, CandidateSource source) const;
  // Puts the candidates that the user ordered by hand first.
  void apply_manual_candidate_order(const std::string& input, CandidateSource source,
                                    std::vector<Candidate>* candidates, int limit,
                                    std::string_view order_code = {}) const;
  bool resolve_manual_candidate(const ManualCandidateOrderEntry& entry, CandidateSource source,
                                Candidate* out) const;
  bool can_resolve_manual_candidate(const ManualCandidateOrderEntry& entry,
                                    CandidateSource source) const;

  // For those who make the files: the index by syllables that this dictionary uses now.
  bool write_id_index(const std::string& path) const;

 private:
  // One word by its syllables. The ids are little-endian and unaligned.
  struct IdEntry {
    const char* ids;
    uint32_t id_count;
    uint32_t entry;

    uint32_t id(size_t i) const {
      return kolva::platform::load_little<uint32_t>(ids + i * sizeof(uint32_t));
    }
    bool begins_with(std::span<const uint32_t> prefix) const;
  };
  // The words as the index file holds them, read in place: where each record begins,
  // and the records. In the order of their ids; of equal ids, the heaviest word first.
  struct IdEntries {
    const char* offsets = nullptr;
    const char* records = nullptr;
    size_t records_size = 0;
    size_t count = 0;

    size_t size() const { return count; }
    bool empty() const { return count == 0; }
    IdEntry operator[](size_t i) const {
      using kolva::platform::load_little;
      const char* record = records + load_little<uint32_t>(offsets + i * sizeof(uint32_t));
      const auto id_count = load_little<uint32_t>(record);
      const char* ids = record + sizeof(uint32_t);
      return {ids, id_count, load_little<uint32_t>(ids + id_count * sizeof(uint32_t))};
    }
  };
  class IdSearch;

  bool open_files(const std::string& dict_path, const std::function<bool()>& open_index);
  bool load_id_index_file(const std::string& path);
  bool read_id_index();
  void build_id_index();
  void unload_id_index();

  bool offers(uint32_t entry, bool any_disabled) const;
  std::vector<uint32_t> ranked_entries(const WubiPrefixMatch& match, size_t limit,
                                       QueryTrace* trace) const;
  std::vector<uint32_t> entries_of_code(std::string_view code, size_t limit,
                                        QueryTrace* trace) const;
  void add_list_words(std::string_view code, size_t limit,
                      std::vector<Candidate>* candidates) const;

  // `entry_count` when there is none.
  uint32_t find_entry(std::string_view text, std::string_view reading) const;
  size_t first_id_entry(std::span<const uint32_t> ids, uint32_t* steps = nullptr) const;

  MappedFile file_;
  CandidateStoreView store_;
  ShortCodeCache short_codes_;
  WubiPrefixIndex wubi_prefixes_;

  MappedFile id_index_file_;
  std::vector<std::string> syllabary_;                           // a syllable's id is its place
  std::unordered_map<std::string_view, uint32_t> syllable_ids_;  // views of a mapped file
  IdEntries id_entries_;  // in the index file, or in these two without one
  std::string built_offsets_;
  std::string built_records_;

  std::shared_ptr<const ExtensionLexicon> extension_;  // only by atomic load and store
  std::atomic<uint64_t> extension_generation_{0};
};

}  // namespace mivora
