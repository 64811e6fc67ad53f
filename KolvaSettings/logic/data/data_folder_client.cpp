/*
 * Asks the input method, as JSON over a byte transport, where the data folder is, whether another
 * would do, and to move it. Requests go through ask(), which checks the common part of the answer
 * and hands the rest to a reader that builds the typed result. waitForMove() repeats query() until
 * the move is over, replaced by another or past its deadline. The text helpers turn codes and byte
 * counts into message keys with arguments, while DataFolderMeasure sizes an unfinished copy on
 * disk without asking the input method.
 */
#include "KolvaSettings/logic/data/data_folder_client.h"

#include <cmath>
#include <filesystem>

#include "platform/system_facts.h"

namespace kolva::settings {
namespace {

using State = DataFolderMoveStatus::State;

// Indexed by State, so the order must match the enum; State::unknown comes after the last word and
// has none here.
constexpr const char* kStates[] = {"none",     "scheduled",    "stopping", "copying",
                                   "starting", "deleting_old", "done",     "failed"};

// The enum value is the index, so useExisting (1) gives "use_existing"; a new mode needs its word
// here, or the read runs past the table.
const char* modeName(DataFolderMode mode) {
  constexpr const char* kNames[] = {"copy", "use_existing", "replace"};
  return kNames[static_cast<size_t>(mode)];
}

// A member that is absent or not a boolean reads as false.
bool flag(const JSONValue& object, const char* key) {
  const JSONValue* member = object.member(key);
  return member && member->boolValue().value_or(false);
}

uint64_t count(const JSONValue& object, const char* key) {
  // Just under 2^64 (about 1.845e19), since casting a double outside the range of uint64_t is
  // undefined. NaN fails both comparisons below and gives 0.
  constexpr double kMost = 1.8e19;
  const JSONValue* member = object.member(key);
  if (!member) return 0;
  if (const double* number = member->doubleValue()) {
    return *number >= 0 && *number < kMost ? static_cast<uint64_t>(*number) : 0;
  }
  const int64_t number = member->intValue().value_or(0);
  return number > 0 ? static_cast<uint64_t>(number) : 0;
}

DataFolderMoveStatus readMove(const JSONValue& move) {
  DataFolderMoveStatus status;
  status.id = count(move, "id");
  const JSONValue* state = move.member("state");
  // Without a state the move stays at State::none and counts as over; a word that isn't in kStates
  // becomes unknown, which does not.
  if (state && state->stringValue()) {
    const auto* found = std::find(std::begin(kStates), std::end(kStates), *state->stringValue());
    status.state = found == std::end(kStates) ? State::unknown
                                              : static_cast<State>(found - std::begin(kStates));
  }
  status.mode = move.text("mode");
  status.from = move.text("from");
  status.to = move.text("to");
  status.error = move.text("error");
  status.totalBytes = count(move, "total_bytes");
  status.copiedBytes = count(move, "copied_bytes");
  status.left = count(move, "left");
  return status;
}

Result<DataFolderInfo> readInfo(const JSONValue& answer) {
  DataFolderInfo info;
  info.path = answer.text("path");
  info.defaultPath = answer.text("default_path");
  info.isDefault = flag(answer, "is_default");
  info.movable = flag(answer, "movable");
  info.pointedPath = answer.text("pointed_path");
  info.pointerUnavailable = flag(answer, "pointer_unavailable");
  info.sizeBytes = count(answer, "size_bytes");
  if (const JSONValue* move = answer.member("last_move")) info.lastMove = readMove(*move);
  return info;
}

Result<DataFolderCheck> readCheck(const JSONValue& answer) {
  DataFolderCheck check;
  check.ok = flag(answer, "ok");
  check.error = answer.text("error");
  check.target = answer.text("target");
  check.same = flag(answer, "same");
  check.existing = flag(answer, "existing");
  check.toDefault = flag(answer, "default");
  check.sizeBytes = count(answer, "size_bytes");
  check.freeBytes = count(answer, "free_bytes");
  check.neededBytes = count(answer, "needed_bytes");
  // The reason picks the message for the user, so a refusal without one is treated as a broken
  // answer.
  if (!check.ok && check.error.empty()) {
    return SettingsError::malformedReply("a refusal without a reason");
  }
  return check;
}

Result<DataFolderMoveAnswer> readMoveAnswer(const JSONValue& answer) {
  DataFolderMoveAnswer move;
  move.accepted = flag(answer, "accepted");
  move.error = answer.text("error");
  move.moveID = count(answer, "move_id");
  move.target = answer.text("target");
  move.switchedOnly = flag(answer, "switched_only");
  // An id of 0 means no move and can't be followed; a mere switch may come without an id.
  if (move.accepted && move.moveID == 0 && !move.switchedOnly) {
    return SettingsError::malformedReply("an accepted move without an id");
  }
  if (!move.accepted && move.error.empty()) {
    return SettingsError::malformedReply("a refusal without a reason");
  }
  return move;
}

// T follows from the reader that is passed. The transport is taken by value, so the coroutine
// keeps it alive even when the client is gone before the answer comes.
template <typename T>
Task<Result<T>> ask(std::shared_ptr<DataFolderTransport> transport, double timeout,
                    JSONValue::Object request, std::stop_token stop,
                    Result<T> (*read)(const JSONValue&)) {
  auto asking = transport->dataFolderRequest(JSONValue(request).serialized(), timeout, stop);
  const auto bytes = co_await asking;
  if (!bytes) co_return bytes.error();
  const auto answer = JSONValue::parsed(*bytes);
  if (!answer) co_return SettingsError::malformedReply("the answer is not JSON");
  const JSONValue* succeeded = answer->member("succeeded");
  // Checked ahead of the reader, because readers fill in defaults for missing members and could
  // make a plausible result of an unrelated object.
  if (!succeeded || !succeeded->boolValue()) {
    co_return SettingsError::malformedReply("no \"succeeded\" in the answer");
  }
  if (!*succeeded->boolValue()) {
    const JSONValue* error = answer->member("error");
    co_return SettingsError::malformedReply(error && error->stringValue() ? *error->stringValue()
                                                                          : "refused");
  }
  co_return read(*answer);
}

// Sends either "target" or "default", not both, so an absent folder is stated outright.
JSONValue::Object about(const char* operation, const std::optional<std::string>& folder) {
  JSONValue::Object request = {{"operation", operation}};
  if (folder) {
    request.emplace("target", *folder);
  } else {
    request.emplace("default", true);
  }
  return request;
}

constexpr uint64_t kMegabyte = 1u << 20;

}  // namespace

Task<Result<DataFolderInfo>> DataFolderClient::query(std::stop_token stop) const {
  return ask(transport_, timeout_, {{"operation", "query"}}, stop, readInfo);
}

Task<Result<DataFolderCheck>> DataFolderClient::check(std::optional<std::string> folder) const {
  return ask(transport_, timeout_, about("check", folder), {}, readCheck);
}

Task<Result<DataFolderMoveAnswer>> DataFolderClient::move(std::optional<std::string> folder,
                                                          DataFolderMode mode) const {
  JSONValue::Object request = about("move", folder);
  request.emplace("mode", modeName(mode));
  return ask(transport_, timeout_, std::move(request), {}, readMoveAnswer);
}

Task<Result<DataFolderInfo>> DataFolderClient::waitForMove(
    uint64_t id, std::function<void(const DataFolderMoveStatus*)> progress, std::stop_token stop,
    double interval, double deadline) const {
  const DataFolderClient client = *this;  // this one may go meanwhile
  const uint64_t end = platform::monotonic_ms() + static_cast<uint64_t>(deadline * 1000);
  for (;;) {
    auto asking = client.query(stop);
    const auto info = co_await asking;
    // A stop is reported as timedOut too; a caller that must tell them apart looks at its own stop
    // token.
    if (stop.stop_requested()) co_return SettingsError::timedOut();
    // Being away is expected during a move and leads to another try; other errors end the wait.
    if (!info && !isAway(info.error())) co_return info.error();
    // A different id means that this move is no longer the latest, so waiting on is pointless. The
    // caller must compare ids before it takes the state for that of its own move.
    if (info && (info->lastMove.id != id || info->lastMove.isOver())) co_return *info;
    if (progress) progress(info ? &info->lastMove : nullptr);
    // Checked after the query, so even a deadline of 0 gets one look.
    if (platform::monotonic_ms() >= end) co_return SettingsError::timedOut();
    auto waiting = pause(interval, stop);
    co_await waiting;
  }
}

bool DataFolderClient::isAway(const SettingsError& error) {
  using Kind = SettingsError::Kind;
  return error.kind == Kind::timedOut || error.kind == Kind::serverUnavailable ||
         (error.kind == Kind::errnoCode &&
          (error.code == wire::BrokenPipe || error.code == wire::ConnectionReset));
}

namespace DataFolderText {

// Rounds up by testing the remainder, as adding to bytes first could overflow: 1048576 gives 1,
// 1048577 gives 2, and 0 stays 0.
std::string megabytes(uint64_t bytes) {
  return std::to_string(bytes / kMegabyte + (bytes % kMegabyte != 0 ? 1 : 0));
}

// Several codes share a message; one that isn't listed is shown as it stands within the
// unknown-error message.
ErrorMessage refusal(const std::string& code, const DataFolderCheck& check) {
  const struct {
    const char* code;
    const char* key;
    std::vector<std::string> args;
  } messages[] = {
      {"inside_current", "general.data_bad_folder", {}},
      {"contains_current", "general.data_bad_folder", {}},
      {"inside_app", "general.data_bad_folder", {}},
      {"system_folder", "general.data_bad_folder", {}},
      {"caches_folder", "general.data_bad_folder", {}},
      {"inside_other_data", "mac.general.data_other_data", {}},
      {"protected_folder", "mac.general.data_protected", {}},
      {"removable_volume", "mac.general.data_removable", {}},
      {"network_volume", "mac.general.data_removable", {}},
      {"temporary_folder", "mac.general.data_temporary", {}},
      {"target_not_folder", "mac.general.data_not_empty", {check.target}},
      {"target_not_empty", "mac.general.data_not_empty", {check.target}},
      {"not_writable", "general.data_not_writable", {}},
      {"no_space", "general.data_no_space", {megabytes(check.sizeBytes)}},
      {"not_a_folder", "mac.error.no_such_file", {check.target}},
      {"busy", "general.data_moving", {}},
      {"not_movable", "mac.general.data_not_movable", {}},
  };
  for (const auto& message : messages) {
    if (code == message.code) return {message.key, message.args};
  }
  return {"mac.error.unknown", {code}};
}

ErrorMessage failure() { return {"general.data_copy_failed", {}}; }

// Stays with the plain "moving" line until there is a count to show. Rounds down, unlike
// megabytes(): 1500000 of 5000000 bytes shows 1 of 4, where megabytes() would make the total 5.
ErrorMessage progress(const DataFolderMoveStatus* status) {
  if (status && status->state == State::deletingOld) return {"mac.general.data_deleting_old", {}};
  if (status && status->state == State::copying && status->totalBytes > 0 &&
      status->copiedBytes > 0) {
    return {"general.data_progress",
            {std::to_string(status->copiedBytes / kMegabyte),
             std::to_string(status->totalBytes / kMegabyte)}};
  }
  return {"general.data_moving", {}};
}

ErrorMessage confirmation(const DataFolderCheck& check, const std::string& current,
                          DataFolderMode mode) {
  return {mode == DataFolderMode::useExisting ? "general.data_confirm_existing"
                                              : "general.data_confirm",
          {check.target, megabytes(check.sizeBytes), current}};
}

}  // namespace DataFolderText

std::optional<uint64_t> DataFolderMeasure::copied(const std::string& folder) {
  namespace fs = std::filesystem;
  std::error_code error;
  // The marker file stands for a copy under way. A lookup that fails counts as no marker.
  if (!fs::exists(fs::symlink_status(folder + "/.kolva-incomplete", error))) return {};
  uint64_t size = 0;
  const auto options = fs::directory_options::skip_permission_denied;
  fs::recursive_directory_iterator entry(folder, options, error);
  while (!error && entry != fs::recursive_directory_iterator()) {
    std::error_code ignored;
    // Links are judged as links, so what they point to does not add to the size.
    if (entry->symlink_status(ignored).type() == fs::file_type::regular) {
      const uint64_t bytes = entry->file_size(ignored);
      // A file may vanish between the listing and this call; it is then left out and the walk goes
      // on.
      if (!ignored) size += bytes;
    }
    // An error here ends the loop, and the sum so far is still returned.
    entry.increment(error);
  }
  return size;
}

}  // namespace kolva::settings
