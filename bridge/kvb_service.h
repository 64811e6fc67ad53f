#pragma once

// The engine as the application sees it: it starts and stops with this object,
// and every text field gets a KVBSession from it. One service runs in a process.
//
// Make it with std::make_shared: background work holds it weakly. Main thread
// only; the callbacks come on the main thread too.

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "bridge/kvb_plugin_question.h"
#include "bridge/kvb_session.h"
#include "bridge/kvb_values.h"
#include "bridge/kvb_voice.h"
#include "platform/main_queue.h"
#include "service/core.h"

namespace kvb {

inline constexpr const char* KVBErrorDomain = "KolvaBridgeErrorDomain";

struct KVBError {
  std::string domain = KVBErrorDomain;
  KVBErrorCode code = KVBErrorCode::other;
  std::string message;  // for the person who reads it
  KVBStartStep step = KVBStartStep::other;
  std::vector<std::string> paths;
  int32_t errorNumber = 0;  // of the system; 0 for none
};

struct KVBServiceConfiguration {
  std::string dataDirectory;
  std::string userDataDirectory;
  bool runsBackgroundWorkers = true;
  bool backgroundRefresh = false;
  int64_t queryDeadlineMilliseconds = -1;  // -1: the engine's own
  std::string controlChannel;
  std::string version;                            // told to the settings application
  std::shared_ptr<KVBVoiceDevices> voiceDevices;  // null: no voice input
  // Whether the desktop is light. Any thread; empty: always.
  std::function<bool()> systemIsLight;

  std::string controlSocketDirectoryForTesting;
  std::function<std::vector<std::string>(const std::string&)> nextWordsSourceForTesting;
  std::function<void(mivora::ControlMessageType)> controlHandlerHookForTesting;
  std::function<bool()> failApplyForTesting;
  std::function<void(const char*)> exitStepHookForTesting;
  std::function<bool(const std::string&)> trashForTesting;
};

struct MoveRun;

class KVBService : public std::enable_shared_from_this<KVBService> {
 public:
  KVBService();
  ~KVBService();  // stops
  KVBService(const KVBService&) = delete;
  KVBService& operator=(const KVBService&) = delete;

  // Where the user's data lies, after a move too.
  static std::string defaultUserDataDirectoryNamed(const std::string& name);
  // False when a model is still being read: the process must then end without
  // cleaning up.
  static bool finishModelLoadsForExitWithTimeout(double seconds);

  // Around the first drawing of a skin's pictures, which the signature names: when the
  // process dies in between, the next start leaves them out.
  static void beginSkinImageUse(const std::string& signature);
  static void endSkinImageUse(const std::string& signature);

  bool startWithConfiguration(const KVBServiceConfiguration& configuration, KVBError* error);
  void stop();
  bool isRunning() const;
  bool engineLost() const { return engineLost_; }  // a move of the data folder lost it

  // Null when the service does not run. `capabilities`: see service/session_manager.h.
  std::shared_ptr<KVBSession> createSessionWithCapabilities(uint64_t capabilities);

  // Settings that the front end asks for before a key
  std::string runtimeConfigJSON() const;
  bool contextWanted() const;
  int32_t contextReadUnits() const;
  bool nextWordsWanted() const;
  bool autoPairWanted() const;
  bool caretBeforeWanted() const;
  bool voicePluginChosen() const;
  bool uiLanguageIsChinese() const;
  std::vector<KVBMenuItem> menuItemsForStatus(const KVBImeStatus& status,
                                              bool includeSettings) const;
  std::string summaryForStatus(const KVBImeStatus& status) const;

  void setConfigDidChange(std::function<void(const std::string& runtimeJSON)> callback);
  void setPluginQuestionHandler(
      std::function<void(const KVBPluginQuestion&, std::function<void(bool)> answer)> handler);
  void setPluginQuestionWithdrawn(std::function<void()> callback);

  bool saveTick();
  void systemAppearanceDidChange();
  bool enqueueConfigPatch(const std::string& json);

  void loseEngineForTesting();
  std::shared_ptr<Core> coreForTesting() const { return currentCore(); }
  std::shared_ptr<Core> currentCore() const;  // also stopped, or null; any thread

 private:
  using CoreRef = std::weak_ptr<Core>;  // which core called

  std::shared_ptr<const mivora::Config> runningConfig() const;  // null when it does not run
  std::string importedSchemeName(bool chinese) const;

  bool startCoreWithParams(const StartParams& params, StartFailure* failure);
  void releaseProcessSlot();
  void listenTo(const std::shared_ptr<Core>& core);
  bool isCurrent(const CoreRef& from) const;  // and running

  // What the core told, arrived on the main thread
  void deliverConfig(const std::string& runtimeJSON, const CoreRef& from);
  void deliverCandidates(uint32_t sessionID, const CoreRef& from);
  void askPlugin(const KVBPluginQuestion& question, const std::function<void(bool)>& answer,
                 const CoreRef& from);

  // Moving the data folder (data_folder_move.cpp)
  using Run = std::shared_ptr<MoveRun>;
  void runDataMove(const datamove::Plan& plan, const CoreRef& from);
  void finishDataMoveCopy(const Run& run);
  void takePointerBack(const Run& run);
  void undoDataMove(const Run& run, const std::string& error);
  void restartAfterFailedMove(const Run& run, const std::string& error);
  bool restartCoreAt(const std::string& folder);
  void releaseLostEngine();
  void abandonDataMove();

  mutable std::mutex coreMutex_;  // guards core_
  std::shared_ptr<Core> core_;
  bool ownsProcessSlot_ = false;
  bool engineLost_ = false;
  std::map<uint32_t, std::weak_ptr<KVBSession>> sessions_;
  std::function<void(const std::string&)> configDidChange_;
  std::function<void(const KVBPluginQuestion&, std::function<void(bool)>)> pluginQuestionHandler_;
  std::function<void()> pluginQuestionWithdrawn_;
  StartParams params_;  // of the last successful start
  Run run_;             // the move in progress
  kolva::platform::SerialQueue moveQueue_;
};

}  // namespace kvb
