// The settings application asks about the user's data folder, and lets it move.

#include "platform/directories.h"
#include "platform/json.h"
#include "service/core.h"
#include "service/datamove/check.h"
#include "service/datamove/copy.h"
#include "service/datamove/data_folder.h"
#include "service/datamove/move_status.h"

namespace kvb {

using nlohmann::json;

namespace {

// A value of another type counts as absent.
template <typename T>
T value_or(const json& request, const char* key, T absent) {
  const auto found = request.find(key);
  if (found == request.end()) return absent;
  // Strings are the only other type handled: the branch below accepts nothing else.
  if constexpr (std::is_same_v<T, bool>) {
    return found->is_boolean() ? found->get<bool>() : absent;
  } else {
    return found->is_string() ? found->template get<T>() : absent;
  }
}

json bad_request() { return {{"succeeded", false}, {"error", "bad_request"}}; }

json last_move() {
  // One copy taken under the lock, so all the fields below belong to the same moment.
  const datamove::Status move = datamove::status();
  return {{"id", move.id},
          {"state", move.state},
          {"mode", move.mode},
          {"from", move.from},
          {"to", move.to},
          {"error", move.error},
          {"total_bytes", move.total_bytes},
          {"copied_bytes", move.copied_bytes},
          {"left", move.left}};
}

json answer_query(const datamove::Context& context) {
  // Compared with the current folder by device and inode below, so is_default is false while the
  // default folder does not exist.
  const std::string default_path = datamove::default_dir(context.name);
  // The pointer and the current folder are compared by their real paths, so a pointer that reaches
  // it through a link is fine. One whose folder is gone has an empty real path and shows as
  // unavailable.
  const std::string pointed = datamove::read_pointer(context.name);
  return {
      {"succeeded", true},
      {"path", context.current},
      {"default_path", default_path},
      {"is_default", !default_path.empty() && datamove::same_folder(default_path, context.current)},
      {"movable", !context.name.empty()},
      {"pointed_path", pointed},
      {"pointer_unavailable",
       !pointed.empty() && datamove::real_dir(pointed) != datamove::real_dir(context.current)},
      {"size_bytes", datamove::data_size(context.current)},
      {"last_move", last_move()}};
}

json answer_check(const datamove::Check& check) {
  // "succeeded" says only that the request was understood; the verdict is in "ok" and "error".
  return {{"succeeded", true},
          {"ok", check.ok},
          {"error", check.error},
          {"target", check.target},
          {"same", check.same},
          {"existing", check.existing},
          {"default", check.to_default},
          {"size_bytes", check.size_bytes},
          {"free_bytes", check.free_bytes},
          {"needed_bytes", check.needed_bytes}};
}

json refuse_move(const std::string& error, const std::string& target) {
  return {{"succeeded", true}, {"accepted", false}, {"error", error}, {"target", target}};
}

// The data is there already, and only the next start must know.
json switch_pointer(const datamove::Context& context, const datamove::Check& check) {
  // For the default folder the pointer is removed rather than set. No move begins, and the reply's
  // id of 0 belongs to none.
  const bool written = datamove::write_pointer(context.name, check.to_default ? "" : check.target);
  return {
      {"succeeded", true},      {"accepted", written},   {"error", written ? "" : "not_writable"},
      {"target", check.target}, {"switched_only", true}, {"move_id", 0}};
}

json start_move(const datamove::Context& context, const datamove::Check& check, datamove::Mode mode,
                const std::function<void(const datamove::Plan&)>& mover) {
  datamove::Plan plan{0, mode, context.current, check.target, check.to_default, context.name};
  // Claims the status record; from here on every way out must either hand the plan over or end the
  // move.
  plan.id = datamove::begin_status(plan);
  if (plan.id == 0) return refuse_move("busy", check.target);
  if (!mover) {
    // Without this the state would stay "scheduled", and every later move would be refused as
    // busy.
    datamove::set_failed(plan.id, "not_movable");
    return refuse_move("not_movable", check.target);
  }
  // Set before the mover gets the plan, so that the total is there when the copying begins to
  // report.
  datamove::update_status(plan.id,
                          [&](datamove::Status& status) { status.total_bytes = check.size_bytes; });
  // Being accepted means only that the plan was handed over; how it went is told by "last_move" in
  // a later query.
  mover(plan);
  return {{"succeeded", true},
          {"accepted", true},
          {"move_id", plan.id},
          {"target", check.target},
          {"switched_only", false}};
}

json answer(const datamove::Context& context, const json& request,
            const std::function<void(const datamove::Plan&)>& mover) {
  const std::string operation = value_or<std::string>(request, "operation", "");
  if (operation == "query") return answer_query(context);

  const bool to_default = value_or(request, "default", false);
  const std::string chosen = value_or<std::string>(request, "target", "");
  const datamove::Mode mode = datamove::mode_from(value_or<std::string>(request, "mode", ""));
  const bool moves = operation == "move";
  // A check may come without a mode, a move may not. Both need a target unless the default folder
  // is asked for.
  if ((operation != "check" && !moves) || (!to_default && chosen.empty()) ||
      (moves && mode == datamove::Mode::none)) {
    return bad_request();
  }
  // A move is checked again here, so it does not depend on the answer to an earlier check, since
  // when the disk may have changed.
  const datamove::Check check = datamove::check(context, chosen, to_default, mode);
  if (!moves) return answer_check(check);
  if (!check.ok) return refuse_move(check.error, check.target);
  return check.same ? switch_pointer(context, check) : start_move(context, check, mode, mover);
}

}  // namespace

bool Core::handle_data_folder_request(const std::string& request, std::string* reply) {
  // With exceptions turned off, broken JSON gives a value that is no object. It is replaced by an
  // empty one, whose missing operation then ends in "bad_request".
  json parsed = json::parse(request, nullptr, false);
  if (!parsed.is_object()) parsed = json::object();
  const datamove::Context context{data_folder_name_, user_dir_, data_dir_, bundle_dir_};
  // Paths of the disk may be no UTF-8.
  *reply = answer(context, parsed, deliver_data_move)
               .dump(-1, ' ', false, json::error_handler_t::replace);
  // Refusals and bad requests are told in the reply, not by this result.
  return true;
}

}  // namespace kvb
