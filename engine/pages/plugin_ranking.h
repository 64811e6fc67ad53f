#pragma once

// How the engine asks ranking and composing plugins. A key never waits for one:
// the engine looks for a cached answer, or leaves its query behind to be asked in
// the background.

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/candidates/candidate.h"

namespace mivora {

struct PluginRankCandidate {
  std::string text;
  bool sentence = false;
};

// Made once, then shared and never changed.
struct PluginRankQuery {
  std::string scheme;  // "pinyin", "wubi", "english" or empty
  std::string input;
  std::string pinyin;
  std::string context;
  std::vector<PluginRankCandidate> candidates;
};

struct PluginSentence {
  std::string text;
  double score = 0;
};

struct PluginRankAnswer {
  std::vector<std::optional<double>> scores;  // in the order of the query's candidates
  std::vector<PluginSentence> sentences;
};

namespace plugin {

// One for each capability, owned by the session manager.
class Ranking {
 public:
  virtual ~Ranking() = default;
  virtual bool active() const = 0;
  virtual bool generates() const = 0;  // proposes sentences of its own
  virtual std::optional<PluginRankAnswer> cached(const PluginRankQuery& query) const = 0;
};

}  // namespace plugin

// What a session's engine remembers of one plugin for the current page.
struct PluginPageMemory {
  std::shared_ptr<const PluginRankQuery> pending_query;  // no answer in the cache yet
  std::string pending_key;                               // and its composition
  std::string applied_key;                               // whose first page carries an answer
  std::vector<std::string> applied_texts;                // in the plugin's order
  std::vector<CandidateEntry> applied_entries;           // sentences that it added

  void forget_query() {
    pending_query.reset();
    pending_key.clear();
  }
  void forget_answer() {
    applied_key.clear();
    applied_texts.clear();
    applied_entries.clear();
  }
};

}  // namespace mivora
