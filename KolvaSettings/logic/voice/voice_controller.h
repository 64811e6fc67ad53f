#pragma once

// What the page for voice input shows: the speech models and what can be done with them,
// what is missing, and how fast a model is that was just installed. Main thread only; made
// with std::make_shared, then `connect`ed.

#include <memory>
#include <optional>
#include <stop_token>
#include <thread>

#include "KolvaSettings/logic/models/models_controller.h"
#include "KolvaSettings/logic/packs/pack_controller.h"
#include "KolvaSettings/logic/settings/config_model.h"

namespace kolva::settings {

class VoiceController : public Observable, public std::enable_shared_from_this<VoiceController> {
 public:
  struct Parts {
    std::shared_ptr<ConfigModel> model;
    std::shared_ptr<PackController> packs;
    std::shared_ptr<ModelsController> models;
    bool canRecognize = true;  // the programs that run the models are there
  };
  explicit VoiceController(Parts parts) : parts_(std::move(parts)) {}
  ~VoiceController() override { close(); }

  void connect();
  // Ends a trial and waits for it.
  void close();

  bool isTesting() const { return testing_; }
  // The trial that runs, or what the last one found out.
  std::optional<LocalText> trialLine() const;
  bool trialFailed() const;

  std::optional<LocalText> problem() const;  // why nothing can be recognised
  std::optional<LocalText> plugin() const;   // which plugin hears, and how much
  bool hasNoKey() const;

  bool inUse(VoiceModelKind kind) const;
  LocalText rowName(VoiceModelKind kind) const;
  LocalText hint(VoiceModelKind kind) const;
  bool canUse(VoiceModelKind kind) const;
  void use(VoiceModelKind kind);
  bool canPress(VoiceModelKind kind) const;
  bool canRemove(VoiceModelKind kind) const;
  bool canImport() const;

 private:
  const ModelCard* card(VoiceModelKind kind) const;
  bool isInstalled(VoiceModelKind kind) const;
  bool isBusy(VoiceModelKind kind) const;
  bool isOtherBusy(VoiceModelKind kind) const;
  VoiceModelKind selected() const;
  void packChanged(const PackEvent& event);
  Task<void> tryModel();

  const Parts parts_;
  bool testing_ = false;
  std::optional<double> milliseconds_;  // of the last trial; 0 for a failed one
  Subscription packEvents_;
  std::stop_source closing_;
  std::thread trial_;  // gives way to nobody, or it would find the model slow
};

}  // namespace kolva::settings
