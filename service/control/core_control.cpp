// The service's side of the control channel: what each message does.

#include <cerrno>

#include "platform/plugin_barrier.h"
#include "platform/trash.h"
#include "service/backup/user_backup_service.h"
#include "service/control/lexicon_requests.h"
#include "service/core.h"
#include "service/plugins/admin.h"
#include "service/service_log.h"
#include "service/word_list_requests.h"

namespace kvb {

using mivora::ControlMessageType;
using mivora::UserConfigMutationKind;

namespace {

// Fits the system call to the hook, which only knows true and false; the error code would be lost
// if it weren't logged here.
bool move_to_trash(const std::string& path) {
  int error = 0;
  if (kolva::platform::move_to_trash(path, &error)) return true;
  log_error_code("a plugin folder could not be moved to the Trash", error);
  return false;
}

}  // namespace

// Has to run before a client can send a pluginRequest: handle_control_request uses plugin_admin_
// without a check.
void Core::start_plugin_admin(const StartParams& params) {
  const kolva::platform::PluginBarrier barrier = kolva::platform::plugin_barrier();
  mivora::plugin::AdminOptions options;
  options.host = mivora::plugin::HostOptions::for_user();
  // Slashes at the end are cut off below, "/a/b//" to "/a/b", while a lone "/" stays.
  options.data_dir = data_dir_;
  while (options.data_dir.size() > 1 && options.data_dir.back() == '/') options.data_dir.pop_back();
  options.version = params.version;
  // Plugins are available only when the platform reports no barrier; otherwise the reason names
  // it.
  options.available = barrier == kolva::platform::PluginBarrier::none;
  options.reason = kolva::platform::plugin_barrier_name(barrier);

  mivora::plugin::AdminHooks hooks;
  hooks.config = [this] { return config(); };
  // Goes through the same writer as changes from the control channel. Its text and error are
  // dropped, so the admin learns only whether it worked.
  hooks.patch = [this](const std::string& json) {
    std::string unused;
    uint64_t error = 0;
    return settings_writer_.submit(UserConfigMutationKind::Patch, json, &unused, &error);
  };
  hooks.trash = params.trash_for_testing;
  if (!hooks.trash) hooks.trash = move_to_trash;
  // ask_plugin is looked up at each question, so it may be set later than this hook. Without it
  // the result is false and `answer` is not called.
  hooks.ask = [this](const mivora::plugin::Question& question, std::function<void(bool)> answer) {
    return ask_plugin && ask_plugin(question, std::move(answer));
  };
  hooks.withdraw = [this] {
    if (withdraw_plugin_question) withdraw_plugin_question();
  };
  plugin_admin_ = std::make_unique<mivora::plugin::Admin>(std::move(options), std::move(hooks),
                                                          plugin_host_.get());
}

void Core::start_control_server(const StartParams& params) {
  // Without background workers or a channel name the core runs with no control server at all.
  if (!params.runs_background_workers || params.control_channel.empty()) return;
  const std::string folder = params.control_socket_dir.empty()
                                 ? mivora::make_control_socket_folder()
                                 : params.control_socket_dir;
  const std::string path = mivora::control_socket_path(params.control_channel, folder);
  {
    // Stored before the start, so the path is known even if the server then fails to come up.
    std::lock_guard lock(mutex_);
    control_socket_path_ = path;
  }
  // Set before the server starts, because the handlers read it on the clients' threads without a
  // lock.
  control_hook_ = params.control_handler_hook;
  mivora::ControlSocketOptions options;
  options.refuse_peer = kolva::platform::is_plugin_process;
  // Handlers may already run before this is assigned. Their changes are still published, since the
  // server does that itself after each one.
  control_running_ =
      control_server_.start([this] { return runtime_json(); },
                            [this](auto kind, const auto& text, auto* error) {
                              return handle_control_mutation(kind, text, error);
                            },
                            [this](auto type, const auto& text, auto* reply_type, auto* reply) {
                              return handle_control_request(type, text, reply_type, reply);
                            },
                            path, options);
  // Not fatal: typing needs no control channel. errno comes from ControlServer::start and has to
  // be read before another call changes it.
  if (!control_running_) {
    log_error_code("control server not started; the engine runs without it", errno);
    return;
  }
  log_info("control server started");
  // Until control_running_ was set, publish_control_snapshot did nothing, so a change made since
  // the server took its first snapshot would go unheard. If there was none, nothing is sent.
  publish_control_snapshot();  // settings may have changed meanwhile
}

void Core::stop_control_server() {
  // The exchange lets only one call stop the server, and from then on publish_control_snapshot
  // does nothing.
  if (control_running_.exchange(false)) control_server_.stop();
}

void Core::publish_control_snapshot() {
  if (control_running_ && !control_server_.publish_snapshot()) {
    log_error("control snapshot not published (too large)");
  }
}

// Only submits the change. On true the server reads runtime_json again, publishes it and answers
// the editor; on false it sends `error`.
bool Core::handle_control_mutation(UserConfigMutationKind kind, const std::string& text,
                                   uint64_t* error) {
  if (control_hook_) {
    control_hook_(kind == UserConfigMutationKind::Replace ? ControlMessageType::replaceUserConfig
                                                          : ControlMessageType::patchUserConfig);
  }
  std::string unused;
  return settings_writer_.submit(kind, text, &unused, error);
}

// Runs on the client's thread, so several requests can be here at once. False ends the connection
// without an answer, and so does an empty reply.
bool Core::handle_control_request(ControlMessageType type, const std::string& text,
                                  ControlMessageType* reply_type, std::string* reply) {
  if (control_hook_) control_hook_(type);
  switch (type) {
    case ControlMessageType::lexiconRequest:
      *reply_type = ControlMessageType::lexiconResult;
      return mivora::handle_lexicon_control_request(session_manager_.user_data(), text, reply);
    case ControlMessageType::userBackupRequest:
      *reply_type = ControlMessageType::userBackupResult;
      // Made anew for each request, so nothing is carried over from one to the next except the
      // user data and the writer.
      return mivora::UserBackupService(session_manager_.user_data(), settings_writer_)
          .handle_request(text, reply);
    case ControlMessageType::wordListRequest:
      *reply_type = ControlMessageType::wordListResult;
      return mivora::WordListRequests(session_manager_.user_data()).handle(text, reply);
    case ControlMessageType::pluginRequest:
      *reply_type = ControlMessageType::pluginResult;
      *reply = plugin_admin_->handle(text);
      // Always true, so only an empty reply could still end the connection.
      return true;
    case ControlMessageType::dataFolderRequest:
      *reply_type = ControlMessageType::dataFolderResult;
      return handle_data_folder_request(text, reply);
    default:
      return false;
  }
}

}  // namespace kvb
