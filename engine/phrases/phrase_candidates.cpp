#include "engine/phrases/phrase_candidates.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "engine/config/config.h"
#include "engine/phrases/custom_phrases.h"
#include "engine/phrases/time_phrases.h"
#include "platform/system_facts.h"

namespace mivora {
namespace {

constexpr size_t kMostPhrases = 99;    // of one code; a page has nine places for them
constexpr size_t kLongestShown = 252;  // bytes, without the dots behind them

// The first line, or as much of it as a candidate can show.
std::string shown_beginning(const std::string& text) {
  size_t end = std::min(text.find('\n'), text.size());
  if (end > kLongestShown) {
    end = kLongestShown;
    while (end > 0 && (text[end] & 0xC0) == 0x80) --end;
  }
  return end == text.size() ? text : text.substr(0, end) + "…";
}

// What is shown of a phrase is its beginning; all of it is committed.
SlotRequest phrase_request(const std::string& code, size_t input_length, const std::string& text,
                           int32_t position, PlacementPriority priority) {
  Candidate candidate;
  candidate.source = CandidateSource::other;
  candidate.code = candidate.input_code = code;
  candidate.text = shown_beginning(text);

  SlotRequest request{.position = position, .priority = priority};
  request.entry = make_text_candidate_entry(std::move(candidate), input_length);
  std::string& committed = request.entry.text_action()->text;
  committed.clear();
  for (const char c : text) {
    if (c == '\n') committed += '\r';
    committed += c;
  }
  return request;
}

bool builtin_time_enabled(BuiltinTime kind, const Config& settings) {
  switch (kind) {
    case BuiltinTime::date:
      return settings.builtin_date;
    case BuiltinTime::time:
      return settings.builtin_time;
    case BuiltinTime::weekday:
      return settings.builtin_week;
    case BuiltinTime::none:
      break;
  }
  return false;
}

}  // namespace

PhraseCandidates::PhraseCandidates()
    : clock_([] {
        return kolva::platform::local_time(
            static_cast<int64_t>(kolva::platform::unix_time_ns() / 1'000'000'000));
      }) {}

const std::tm& PhraseCandidates::time(const std::string& input, uint64_t revision) {
  if (input != input_ || revision != revision_) {
    time_ = clock_();
    input_ = input;
    revision_ = revision;
  }
  return time_;
}

std::vector<SlotRequest> PhraseCandidates::requests(const std::string& input, uint64_t revision,
                                                    const Config& settings, bool builtin_allowed) {
  std::vector<SlotRequest> requests;
  std::string code = input;
  std::erase(code, '\'');
  if (!settings.phrases_enable || !is_valid_custom_phrase_code(code)) return requests;

  const std::shared_ptr<const CustomPhraseTable> table = CustomPhraseTable::shared();
  const std::vector<CustomPhrase>* own = table ? table->lookup(code) : nullptr;
  if (own && !own->empty()) {
    const std::tm& now = time(input, revision);
    for (const CustomPhrase& phrase : *own) {
      if (requests.size() == kMostPhrases) break;
      requests.push_back(phrase_request(code, input.size(), expand_custom_phrase(phrase.text, now),
                                        phrase.position, PlacementPriority::custom_phrase));
    }
    return requests;
  }
  const BuiltinTime kind = builtin_allowed ? builtin_time_for(code) : BuiltinTime::none;
  if (!builtin_time_enabled(kind, settings)) return requests;
  int32_t position = 2;
  for (const std::string& text : builtin_time_phrases(kind, time(input, revision))) {
    requests.push_back(
        phrase_request(code, input.size(), text, position++, PlacementPriority::builtin_phrase));
  }
  return requests;
}

std::vector<SymbolCategory> PhraseCandidates::time_categories(const std::string& input,
                                                              uint64_t revision) {
  const std::tm& now = time(input, revision);
  return {{"rq", "日期", builtin_time_phrases(BuiltinTime::date, now)},
          {"sj", "时间", builtin_time_phrases(BuiltinTime::time, now)},
          {"xq", "星期", builtin_time_phrases(BuiltinTime::weekday, now)}};
}

}  // namespace mivora
