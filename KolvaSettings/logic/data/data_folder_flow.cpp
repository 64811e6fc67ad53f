/*
 * Runs the dialogue for moving the data folder as a state machine: idle, checking, a question or
 * two, moving, and back to idle. choose() has the folder checked, chooseMode() and confirm() take
 * the user's replies, and move() sends the request and hands over to follow(). While follow()
 * waits for the input method, measure() sizes the copy on disk, and both feed the one progress
 * line through showLine(). refresh() has to succeed before a change can start, and it also picks
 * up a move that is already running.
 */
#include "KolvaSettings/logic/data/data_folder_flow.h"

#include <algorithm>
#include <filesystem>

#include "platform/system_facts.h"

namespace kolva::settings {

using Kind = DataFolderFlow::Phase::Kind;

bool DataFolderFlow::canChange() const {
  return info_ && info_->movable && !unavailable_ && phase_.kind == Kind::idle;
}

bool DataFolderFlow::canChooseDefault() const {
  // With the default folder in use, a pointed path can still be set, so choosing the default is
  // offered then as well.
  return canChange() && (!info_->isDefault || !info_->pointedPath.empty());
}

// Listeners are told here, so notice_ and progress_ must be set before the call to be seen
// together with the new phase.
void DataFolderFlow::enter(Phase phase) {
  phase_ = std::move(phase);
  changed();
}

void DataFolderFlow::fail(ErrorMessage notice) {
  notice_ = std::move(notice);
  enter(Kind::idle);
}

std::optional<DataFolderFlow::Copying> DataFolderFlow::copying(bool copies,
                                                               const std::string& folder,
                                                               uint64_t total) {
  // There is nothing to measure without a copy, an absolute path or a known total.
  if (!copies || !folder.starts_with('/') || total == 0) return {};
  return Copying{folder, total};
}

Task<void> DataFolderFlow::refresh(std::stop_token stop) {
  const auto self = shared_from_this();
  if (!hasClient_) {
    unavailable_ = SettingsError::serverUnavailable();
    changed();
    co_return;
  }
  const uint64_t end = platform::monotonic_ms() + static_cast<uint64_t>(timing_.deadline * 1000);
  double wait = timing_.poll;
  std::optional<DataFolderInfo> answer;
  while (!answer) {
    auto asking = client_.query(stop);
    const auto info = co_await asking;
    if (stop.stop_requested()) co_return;
    if (info) {
      answer = *info;
      break;
    }
    // Blocks canChange() while the tries go on, even if info_ still holds an earlier answer.
    unavailable_ = info.error();
    changed();
    if (!DataFolderClient::isAway(info.error()) || platform::monotonic_ms() >= end) co_return;
    auto waiting = pause(wait, stop);
    co_await waiting;
    if (stop.stop_requested()) co_return;
    // With the default timing the pauses are 0.25, 0.5, 1 and then 2 seconds, where they stay.
    wait = std::min(timing_.longestTry, 2 * wait);
  }
  info_ = answer;
  unavailable_.reset();
  changed();
  const DataFolderMoveStatus move = answer->lastMove;
  // A phase other than idle means that a question or another follow() is active; entering moving
  // here would overwrite it.
  if (phase_.kind != Kind::idle || move.isOver()) co_return;
  progress_ = DataFolderText::progress(&move);
  enter({Kind::moving, {}, DataFolderMode::copy, move.id});
  auto following = follow(
      move.id, copying(move.mode == "copy" || move.mode == "replace", move.to, move.totalBytes),
      stop);
  co_await following;
}

Task<void> DataFolderFlow::choose(std::optional<std::string> folder) {
  const auto self = shared_from_this();
  if (!canChange()) co_return;
  notice_.reset();
  // Leaves idle before the request is sent, so a second choose() is turned away by canChange().
  enter(Kind::checking);
  auto asking = client_.check(std::move(folder));
  const auto check = co_await asking;
  if (!check) {
    fail(ErrorMessages::message(check.error()));
  } else if (!check->ok) {
    fail(DataFolderText::refusal(check->error, *check));
  } else {
    // The folder in use holds data too, but there is no point in asking what to do with it, so
    // `same` skips that question.
    const bool holdsData = check->existing && !check->same;
    enter({holdsData ? Kind::chooseMode : Kind::confirm, *check, DataFolderMode::copy, 0});
  }
}

void DataFolderFlow::chooseMode(DataFolderMode mode) {
  if (phase_.kind == Kind::chooseMode) enter({Kind::confirm, phase_.check, mode, 0});
}

void DataFolderFlow::cancel() {
  if (phase_.kind != Kind::moving && phase_.kind != Kind::idle) enter(Kind::idle);
}

void DataFolderFlow::confirm() {
  if (phase_.kind != Kind::confirm) return;
  // Copied because enter() replaces phase_, and with it the check and the mode.
  const Phase confirmed = phase_;
  enter(Kind::checking);
  move(confirmed.check, confirmed.mode);
}

Task<void> DataFolderFlow::move(DataFolderCheck check, DataFolderMode mode) {
  const auto self = shared_from_this();
  // The input method adds its own folder to the one that the user chose.
  std::optional<std::string> folder;
  if (!check.toDefault) {
    const size_t end = check.target.find_last_not_of('/') + 1;
    // Takes off the last part, so "/x/data/" is sent as "/x". Trailing slashes go first, as
    // parent_path() of "/x/data/" would be "/x/data".
    folder = std::filesystem::path(check.target.substr(0, end)).parent_path();
  }
  auto asking = client_.move(folder, mode);
  const auto answer = co_await asking;
  if (!answer) {
    fail(ErrorMessages::message(answer.error()));
  } else if (!answer->accepted) {
    fail(DataFolderText::refusal(answer->error, check));
  } else if (answer->switchedOnly) {
    // refresh() takes up a running move in the idle phase alone, so the phase is reset first.
    enter(Kind::idle);
    auto reading = refresh({});
    co_await reading;
  } else {
    progress_ = DataFolderText::progress(nullptr);
    enter({Kind::moving, {}, mode, answer->moveID});
    auto following =
        follow(answer->moveID,
               copying(mode != DataFolderMode::useExisting, check.target, check.sizeBytes), {});
    co_await following;
  }
}

Task<void> DataFolderFlow::follow(uint64_t id, std::optional<Copying> copying,
                                  std::stop_token stop) {
  const auto self = shared_from_this();
  counted_.reset();
  std::stop_source measuring;
  // Runs beside the wait below and isn't awaited; the stop source ends it.
  if (copying) measure(*copying, measuring.get_token());
  auto waiting = client_.waitForMove(
      id,
      [weak = weak_from_this()](const DataFolderMoveStatus* status) {
        if (const auto flow = weak.lock()) flow->show(status);
      },
      stop, timing_.poll);
  const auto info = co_await waiting;
  // Stopped before counted_ is cleared, so that a measurement still on the worker can't bring back
  // an old line.
  measuring.request_stop();
  counted_.reset();
  // Must come before the look at info: a stop arrives there as timedOut and would be shown as an
  // error.
  if (stop.stop_requested()) {
    enter(Kind::idle);
    co_return;
  }
  if (!info) {
    fail(ErrorMessages::message(info.error()));
    co_return;
  }
  info_ = *info;
  const DataFolderMoveStatus& last = info->lastMove;
  notice_.reset();
  // The latest move may be another one, whose failure or leftovers are not reported as those of
  // this move.
  if (last.id == id && last.state == DataFolderMoveStatus::State::failed) {
    notice_ = DataFolderText::failure();
  } else if (last.id == id && last.left > 0) {
    notice_ = ErrorMessage{"general.data_left", {std::to_string(last.left)}};
  }
  enter(Kind::idle);
}

Task<void> DataFolderFlow::measure(Copying copying, std::stop_token stop) {
  const auto self = shared_from_this();
  const auto megabytes = [](uint64_t bytes) { return std::to_string(bytes >> 20); };
  while (!stop.stop_requested()) {
    auto measuring =
        on_worker([folder = copying.folder] { return DataFolderMeasure::copied(folder); });
    const auto copied = co_await measuring;
    // The move may have ended while the worker was walking the folder.
    if (stop.stop_requested()) co_return;
    if (copied.value_or(0) > 0) {
      counted_ =
          ErrorMessage{"general.data_progress",
                       {megabytes(std::min(*copied, copying.total)), megabytes(copying.total)}};
      showLine(*counted_);
    }
    auto waiting = pause(timing_.measure, stop);
    co_await waiting;
  }
}

void DataFolderFlow::show(const DataFolderMoveStatus* status) {
  // Our own count fills in while the input method is away or has not counted yet; its own figures
  // win as soon as it has some.
  const bool knowsLess = !status || (status->state == DataFolderMoveStatus::State::copying &&
                                     status->copiedBytes == 0);
  showLine(counted_ && knowsLess ? *counted_ : DataFolderText::progress(status));
}

void DataFolderFlow::showLine(ErrorMessage line) {
  // Polling and measuring repeat the same line often; listeners hear of it when the text differs.
  if (progress_ == line) return;
  progress_ = std::move(line);
  changed();
}

}  // namespace kolva::settings
