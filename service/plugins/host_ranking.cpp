/*
 * Answers ranking queries from memory where it can, and otherwise asks the plugin host and waits.
 * Lookups in cached() and ask() use one key made from the host's epoch, the identity of the chosen
 * plugin and the whole query, so cached() finds what an earlier ask() stored for an equal query.
 * follow() takes that identity from the settings; before its first call the host's own identity is
 * used. next_words_from_plugin() stands apart and stores nothing.
 */
#include "service/plugins/host_ranking.h"

#include <algorithm>

#include "service/plugins/host_state.h"

namespace mivora::plugin {
namespace {

constexpr size_t kMostAnswers = 1024;

bool is_useful(const PluginRankAnswer& answer) {
  return !answer.scores.empty() || !answer.sentences.empty();
}

// Any change of the choice makes older answers unreachable.
std::string key_of(const PluginRankQuery& query, uint64_t epoch, const std::string& identity) {
  constexpr char kSeparator = '\x1F';
  std::string key = std::to_string(epoch);
  for (const std::string* part :
       {&identity, &query.scheme, &query.input, &query.pinyin, &query.context}) {
    key += kSeparator + *part;
  }
  for (const PluginRankCandidate& candidate : query.candidates) {
    // The byte before a candidate also carries its kind: 0x1F for a word, 0x1E for a sentence. The
    // same text with the other kind thus gets another key.
    key += static_cast<char>(kSeparator ^ (candidate.sentence ? 1 : 0));
    key += candidate.text;
  }
  return key;
}

}  // namespace

void HostRanking::follow(const Config::PluginsConfig& plugins) {
  const std::string id = chosen_in(plugins, capability_);
  std::lock_guard lock(mutex_);
  followed_ = id.empty() ? "" : id + "#" + std::to_string(plugins.generation);
}

std::string HostRanking::identity() const {
  {
    std::lock_guard lock(mutex_);
    // An empty string counts as followed too: it means that no plugin is chosen, and the host
    // isn't asked instead.
    if (followed_) return *followed_;
  }
  return host_.identity(capability_);
}

bool HostRanking::active() const {
  return host_.usable(capability_) && identity() == host_.identity(capability_);
}

std::optional<PluginRankAnswer> HostRanking::cached(const PluginRankQuery& query) const {
  const std::string key = key_of(query, host_.epoch(), identity());
  std::lock_guard lock(mutex_);
  const auto found = answers_.find(key);
  return found == answers_.end() ? std::nullopt : std::optional(found->second);
}

bool HostRanking::ask(const PluginRankQuery& query) {
  const uint64_t epoch = host_.epoch();
  const std::string key = key_of(query, epoch, identity());
  {
    std::lock_guard lock(mutex_);
    const auto found = answers_.find(key);
    // An answer remembered as useless ends here with false, so the plugin isn't asked the same
    // thing twice.
    if (found != answers_.end()) return is_useful(found->second);
  }
  if (!active()) return false;
  RankRequest request{query.scheme, query.input, query.pinyin, query.context, {}};
  for (const PluginRankCandidate& candidate : query.candidates) {
    request.candidates.push_back({candidate.text, candidate.sentence});
  }
  RankResult result = capability_ == Capability::compose
                          ? host_.compose_blocking(std::move(request))
                          : host_.rank_blocking(std::move(request));
  if (result.status != Status::ok && result.status != Status::empty) return false;
  PluginRankAnswer answer;
  answer.scores = std::move(result.scores);
  for (RankSentence& sentence : result.sentences) {
    answer.sentences.push_back({std::move(sentence.text), sentence.score});
  }
  // The epoch moved during the wait, so the key is out of date and the answer is dropped.
  if (host_.epoch() != epoch) return false;
  std::lock_guard lock(mutex_);
  // At 1024 entries the whole memory is emptied, and the new answer becomes its first entry.
  if (answers_.size() >= kMostAnswers) answers_.clear();
  return is_useful(answers_[key] = std::move(answer));
}

std::optional<std::vector<std::string>> next_words_from_plugin(Host& host,
                                                               const std::string& context,
                                                               const std::string& language,
                                                               size_t count,
                                                               double min_probability) {
  if (!host.ready(Capability::next)) {
    host.start(Capability::next);
    return std::nullopt;
  }
  NextResult result =
      host.next_blocking({language, context, static_cast<int>(count), min_probability});
  if (result.status != Status::ok) return std::nullopt;
  return std::move(result.words);
}

}  // namespace mivora::plugin
