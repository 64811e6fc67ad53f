#include "engine/pages/long_pinyin_order.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <string_view>
#include <tuple>
#include <unordered_set>
#include <utility>

#include "engine/candidates/candidate_list.h"  // is_follower
#include "engine/pages/page_entries.h"
#include "engine/translate/page_cutting.h"  // covers_input
#include "formats/visible_text.h"           // utf8_length
#include "platform/characters.h"

namespace mivora {
namespace {

using pinyin_internal::covers_input;

constexpr size_t kLeadingWholes = 3;

bool from_pinyin(const CandidateEntry& entry) {
  return entry.candidate.source == CandidateSource::pinyin;
}

bool same_choice(const CandidateEntry& a, const CandidateEntry& b) {
  return a.candidate.text == b.candidate.text && same_selection_action(a.action, b.action);
}

bool contains(const std::vector<CandidateEntry>& entries, const CandidateEntry& wanted) {
  return std::any_of(entries.begin(), entries.end(),
                     [&](const CandidateEntry& entry) { return same_choice(entry, wanted); });
}

size_t consumed(const CandidateEntry& entry, size_t input_length) {
  const TextSelectionAction* action = entry.text_action();
  return action ? action->consumed : input_length;
}

// One arrangement behind a sentence, step by step.
class LaterPages {
 public:
  explicit LaterPages(const LaterPagesInput& in) : in_(in) {
    if (in.first_page) {
      const auto shown = std::clamp<ptrdiff_t>(in.shown, 0, std::ssize(*in.first_page));
      shown_.assign(in.first_page->begin(), in.first_page->begin() + shown);
    }
  }

  std::vector<CandidateEntry> arrange(std::vector<CandidateEntry> pool) {
    add_first_page_rest(pool);
    const bool page_had_rest = rest_count_ > 0;
    split(std::move(pool));
    const CandidateEntry* sentence = first_sentence();
    std::optional<CandidateEntry> prefix = take_sentence_prefix(sentence);
    sort_parts(sentence);

    const int page = std::max(in_.page_size, 1);
    const size_t room = static_cast<size_t>(page) - (prefix ? 1 : 0);
    const size_t few = static_cast<size_t>(later_pages_min_first_chars(page));
    const size_t most_words = room > few ? room - few : 0;
    const size_t chars = std::min(room - std::min(most_words, words_.size()), chars_.size());
    const size_t words = std::min(room - chars, words_.size());
    if (prefix) out_.push_back(std::move(*prefix));
    if (page_had_rest) {
      take(chars, chars_);
      take(words, words_);
    } else {
      take(words, words_);
      take(chars, chars_);
    }
    std::vector<CandidateEntry> late = add_leading_wholes();
    take(words_.size(), words_);
    take(chars_.size(), chars_);
    take(late.size(), late);
    insert_pinned();
    return std::move(out_);
  }

 private:
  struct Pinned {
    size_t index = 0;  // in the pool
    CandidateEntry entry;
    std::string lead;  // the word that a follower belongs to
  };

  // A word may end at the caret, not behind it.
  bool admissible(const CandidateEntry& entry) const {
    const bool crosses_caret =
        !covers_input(entry, in_.input_length) && consumed(entry, in_.input_length) > in_.caret;
    return !crosses_caret && !contains(shown_, entry) && !contains(out_, entry);
  }

  static void take(size_t count, std::vector<CandidateEntry>& from,
                   std::vector<CandidateEntry>& to) {
    const auto end = from.begin() + static_cast<ptrdiff_t>(count);
    std::move(from.begin(), end, std::back_inserter(to));
    from.erase(from.begin(), end);
  }
  void take(size_t count, std::vector<CandidateEntry>& from) { take(count, from, out_); }

  void add_first_page_rest(const std::vector<CandidateEntry>& pool) {
    if (in_.first_page) {
      for (size_t i = shown_.size(); i < in_.first_page->size(); ++i) {
        const CandidateEntry& entry = (*in_.first_page)[i];
        if (admissible(entry)) out_.push_back(entry);
      }
    }
    rest_count_ = out_.size();
    if (!in_.first_page_extras) return;
    for (const CandidateEntry& entry : *in_.first_page_extras) {
      if (is_rare_entry(entry) && !covers_input(entry, in_.input_length)) continue;
      if (admissible(entry) && !contains(pool, entry)) out_.push_back(entry);
    }
  }

  void split(std::vector<CandidateEntry> pool) {
    std::string lead;
    for (size_t i = 0; i < pool.size(); ++i) {
      CandidateEntry& entry = pool[i];
      const bool follower = is_follower(entry);
      if (!follower) lead = entry.candidate.text;
      if (!admissible(entry)) continue;
      if (!from_pinyin(entry)) {
        pinned_.push_back({i, std::move(entry), follower ? lead : std::string()});
      } else if (covers_input(entry, in_.input_length) || entry.candidate.kind == kSentence) {
        wholes_.push_back(std::move(entry));
      } else {
        const bool one = utf8_length(entry.candidate.text) < 2;
        (one ? chars_ : words_).push_back(std::move(entry));
      }
    }
  }

  const CandidateEntry* first_sentence() const {
    if (!in_.first_page) return nullptr;
    const auto found =
        std::find_if(in_.first_page->begin(), in_.first_page->end(), [&](const auto& entry) {
          return from_pinyin(entry) && entry.candidate.kind == kSentence &&
                 covers_input(entry, in_.input_length);
        });
    return found == in_.first_page->end() ? nullptr : &*found;
  }

  // The dictionary's own entry is better than one made from the sentence.
  std::optional<CandidateEntry> take_sentence_prefix(const CandidateEntry* sentence) {
    if (!sentence || !in_.sentence_prefix) return std::nullopt;
    std::optional<CandidateEntry> prefix = in_.sentence_prefix(*sentence);
    if (!prefix) return std::nullopt;
    const size_t length = consumed(*prefix, in_.input_length);
    if (length == 0 || length >= in_.input_length || !admissible(*prefix)) return std::nullopt;
    const auto word = std::find_if(words_.begin(), words_.end(), [&](const CandidateEntry& entry) {
      return entry.candidate.text == prefix->candidate.text &&
             consumed(entry, in_.input_length) == length;
    });
    if (word != words_.end()) {
      prefix = std::move(*word);
      words_.erase(word);
    }
    return prefix;
  }

  // Long words first; characters that read as the sentence begins, then those for more
  // of the input.
  void sort_parts(const CandidateEntry* sentence) {
    sort_by(words_, [](const CandidateEntry& entry) {
      return -static_cast<int64_t>(utf8_length(entry.candidate.text));
    });

    size_t preferred = 0;
    if (sentence) {
      const std::string_view text = sentence->candidate.text;
      size_t end = 0;
      if (!text.empty()) utf8_code_point_at(text, &end);
      const auto first = std::find_if(
          chars_.begin(), chars_.end(),
          [&](const CandidateEntry& entry) { return entry.candidate.text == text.substr(0, end); });
      if (first != chars_.end()) preferred = consumed(*first, in_.input_length);
    }
    sort_by(chars_, [&](const CandidateEntry& entry) {
      const size_t length = consumed(entry, in_.input_length);
      const size_t left = in_.input_length - length + 1;
      return std::tuple(preferred != 0 && length == preferred ? size_t{0} : left,
                        in_.exact_reading && !in_.exact_reading(entry), !entry.candidate.pinned,
                        !entry.candidate.learned, -static_cast<int64_t>(entry.candidate.score));
    });
  }

  // Stable; asks for each key once.
  template <typename KeyOf>
  static void sort_by(std::vector<CandidateEntry>& entries, KeyOf key_of) {
    using Key = decltype(key_of(entries.front()));
    std::vector<std::pair<Key, size_t>> order;
    order.reserve(entries.size());
    for (const CandidateEntry& entry : entries) order.emplace_back(key_of(entry), order.size());
    std::sort(order.begin(), order.end());
    std::vector<CandidateEntry> sorted;
    sorted.reserve(entries.size());
    for (const auto& [key, index] : order) sorted.push_back(std::move(entries[index]));
    entries = std::move(sorted);
  }

  // Returns those that have to wait.
  std::vector<CandidateEntry> add_leading_wholes() {
    std::unordered_set<std::string> texts;
    for (const CandidateEntry& entry : shown_) texts.insert(entry.candidate.text);
    for (const CandidateEntry& entry : out_) {
      if (covers_input(entry, in_.input_length) || entry.candidate.kind == kSentence) {
        texts.insert(entry.candidate.text);
      }
    }
    std::erase_if(wholes_, [&](const CandidateEntry& entry) {
      return !texts.insert(entry.candidate.text).second;
    });
    take(std::min(kLeadingWholes, wholes_.size()), wholes_);
    return std::move(wholes_);
  }

  // Entries that are no words keep their place, followers the one behind their word.
  void insert_pinned() {
    for (Pinned& pinned : pinned_) {
      size_t place = pinned.index - std::min(pinned.index, shown_.size());
      if (!pinned.lead.empty()) {
        auto lead = std::find_if(out_.begin(), out_.end(), [&](const CandidateEntry& entry) {
          return !is_follower(entry) && entry.candidate.text == pinned.lead;
        });
        if (lead != out_.end()) {
          lead = std::find_if_not(lead + 1, out_.end(), is_follower);
          place = static_cast<size_t>(lead - out_.begin());
        }
      }
      place = std::min(place, out_.size());
      out_.insert(out_.begin() + static_cast<ptrdiff_t>(place), std::move(pinned.entry));
    }
  }

  const LaterPagesInput& in_;
  std::vector<CandidateEntry> shown_;
  std::vector<CandidateEntry> out_;
  size_t rest_count_ = 0;  // of out_: entries that the first page had no room for
  std::vector<Pinned> pinned_;
  std::vector<CandidateEntry> wholes_;
  std::vector<CandidateEntry> words_;
  std::vector<CandidateEntry> chars_;
};

}  // namespace

int later_pages_min_first_chars(int page_size) { return std::max((page_size - 1) / 2, 2); }

std::vector<CandidateEntry> arrange_later_pages(std::vector<CandidateEntry> pool,
                                                const LaterPagesInput& in) {
  return LaterPages(in).arrange(std::move(pool));
}

}  // namespace mivora
