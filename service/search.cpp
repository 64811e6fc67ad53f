// Finding things by typing pinyin or wubi, outside any text field.

#include <algorithm>

#include "engine/input/engine.h"
#include "service/shared_resources.h"
#include "service/user_data.h"

namespace mivora {
namespace {

constexpr int kMostFound = 10;

// True when the engine can be used.
bool set_up(Engine& engine, const SharedResourceSnapshot& snapshot, InputMode mode) {
  if (!engine.initialize(snapshot.runtime)) return false;
  engine.set_pinyin_style(PinyinStyle::full);
  engine.switch_mode(mode);
  return true;
}

}  // namespace

// Of texts that begin alike only the shortest: it finds the others too.
CandidatePage UserData::search_candidates(const std::string& query, InputMode mode) {
  Engine engine;
  if (query.empty() || !set_up(engine, resources_.snapshot(), mode)) {
    return {};
  }
  CandidatePage found;
  found.page_size = kMostFound;
  std::vector<Candidate>& kept = found.candidates;
  for (Candidate& candidate : engine.translate_for_search(query, kMostFound).candidates) {
    const std::string& text = candidate.text;
    if (text.empty() || candidate.source == CandidateSource::other) continue;
    const bool known = std::any_of(kept.begin(), kept.end(), [&](const Candidate& other) {
      return text.starts_with(other.text);
    });
    if (known) continue;
    std::erase_if(kept, [&](const Candidate& other) { return other.text.starts_with(text); });
    kept.push_back(std::move(candidate));
  }
  found.extent.known_count = static_cast<int32_t>(kept.size());
  found.highlight = kept.empty() ? -1 : 0;
  return found;
}

bool UserData::record_search_result(const std::string& query, const std::string& text,
                                    InputMode mode) {
  Engine engine;
  return !query.empty() && !text.empty() && set_up(engine, resources_.snapshot(), mode) &&
         engine.record_search_result(query, text);
}

}  // namespace mivora
