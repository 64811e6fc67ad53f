/*
 * Translates pages of candidates on a thread of its own and caches the answers. `request` leaves
 * the newest page in `page_` and wakes the worker, which drops items that need no asking, sends
 * the rest to the local server or a plugin, and stores the result through `publish`; `cached` then
 * finds it. One mutex guards what the threads share, and it is released while a model or plugin
 * works. `end_thread` cancels, joins and only then clears the state.
 */
#include "service/translation/machine_translator.h"

#include <algorithm>
#include <utility>

#include "platform/files.h"
#include "service/plugins/host.h"
#include "service/translation/installed_translator.h"
#include "service/translation/plugin_translation.h"

namespace mivora {
namespace {

constexpr size_t kMostKept = 20'000;                    // translations, or items without an answer
constexpr std::chrono::milliseconds kPluginDelay(150);  // whoever types fast asks once
constexpr std::chrono::minutes kPluginRetry(10);        // of what a plugin could not translate

const std::vector<mt::Item> kProbe = {{"en", "你好", "zh"}};

// Tells a model from one that came in its place, under the same name too.
std::string identity(const std::string& path) {
  kolva::platform::FileInfo file;
  kolva::platform::get_file_info(path, &file);
  // A file put in the same place has another inode or another time, so the string differs although
  // the path does not.
  return path + ':' + std::to_string(file.inode) + ':' + std::to_string(file.mtime_ns);
}

}  // namespace

// The translator's thread.
class MachineTranslator::Worker {
 public:
  // Lives on the stack of its thread. Its own fields need no lock, since no other thread reads
  // them; `server_` alone is lent to the owner, for `cancel`.
  explicit Worker(MachineTranslator& owner) : owner_(owner), server_(owner.runtime_) {}
  void run();

 private:
  using Glosses = std::vector<std::pair<std::string, std::string>>;

  std::optional<Page> next_page();
  // The lock must be held.
  bool newer_work() const { return owner_.stopping_ || owner_.page_; }
  bool worth_asking(const Page& page, const mt::Item& item) const;

  void translate_here(const Page& page);
  bool load_model(const std::string& device);
  bool recent(Clock::time_point failure) const;
  void page_failed(const std::string& device);
  void translate_with_plugin(const Page& page);

  // Calls `keep` with the lock held and tells the glosses that it adds, unless the cache
  // belongs to somebody else by now.
  void publish(const Page& page, const std::function<void(Glosses*)>& keep) const;

  MachineTranslator& owner_;
  mt::LlamaServer server_;
  int32_t idle_seconds_ = 60;
  std::string model_;
  // What failed with this model; another one is tried at once.
  std::string last_failed_device_;
  int failed_pages_ = 0;                                           // in a row
  std::unordered_map<std::string, Clock::time_point> given_up_;    // devices
  std::unordered_map<std::string, Clock::time_point> unanswered_;  // single items
};

MachineTranslator& MachineTranslator::instance() {
  static MachineTranslator translator;
  return translator;
}

void MachineTranslator::set_callback(Callback callback) {
  std::lock_guard lock(shared_->mutex);
  // The old callback leaves in the parameter and is destroyed after the lock is released. A
  // `publish` that has already copied it may still call it.
  std::swap(callback_, callback);
}

void MachineTranslator::set_plugin_host(plugin::Host* host) {
  std::lock_guard lock(shared_->mutex);
  plugin_host_ = host;
}

std::string MachineTranslator::provider_key(const std::string& plugin) const {
  if (plugin.empty()) return {};
  // Plugin `p` at epoch 3 gives "plugin:p:3". A new epoch changes the key, and answers from before
  // it no longer match. The local model has the empty key.
  return "plugin:" + plugin + ":" + std::to_string(plugin_host_ ? plugin_host_->epoch() : 0);
}

bool MachineTranslator::cached(const std::string& target, const std::string& context,
                               const std::string& text, const mt::PosLabels& labels,
                               const std::string& plugin, std::string* gloss) {
  std::lock_guard lock(shared_->mutex);
  if (cache_.empty() || provider_key(plugin) != cache_provider_) return false;
  const auto found = cache_.find(mt::cache_key(target, context, text));
  if (found == cache_.end()) return false;
  const Cached& entry = found->second;
  if (entry.expires && Clock::now() >= *entry.expires) {
    // `worth_asking` looks for the key and not at the time, so it is this erasing that lets the
    // item be asked again.
    cache_.erase(found);
    return false;
  }
  *gloss = entry.translations.size() == 1
               ? mt::labelled_translation(entry.translations.front(), labels)
               : plugin::joined_gloss(entry.translations, labels);
  return true;
}

void MachineTranslator::request(std::vector<mt::Item> items, std::string context,
                                const Provider& provider, const mt::PosLabels& labels) {
  if (items.empty() || (provider.device.empty() && provider.plugin.empty())) return;
  std::lock_guard lock(shared_->mutex);
  // Also keeps a new thread from starting while `end_thread` waits for the old one.
  if (stopping_) return;
  std::string key = provider_key(provider.plugin);
  if (key != cache_provider_) {
    cache_.clear();
    cache_provider_ = key;
  }
  // A page that was still waiting is lost here; its items come back when they are requested again.
  page_ = {std::move(items), std::move(context), provider, std::move(key), labels};
  if (!worker_.joinable()) {
    worker_ = std::thread([this] { Worker(*this).run(); });
  }
  shared_->wake.notify_all();
}

void MachineTranslator::keep(const std::string& key, Cached found) {
  // Everything goes at once: with 20,000 entries one more is still added, and with 20,001 the
  // cache is emptied first.
  if (cache_.size() > kMostKept) cache_.clear();
  cache_.insert_or_assign(key, std::move(found));
}

void MachineTranslator::end_thread(bool permanent) {
  std::thread worker;
  {
    std::lock_guard lock(shared_->mutex);
    stopping_ = true;
    stopped_ |= permanent;
    // Breaks off a translation under way, which would hold up the join. The pointer is good under
    // the lock, because the worker clears it under the same lock before its server is destroyed.
    if (server_) server_->cancel();
    worker = std::move(worker_);
  }
  shared_->wake.notify_all();
  // Without the lock, which the worker needs to finish. A callback that came here would join its
  // own thread.
  if (worker.joinable()) worker.join();
  std::lock_guard lock(shared_->mutex);
  page_.reset();
  cache_.clear();
  cache_provider_.clear();
  // After `unload` this is false and the next request starts a new thread; after `stop` it stays
  // true.
  stopping_ = stopped_;
}

void MachineTranslator::Worker::run() {
  {
    std::lock_guard lock(owner_.shared_->mutex);
    owner_.server_ = &server_;
  }
  while (const std::optional<Page> page = next_page()) {
    if (page->items.empty()) continue;
    if (page->provider.plugin.empty()) {
      translate_here(*page);
    } else {
      // A plugin does the work now, so the local model need not stay loaded.
      server_.stop();
      translate_with_plugin(*page);
    }
  }
  server_.stop();
  std::lock_guard lock(owner_.shared_->mutex);
  owner_.server_ = nullptr;
}

// With the items that are still to be translated; nothing when the thread must end.
std::optional<MachineTranslator::Page> MachineTranslator::Worker::next_page() {
  Shared& shared = *owner_.shared_;
  const auto ready = [this] { return newer_work(); };
  std::unique_lock lock(shared.mutex);
  // With a server loaded, waits for the idle time first. The server is stopped without the lock,
  // so that `cached` is not held up; work that arrives meanwhile is seen by the wait below.
  if (!server_.device().empty() &&
      !shared.wake.wait_for(lock, std::chrono::seconds(idle_seconds_), ready)) {
    lock.unlock();
    server_.stop();
    lock.lock();
  }
  shared.wake.wait(lock, ready);
  if (owner_.stopping_) return std::nullopt;
  Page page = std::move(*owner_.page_);
  owner_.page_.reset();
  const bool outdated = page.provider_key != owner_.cache_provider_;
  // An item may have been answered while its page waited, for instance when the same page was
  // requested twice.
  std::erase_if(page.items,
                [&](const mt::Item& item) { return outdated || !worth_asking(page, item); });
  return page;
}

bool MachineTranslator::Worker::worth_asking(const Page& page, const mt::Item& item) const {
  const std::string key = mt::cache_key(item.target, page.context, item.text);
  if (owner_.cache_.contains(key)) return false;
  if (!page.provider.plugin.empty()) return true;
  // Kept by device: an item that got no answer on one may still be tried on another. A plugin's
  // empty answers are in the cache instead.
  const auto asked = unanswered_.find(page.provider.device + '\x1F' + key);
  return asked == unanswered_.end() || !recent(asked->second);
}

bool MachineTranslator::Worker::recent(Clock::time_point failure) const {
  return Clock::now() - failure < std::chrono::milliseconds(owner_.runtime_.retry_after_ms);
}

// False when there is no model that could translate now.
bool MachineTranslator::Worker::load_model(const std::string& device) {
  mt::InstalledModel model;
  const bool installed = mt::find_installed(owner_.runtime_, &model);
  // When nothing is installed the old name stands, so a model that is already running goes on
  // working.
  const std::string found = installed ? identity(model.model) : model_;
  if (found != model_) {
    server_.stop();
    unanswered_.clear();
    given_up_.clear();
    failed_pages_ = 0;
    std::lock_guard lock(owner_.shared_->mutex);
    // The first model finds no answers of another one; a later model must not inherit them.
    if (!std::exchange(model_, found).empty()) owner_.cache_.clear();
  }
  if (server_.running() && server_.device() == device) return true;
  if (!installed) return false;  // one that comes in a minute is used at once
  const auto failure = given_up_.find(device);
  if (failure != given_up_.end() && recent(failure->second)) return false;
  if (server_.start(model, device)) return true;
  // A failed start puts the device off at once, while `page_failed` allows a second try.
  given_up_[device] = Clock::now();
  return false;
}

void MachineTranslator::Worker::translate_here(const Page& page) {
  idle_seconds_ = page.provider.idle_seconds;
  const std::string& device = page.provider.device;
  if (!load_model(device)) return;
  const uint64_t before = server_.responses();
  const std::vector<mt::Translation> translations =
      server_.translate(page.items, page.context, owner_.runtime_.request_timeout_ms);
  if (!server_.running()) return page_failed(device);
  // The server runs but answered nothing. If the probe gets an answer, the page is at fault. With
  // a single item it is clear which one, and that item is left alone for a while; with several it
  // is not.
  if (server_.responses() == before) {
    // Is it the server or the page?
    server_.translate(kProbe, {}, owner_.runtime_.request_timeout_ms);
    if (!server_.running() || server_.responses() == before) return page_failed(device);
    if (page.items.size() == 1) {
      if (unanswered_.size() > kMostKept) unanswered_.clear();
      const mt::Item& item = page.items.front();
      unanswered_[device + '\x1F' + mt::cache_key(item.target, page.context, item.text)] =
          Clock::now();
    }
  }
  publish(page, [&](Glosses* glosses) {
    for (size_t i = 0; i < page.items.size(); ++i) {
      // Not cached, so it can be asked again. An empty text is cached as a known lack of a
      // translation, but not told.
      if (translations[i].failed) continue;
      const mt::Item& item = page.items[i];
      owner_.keep(mt::cache_key(item.target, page.context, item.text), {{translations[i]}, {}});
      if (translations[i].text.empty()) continue;
      glosses->emplace_back(item.text, mt::labelled_translation(translations[i], page.labels));
    }
  });
  failed_pages_ = 0;
}

void MachineTranslator::Worker::page_failed(const std::string& device) {
  server_.stop();
  if (std::exchange(last_failed_device_, device) != device) failed_pages_ = 0;
  // The first failure in a row finds 0 and lets the next page start the server again; the second
  // finds 1 and puts the device off.
  if (failed_pages_++ > 0) given_up_[device] = Clock::now();
}

void MachineTranslator::Worker::translate_with_plugin(const Page& page) {
  struct Answer {
    bool done = false;
    plugin::TranslateResult result;
  };
  // The plugin may answer after the translator is gone, so `done` holds shared pointers and not
  // `this`.
  const std::shared_ptr<Shared> shared = owner_.shared_;
  const auto answer = std::make_shared<Answer>();
  std::unique_lock lock(shared->mutex);
  if (shared->wake.wait_for(lock, kPluginDelay, [this] { return newer_work(); })) return;
  plugin::Host* const host = owner_.plugin_host_;
  lock.unlock();
  if (!host) return;

  uint64_t token = 0;
  const auto done = [shared, answer](plugin::TranslateResult result) {
    {
      std::lock_guard answered(shared->mutex);
      answer->result = std::move(result);
      answer->done = true;
    }
    shared->wake.notify_all();
  };
  // Called without the lock, because `done` takes it.
  if (!host->translate(plugin::translate_request(page.items, page.context),
                       page.provider.timeout_ms, done, &token)) {
    return;
  }
  lock.lock();
  shared->wake.wait(lock, [&] { return answer->done || newer_work(); });
  const bool answered = answer->done;
  lock.unlock();
  // A newer page or the end came first. A late answer is written to `answer`, where nobody reads
  // it.
  if (!answered) return host->abandon(token);
  if (answer->result.outcome.status != plugin::Status::ok) return;

  const std::vector<std::vector<mt::Translation>> senses =
      plugin::translation_senses(page.items, answer->result.translations);
  publish(page, [&](Glosses* glosses) {
    for (size_t i = 0; i < page.items.size(); ++i) {
      const mt::Item& item = page.items[i];
      Cached found{senses[i], {}};
      if (senses[i].empty()) found.expires = Clock::now() + kPluginRetry;
      owner_.keep(mt::cache_key(item.target, page.context, item.text), std::move(found));
      if (senses[i].empty()) continue;
      glosses->emplace_back(item.text, plugin::joined_gloss(senses[i], page.labels));
    }
  });
}

void MachineTranslator::Worker::publish(const Page& page,
                                        const std::function<void(Glosses*)>& keep) const {
  Glosses glosses;
  Callback tell;
  {
    std::lock_guard lock(owner_.shared_->mutex);
    // The provider may have changed during the work; these answers would then land in the cache of
    // another.
    if (owner_.stopping_ || page.provider_key != owner_.cache_provider_) return;
    keep(&glosses);
    tell = owner_.callback_;
  }
  // Outside the lock, so the callback can call `cached` or `request` without blocking itself.
  if (tell && !glosses.empty()) tell(glosses);
}

}  // namespace mivora
