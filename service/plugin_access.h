#pragma once

#include "engine/config/config.h"
#include "engine/pages/plugin_ranking.h"

namespace mivora::plugin {

// One use of a plugin, ranking or composing. The engine looks answers up; the
// session manager asks for them on a thread of its own.
class RankingClient : public Ranking {
 public:
  virtual bool ask(const PluginRankQuery& query) = 0;  // waits for the plugin, keeps the answer
  virtual void follow(const Config::PluginsConfig& plugins) = 0;  // the plugin chosen now
};

}  // namespace mivora::plugin
