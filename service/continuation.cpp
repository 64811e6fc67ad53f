// Results that come after the key: models and plugins work on in the background,
// and the client is told to ask for the candidates again.

#include <utility>

#include "service/session_entry.h"
#include "service/session_manager.h"
#include "service/session_worker.h"
#include "vexa/front/vexa_rerank.h"

namespace mivora {

// Only the first call has an effect: a second one finds continuation_worker_ set and keeps the old
// factory. The workers for ranking and composing exist only if their ranking is set, so whoever
// uses them has to allow for null.
void SessionManager::start_background_continuation(NotifierFactory factory) {
  std::lock_guard lock(background_mutex_);
  if (continuation_worker_) return;
  notifier_factory_ = std::move(factory);
  continuation_worker_ = std::make_unique<SessionWorker>();
  next_words_worker_ = std::make_unique<SessionWorker>();
  if (rank_ranking_) rank_worker_ = std::make_unique<SessionWorker>();
  if (compose_ranking_) compose_worker_ = std::make_unique<SessionWorker>();
  VexaRerank::instance().set_continuation_in_background(true);
}

// Also works when nothing was started, since each pointer is tested before use.
void SessionManager::stop_background_continuation() {
  std::unique_lock lock(background_mutex_);
  // Once the members are moved out, schedule_continuation finds no worker and submits nothing
  // more. The order matters below: index 3 is the continuation worker, whose presence shows that
  // the background mode was switched on.
  const std::unique_ptr<SessionWorker> workers[] = {
      std::move(rank_worker_), std::move(compose_worker_), std::move(next_words_worker_),
      std::move(continuation_worker_)};
  lock.unlock();  // a worker may be waiting for it
  if (workers[3]) VexaRerank::instance().set_continuation_in_background(false);
  for (const std::unique_ptr<SessionWorker>& worker : workers) {
    if (worker) worker->stop();
  }
}

// Copies the factory under the lock but calls it without, so the factory may take its time or come
// back here. Before a start the result is an empty Notifier.
SessionManager::Notifier SessionManager::notifier_for(uint32_t session) const {
  NotifierFactory factory;
  {
    std::lock_guard lock(background_mutex_);
    factory = notifier_factory_;
  }
  return factory ? factory(session) : Notifier();
}

void SessionManager::schedule_continuation(uint32_t session, SessionEntry& entry) {
  // Work and key leave the entry before the checks below, so a continuation that is turned down
  // doesn't stay behind for the next key.
  std::shared_ptr<const ContinuationWork> work = std::move(entry.engine.pages().continuation_work);
  std::string key = std::exchange(entry.engine.pages().continuation_key_text, {});
  if (!work || !entry.can(kClientBackgroundResults)) return;
  const std::chrono::milliseconds delay(entry.config().vexa.continuation_delay_ms);
  std::lock_guard lock(background_mutex_);
  if (!continuation_worker_) return;
  // The job takes its own hold of the work, the key and the runtime and never refers to `entry`,
  // because it runs after this call, when the session may be gone.
  continuation_worker_->submit(
      session, key,
      [this, session, key, work = std::move(work),
       runtime = entry.runtime](const SessionWorker::Cancelled& cancelled) {
        const bool found =
            VexaRerank::instance().compute_continuation(runtime->config, *work, cancelled);
        // Asked once more because a cancellation can arrive after the computation has ended.
        if (found && !cancelled()) continuation_done(session, key);
      },
      delay);
}

void SessionManager::continuation_done(uint32_t session, const std::string& key) {
  // Fetched before the session is locked, so background_mutex_ and the session's lock are not held
  // together here.
  const Notifier notify = notifier_for(session);
  if (!notify) return;
  {
    const LockedSession entry(lookup_session(session));
    // The session may have ended or moved on to another key since the work was scheduled; its
    // result is then dropped without a word to the client. The notifier is called only after the
    // session is unlocked.
    if (!entry || entry->engine.continuation_key() != key) return;
    entry->continuation_text = key;
  }
  notify();
}

}  // namespace mivora
