#pragma once

// The inside of plugin administration.
//
//   admin.cpp          requests, and the thread that runs jobs
//   admin_import.cpp   a package from a zip file
//   admin_replace.cpp  a package in the place of another, and removal
//   admin_consent.cpp  inspecting a plugin, and asking the user

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <thread>

#include "engine/config/config.h"
#include "service/plugins/admin.h"
#include "service/plugins/manifest.h"
#include "service/plugins/package_digest.h"

namespace mivora::plugin {

// A package whose id is taken: it waits for the user to say what becomes of it.
struct HeldImport {
  std::string staging;  // the folder that goes away afterwards
  std::string package;  // the plugin's folder in it
  std::string id;
};

// What a plugin is now. With an error the rest is as far as it was known.
struct Inspection {
  std::string error;
  std::string detail;
  Manifest manifest;
  PackageDigest digest;
  bool consent = false;
  std::string program;
};

// Holds the answer to one question. Answer functions may outlive the administration.
struct Mailbox {
  std::mutex mutex;
  std::condition_variable changed;
  bool closed = false;
  uint64_t ticket = 0;  // an answer to another question doesn't count
  std::optional<bool> answer;
};

struct Admin::Impl {
  struct Job {
    uint64_t id = 0;
    std::string kind;
    std::string state;
    std::string error;
    std::string detail;
    std::string result = "{}";  // JSON
    uint64_t done_bytes = 0;
    uint64_t total_bytes = 0;
  };

  AdminOptions options;
  AdminHooks hooks;
  const Host* host = nullptr;
  std::shared_ptr<Mailbox> mailbox = std::make_shared<Mailbox>();
  std::atomic<bool> stopped{false};
  std::mutex stop_mutex;
  std::thread thread;

  std::mutex mutex;  // guards the rest; never held while working
  std::condition_variable wake;
  std::function<void()> pending;
  bool busy = false;
  Job job;
  std::optional<HeldImport> held;

  // admin.cpp
  nlohmann::json answer(const std::string& request);
  nlohmann::json status() const;
  nlohmann::json list(uint64_t offset) const;
  nlohmann::json job_reply(const nlohmann::json& number);
  nlohmann::json decide_import(const std::string& operation, const nlohmann::json& request);
  nlohmann::json start_job(const std::string& kind, std::function<void()> work);
  void run();
  void fail(const std::string& error, const std::string& detail = "");
  void finish(const nlohmann::json& result);
  void set_state(const std::string& state);
  Config::PluginsConfig plugins() const;
  bool patch(const std::string& json) const { return hooks.patch && hooks.patch(json); }
  bool reload() const;  // lets the host look at all plugins anew
  bool speaks_chinese() const;
  std::function<bool()> stop_check() {
    return [this] { return stopped.load(); };
  }
  std::string installed(const std::string& id) const;  // where the plugin lies
  static void discard(const HeldImport& import);

  // admin_import.cpp
  void import_job(const std::string& file);
  bool unpack(const std::string& file, HeldImport* import, std::string* version);
  bool make_staging_folder(HeldImport* import) const;

  // admin_replace.cpp
  void commit_job(const HeldImport& import, bool replace);
  void replace(const HeldImport& import);
  void delete_job(const std::string& id);
  bool note_roles(const Config::PluginsConfig& before, const std::string& id,
                  const std::string& old) const;
  bool take_from_roles(const Config::PluginsConfig& before, const std::string& id);
  bool give_roles_back(const Config::PluginsConfig& before, const std::string& id);
  void finish_interrupted_replacement();
  std::string roles_note() const;  // the file that remembers emptied roles
  bool wait_for_exit(const std::string& id) const;
  bool remove_to_trash(const std::string& path) const;

  // admin_consent.cpp
  Inspection inspect(const std::string& id);
  void inspect_job(const std::string& id);
  void confirm_job(const std::string& id);
  void confirm_voice_job(const std::string& id);
  bool agreed(const Question& question);
};

bool exists(const std::string& path);  // also a link that leads nowhere
std::string shown_name(const Manifest& manifest);
std::vector<std::string> declared(const Manifest& manifest);

}  // namespace mivora::plugin
