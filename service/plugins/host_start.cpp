// What is checked before a plugin starts, and the start. It never runs unless the user
// has confirmed exactly these files and this program.

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>

#include "platform/files.h"
#include "platform/folder_walk.h"
#include "platform/json.h"
#include "platform/plugin_barrier.h"
#include "protocols/control_socket.h"
#include "service/plugins/consents.h"
#include "service/plugins/host_state.h"
#include "service/plugins/program_check.h"

namespace mivora::plugin {

using control_socket::Fd;
using nlohmann::json;

namespace {

namespace fs = std::filesystem;

// check() recognises old messages by these openings, so check_offers() must put them first in
// last_error.
constexpr const char* kNotOffered = "the plugin does not offer ";
constexpr const char* kNotSupported = "a newer Kolva is needed to use this plugin for ";

// Names, sizes and times of all in the folder; empty when something can't be read.
std::string folder_snapshot(const std::string& folder) {
  std::vector<std::string> lines;
  std::error_code error;
  for (fs::recursive_directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    struct stat status;
    // lstat describes a link itself, not its target, so a link ends up as "other" below.
    if (::lstat(entry->path().c_str(), &status) != 0) return "";
    std::string line = entry->path().string().substr(folder.size());
    if (S_ISDIR(status.st_mode)) {
      // A folder counts by name alone; changes inside it show in the lines of its own entries.
      line += "|dir";
    } else if (S_ISREG(status.st_mode)) {
      // The change time is included because a program can set the modification time back, which
      // itself updates the change time. The inode shows a file replaced by another. A line may
      // read "/a.py|120|50|0|7|50|0".
      for (const int64_t fact : {int64_t{status.st_size}, int64_t{status.st_mtim.tv_sec},
                                 int64_t{status.st_mtim.tv_nsec}, int64_t(status.st_ino),
                                 int64_t{status.st_ctim.tv_sec}, int64_t{status.st_ctim.tv_nsec}}) {
        line += "|" + std::to_string(fact);
      }
    } else {
      line += "|other";
    }
    lines.push_back(line + "\n");
  }
  if (error) return "";
  // The order in which a folder is listed isn't defined, so without sorting equal folders could
  // give different snapshots.
  std::sort(lines.begin(), lines.end());
  std::string snapshot;
  for (const std::string& line : lines) snapshot += line;
  // Keeps a readable folder with nothing in it apart from the empty string, which means failure.
  return snapshot.empty() ? "<empty>" : snapshot;
}

// Compiled Python code isn't part of what was confirmed, and would run in its place.
bool remove_compiled_code(const std::string& folder) {
  // The places are collected first and cleared after the walk, so that nothing is removed under
  // the iterator.
  std::vector<std::string> parents;
  std::error_code error;
  for (fs::recursive_directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    if (entry->path().filename() != "__pycache__") continue;
    parents.push_back(entry->path().parent_path());
    // The whole folder is going to be removed, so there is no need to look for more inside it.
    entry.disable_recursion_pending();
  }
  const Fd root(kolva::platform::open_folder(folder));
  // A walk that broke off may have missed some compiled code, so it counts as failure even if all
  // that was found could be removed.
  return !error && root &&
         std::all_of(parents.begin(), parents.end(), [&](const std::string& path) {
           // With folder "/p/x", the parent "/p/x/lib" becomes "lib" and "/p/x" itself becomes
           // empty. The cut skips one slash, so the folder must be given without one at its end.
           const std::string relative =
               path.size() > folder.size() ? path.substr(folder.size() + 1) : "";
           const Fd parent(kolva::platform::open_folder_beneath(root.get(), relative, false));
           return parent && kolva::platform::remove_beneath(parent.get(), "__pycache__");
         });
}

Environment plugin_environment(const Manifest& manifest) {
  Environment environment;
  bool has_language = false;
  // Just these variables are passed on from the service's own environment; anything else it was
  // started with stays out.
  for (const char* name :
       {"HOME", "USER", "LOGNAME", "SHELL", "TMPDIR", "LANG", "LC_ALL", "LC_CTYPE"}) {
    const char* value = std::getenv(name);
    if (value) environment.emplace_back(name, value);
    // LANG alone decides: with LC_ALL set but no LANG, the default below is still added.
    has_language = has_language || (value && std::string_view(name) == "LANG");
  }
  if (!has_language) environment.emplace_back("LANG", "en_US.UTF-8");
  environment.emplace_back("PATH", kProgramSearchPath);
  environment.emplace_back("PYTHONUTF8", "1");
  environment.emplace_back("PYTHONUNBUFFERED", "1");
  environment.emplace_back("PYTHONDONTWRITEBYTECODE", "1");
  // The manifest's variables are appended, not merged, so nothing here drops a name that is
  // already in the list.
  environment.insert(environment.end(), manifest.env.begin(), manifest.env.end());
  environment.emplace_back("PYTHONPYCACHEPREFIX", "/dev/null");  // nor does it read any
  return environment;
}

}  // namespace

bool Host::Impl::check(const std::string& id, Plugin& plugin, Manifest* manifest,
                       std::string* program) {
  const auto refuse = [&](PluginState state, const std::string& why) {
    plugin.state = state;
    plugin.last_error = why;
    return false;
  };
  std::string reason;
  if (!load_manifest(options.plugins_dir, id, manifest, &reason)) {
    return refuse(PluginState::invalid, reason);
  }
  // Comes before the digest, so a plugin refused here costs no reading of its files.
  if (!consent_may_match(options.consent_file, *manifest, &reason)) {
    return refuse(PluginState::needs_consent, reason);
  }
  // Cleared before the offers are judged; check_offers() sets it again where an acknowledgement is
  // still missing.
  plugin.needs_voice_ack = false;
  digest_folder(plugin, manifest->folder);
  const PackageDigest& digest = plugin.digest;
  // The reading was cut short because the host is stopping, which says nothing about the plugin,
  // so its state and error stay as they are.
  if (digest.stopped) return false;
  if (!digest.ok) {
    return refuse(PluginState::invalid, "the plugin folder cannot be read: " + digest.error);
  }
  // The manifest was loaded before the folder was read. If the text differs, the digest covers
  // another manifest than the one about to be used. Clearing the snapshot makes the next check
  // read the files again.
  if (digest.manifest_text != manifest->json_text) {
    plugin.snapshot.clear();
    return refuse(PluginState::invalid, "plugin.json changed while the plugin folder was read");
  }
  if (!consent_granted(options.consent_file, *manifest, digest.sha256, program, &reason)) {
    return refuse(PluginState::needs_consent, reason);
  }
  const auto is_about_offers = [&](const char* start) {
    return plugin.last_error.starts_with(start);
  };
  // Clears messages about refusals and offers, which are judged anew here. Any other error stays,
  // so it can still be shown.
  if (plugin.is_refused() || is_about_offers(kNotOffered) || is_about_offers(kNotSupported) ||
      is_about_offers(kNotAcknowledged)) {
    plugin.last_error.clear();
  }
  plugin.state = PluginState::idle;
  plugin.generates = manifest->generate;
  plugin.call_timeout_ms = manifest->translate.timeout_ms;
  plugin.name = manifest->name;
  plugin.voice_options = manifest->voice;
  // Must be set before check_offers(), which looks up the voice acknowledgement by this hash. It
  // covers files and program, so a change of either calls for a new acknowledgement.
  plugin.consent_hash = consent_hash(digest.sha256, *program);
  check_offers(id, plugin, *manifest);
  return true;
}

void Host::Impl::check_offers(const std::string& id, Plugin& plugin, const Manifest& manifest) {
  const VoiceMode mode = manifest.voice.mode;
  // A negative voice_modes leaves the choice to voice_mode_supported(); otherwise it is a set of
  // bits. With 5, binary 101, a mode of value 2 is accepted and one of value 1 is not.
  plugin.voice_mode_accepted =
      manifest.offers[at(Capability::voice)] &&
      (options.voice_modes < 0 ? voice_mode_supported(mode)
                               : (options.voice_modes >> static_cast<int>(mode) & 1) != 0);
  const bool acknowledged = plugin.voice_mode_accepted &&
                            voice_acknowledged(options.consent_file, id, plugin.consent_hash);
  for (const Capability capability : kAllCapabilities) {
    const bool is_voice = capability == Capability::voice;
    const bool offered = manifest.offers[at(capability)];
    const bool supported = !is_voice || plugin.voice_mode_accepted;
    const bool declares = offered && supported && (!is_voice || acknowledged);
    plugin.declares[at(capability)] = declares;
    // A missing offer is an error only where this plugin is the chosen one. If several are
    // missing, the last one's message remains.
    if (declares || chosen_for(capability) != id) continue;
    const char* why = !offered ? kNotOffered : !supported ? kNotSupported : kNotAcknowledged;
    plugin.last_error = std::string(why) + capability_name(capability);
    // A capability that is offered and supported but not declared can only be voice without its
    // acknowledgement.
    if (offered && supported) plugin.needs_voice_ack = true;
  }
}

// Reads the files only when something about them has changed.
void Host::Impl::digest_folder(Plugin& plugin, const std::string& folder) {
  // Taken before the files are read: a change during the reading then differs from this snapshot
  // and leads to a new reading next time.
  const std::string snapshot = folder_snapshot(folder);
  if (!snapshot.empty() && snapshot == plugin.snapshot && plugin.digest.ok) return;
  // Takes the mutex itself, so digest_folder() must be called without holding it.
  const auto stop = [this] {
    std::lock_guard lock(mutex);
    return stopped;
  };
  plugin.digest = options.package_digest ? options.package_digest(folder, stop)
                                         : plugin_package_digest(folder, stop);
  // A failed digest keeps no snapshot, so the next check tries again.
  plugin.snapshot = plugin.digest.ok ? snapshot : "";
}

void Host::Impl::evaluate(const std::string& id, Plugin& plugin) {
  // check() sets the state to idle on success, which would be wrong for a plugin that is starting,
  // running or waiting to restart.
  if (plugin.state != PluginState::idle && plugin.state != PluginState::needs_consent &&
      plugin.state != PluginState::invalid) {
    return;
  }
  Manifest manifest;
  std::string program;
  check(id, plugin, &manifest, &program);
}

void Host::Impl::start_for(Capability capability) {
  const std::string id = chosen_for(capability);
  if (id.empty()) return;
  Plugin& plugin = plugins[id];
  // The pause after a failure is over, so the plugin may be started like an idle one.
  if (plugin.state == PluginState::restarting && Clock::now() >= plugin.restart_at) {
    plugin.state = PluginState::idle;
  }
  if (plugin.state != PluginState::idle || plugin.process) return;

  // Has to come before check(), so that the digest is taken of the folder as the plugin will find
  // it.
  if (!remove_compiled_code(plugin_folder(options.plugins_dir, id))) {
    plugin.state = PluginState::invalid;
    plugin.last_error = "compiled code in the plugin folder cannot be removed (__pycache__)";
    return;
  }
  Manifest manifest;
  std::string program;
  // Checked again even if evaluate() has passed the plugin before, as files or consent may have
  // changed since.
  if (!check(id, plugin, &manifest, &program)) return;
  for (const Capability offer : kAllCapabilities) {
    // One process serves all the capabilities for which this plugin is chosen, so all are settled
    // now, not just the one that caused the start.
    plugin.offered[at(offer)] =
        chosen_for(offer) == id && plugin.declares[at(offer)] && !plugin.withheld[at(offer)];
  }
  if (std::none_of(plugin.offered.begin(), plugin.offered.end(),
                   [](bool offer) { return offer; })) {
    return;
  }
  const std::string data = data_folder(id);
  if (!start_plugin(id, plugin, manifest, program, data)) return;
  plugin.manifest = std::move(manifest);
  // Keeps the digest this process was started with, since plugin.digest can be replaced by a later
  // check.
  plugin.started_digest = plugin.digest.sha256;
  plugin.state = PluginState::starting;
  plugin.last_used = plugin.last_heard = Clock::now();
  plugin.deadline = later(plugin.last_used, options.start_timeout_ms);
  send_initialize(plugin, data);
}

bool Host::Impl::start_plugin(const std::string& id, Plugin& plugin, const Manifest& manifest,
                              const std::string& program, const std::string& data_folder) {
  // Each start gets a new number, and events carry it, so those from an earlier process can be
  // told apart.
  plugin.serial = ++next_serial;
  plugin.consent_withdrawn = false;
  {
    // The signals are shared with the line reader, so they are reset under their lock before the
    // new reader is made.
    std::lock_guard lock(plugin.signals->mutex);
    plugin.signals->budget.reset();
    plugin.signals->first_refusal.reset();
    plugin.signals->flood_reported = false;
  }
  LineReaderOptions reading;
  reading.plugin = id;
  reading.serial = plugin.serial;
  reading.serves_voice = plugin.offered[at(Capability::voice)];
  reading.max_notification_bytes = options.max_notification_bytes;
  reading.notification_rate = options.notification_rate;
  reading.flood_window_ms = options.flood_window_ms;
  reading.signals = plugin.signals;
  reading.post = [this](Event event) { post(std::move(event)); };
  const auto reader = std::make_shared<LineReader>(std::move(reading));

  ProcessSpec spec;
  spec.guard_path =
      options.guard_program.empty() ? kolva::platform::plugin_guard_path() : options.guard_program;
  spec.program = program;
  spec.arguments = manifest.command;
  // The program that passed the consent check replaces the name in the command. The command must
  // not be empty.
  spec.arguments.front() = program;
  spec.working_folder = manifest.folder;
  spec.environment = plugin_environment(manifest);
  // Opened without creating, because data_folder() has already made it before the start.
  if (!data_folder.empty()) spec.log_folder = open_data_folder(id, false);
  spec.max_line_bytes = options.max_line_bytes;
  spec.max_log_bytes = options.max_log_bytes;
  spec.on_line = [reader](const std::string& line) { reader->read(line); };
  spec.on_overlong = [this, id, serial = plugin.serial] {
    // This kind of event isn't subject to the limit on messages in post(), so it gets through a
    // full queue.
    post({id, serial, Event::Kind::overflow, nullptr});
  };
  spec.on_written = [this] {
    if (stream_waits_for_writer) wake.set();
  };
  spec.on_exit = [this] { wake.set(); };
  std::string error;
  plugin.process = Process::start(std::move(spec), &error);
  // No process exists, so start_for() returns before it marks the plugin as starting or sends
  // anything.
  if (!plugin.process) failed(id, plugin, error);
  return plugin.process != nullptr;
}

void Host::Impl::send_initialize(Plugin& plugin, const std::string& data_folder) {
  json capabilities = json::array();
  for (const Capability capability : kAllCapabilities) {
    if (plugin.offered[at(capability)]) capabilities.push_back(capability_name(capability));
  }
  const bool voice = plugin.offered[at(Capability::voice)];
  json params = {{"protocol", 0},
                 {"client", {{"name", "kolva"}, {"version", options.client_version}}},
                 {"capabilities", std::move(capabilities)}};
  if (!data_folder.empty()) params["data_dir"] = data_folder;
  if (voice || plugin.offered[at(Capability::translate)]) {
    params["features"] = {"cancel", "voice.progress"};
  }
  if (voice) params["voice_mode"] = voice_mode_name(plugin.voice_options.mode);
  // Kept in the plugin so that the answer to this request can be recognised by its id.
  plugin.initialize_id = ++next_id;
  plugin.process->write(request_line(plugin.initialize_id, "initialize", dump(params)));
}

// The two last folders of `data_dir` may have been made by others, so no link in them
// is followed.
int Host::Impl::open_data_folder(const std::string& id, bool create) const {
  std::string base = options.data_dir;
  std::string relative = id;
  for (int i = 0; i < 2; ++i) {
    while (base.size() > 1 && base.back() == '/') base.pop_back();
    const size_t slash = base.rfind('/');
    // There must be a folder left above the last two: "/a/b" is refused, as taking off both leaves
    // just the root. "/a/b/c" with id "x" gives base "/a" and relative "b/c/x".
    if (slash == std::string::npos || slash == 0) return -1;
    relative = base.substr(slash + 1) + "/" + relative;
    base.resize(slash);
  }
  if (create) kolva::platform::create_directories(base);
  // The added "/." makes a link at the end of base resolve to its folder, so links are accepted
  // this far, unlike in the part below.
  const Fd folder(kolva::platform::open_folder(base + "/."));
  return folder ? kolva::platform::open_folder_beneath(folder.get(), relative, create) : -1;
}

std::string Host::Impl::data_folder(const std::string& id) const {
  // Creates the folder and proves that it opens; the descriptor isn't needed further. An empty
  // result means no data folder, and the plugin then starts without one and without a log folder.
  const Fd folder(options.data_dir.empty() ? -1 : open_data_folder(id, true));
  return folder ? options.data_dir + "/" + id : "";
}

}  // namespace mivora::plugin
