#include "engine/translate/path_filters.h"

#include <algorithm>
#include <numeric>
#include <span>
#include <unordered_map>

#include "engine/dict/dict.h"
#include "engine/dict/reading.h"

namespace mivora::pinyin_internal {

namespace {

constexpr char kSeparator = '\'';
constexpr size_t kLongestLetterWord = 12;  // syllables of a word such as t:xu

size_t consumed_bytes(const SegmentedPath& path) {
  return std::accumulate(path.spans.begin(), path.spans.end(), size_t{0});
}

}  // namespace

bool spelled_exactly(std::string_view typed, std::string_view syllable) {
  if (typed.size() != syllable.size()) return false;
  for (size_t i = 0; i < typed.size(); ++i) {
    if (typed[i] == syllable[i] || (typed[i] == 'v' && syllable[i] == 'u')) continue;
    const bool u_for_v = typed[i] == 'u' && syllable[i] == 'v' && i > 0 &&
                         (typed[i - 1] == 'l' || typed[i - 1] == 'n');
    if (!u_for_v) return false;
  }
  return true;
}

bool path_consumes_entire_input(const std::string& input, const SegmentedPath& path) {
  const size_t count = path.syllables.size();
  return count != 0 && path.kinds.size() == count && path.spans.size() == count &&
         std::find(path.spans.begin(), path.spans.end(), 0) == path.spans.end() &&
         consumed_bytes(path) == input.size();
}

bool path_has_letter_unit(const SegmentedPath& path) {
  return std::any_of(path.syllables.begin(), path.syllables.end(), is_letter_unit);
}

bool is_normal_composition_path(const std::string& input, const SegmentedPath& path) {
  if (path.syllables.size() < 2 || !path_consumes_entire_input(input, path)) return false;
  std::string_view rest = input;
  for (size_t i = 0; i < path.syllables.size(); ++i) {
    const std::string_view typed = rest.substr(0, path.spans[i]);
    rest.remove_prefix(typed.size());
    if (path.kinds[i] == kFuzzySpelling) continue;
    const size_t length = path.syllables[i].size();
    if (path.kinds[i] != kExactSpelling || typed.size() < length ||
        !spelled_exactly(typed.substr(0, length), path.syllables[i]) ||
        typed.find_first_not_of(kSeparator, length) != std::string_view::npos) {
      return false;
    }
  }
  return true;
}

bool is_complete_normal_path(const std::string& input, const SegmentedPath& path) {
  return path.syllables.size() >= 2 && path_consumes_entire_input(input, path) &&
         std::all_of(path.kinds.begin(), path.kinds.end(),
                     [](uint8_t kind) { return kind == kExactSpelling; });
}

bool is_repeated_short_code_path(const std::string& input, const SegmentedPath& path) {
  const size_t count = path.syllables.size();
  if (count < 2 || !path_consumes_entire_input(input, path)) return false;
  size_t run = 0;
  size_t position = 0;
  for (; run < count && path.kinds[run] == kExactSpelling; ++run) {
    const std::string& syllable = path.syllables[run];
    if (path.spans[run] != syllable.size()) return false;
    if (input.compare(position, syllable.size(), syllable) != 0) return false;
    position += syllable.size();
  }
  if (count - run < 2) return false;
  for (size_t i = run; i < count; ++i) {
    if (path.kinds[i] != kPartialSpelling || path.spans[i] != 1 ||
        path.syllables[i] != path.syllables[run] || input[position + i - run] != input[position]) {
      return false;
    }
  }
  return true;
}

bool respects_separators(const std::string& input, const std::string& reading) {
  if (reading.empty() || input.find(kSeparator) == std::string::npos) return true;
  std::vector<bool> reached(input.size() + 1);
  reached[0] = true;
  size_t from = 0;
  while (from <= reading.size()) {
    const size_t colon = std::min(reading.find(':', from), reading.size());
    const std::string_view syllable = std::string_view(reading).substr(from, colon - from);
    from = colon + 1;
    std::vector<bool> next(input.size() + 1);
    for (size_t start = 0; start < input.size(); ++start) {
      if (!reached[start] || input[start] == kSeparator) continue;
      const std::string_view typed = std::string_view(input).substr(start);
      const auto takes = [&](size_t length) {
        size_t end = start + length;
        while (end < input.size() && input[end] == kSeparator) ++end;
        next[end] = true;
      };
      if (!syllable.empty() && typed[0] == syllable[0]) takes(1);
      if (syllable.size() > 2 && syllable[1] == 'h' && typed.starts_with(syllable.substr(0, 2))) {
        takes(2);
      }
      if (syllable == "er" && typed[0] == 'r') takes(1);
      if (spelled_exactly(typed.substr(0, syllable.size()), syllable)) takes(syllable.size());
    }
    reached = std::move(next);
  }
  return reached[input.size()];
}

void keep_separator_matches(const std::string& input, std::vector<Candidate>* candidates) {
  if (input.find(kSeparator) == std::string::npos) return;
  std::erase_if(*candidates, [&input](const Candidate& candidate) {
    return !respects_separators(input, candidate.syllables);
  });
}

namespace {

// The words that the dictionary has for stretches of syllables. Paths share most of
// their stretches, so each is looked up once.
class KnownWords {
 public:
  explicit KnownWords(const Dict& dict) : dict_(dict) {}

  struct Stretch {
    bool begins_word = false;
    bool is_word = false;
    uint32_t number = 0;
  };

  // Of the stretch `before`, which ends where this one's last syllable starts.
  Stretch extend(const Stretch& before, std::span<const uint32_t> ids) {
    const uint64_t key = uint64_t{before.number} << 32 | ids.back();
    const auto [known, added] = stretches_.try_emplace(key);
    if (added && ids.back() != Dict::kUnknownSyllable && dict_.has_prefix(ids)) {
      known->second = {true, !dict_.lookup_by_ids(ids, 1, nullptr, nullptr, true).empty(),
                       static_cast<uint32_t>(stretches_.size())};
    }
    return known->second;
  }

 private:
  const Dict& dict_;
  std::unordered_map<uint64_t, Stretch> stretches_;
};

}  // namespace

void keep_letter_word_readings(const Dict& dict, std::vector<SegmentedPath>* paths) {
  if (std::none_of(paths->begin(), paths->end(), path_has_letter_unit)) return;

  KnownWords words(dict);
  std::vector<uint32_t> ids;
  std::vector<bool> open;  // letter units that no word has explained yet
  const auto letters_belong_to_words = [&](const SegmentedPath& path) {
    const size_t count = path.syllables.size();
    ids.clear();
    open.clear();
    for (const std::string& syllable : path.syllables) {
      ids.push_back(dict.syllable_to_id(syllable));
      open.push_back(is_letter_unit(syllable));
      if (open.back() && ids.back() == Dict::kUnknownSyllable) return false;
    }
    for (size_t begin = 0; begin < count; ++begin) {
      KnownWords::Stretch stretch;
      bool any_open = false;
      for (size_t end = begin + 1; end <= std::min(count, begin + kLongestLetterWord); ++end) {
        any_open = any_open || open[end - 1];
        stretch = words.extend(stretch, std::span(ids).subspan(begin, end - begin));
        if (!stretch.begins_word) break;
        if (!any_open || !stretch.is_word) continue;
        std::fill(open.begin() + static_cast<ptrdiff_t>(begin),
                  open.begin() + static_cast<ptrdiff_t>(end), false);
        any_open = false;
      }
    }
    return std::find(open.begin(), open.end(), true) == open.end();
  };

  size_t furthest = 0;
  std::erase_if(*paths, [&](const SegmentedPath& path) {
    if (!path_has_letter_unit(path)) return false;
    if (!letters_belong_to_words(path)) return true;
    furthest = std::max(furthest, consumed_bytes(path));
    return false;
  });
  std::erase_if(*paths,
                [furthest](const SegmentedPath& path) { return consumed_bytes(path) < furthest; });
}

}  // namespace mivora::pinyin_internal
