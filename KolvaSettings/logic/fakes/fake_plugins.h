#pragma once

// Plugins that exist only in memory, with the jobs that the input method would run.

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "KolvaSettings/logic/state/json_value.h"

namespace kolva::settings {

struct FakePlugin {
  std::string id;
  std::string name;
  std::string version;
  std::vector<std::string> declares;  // "rank", "voice"
  std::string summary;
  bool recorded = false;       // the user's consent
  bool voiceRecorded = false;  // the consent to listen
  bool voiceStream = false;
  int voiceMaxSeconds = 300;
  std::vector<std::string> translateSources = {"zh", "en"};
  std::vector<std::string> translateTargets = {"en", "ja", "ko", "fr", "de", "es", "ru", "zh"};
  std::string error;  // what is wrong with it
};

struct FakePluginStore {
  std::vector<FakePlugin> plugins;
  std::string unavailable;  // why there are no plugins here; empty when there are
  JSONValue::Object states;
  bool refuses = false;  // the user says no to every question
  int waits = 0;         // how often a question is still open when it is asked about
  std::map<int64_t, std::vector<JSONValue>> jobs;  // what each will report, the last for ever
  int64_t nextJob = 0;
  std::map<int64_t, FakePlugin> held;  // imported, while the user chooses what to replace

  FakePlugin* find(const std::string& id);
  void remove(const std::string& id);
};

}  // namespace kolva::settings
