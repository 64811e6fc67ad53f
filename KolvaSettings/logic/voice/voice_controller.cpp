/*
 * Combines the state of packs, models and settings into what can be shown and pressed for voice
 * input, and times SenseVoice after it is installed. `connect` listens for pack events and edits;
 * an installed event leads to `tryModel`, which runs a `SpeechTrial` on a thread and takes up the
 * result when it resumes. `testing_` and `milliseconds_` hold the course of that trial: no value
 * means no result, 0 a failure. The remaining methods compute their answers afresh at each call.
 */
#include "KolvaSettings/logic/voice/voice_controller.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "KolvaSettings/logic/keys/switch_keys.h"
#include "KolvaSettings/logic/voice/speech_trial.h"

namespace kolva::settings {
namespace {

std::string roleValue(VoiceModelKind kind) {
  return std::string(kind == VoiceModelKind::qwen ? RoleValue::qwen : RoleValue::senseVoice);
}

}  // namespace

void VoiceController::connect() {
  // The callbacks hold the controller only weakly, so being subscribed doesn't keep it alive.
  const std::weak_ptr<VoiceController> weak = weak_from_this();
  packEvents_ = parts_.packs->events.subscribe([weak](const PackEvent& event) {
    if (const auto self = weak.lock()) self->packChanged(event);
  });
  ConfigModel& model = *parts_.model;
  // The model has one handler, so the earlier one is kept and called first; without that, its
  // owner would hear of no more edits.
  model.edited = [weak, before = model.edited](const ConfigKey& key) {
    if (before) before(key);
    const auto self = weak.lock();
    // An empty optional also differs from 0, so only a failed trial gets past this. Choosing
    // another model forgets the failure, while a measured time stays.
    if (!self || key != VoiceKeys::model || self->milliseconds_ != 0) return;
    self->milliseconds_.reset();
    self->changed();
  };
}

void VoiceController::close() {
  // The stop comes before the join, or closing would wait for the whole trial. It makes
  // `SpeechTrial` kill its worker. A second call finds nothing to join.
  closing_.request_stop();
  if (trial_.joinable()) trial_.join();
}

// Trials: only SenseVoice is timed.

void VoiceController::packChanged(const PackEvent& event) {
  if (event.subject != PackSubject::voice(VoiceModelKind::senseVoice)) return;
  // Any event about this model, a removal too, makes the old result void.
  milliseconds_.reset();
  if (event.kind == PackEvent::Kind::installed) tryModel();
  changed();
}

Task<void> VoiceController::tryModel() {
  // Keeps the controller alive while the coroutine is suspended, since its members are used
  // afterwards.
  const auto self = shared_from_this();
  const PackApplication& application = parts_.packs->application();
  // `testing_` lets only one trial run at a time. The worker and data folder are dereferenced
  // below, so they must be checked here.
  if (testing_ || closing_.stop_requested() || !application.voiceAvailable() ||
      selected() != VoiceModelKind::senseVoice || !parts_.packs->dataFolder()) {
    co_return;
  }
  const ModelStore store{*parts_.packs->dataFolder(), VoiceModelKind::senseVoice};
  const auto installed = store.installed();
  if (!installed) co_return;
  const SpeechTrial tried{*application.voiceWorker, installed->folder + "/model.int8.onnx",
                          installed->folder + "/tokens.txt"};
  testing_ = true;
  changed();
  // The job gets copies of the paths and the stop token and touches no member from its thread.
  auto trial = on_worker([tried, stop = closing_.get_token()] { return tried.run(stop); },
                         [this](std::function<void()> job) {
                           // The thread of an earlier trial has done its work but is still
                           // joinable, and assigning to a joinable `std::thread` ends the program.
                           if (trial_.joinable()) trial_.join();
                           trial_ = std::thread(std::move(job));
                         });
  const std::optional<double> took = co_await trial;
  testing_ = false;
  // No result becomes 0, which `trialFailed` looks for.
  milliseconds_ = took.value_or(0);
  changed();
}

std::optional<LocalText> VoiceController::trialLine() const {
  if (testing_) return LocalText::key("voice.device_testing");
  if (selected() != VoiceModelKind::senseVoice || !milliseconds_) return {};
  if (trialFailed()) return LocalText::key("voice.model_failed");
  // At least 1 is shown: 0.3 ms would otherwise round to 0.
  return LocalText::key("voice.device_cpu_result",
                        {std::to_string(std::max(std::lround(*milliseconds_), 1L))});
}

bool VoiceController::trialFailed() const {
  return !testing_ && selected() == VoiceModelKind::senseVoice && milliseconds_ == 0;
}

// What is missing

std::optional<LocalText> VoiceController::problem() const {
  if (!parts_.canRecognize) return LocalText::key("mac.voice.no_recognizer");
  // The models bring what tells speech from other sound, which plugins need as well.
  const bool anyInstalled = std::any_of(allVoiceModelKinds.begin(), allVoiceModelKinds.end(),
                                        [this](VoiceModelKind kind) { return isInstalled(kind); });
  // Waits until the packs are ready, as a model may only seem to be missing before that.
  if (RoleValue::plugin(parts_.models->shown(ModelRole::voice)) && parts_.packs->ready() &&
      !anyInstalled) {
    return LocalText::key("mac.voice.plugin_no_detector");
  }
  return {};
}

std::optional<LocalText> VoiceController::plugin() const {
  constexpr int64_t kLongest = 60;  // seconds, unless the settings say otherwise
  const auto id = RoleValue::plugin(parts_.models->shown(ModelRole::voice));
  const std::vector<PluginRow>& plugins = parts_.models->plugins();
  const auto row = std::find_if(plugins.begin(), plugins.end(), [&](const PluginRow& plugin) {
    // Without a plugin `id` is empty and equals no plugin's, so no row is found and `*id` below is
    // never reached empty.
    return plugin.id == id && plugin.valid;
  });
  if (row == plugins.end()) return {};
  const char* mode = row->voiceStream ? "models.voice_mode_stream" : "models.voice_mode_final";
  const LocalText text = LocalText::filled("models.plugin_provides_voice",
                                           {parts_.models->label(*id), LocalText::key(mode)});
  const std::array<std::string, 2> path = {"voice", "max_seconds"};
  const JSONValue* longest = parts_.model->document().value(path);
  // A setting that is missing or no integer counts as 60 seconds.
  const int64_t seconds = longest ? longest->intValue().value_or(kLongest) : kLongest;
  // The plugin's limit is told only when it is the tighter one: 30 against 60 is, 60 against 60
  // isn't.
  if (!row->voiceMaxSeconds || *row->voiceMaxSeconds >= seconds) return text;
  return LocalText::joined(
      {text, LocalText::key("models.voice_plugin_max", {std::to_string(*row->voiceMaxSeconds)})},
      " ");
}

bool VoiceController::hasNoKey() const {
  const SwitchKeys keys(parts_.model->document());
  return std::holds_alternative<NoKey>(keys.choice(SwitchSlot::voice));
}

// The models

const ModelCard* VoiceController::card(VoiceModelKind kind) const {
  return parts_.packs->card(PackSubject::voice(kind));
}

bool VoiceController::isInstalled(VoiceModelKind kind) const {
  // A kind without a card counts as not installed.
  return card(kind) && card(kind)->installed;
}

bool VoiceController::isBusy(VoiceModelKind kind) const {
  return card(kind) && !card(kind)->activity.isIdle();
}

bool VoiceController::isOtherBusy(VoiceModelKind kind) const {
  // An import for voice blocks every kind, as no kind is left out of that check. A kind's own
  // activity doesn't count here, so its cancel button stays usable.
  return parts_.packs->importing().contains(PackImportPlace::voice) ||
         std::any_of(allVoiceModelKinds.begin(), allVoiceModelKinds.end(),
                     [&](VoiceModelKind other) { return other != kind && isBusy(other); });
}

VoiceModelKind VoiceController::selected() const {
  return namedVoiceModel(parts_.model->string(VoiceKeys::model));
}

bool VoiceController::inUse(VoiceModelKind kind) const {
  // Being chosen isn't enough: a model that was removed may still be the chosen one.
  return isInstalled(kind) && parts_.models->shown(ModelRole::voice) == roleValue(kind);
}

LocalText VoiceController::rowName(VoiceModelKind kind) const {
  LocalText name = LocalText::key("models.row_qwen");
  if (kind == VoiceModelKind::senseVoice) {
    name = LocalText::joined(
        {LocalText::key("models.row_sensevoice"), LocalText::key("voice.recommended")}, "");
  }
  return inUse(kind) ? LocalText::joined({name, LocalText::key("voice.in_use")}, " · ") : name;
}

LocalText VoiceController::hint(VoiceModelKind kind) const {
  const LocalText text =
      LocalText::key(kind == VoiceModelKind::qwen ? "voice.model_hint_qwen" : "voice.model_hint");
  return isOtherBusy(kind) ? LocalText::joined({text, LocalText::key("voice.other_busy")}, " ")
                           : text;
}

bool VoiceController::canUse(VoiceModelKind kind) const {
  return parts_.canRecognize && isInstalled(kind) && !inUse(kind) && !testing_ && !isBusy(kind) &&
         !isOtherBusy(kind);
}

void VoiceController::use(VoiceModelKind kind) {
  parts_.models->choose(ModelRole::voice, roleValue(kind));
}

bool VoiceController::canPress(VoiceModelKind kind) const {
  // During a trial nothing can be pressed. Otherwise cancelling is possible even while another
  // model is busy or no recognizer is there; the other actions need both to be in order.
  if (testing_ || !card(kind)) return false;
  switch (card(kind)->button().kind) {
    case PackButton::Kind::cancel:
      return true;
    case PackButton::Kind::checking:
      return false;
    default:
      return parts_.canRecognize && !isOtherBusy(kind);
  }
}

bool VoiceController::canRemove(VoiceModelKind kind) const {
  // The trial's worker is reading the model's files, so they must stay until it ends.
  return card(kind) && card(kind)->canRemove() && !testing_ && !isOtherBusy(kind);
}

bool VoiceController::canImport() const {
  return parts_.canRecognize && !testing_ && parts_.packs->ready() &&
         parts_.packs->canImport(PackImportPlace::voice);
}

}  // namespace kolva::settings
