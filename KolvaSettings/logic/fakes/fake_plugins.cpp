/*
 * Answers plugin requests from a store in memory. pluginAnswer chooses a branch by the request's
 * "op", and slow work is modelled as a job: startJob stores the states it will report in advance,
 * and pollJob hands them out, one for each "job" request. Changes to the store are made while the
 * request is answered, so they are visible before the job reports "done". An import whose id is
 * taken waits in `held` under its job's number until import_commit or import_cancel names that
 * number. Deleting a plugin also changes the backend's settings document.
 */
#include "KolvaSettings/logic/fakes/fake_plugins.h"

#include <algorithm>

#include "KolvaSettings/logic/fakes/fake_backend.h"
#include "KolvaSettings/logic/models/model_rules.h"
#include "platform/ascii.h"

namespace kolva::settings {
namespace {

using Object = JSONValue::Object;

JSONValue accepted(Object members = {}) {
  members.emplace("ok", true);
  return members;
}
JSONValue refused(const char* word, const std::string& detail = "") {
  return Object{{"ok", false}, {"error", word}, {"detail", detail}};
}

const JSONValue kWaiting = Object{{"state", "waiting"}};
JSONValue doneState(Object result) {
  return Object{{"state", "done"}, {"result", std::move(result)}};
}
JSONValue failedState(const char* word) {
  return Object{{"state", "failed"}, {"error", word}, {"detail", ""}, {"result", Object{}}};
}

// The number is raised before use, so the first job is 1 and 0 stays free to mean "no job".
// Afterwards nextJob is the number of the job just started, which importPlugin relies on.
JSONValue startJob(FakePluginStore* store, std::vector<JSONValue> states) {
  store->jobs[++store->nextJob] = std::move(states);
  return accepted({{"job", store->nextJob}});
}

// A job in which the user is asked something first.
JSONValue startQuestion(FakePluginStore* store, JSONValue result) {
  // A negative `waits` counts as 0; cast unclamped to size_t it would ask for a huge vector. With
  // waits = 2 the states are waiting, waiting, result, so the third poll gets the result.
  std::vector<JSONValue> states(static_cast<size_t>(std::max(0, store->waits)), kWaiting);
  states.push_back(std::move(result));
  return startJob(store, std::move(states));
}

bool declares(const FakePlugin& plugin, const char* ability) {
  return std::find(plugin.declares.begin(), plugin.declares.end(), ability) !=
         plugin.declares.end();
}

JSONValue row(const FakePlugin& plugin) {
  // A broken plugin is described by three members, so a reader has to check "valid" before it
  // looks for a name or a version.
  if (!plugin.error.empty()) {
    return Object{{"id", plugin.id}, {"valid", false}, {"error", plugin.error}};
  }
  Object object = {
      {"id", plugin.id},
      {"valid", true},
      {"name", plugin.name},
      {"version", plugin.version},
      {"description", plugin.summary},
      {"declares", JSONValue::strings(plugin.declares)},
      {"recorded", plugin.recorded},
      {"voice_recorded", plugin.voiceRecorded},
  };
  // The limits of an ability are listed just when the plugin declares it, though the struct holds
  // defaults for them in any case.
  if (declares(plugin, "voice")) {
    object.emplace("voice_stream", plugin.voiceStream);
    object.emplace("voice_max_seconds", plugin.voiceMaxSeconds);
  }
  if (declares(plugin, "translate")) {
    object.emplace("translate_sources", JSONValue::strings(plugin.translateSources));
    object.emplace("translate_targets", JSONValue::strings(plugin.translateTargets));
  }
  return object;
}

JSONValue listed(const FakePluginStore& store) {
  // Sorting works on a copy, which leaves the store's own order and pointers into it alone.
  std::vector<FakePlugin> plugins = store.plugins;
  std::stable_sort(plugins.begin(), plugins.end(),
                   [](const FakePlugin& a, const FakePlugin& b) { return a.id < b.id; });
  JSONValue::Array rows;
  for (const FakePlugin& plugin : plugins) rows.push_back(row(plugin));
  // Counted before the rows are moved away in the next statement. Everything fits one page, so
  // "next" is the total and "more" is false.
  const size_t count = rows.size();
  return accepted({{"plugins", std::move(rows)}, {"next", count}, {"more", false}});
}

JSONValue inspected(const FakePlugin& plugin) {
  return doneState({
      {"id", plugin.id},
      {"name", plugin.name},
      {"version", plugin.version},
      {"command", "/usr/bin/python3 -I run.py"},
      {"env", Object{}},
      {"folder", "/fake/plugins/" + plugin.id},
      {"files", 3},
      {"bytes", 48000},
      {"signature",
       Object{{"state", "apple"}, {"signer", ""}, {"team", ""}, {"quarantined", false}}},
      {"consent", plugin.recorded ? "granted" : "needed"},
  });
}

JSONValue pollJob(FakePluginStore* store, int64_t id) {
  // An unknown id makes operator[] add an empty list, and emptiness is what the next line takes as
  // "no such job". startJob must therefore be given at least one state.
  std::vector<JSONValue>& states = store->jobs[id];
  if (states.empty()) return refused("no_job");
  // A copy, because the erase below would destroy the element that a reference names. For
  // {waiting, done} the first poll returns waiting and leaves {done}, which later polls return
  // again.
  const JSONValue state = states.front();
  if (states.size() > 1) states.erase(states.begin());
  return accepted(state.isObject() ? *state.objectValue() : Object{});
}

JSONValue confirm(FakePluginStore* store, FakePlugin* plugin) {
  const bool voice = declares(*plugin, "voice");
  // Consent that is already recorded raises no question: the job is done at the first poll,
  // whatever `waits` and `refuses` say. The voice question remains due if the plugin declares
  // voice and that consent is not recorded.
  if (plugin->recorded) {
    return startJob(store, {doneState({{"id", plugin->id},
                                       {"asked", false},
                                       {"voice_ack_needed", voice && !plugin->voiceRecorded}})});
  }
  // Tested before `recorded` is set, so a refusal leaves the plugin without consent.
  if (store->refuses) return startQuestion(store, failedState("declined"));
  plugin->recorded = true;
  return startQuestion(
      store, doneState({{"id", plugin->id}, {"asked", true}, {"voice_ack_needed", voice}}));
}

JSONValue confirmVoice(FakePluginStore* store, FakePlugin* plugin) {
  if (store->refuses) return startQuestion(store, failedState("declined"));
  plugin->voiceRecorded = true;
  return startQuestion(store, doneState({{"id", plugin->id}}));
}

// A missing "job", or one that is no integer, becomes 0, which startJob never hands out.
int64_t jobOf(const JSONValue& request) {
  const JSONValue* job = request.member("job");
  return job ? job->intValue().value_or(0) : 0;
}

}  // namespace

// The pointer leads into the vector, so adding or removing plugins can invalidate it. Null when no
// plugin has the id.
FakePlugin* FakePluginStore::find(const std::string& id) {
  const auto found = std::find_if(plugins.begin(), plugins.end(),
                                  [&](const FakePlugin& plugin) { return plugin.id == id; });
  return found == plugins.end() ? nullptr : &*found;
}

void FakePluginStore::remove(const std::string& id) {
  std::erase_if(plugins, [&](const FakePlugin& plugin) { return plugin.id == id; });
}

JSONValue FakeBackend::pluginAnswer(const JSONValue& request) {
  const std::string op = request.text("op");
  FakePluginStore& store = pluginStore;
  if (op == "status") {
    return accepted({{"available", store.unavailable.empty()},
                     {"reason", store.unavailable},
                     {"plugins", store.states}});
  }
  if (op == "list") return listed(store);
  if (op == "reload") return accepted();
  if (op == "job") return pollJob(&store, jobOf(request));
  if (op == "import_commit") return commitPlugin(request);
  if (op == "import_cancel") {
    // Cancelling drops the held plugin but not the job's states, so polling that job still reports
    // "exists".
    return store.held.erase(jobOf(request)) > 0 ? accepted() : refused("no_job");
  }
  // Only these two operations are refused while plugins are unavailable. Listing, inspecting and
  // deleting go on working.
  if ((op == "confirm" || op == "import") && !store.unavailable.empty()) {
    return refused("unavailable", store.unavailable);
  }
  if (op == "import") return importPlugin(request.text("file"));

  // Sorted out before the id is looked up, so that an unknown operation is not reported as
  // "not_found".
  if (op != "inspect" && op != "confirm" && op != "confirm_voice" && op != "delete") {
    return refused("unknown_op");
  }
  FakePlugin* plugin = store.find(request.text("id"));
  if (!plugin) return refused("not_found");
  if (op == "inspect") return startJob(&store, {inspected(*plugin)});
  if (op == "confirm") return confirm(&store, plugin);
  if (op == "confirm_voice") return confirmVoice(&store, plugin);
  return deletePlugin(plugin->id);
}

JSONValue FakeBackend::deletePlugin(const std::string& id) {
  // `id` may be a reference into the very plugin that is erased, as it is when pluginAnswer calls
  // this, and the name is still needed below.
  const std::string removed = id;  // of the plugin that goes
  pluginStore.remove(removed);
  JSONValue document = config;
  // Several roles can have chosen the same plugin, so every one that names it is cleared.
  for (const ModelRole role : allModelRoles) {
    const JSONValue* chosen = document.value(pluginKey(role).path);
    if (chosen && *chosen == JSONValue(removed)) {
      document = document.setting(pluginKey(role).path, "");
    }
  }
  // Pushed once after all roles are done, and not at all if none had chosen the plugin.
  if (document != config) pushExternalChange(document);
  return startJob(&pluginStore, {doneState({{"id", removed}})});
}

JSONValue FakeBackend::importPlugin(const std::string& file) {
  FakePlugin plugin;
  // "Demo.zip" gives "demo" and "a.b.zip" gives "a.b". Without a dot rfind returns npos and the
  // whole name is used.
  plugin.id = platform::ascii_lower(file.substr(0, file.rfind('.')));
  if (!ModelRules::isPluginID(plugin.id)) {
    // The request itself is accepted; the failure appears when the job is polled.
    return startJob(&pluginStore, {failedState("no_manifest")});
  }
  plugin.name = plugin.id;
  plugin.version = "1.0";
  plugin.declares = {"rank", "compose", "next"};
  const Object imported = {{"id", plugin.id}, {"version", plugin.version}};
  if (const FakePlugin* installed = pluginStore.find(plugin.id)) {
    Object question = imported;
    question.emplace("installed_version", installed->version);
    // Must match the id that commitPlugin builds when it keeps both, for example "demo-2" next to
    // "demo".
    question.emplace("keep_both_id", plugin.id + "-2");
    JSONValue answer =
        startJob(&pluginStore, {Object{{"state", "exists"}, {"result", std::move(question)}}});
    // Has to follow startJob directly, since nextJob is the key under which commit and cancel will
    // look for the plugin.
    pluginStore.held[pluginStore.nextJob] = std::move(plugin);
    return answer;
  }
  pluginStore.plugins.push_back(std::move(plugin));
  return startJob(&pluginStore, {doneState(imported)});
}

JSONValue FakeBackend::commitPlugin(const JSONValue& request) {
  const int64_t job = jobOf(request);
  // Extracting takes the entry out of the map, so a second commit of the same job is refused.
  const auto held = pluginStore.held.extract(job);
  if (held.empty()) return refused("no_job");
  FakePlugin plugin = held.mapped();
  Object result;
  if (request.text("mode") == "replace") {
    pluginStore.remove(plugin.id);
    result.emplace("replaced", true);
  } else {
    plugin.id += "-2";
  }
  // Read before the plugin is moved into the store.
  result.emplace("id", plugin.id);
  pluginStore.plugins.push_back(std::move(plugin));
  // The job keeps its number and its "exists" state is overwritten, so a caller that goes on
  // polling the same job now sees "done".
  pluginStore.jobs[job] = {doneState(std::move(result))};
  return accepted({{"job", job}});
}

}  // namespace kolva::settings
