#pragma once

// What plugins think of candidates, remembered for as long as the same plugin is chosen.

#include <mutex>
#include <string>
#include <unordered_map>

#include "service/plugin_access.h"
#include "service/plugins/host.h"

namespace mivora::plugin {

class HostRanking final : public RankingClient {
 public:
  // The host outlives this.
  HostRanking(Host& host, Capability capability) : host_(host), capability_(capability) {}

  bool active() const override;
  bool generates() const override { return host_.generates(capability_); }
  std::optional<PluginRankAnswer> cached(const PluginRankQuery& query) const override;
  // True for a useful answer. An answer without use is remembered, a failure isn't.
  bool ask(const PluginRankQuery& query) override;
  void follow(const Config::PluginsConfig& plugins) override;

 private:
  std::string identity() const;

  Host& host_;
  const Capability capability_;
  mutable std::mutex mutex_;  // guards the rest; never held while the host is asked
  std::optional<std::string> followed_;
  std::unordered_map<std::string, PluginRankAnswer> answers_;
};

// The plugin's words, or nothing while it doesn't run: then it is started. Waits.
std::optional<std::vector<std::string>> next_words_from_plugin(Host& host,
                                                               const std::string& context,
                                                               const std::string& language,
                                                               size_t count,
                                                               double min_probability);

}  // namespace mivora::plugin
