/*
 * Polls the folders from one thread and compares a text of file names, sizes and times with that
 * of the last load; a difference leads to a new load, and its table goes to the `publish`
 * callback. Callers store new settings first and then raise a request under `wake_mutex_`, which
 * cuts the thread's sleep short. `start` completes the options before the thread exists, and
 * nothing changes them while it runs, so they are read without a lock. The scheme has a mutex of
 * its own, as callers and the thread both use it.
 */
#include "service/aux_code_service.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/files.h"

namespace mivora {
namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

// Which files of a folder feed a table.
enum class Files { all, data, user };

// Pack files count in both kinds of folder, but "state.json" and "aux_user*.tsv" only in the
// user's. A bare ".scheme.json" or ".chars.tsv" has no name before the ending and does not count.
bool feeds_table(std::string_view name, Files files) {
  int32_t version = 0;
  if (files == Files::all || parse_aux_data_file_name(name, &version)) return true;
  constexpr std::string_view kScheme = ".scheme.json";
  if (name.size() > kScheme.size() && name.ends_with(kScheme)) return true;
  if (name.ends_with(".chars.tsv")) return name != ".chars.tsv";
  if (files != Files::user) return false;
  return name == "state.json" || (name.starts_with("aux_user") && name.ends_with(".tsv"));
}

void list_files(const std::string& folder, Files files, std::string* out) {
  std::vector<kolva::platform::DirectoryEntry> entries;
  kolva::platform::list_directory(folder, &entries);
  for (const auto& [name, info] : entries) {
    if (info.is_directory || !feeds_table(name, files)) continue;
    *out += name + '|' + std::to_string(info.size) + '|' + std::to_string(info.mtime_ns) + '\n';
  }
}

}  // namespace

AuxCodeService::AuxCodeService(Options options) : options_(std::move(options)) {}

AuxCodeService::~AuxCodeService() { stop(); }

void AuxCodeService::start(bool aux_code, bool aux_code_show, const std::string& scheme) {
  // A second start while the thread runs does nothing, and its settings are ignored too.
  if (watcher_.joinable()) return;
  const AuxPackRoots usual = default_aux_pack_roots();
  if (options_.user_folder.empty()) options_.user_folder = usual.user_folder;
  if (options_.data_folder.empty()) options_.data_folder = usual.data_folder;
  AuxPackRoots& roots = options_.roots;
  // Without a user folder the roots count as not given, and their gaps are filled. Otherwise they
  // stay as they are, even where another folder is empty.
  if (roots.user_folder.empty()) {
    roots.user_folder = options_.user_folder;
    if (roots.data_folder.empty()) roots.data_folder = usual.data_folder;
    if (roots.imported_folder.empty()) roots.imported_folder = usual.imported_folder;
  }
  if (!options_.loader) {
    // Runs on the watching thread and asks for the scheme at each load, so it follows later
    // changes. The parameter hides the method of the same name, hence `this->`.
    options_.loader = [this] {
      const std::string name = this->scheme();
      return name.empty() ? AuxCodeTable::load(options_.user_folder, options_.data_folder)
                          : AuxCodeTable::load_scheme(name, options_.roots);
    };
  }
  if (!options_.publish) options_.publish = AuxCodeTable::set_shared;
  set_config(aux_code, aux_code_show, scheme);
  // No thread runs yet, so no lock is needed. An earlier `stop` leaves its request set, which
  // would end the new thread after one round.
  stop_requested_ = reload_requested_ = false;
  watcher_ = std::thread(&AuxCodeService::watch, this);
}

void AuxCodeService::set_config(bool aux_code, bool aux_code_show, const std::string& scheme) {
  const std::lock_guard lock(scheme_mutex_);
  scheme_ = scheme;
  enabled_ = aux_code || aux_code_show;
}

void AuxCodeService::update_config(bool aux_code, bool aux_code_show, const std::string& scheme) {
  // Before the request: the other way round, the thread could use up the request while it still
  // saw the old settings.
  set_config(aux_code, aux_code_show, scheme);
  {
    const std::lock_guard lock(wake_mutex_);
    reload_requested_ = true;
  }
  wake_.notify_all();
}

// May be called again, as the destructor does. It waits for a load that is under way, and leaves
// the last published table in place.
void AuxCodeService::stop() {
  {
    const std::lock_guard lock(wake_mutex_);
    stop_requested_ = true;
  }
  wake_.notify_all();
  if (watcher_.joinable()) watcher_.join();
}

std::string AuxCodeService::scheme() const {
  const std::lock_guard lock(scheme_mutex_);
  return scheme_;
}

std::string AuxCodeService::fingerprint() const {
  // One copy of the name serves the whole text, even if the scheme changes meanwhile.
  const std::string name = scheme();
  std::string text = "scheme=" + name + '\n';
  list_files(options_.user_folder, Files::user, &text);
  text += "--\n";
  list_files(options_.data_folder, Files::data, &text);
  if (name.empty()) return text;
  for (const std::string& folder : aux_pack_folders(name, options_.roots)) {
    // These two are listed above already. In a pack's own folder every file counts, as its names
    // are not known beforehand.
    if (folder == options_.user_folder || folder == options_.data_folder) continue;
    text += "--\n";
    list_files(folder, folder == options_.roots.data_folder ? Files::data : Files::all, &text);
  }
  return text;
}

void AuxCodeService::watch() {
  kolva::platform::create_directory(options_.user_folder);
  const milliseconds poll(options_.poll_interval_ms);
  const milliseconds reload(options_.reload_interval_ms);
  std::string known;  // the fingerprint of the last load; empty: none since switched on
  bool published = false;
  std::optional<Clock::time_point> last_load;

  while (true) {
    milliseconds wait = poll;
    if (enabled_) {
      std::string current = fingerprint();
      // Before the first load the interval counts as over, so that load happens at once.
      const Clock::duration since = last_load ? Clock::now() - *last_load : Clock::duration(reload);
      if (current == known) {
        // Nothing changed.
      } else if (since < reload) {
        // A change 500 ms after a load, with both intervals at 2000, waits 1501 ms. The cast
        // rounds down, and the extra millisecond keeps the thread from waking just too early.
        wait = std::min(poll,
                        std::chrono::duration_cast<milliseconds>(reload - since) + milliseconds(1));
      } else {
        // Also when it fails: it would fail again until something changes.
        known = std::move(current);
        // The fingerprint was taken before loading, so a file that changes during the load makes
        // the next one differ. A null table leaves the published one in use.
        if (auto table = options_.loader()) {
          options_.publish(std::move(table));
          published = true;
        }
        last_load = Clock::now();
      }
    } else {
      // Withdrawn once, not in every round. Clearing `known` makes switching on again load even if
      // no file changed.
      if (published) options_.publish(nullptr);
      published = false;
      known.clear();
    }

    std::unique_lock lock(wake_mutex_);
    const auto requested = [this] { return stop_requested_ || reload_requested_; };
    // While switched off there is nothing to poll for, so the thread sleeps until a request. If
    // the switch came after the check above, `known` is still filled and the timed wait leads to
    // the withdrawal.
    if (enabled_ || !known.empty()) {
      wake_.wait_for(lock, wait, requested);
    } else {
      wake_.wait(lock, requested);
    }
    // Requests that came during the round are merged into one.
    reload_requested_ = false;
    if (stop_requested_) return;
  }
}

}  // namespace mivora
