// Which sessions plugins may see, and the questions that sessions have for them.

#include "service/plugin_access.h"

#include <utility>

#include "service/session_entry.h"
#include "service/session_manager.h"
#include "service/session_worker.h"

namespace mivora {

void SessionManager::set_plugin_rankings(std::unique_ptr<plugin::RankingClient> rank,
                                         std::unique_ptr<plugin::RankingClient> compose) {
  rank_ranking_ = std::move(rank);
  compose_ranking_ = std::move(compose);
}

bool SessionManager::external_provider_allowed(const SessionEntry& entry) {
  return entry.plugins_allowed && entry.context_known && !entry.private_input &&
         entry.can(kClientBackgroundResults);
}

void SessionManager::update_plugin_access(SessionEntry& entry) {
  const bool allowed = external_provider_allowed(entry);
  entry.engine.plugins().rank_plugin = allowed ? rank_ranking_.get() : nullptr;
  entry.engine.plugins().compose_plugin = allowed ? compose_ranking_.get() : nullptr;
}

void SessionManager::forget_plugin_jobs(uint32_t session, SessionEntry& entry) {
  ++entry.next_words_generation;
  std::lock_guard lock(background_mutex_);
  if (rank_worker_) rank_worker_->cancel(session);
  if (compose_worker_) compose_worker_->cancel(session);
}

bool SessionManager::set_plugins_allowed(uint32_t session, bool allowed) {
  const LockedSession entry(lookup_session(session));
  if (!entry) return false;
  entry->plugins_allowed = allowed;
  update_plugin_access(*entry);
  if (!allowed) forget_plugin_jobs(session, *entry);
  return true;
}

bool SessionManager::voice_plugin_allowed(uint32_t session) {
  const LockedSession entry(lookup_session(session));
  return entry && entry->plugins_allowed && entry->context_known && !entry->private_input;
}

ProviderInfo SessionManager::provider_info(ModelScenario scenario) const {
  const std::shared_ptr<const EngineRuntimeState> runtime = resources_.snapshot().runtime;
  return runtime ? configured_provider(scenario, runtime->config) : builtin_provider_info(scenario);
}

bool SessionManager::schedule_plugin_rank(uint32_t session, SessionEntry& entry) {
  PluginPageMemory& rank = entry.engine.plugins().rank_page_memory;
  PluginPageMemory& compose = entry.engine.plugins().compose_page_memory;
  const std::chrono::milliseconds delay(entry.config().vexa.continuation_delay_ms);
  bool submitted = false;
  std::lock_guard lock(background_mutex_);
  const auto schedule = [&](PluginPageMemory& memory, SessionWorker* worker,
                            plugin::RankingClient* ranking) {
    std::shared_ptr<const PluginRankQuery> query = std::exchange(memory.pending_query, nullptr);
    std::string key = std::exchange(memory.pending_key, {});
    if (!worker) return;
    if (!query) return worker->cancel(session, entry.engine.continuation_key());
    submitted = true;
    worker->submit(
        session, key,
        [this, session, ranking, query = std::move(query),
         key](const SessionWorker::Cancelled& cancelled) {
          if (ranking->ask(*query) && !cancelled()) continuation_done(session, key);
        },
        delay);
  };
  schedule(rank, rank_worker_.get(), rank_ranking_.get());
  schedule(compose, compose_worker_.get(), compose_ranking_.get());
  return submitted;
}

void SessionManager::plugins_reconfigured() {
  const bool any = (rank_ranking_ && rank_ranking_->active()) ||
                   (compose_ranking_ && compose_ranking_->active());
  if (!any) return;
  for (const auto& [session, shared] : all_sessions()) {
    const Notifier notify = notifier_for(session);
    if (!notify) continue;
    {
      const LockedSession entry(shared);
      if (!entry || !entry->composing() || !external_provider_allowed(*entry)) continue;
      entry->continuation_text = entry->engine.continuation_key();
      entry->rank_refreshes = 0;
    }
    notify();
  }
}

}  // namespace mivora
