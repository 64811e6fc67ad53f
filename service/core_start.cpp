// The steps of a start, in their order.

#include <cerrno>
#include <chrono>
#include <future>
#include <thread>
#include <utility>

#include "engine/dict/dictionary_manifest.h"
#include "engine/english/english_lexicon.h"
#include "engine/uv/u_mode_table.h"
#include "platform/damaged_files.h"
#include "platform/data_folders.h"
#include "platform/directories.h"
#include "platform/files.h"
#include "platform/json.h"
#include "platform/problem_log.h"
#include "service/core.h"
#include "service/experience_log.h"
#include "service/plugins/host_ranking.h"
#include "service/service_log.h"
#include "service/skin_images.h"
#include "service/translation/machine_translator.h"
#include "service/user_data.h"
#include "service/word_list_store.h"

namespace kvb {

using kolva::platform::create_directories;
using kolva::platform::directory_exists;
using kolva::platform::file_exists;
using kolva::platform::with_slash;
using mivora::ConfigStoreFailure;

namespace {

// Used for a named failure of the package settings and also when no file is named.
constexpr const char* kPackageSettingsFailed =
    "The package settings (default.json) cannot be read or are not valid.";

// Turns the file that failed into the step and the text a front end can show. `none` gets here
// when loading failed without naming a file, or gave no config, and then counts as the general
// config step.
std::pair<KVBStartStep, const char*> settings_failure(ConfigStoreFailure failure) {
  switch (failure) {
    case ConfigStoreFailure::package_settings:
      return {KVBStartStep::default_config, kPackageSettingsFailed};
    case ConfigStoreFailure::user_settings:
      return {KVBStartStep::user_config,
              "The user's settings file (default.json) cannot be read or is not valid."};
    case ConfigStoreFailure::themes:
      return {KVBStartStep::themes,
              "The themes file (themes.json) cannot be read or is not valid."};
    case ConfigStoreFailure::none:
      break;
  }
  return {KVBStartStep::config, kPackageSettingsFailed};
}

// A start waits a moment for the user's word lists. Of a list of 100,000 words the first keys
// do without.
void read_word_lists(const mivora::UserData& user_data, std::thread* reader) {
  constexpr std::chrono::milliseconds kLongestWait(150);
  // The same thread object has read the tables before, and assigning to a thread that is still
  // joinable ends the process. The wait below starts counting only after this join.
  if (reader->joinable()) reader->join();
  std::promise<void> done;
  // A future taken from a promise does not block when it is destroyed, unlike one from std::async.
  // The function can therefore return after 150 ms while the thread reads on; the thread owns the
  // promise and its own `now`.
  const std::future<void> read = done.get_future();
  *reader = std::thread([now = user_data.dictionaries(), done = std::move(done)]() mutable {
    mivora::apply_word_lists(now.pinyin.get(), now.wubi.get());
    done.set_value();
  });
  // The outcome is not looked at: a start goes on whether the lists are ready or not.
  read.wait_for(kLongestWait);
}

}  // namespace

// Runs in two halves. Up to the point where `idle_` turns false, a failure only fills in `failure`
// and returns. After that, parts are running, and a failure goes through exit_sequence() first.
bool Core::start(const StartParams& params, StartFailure* failure) {
  // The caller may pass null; the steps then write into this one.
  StartFailure unused;
  StartFailure& why = failure ? *failure : unused;
  why = {};
  // Sets code, step and message only. The error number and the paths are filled in by the step
  // that knows them, before or beside this call.
  const auto fail = [&](KVBErrorCode code, KVBStartStep step, const char* message) {
    why.code = code;
    why.step = step;
    why.message = message;
    return false;
  };
  // `started_` turns true only at the very end, so `idle_` is needed to refuse a start while parts
  // are already running.
  if (started_ || !idle_) {
    return fail(KVBErrorCode::already_started, KVBStartStep::other,
                "The engine service of this object has already been started.");
  }
  if (params.data_dir.empty() || params.user_dir.empty()) {
    return fail(KVBErrorCode::folders, KVBStartStep::other,
                "The data folder or the user data folder is not set.");
  }

  // Folders
  data_dir_ = with_slash(params.data_dir);
  user_dir_ = with_slash(params.user_dir);
  data_folder_name_ = params.data_folder_name;
  bundle_dir_ = params.bundle_dir;
  fail_apply_for_testing_ = params.fail_apply_for_testing;
  exit_step_hook_ = params.exit_step_hook;
  mivora::set_data_dir(data_dir_);
  mivora::set_user_data_dir(user_dir_);
  if (!create_directories(user_dir_)) {
    // Taken at once, before another call can overwrite errno.
    why.error_number = errno;
    return fail(KVBErrorCode::folders, KVBStartStep::other,
                "The user data folder cannot be created.");
  }
  // Done before the settings are read from this folder.
  mivora::remove_half_written_files(user_dir_);
  const std::string dictionary = data_dir_ + "pinyin.dict.bin";
  const std::string package_settings = data_dir_ + "default.json";
  const std::string manifest = mivora::dictionary_manifest_path_for_dict(dictionary);
  // Names the files for a failure of the folders or dictionaries. The settings step puts its own
  // three files here instead.
  why.paths = {dictionary, package_settings, data_dir_, user_dir_};
  if (!directory_exists(data_dir_) || !file_exists(dictionary) || !file_exists(manifest)) {
    return fail(KVBErrorCode::folders, KVBStartStep::engine,
                "The dictionaries are not in the data folder.");
  }

  // Settings
  const std::string user_settings = user_dir_ + "default.json";
  const std::string themes = data_dir_ + "themes.json";
  // Both are set before initialize(), so they are in place for the first reading of the settings.
  settings_store_.set_skin_image_check(check_skin_images);
  settings_store_.set_skin_light_mode(params.system_is_light);
  std::shared_ptr<const mivora::Config> config;
  uint64_t error = 0;
  ConfigStoreFailure file = ConfigStoreFailure::none;
  // Success without a config counts as a failure too, since everything below dereferences it.
  if (!settings_store_.initialize(package_settings, user_settings, themes, &config, &error,
                                  &file) ||
      !config) {
    const auto [step, message] = settings_failure(file);
    why.error_number = static_cast<int32_t>(error);
    why.paths = {package_settings, user_settings, themes};
    mivora::log_problem("service", message);
    return fail(KVBErrorCode::settings, step, message);
  }

  // Dictionaries
  warm_tables();
  mivora::ExperienceLog::instance().begin_new_run();
  // Zero is a real deadline and is passed on; a negative value leaves the engine's own.
  if (params.query_deadline_ms >= 0) {
    session_manager_.set_query_deadline(static_cast<uint32_t>(params.query_deadline_ms));
  }
  if (!session_manager_.initialize(dictionary, config)) {
    const char* message = "A dictionary does not load.";
    mivora::log_problem("service", message);
    return fail(KVBErrorCode::dictionary, KVBStartStep::engine, message);
  }
  read_word_lists(session_manager_.user_data(), &table_reader_);
  why.paths.clear();
  // From here on a failure must stop what runs, not just return.
  idle_ = false;
  stopping_ = false;
  background_refresh_ = params.background_refresh;
  mivora::MachineTranslator::instance().set_callback([this](const auto&) { notify_sessions(); });
  // The first settings do not go through apply_settings(): the sessions already have them from
  // initialize(), and the writer does not run yet.
  adopt_config(config, runtime_json_of(*config));

  // Everything that runs beside the sessions
  mivora::ExperienceLog::instance().configure(*config);
  // Comes before voice, which is given a pointer to the host, and before the writer, whose
  // apply_settings() uses the host without a check.
  start_plugin_host(*config);
  // With no factory, or one that returns null, `voice_started_` stays false and new sessions lose
  // their voice capabilities.
  if (params.voice) voice_feature_ = params.voice();
  if (voice_feature_) {
    voice_feature_->start(session_manager_, config, plugin_host_.get());
    voice_started_ = true;
  }
  // Looked up before the writer starts, while the user's settings are still as they were loaded;
  // the answer is used further down. Settings that do not parse count as not having the member.
  const bool has_old_modes = nlohmann::json::parse(settings_store_.user_settings(), nullptr, false)
                                 .contains("initial_state");
  if (!start_settings_writer()) {
    exit_sequence();
    return fail(KVBErrorCode::writer, KVBStartStep::config_writer,
                "The settings writer did not start.");
  }
  // Clients can send patches as soon as the channel is open, so the writer is started before it.
  start_plugin_admin(params);
  start_control_server(params);
  // Patches from sessions join the same queue as all others and come back through apply_settings()
  // on the writer's thread.
  session_manager_.set_config_patch_handler([this](const std::string& patch) {
    if (!settings_writer_.enqueue_patch(patch)) log_error("settings patch not queued");
  });
  if (has_old_modes) session_manager_.drop_legacy_initial_state();
  if (params.next_words_source) session_manager_.set_next_words_source(params.next_words_source);
  if (background_refresh_) {
    session_manager_.start_background_continuation(
        [this](uint32_t session) { return notifier_for(session); });
  }
  // Without background workers the start still succeeds, but nothing watches the dictionaries or
  // saves regularly.
  if (params.runs_background_workers && !start_workers(manifest, *config)) {
    exit_sequence();
    return fail(KVBErrorCode::writer, KVBStartStep::other, "The save worker did not start.");
  }
  // Last, because create_session() and enqueue_patch() refuse until this is true: no session meets
  // a service that is half started.
  started_ = true;
  return true;
}

// Tables that a key needs sooner or later, and that take some time to read.
void Core::warm_tables() {
  // An earlier start that failed may have left its reader here; it must be joined before the
  // object is assigned again.
  if (table_reader_.joinable()) table_reader_.join();
  table_reader_ = std::thread([] {
    // The returned tables are not used; the calls are made so that they are read before the first
    // key needs them.
    mivora::EnglishLexicon::shared();
    mivora::UModeTable::shared();
  });
}

void Core::start_plugin_host(const mivora::Config& config) {
  using mivora::plugin::Capability;
  using mivora::plugin::HostRanking;
  plugin_host_ = std::make_unique<mivora::plugin::Host>(mivora::plugin::HostOptions::for_user());
  mivora::plugin::Host& host = *plugin_host_;
  host.set_context_caps(config.context);
  host.configure(config.plugins);
  // The rankings keep using the host, which is declared before the session manager and so
  // destroyed after it.
  session_manager_.set_plugin_rankings(std::make_unique<HostRanking>(host, Capability::rank),
                                       std::make_unique<HostRanking>(host, Capability::compose));
  mivora::MachineTranslator::instance().set_plugin_host(&host);
  // Captures the host object itself, not the local name, so the function stays valid after this
  // one returns.
  session_manager_.set_plugin_next_words([&host](const std::string& context,
                                                 const std::string& language, size_t count,
                                                 double min_probability) {
    return mivora::plugin::next_words_from_plugin(host, context, language, count, min_probability);
  });
}

// Gives the writer three ways into the sessions: prepare a config, which may refuse it with an
// error; apply it; or drop what was prepared.
bool Core::start_settings_writer() {
  return settings_writer_.start(
      &settings_store_, [this](const auto& config) { apply_settings(config); },
      [this](const auto& config, uint64_t* error) {
        return session_manager_.prepare_config(config, error);
      },
      [this] { session_manager_.cancel_prepared_config(); });
}

// Empty when the session wants no notice at this moment. Otherwise the function holds copies of
// the callback and the number, so it runs later without this object's lock.
mivora::SessionManager::Notifier Core::notifier_for(uint32_t session) const {
  std::lock_guard lock(mutex_);
  if (!deliver_candidates || !notified_sessions_.contains(session)) return {};
  return [deliver = deliver_candidates, session] { deliver(session); };
}

bool Core::start_workers(const std::string& manifest, const mivora::Config& config) {
  // Sessions are told only after a reload that worked; the result goes back to the monitor.
  const auto reload = [this] {
    const bool reloaded = session_manager_.reload_dictionaries() == mivora::IPCStatus::ok;
    if (reloaded) notify_sessions();
    return reloaded;
  };
  // Only logged: the service can work with the dictionaries it has loaded. Of all the workers,
  // just the saver's result decides the return value.
  if (!dictionary_monitor_.start({manifest}, reload, {})) {
    log_error("dictionary monitor did not start");
  }
  phrase_service_.start();
  aux_code_service_.start(config.advanced.aux_code, config.advanced.aux_code_show,
                          config.advanced.aux_code_scheme);
  log_maintenance_.start();
  mivora::word_lists::set_settled_regularly(true);
  return preference_saver_.start([this](bool final) {
    // Waiting word lists are settled on regular saves only; the last save leaves them, so that
    // stopping does not take longer. The user's files are saved in both cases.
    if (!final && mivora::word_lists_wait()) {
      session_manager_.user_data().change_dictionaries(
          [](const auto& now) { mivora::settle_word_lists(now.pinyin.get(), now.wubi.get()); });
    }
    return save_user_files(final);
  });
}

}  // namespace kvb
