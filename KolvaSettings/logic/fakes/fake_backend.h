#pragma once

// The settings application without an input method: settings, backups, word lists, own
// words and plugins that are kept in memory until the window closes.
//
// Answers look like those of the input method. Tests can hold them, make them fail, and
// change settings from outside. Main thread only.

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "KolvaSettings/logic/channel/word_list_requests.h"
#include "KolvaSettings/logic/fakes/fake_plugins.h"
#include "KolvaSettings/logic/settings/config_schema.h"
#include "KolvaSettings/logic/settings/settings_backend.h"
#include "KolvaSettings/logic/words/my_words.h"

namespace kolva::settings {

class FakeBackend : public SettingsBackend, public ControlRequester {
 public:
  explicit FakeBackend(JSONValue document = ConfigSchema::defaultDocument())
      : config(std::move(document)) {}

  Task<Result<JSONValue>> loadConfig() override;
  Task<Result<JSONValue>> applyPatch(JSONValue patch, std::stop_token stop = {}) override;
  Task<Result<BackendInfo>> info() override;
  Task<Result<void>> perform(SettingsAction action) override;
  Subscription changes(std::function<void(const JSONValue&)> listener) override;
  Task<Result<JSONValue>> requestJSON(ControlRequestKind kind, JSONValue request,
                                      std::optional<double> timeout = {},
                                      std::stop_token stop = {}) override;

  // What was asked of it, and what it keeps. Tests may change it behind everybody's back.
  struct Request {
    ControlRequestKind kind{};
    JSONValue value;
    std::optional<double> timeout;
    std::optional<std::string> file;  // contents of the file that "path" names, up to 1 MiB
  };
  JSONValue config;
  std::vector<JSONValue> receivedPatches;  // also those that are held or fail
  std::vector<SettingsAction> performedActions;
  int loadCount = 0;
  std::vector<Request> requests;
  std::vector<WordListInfo> wordListStore;
  std::vector<MyWord> myWordStore;  // oldest first
  FakePluginStore pluginStore;

  BackendInfo infoValue = {"0.0.0-fake", "fake"};
  std::function<JSONValue(const JSONValue&)> normalizer;  // applied to every patched document
  std::optional<SettingsError> loadFailure;               // until it is taken back
  std::optional<SettingsError> actionFailure;             // the same

  // One for each patch or request to come.
  void failNextPatches(std::vector<SettingsError> errors) { failures_ = std::move(errors); }
  void failNextRequests(std::vector<SettingsError> errors) { requestFailures_ = std::move(errors); }
  void scriptAnswer(ControlRequestKind kind, JSONValue answer);

  void hold() { holding_ = true; }
  void release();      // also those to come
  void releaseHeld();  // only those that wait now
  int heldCount() const { return static_cast<int>(heldPatches_.size()); }
  Task<void> waitForPatches(size_t count);
  void holdRequests() { holdingRequests_ = true; }
  void releaseRequests();

  // As if somebody else had changed the settings.
  void pushExternalChange(JSONValue document);
  void setMyWords(std::vector<MyWord> words);

 private:
  // By operation; the fake's side of each kind of request.
  JSONValue answer(ControlRequestKind kind, const JSONValue& request);
  JSONValue backupAnswer(const std::string& operation, const std::string& path, int64_t components);
  JSONValue wordListAnswer(const std::string& operation, const JSONValue& request);
  JSONValue importAnswer(const std::string& operation, const std::string& path);
  JSONValue myWordsAnswer(const std::string& operation, const JSONValue& request);
  JSONValue queryWords(const JSONValue& request) const;
  JSONValue setReading(const std::string& operation, const JSONValue& request);
  JSONValue pluginAnswer(const JSONValue& request);
  JSONValue importPlugin(const std::string& file);
  JSONValue commitPlugin(const JSONValue& request);
  JSONValue deletePlugin(const std::string& id);

  static JSONValue failed(const std::string& operation, int64_t code, JSONValue::Object extra = {});
  // Every success of a word request names all lists.
  JSONValue done(const std::string& operation, JSONValue::Object extra = {}) const;
  std::vector<MyWordLine> readLines(std::string_view text) const;
  void countMyWords();

  std::vector<SettingsError> failures_;
  std::vector<SettingsError> requestFailures_;
  std::vector<std::pair<ControlRequestKind, JSONValue>> scriptedAnswers_;
  bool holding_ = false;
  std::vector<Completion<void>> heldPatches_;
  std::vector<std::pair<size_t, Completion<void>>> patchWaiters_;
  bool holdingRequests_ = false;
  std::vector<Completion<void>> heldRequests_;
  Signal<const JSONValue&> changes_;

  std::map<std::string, std::vector<GuessedReading>> guessed_;  // by the id of their list
  int nextListNumber_ = 0;
};

}  // namespace kolva::settings
