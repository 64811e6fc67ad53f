/*
 * Plays the settings backend and the control channel from memory. A patch is recorded, waits while
 * patches are held, then takes the next prepared failure or is merged into the config. A request
 * goes the same way, but a scripted answer of its kind comes before the computed one. Waiting
 * coroutines sit on completions in lists, which the release methods empty and finish.
 */
#include "KolvaSettings/logic/fakes/fake_backend.h"

#include <algorithm>

#include "platform/files.h"

namespace kolva::settings {
namespace {

std::optional<SettingsError> takeFirst(std::vector<SettingsError>* errors) {
  if (errors->empty()) return {};
  SettingsError first = errors->front();
  errors->erase(errors->begin());
  return first;
}

// The list is emptied before anyone goes on, since a coroutine that resumes may add a new entry to
// it.
void goOn(std::vector<Completion<void>>* held) {
  for (Completion<void>& one : std::exchange(*held, {})) one.finish();
}

}  // namespace

Task<Result<JSONValue>> FakeBackend::loadConfig() {
  ++loadCount;
  if (loadFailure) co_return *loadFailure;
  co_return config;
}

Task<Result<JSONValue>> FakeBackend::applyPatch(JSONValue patch, std::stop_token) {
  receivedPatches.push_back(patch);
  std::vector<Completion<void>> waiters;
  // Patches count on arrival, so a held or failing one also wakes those who wait. They are moved
  // out first and resumed after the erasing, because they may call waitForPatches again.
  std::erase_if(patchWaiters_, [&](auto& waiter) {
    if (waiter.first > receivedPatches.size()) return false;
    waiters.push_back(std::move(waiter.second));
    return true;
  });
  goOn(&waiters);

  if (holding_) {
    heldPatches_.emplace_back();
    auto released = heldPatches_.back().task();
    co_await released;
  }
  // Failures and the config are looked at after the wait. Patches that were held together
  // therefore build on each other's results.
  if (const auto failure = takeFirst(&failures_)) co_return *failure;
  config = MergePatch::apply(patch, config);
  if (normalizer) config = normalizer(config);
  co_return config;
}

Task<Result<BackendInfo>> FakeBackend::info() { co_return infoValue; }

Task<Result<void>> FakeBackend::perform(SettingsAction action) {
  performedActions.push_back(action);
  if (actionFailure) co_return *actionFailure;
  co_return {};
}

Subscription FakeBackend::changes(std::function<void(const JSONValue&)> listener) {
  return changes_.subscribe(std::move(listener));
}

void FakeBackend::release() {
  holding_ = false;
  releaseHeld();
}

void FakeBackend::releaseHeld() { goOn(&heldPatches_); }

void FakeBackend::releaseRequests() {
  holdingRequests_ = false;
  goOn(&heldRequests_);
}

Task<void> FakeBackend::waitForPatches(size_t count) {
  if (receivedPatches.size() >= count) co_return;
  patchWaiters_.emplace_back(count, Completion<void>());
  auto arrived = patchWaiters_.back().second.task();
  co_await arrived;
}

void FakeBackend::pushExternalChange(JSONValue document) {
  // Stored before the listeners run, so one that loads the config again gets the new document.
  config = document;
  changes_(document);
}

void FakeBackend::scriptAnswer(ControlRequestKind kind, JSONValue answer) {
  scriptedAnswers_.emplace_back(kind, std::move(answer));
}

Task<Result<JSONValue>> FakeBackend::requestJSON(ControlRequestKind kind, JSONValue request,
                                                 std::optional<double> timeout,
                                                 std::stop_token stop) {
  constexpr uint64_t kMostKept = 1u << 20;
  Request recorded = {kind, request, timeout, {}};
  std::string bytes;
  // Read before any waiting: the record shows the file as it was when the request came.
  if (platform::read_file(request.text("path"), kMostKept, &bytes)) recorded.file = bytes;
  requests.push_back(std::move(recorded));

  // A loop, because requests may be held again before this one goes on.
  while (holdingRequests_) {
    heldRequests_.emplace_back();
    auto released = heldRequests_.back().task();
    co_await released;
  }
  // A stopped request uses up neither a prepared failure nor a scripted answer.
  if (stop.stop_requested()) co_return SettingsError::timedOut();
  if (const auto failure = takeFirst(&requestFailures_)) co_return *failure;
  const auto scripted = std::find_if(scriptedAnswers_.begin(), scriptedAnswers_.end(),
                                     [&](const auto& one) { return one.first == kind; });
  if (scripted != scriptedAnswers_.end()) {
    JSONValue answer = std::move(scripted->second);
    scriptedAnswers_.erase(scripted);
    co_return answer;
  }
  co_return answer(kind, request);
}

}  // namespace kolva::settings
