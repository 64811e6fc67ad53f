#include "engine/composition/composition_presentation.h"

#include <algorithm>
#include <string_view>

#include "engine/candidates/text_limit.h"
#include "engine/spelling/fuzzy_pinyin.h"
#include "engine/spelling/pinyin_resource_set.h"
#include "platform/ascii.h"

namespace mivora {
namespace {

using kolva::platform::is_ascii_capital;

// Where the syllables of one reading end.
std::vector<size_t> syllable_ends(const SegmentedPath& path) {
  std::vector<size_t> ends;
  size_t end = 0;
  for (const uint16_t span : path.spans) ends.push_back(end += span);
  return ends;
}

bool covers(const SegmentedPath& path, size_t size) {
  size_t covered = 0;
  for (const uint16_t span : path.spans) covered += span;
  return covered == size;
}

bool is_exact(const SegmentedPath& path) {
  return std::all_of(path.kinds.begin(), path.kinds.end(),
                     [](uint8_t kind) { return kind <= kFuzzySpelling; });
}

bool begins_with(const SegmentedPath& path, const std::vector<std::string>& syllables) {
  return syllables.size() <= path.syllables.size() &&
         std::equal(syllables.begin(), syllables.end(), path.syllables.begin());
}

class SyllableStarts {
 public:
  SyllableStarts(const std::string& input, const PresentationOptions& options)
      : input_(input), options_(options) {}

  // `focus` moves to the end of the input when no syllable ends there.
  std::vector<size_t> find(size_t* focus) const {
    if (!options_.show_syllables) return {};
    if (options_.boundaries && !options_.boundaries->empty()) return given();
    if (!options_.resources) return {};
    if (std::any_of(input_.begin(), input_.end(), is_ascii_capital)) return between_capitals();
    return of_reading(focus);
  }

 private:
  std::vector<size_t> given() const {
    std::vector<size_t> starts;
    for (const size_t start : *options_.boundaries) {
      if (start > 0 && start < input_.size()) add_start(start, &starts);
    }
    std::sort(starts.begin(), starts.end());
    starts.erase(std::unique(starts.begin(), starts.end()), starts.end());
    return starts;
  }

  std::vector<SegmentedPath> readings(std::string_view text) const {
    const SyllabifierOptions how{.fuzzy = options_.fuzzy,
                                 .fuzzy_groups = options_.fuzzy_rules,
                                 .complete_tail = options_.shuangpin,
                                 .with_details = true};
    return options_.resources->segment(text, nullptr, how).paths;
  }

  // Each capital stands alone.
  std::vector<size_t> between_capitals() const {
    std::vector<size_t> starts;
    for (size_t begin = 0; begin < input_.size();) {
      size_t end = begin + 1;
      if (!is_ascii_capital(input_[begin])) {
        while (end < input_.size() && !is_ascii_capital(input_[end])) ++end;
        const std::vector<SegmentedPath> paths =
            readings(std::string_view(input_).substr(begin, end - begin));
        const auto path = std::find_if(paths.begin(), paths.end(),
                                       [&](const auto& p) { return covers(p, end - begin); });
        if (path != paths.end()) {
          const std::vector<size_t> ends = syllable_ends(*path);
          for (size_t i = 0; i + 1 < ends.size(); ++i) add_start(begin + ends[i], &starts);
        }
      }
      if (end < input_.size()) add_start(end, &starts);
      begin = end;
    }
    return starts;
  }

  std::vector<size_t> of_reading(size_t* focus) const {
    const std::vector<SegmentedPath> paths = readings(input_);
    const std::vector<std::string> preferred = split_syllables(options_.preferred_syllables);
    const auto first = [&](auto fits) -> const SegmentedPath* {
      const auto path = std::find_if(paths.begin(), paths.end(), fits);
      return path == paths.end() ? nullptr : &*path;
    };
    const auto whole = [&](const SegmentedPath& path) { return covers(path, input_.size()); };
    const auto ends_at_focus = [&](const SegmentedPath& path) {
      const std::vector<size_t> ends = syllable_ends(path);
      return std::find(ends.begin(), ends.end(), *focus) != ends.end();
    };

    const SegmentedPath* chosen = first([&](const SegmentedPath& path) {
      return whole(path) && is_exact(path) && begins_with(path, preferred) && ends_at_focus(path);
    });
    if (!chosen) chosen = first(ends_at_focus);
    if (!chosen && *focus < input_.size()) {
      chosen = first([&](const SegmentedPath& path) { return whole(path) && is_exact(path); });
      if (!chosen) chosen = first(whole);
      *focus = input_.size();
    }
    std::vector<size_t> starts;
    if (!chosen) return starts;
    const std::vector<size_t> ends = syllable_ends(*chosen);
    for (size_t i = 0; i + 1 < ends.size(); ++i) add_start(ends[i], &starts);
    return starts;
  }

  // None where the user typed the separator.
  void add_start(size_t start, std::vector<size_t>* starts) const {
    if (input_[start - 1] != '\'') starts->push_back(start);
  }

  const std::string& input_;
  const PresentationOptions& options_;
};

}  // namespace

bool CompositionPresentation::fits_transport() const {
  return text.size() <= kMaxCandidateText && display_text.size() <= kMaxCandidateText &&
         cursor <= text.size() && converted_length <= text.size() &&
         display_cursor <= display_text.size() && display_converted_length <= display_text.size() &&
         focus_start <= focus_end && focus_end <= display_text.size() &&
         aux_bytes <= text.size() - converted_length && corrected_start <= corrected_end &&
         corrected_end <= display_text.size();
}

CompositionPresentation derive_composition_presentation(const CompositionState& state,
                                                        const PresentationOptions& options) {
  const std::string& input = state.input;
  CompositionPresentation shown;
  const std::string converted = state.converted_text({options.spacing_enabled, {}});
  shown.text = converted + input;
  shown.converted_length = shown.display_converted_length = converted.size();
  shown.cursor = converted.size() + state.cursor;

  size_t end = input.size();
  if (!state.aux_active && options.typed_aux_bytes < end) end -= options.typed_aux_bytes;
  size_t focus = std::min(end, options.focus_length);
  std::vector<size_t> starts = SyllableStarts(input, options).find(&focus);
  starts.erase(std::lower_bound(starts.begin(), starts.end(), end), starts.end());

  // Separators in front of the gap at a position, and in front of the byte there.
  const auto before_gap = [&](size_t position) {
    return std::lower_bound(starts.begin(), starts.end(), position) - starts.begin();
  };
  const auto before_byte = [&](size_t position) {
    return std::upper_bound(starts.begin(), starts.end(), position) - starts.begin();
  };

  shown.display_text = converted;
  size_t copied = 0;
  for (const size_t start : starts) {
    shown.display_text.append(input, copied, start - copied) += '\'';
    copied = start;
  }
  shown.display_text.append(input, copied);
  shown.display_cursor = shown.cursor + before_gap(state.cursor);
  shown.focus_start = converted.size();
  shown.focus_end = converted.size() + focus + before_gap(focus);

  if (options.corrected_positions && !options.corrected_positions->empty() &&
      options.corrected_positions->back() < end) {
    const size_t first = options.corrected_positions->front();
    const size_t last = options.corrected_positions->back();
    shown.corrected_start = converted.size() + first + before_byte(first);
    shown.corrected_end = converted.size() + last + before_byte(last) + 1;
  }

  const std::string aux = state.aux_suffix();
  if (aux.empty()) {
    shown.aux_bytes = input.size() - end;
    return shown;
  }
  if (shown.display_text.size() + aux.size() > kMaxCandidateText) {
    shown.display_text = shown.text;
    shown.focus_end = converted.size() + focus;
    shown.corrected_start = shown.corrected_end = 0;
  }
  shown.text += aux;
  shown.display_text += aux;
  shown.aux_bytes = aux.size();
  shown.cursor = shown.text.size();
  shown.display_cursor = shown.display_text.size();
  return shown;
}

CompositionPresentation derive_composition_presentation(const CompositionState& state) {
  PresentationOptions options;
  options.focus_length = state.input.size();
  return derive_composition_presentation(state, options);
}

}  // namespace mivora
