#include "service/plugins/admin.h"

#include <algorithm>

#include "platform/folder_walk.h"
#include "platform/json.h"
#include "platform/problem_log.h"
#include "platform/system_facts.h"
#include "protocols/control_socket.h"
#include "service/plugins/admin_state.h"
#include "service/plugins/consents.h"
#include "service/plugins/model_roles.h"
#include "service/plugins/plugin_text.h"

namespace mivora::plugin {

using nlohmann::json;

namespace {

constexpr size_t kLongestRequest = 4096;
constexpr size_t kLongestPage = 0xC000;
constexpr size_t kLongestFileName = 255;

std::string dump(const json& value) {
  return value.dump(-1, ' ', false, json::error_handler_t::replace);
}

json refusal(const std::string& error, const std::string& detail = "") {
  json reply = {{"ok", false}, {"error", error}};
  if (!detail.empty()) reply["detail"] = detail;
  return reply;
}

std::string text_of(const json& request, const char* key) {
  const auto found = request.find(key);
  return found != request.end() && found->is_string() ? found->get<std::string>() : "";
}

bool is_plain_file_name(const std::string& name) {
  return !name.empty() && name.size() <= kLongestFileName && name.front() != '.' &&
         name.find('/') == std::string::npos && name.find('\0') == std::string::npos;
}

json list_entry(const HostOptions& options, const std::string& id, const Consents& consents) {
  Manifest manifest;
  std::string error;
  if (!load_manifest(options.plugins_dir, id, &manifest, &error)) {
    return {{"id", id}, {"valid", false}, {"error", fold_plugin_text(error)}};
  }
  const auto consent = consents.find(id);
  json entry = {{"id", id},
                {"valid", true},
                {"name", shown_name(manifest)},
                {"version", fold_plugin_text(manifest.version)},
                {"description", fold_plugin_text(manifest.description)},
                {"declares", declared(manifest)},
                {"recorded", consent_may_match(options.consent_file, manifest, nullptr)},
                {"voice_recorded", consent != consents.end() && !consent->second.hash.empty() &&
                                       consent->second.voice_ack == consent->second.hash}};
  if (manifest.offers[size_t(Capability::voice)]) {
    entry["voice_stream"] = manifest.voice.mode == VoiceMode::stream;
    entry["voice_max_seconds"] = manifest.voice.max_seconds;
  }
  if (manifest.offers[size_t(Capability::translate)]) {
    entry["translate_sources"] = manifest.translate.sources;
    entry["translate_targets"] = manifest.translate.targets;
  }
  return entry;
}

}  // namespace

std::string shown_name(const Manifest& manifest) {
  const std::string name = fold_plugin_text(manifest.name);
  return name.empty() ? manifest.id : name;
}

std::vector<std::string> declared(const Manifest& manifest) {
  std::vector<std::string> names;
  for (const Capability capability : kAllCapabilities) {
    if (manifest.offers[size_t(capability)]) names.emplace_back(capability_name(capability));
  }
  return names;
}

Admin::Admin(AdminOptions options, AdminHooks hooks, const Host* host)
    : impl_(std::make_unique<Impl>()) {
  impl_->options = std::move(options);
  impl_->hooks = std::move(hooks);
  impl_->host = host;
  impl_->finish_interrupted_replacement();
}

Admin::~Admin() { stop(); }

std::string Admin::handle(const std::string& request) {
  try {
    return dump(impl_->answer(request));
  } catch (const std::exception&) {
    log_problem("plugins", "a plugin request failed with an exception");
    return dump(refusal("failed"));
  }
}

void Admin::stop() {
  const std::lock_guard one_at_a_time(impl_->stop_mutex);
  {
    const std::lock_guard lock(impl_->mutex);
    impl_->stopped = true;
  }
  {
    const std::lock_guard lock(impl_->mailbox->mutex);
    impl_->mailbox->closed = true;
  }
  impl_->mailbox->changed.notify_all();
  impl_->wake.notify_all();
  if (impl_->thread.joinable()) impl_->thread.join();
  const std::lock_guard lock(impl_->mutex);
  if (impl_->held) Impl::discard(*impl_->held);
  impl_->held.reset();
}

json Admin::Impl::answer(const std::string& text) {
  if (stopped) return refusal("stopped");
  const json request = text.size() > kLongestRequest ? json() : json::parse(text, nullptr, false);
  if (!request.is_object()) return refusal("bad_request");
  const std::string operation = text_of(request, "op");
  if (operation == "status") return status();
  if (operation == "list") {
    const auto offset = request.find("offset");
    return list(offset != request.end() && offset->is_number_unsigned() ? offset->get<uint64_t>()
                                                                        : 0);
  }
  if (operation == "job") return job_reply(request.value("job", json()));
  if (operation == "reload") return reload() ? json{{"ok", true}} : refusal("patch_failed");
  if (operation == "import_commit" || operation == "import_cancel") {
    return decide_import(operation, request);
  }
  const bool needs_plugins =
      operation == "import" || operation == "confirm" || operation == "confirm_voice";
  if (operation == "import") {
    if (!options.available) return refusal("unavailable", options.reason);
    const std::string file = text_of(request, "file");
    if (!is_plain_file_name(file)) return refusal("bad_file");
    return start_job(operation, [this, file] { import_job(file); });
  }
  void (Impl::*work)(const std::string&) = operation == "inspect"         ? &Impl::inspect_job
                                           : operation == "confirm"       ? &Impl::confirm_job
                                           : operation == "confirm_voice" ? &Impl::confirm_voice_job
                                           : operation == "delete"        ? &Impl::delete_job
                                                                          : nullptr;
  if (!work) return refusal("unknown_op");
  const std::string id = text_of(request, "id");
  if (!valid_plugin_id(id)) return refusal("bad_id");
  if (needs_plugins && !options.available) return refusal("unavailable", options.reason);
  return start_job(operation, [this, work, id] { (this->*work)(id); });
}

json Admin::Impl::status() const {
  json plugins = host ? json::parse(host->status_json(), nullptr, false) : json::object();
  if (!plugins.is_object()) plugins = json::object();
  return {{"ok", true},
          {"available", options.available},
          {"reason", options.reason},
          {"version", options.version},
          {"plugins", std::move(plugins)}};
}

json Admin::Impl::list(uint64_t offset) const {
  const std::vector<std::string> ids = list_plugin_ids(options.host.plugins_dir);
  const Consents consents = read_consents(options.host.consent_file);
  json page = json::array();
  size_t next = std::min<uint64_t>(offset, ids.size());
  for (size_t total = 0; next < ids.size(); ++next) {
    json entry = list_entry(options.host, ids[next], consents);
    total += dump(entry).size();
    if (!page.empty() && total > kLongestPage) break;
    page.push_back(std::move(entry));
  }
  return {{"ok", true}, {"plugins", std::move(page)}, {"next", next}, {"more", next < ids.size()}};
}

json Admin::Impl::job_reply(const json& number) {
  const std::lock_guard lock(mutex);
  if (!number.is_number_unsigned() || job.id == 0 || number != job.id) return refusal("no_job");
  // An end counts once the work has returned.
  const bool at_work = busy && job.state != "waiting";
  json reply = {{"ok", true},
                {"job", job.id},
                {"kind", job.kind},
                {"state", at_work ? "running" : job.state},
                {"result", json::parse(job.result, nullptr, false)},
                {"done_bytes", job.done_bytes},
                {"total_bytes", job.total_bytes}};
  if (!job.error.empty()) reply["error"] = job.error;
  if (!job.detail.empty()) reply["detail"] = job.detail;
  return reply;
}

json Admin::Impl::decide_import(const std::string& operation, const json& request) {
  std::optional<HeldImport> import;
  {
    const std::lock_guard lock(mutex);
    if (busy) return refusal("busy");
    const json number = request.value("job", json());
    if (!held || !number.is_number_unsigned() || number != job.id) return refusal("no_job");
    const std::string mode = text_of(request, "mode");
    const bool commit = operation == "import_commit";
    if (commit && mode != "replace" && mode != "keep_both") return refusal("bad_request");
    import = std::exchange(held, std::nullopt);
    if (commit) {
      job.state = "running";
      busy = true;
      pending = [this, import = *import, replace = mode == "replace"] {
        commit_job(import, replace);
      };
      wake.notify_all();
      return {{"ok", true}, {"job", job.id}};
    }
    job.state = "failed";
    job.error = "cancelled";
  }
  discard(*import);
  return {{"ok", true}};
}

json Admin::Impl::start_job(const std::string& kind, std::function<void()> work) {
  const std::lock_guard lock(mutex);
  if (stopped) return refusal("stopped");
  if (busy) return refusal("busy");
  if (held) discard(*held);
  held.reset();
  Job next;
  next.id = job.id + 1;
  next.kind = kind;
  next.state = "running";
  job = std::move(next);
  busy = true;
  pending = std::move(work);
  if (!thread.joinable()) thread = std::thread([this] { run(); });
  wake.notify_all();
  return {{"ok", true}, {"job", job.id}};
}

void Admin::Impl::run() {
  for (;;) {
    std::function<void()> work;
    {
      std::unique_lock lock(mutex);
      wake.wait(lock, [this] { return stopped || pending; });
      if (stopped) return;
      work = std::exchange(pending, nullptr);
    }
    try {
      work();
    } catch (const std::exception&) {
      log_problem("plugins", "a plugin request stopped on an exception");
      fail("failed");
    }
    const std::lock_guard lock(mutex);
    busy = false;
  }
}

void Admin::Impl::fail(const std::string& error, const std::string& detail) {
  const std::lock_guard lock(mutex);
  job.state = "failed";
  job.error = error;
  job.detail = detail;
}

void Admin::Impl::finish(const json& result) {
  const std::lock_guard lock(mutex);
  job.state = "done";
  job.result = dump(result);
}

void Admin::Impl::set_state(const std::string& state) {
  const std::lock_guard lock(mutex);
  job.state = state;
}

Config::PluginsConfig Admin::Impl::plugins() const {
  const auto config = hooks.config ? hooks.config() : nullptr;
  return config ? config->plugins : Config::PluginsConfig();
}

bool Admin::Impl::reload() const {
  const int generation = settings::models::next_generation(plugins().generation);
  return patch("{\"plugins\":{\"generation\":" + std::to_string(generation) + "}}");
}

bool Admin::Impl::speaks_chinese() const {
  const auto config = hooks.config ? hooks.config() : nullptr;
  const std::string language = config ? config->ui_language : "auto";
  if (language == "zh-CN" || language == "en-US") return language == "zh-CN";
  return kolva::platform::user_interface_is_chinese();
}

std::string Admin::Impl::installed(const std::string& id) const {
  return plugin_folder(options.host.plugins_dir, id);
}

void Admin::Impl::discard(const HeldImport& import) {
  const size_t slash = import.staging.rfind('/');
  if (slash == std::string::npos) return;
  const control_socket::Fd folder(kolva::platform::open_folder(import.staging.substr(0, slash)));
  if (folder) kolva::platform::remove_beneath(folder.get(), import.staging.substr(slash + 1));
}

}  // namespace mivora::plugin
