/*
 * Decodes a request about the user's lexicon, carries it out on UserData and encodes the outcome.
 * run() picks one helper by operation; the helpers make their checks before they call UserData, so
 * a request refused there has changed nothing. Status numbers from UserData become errno values on
 * the way back, and the entry point turns these into wire numbers. Nothing is kept here between
 * calls: all lasting state is in UserData.
 */
#include "service/control/lexicon_requests.h"

#include <algorithm>
#include <cerrno>

#include "engine/candidates/candidate.h"
#include "engine/candidates/entry_checks.h"
#include "engine/candidates/text_limit.h"
#include "platform/wire_errno.h"
#include "protocols/lexicon_control.h"
#include "service/user_data.h"

namespace mivora {
namespace {

using Operation = LexiconControlOperation;

// In bytes, like every size() compared here: a code of 64 bytes passes, one of 65 does not.
constexpr size_t kLongestCode = 64;
constexpr uint64_t kOrderPage = 32;  // after a change

// All functions answer an errno value, 0 for done.

int error_of(uint32_t status) {
  // A status without a case of its own reaches the client as EIO, so a new one in UserData needs a
  // line here to be told apart.
  switch (status) {
    case 0:
      return 0;
    case 1:
      return EILSEQ;
    case 100:
      return EAGAIN;  // no dictionary yet
    default:
      return EIO;
  }
}

// Length comes first, so an entry that is too long answers EOVERFLOW even if it is also malformed.
// Callers that only name an existing entry pass empty syllables, because text and code are its
// key.
int check_entry(const std::string& text, const std::string& code, const std::string& syllables) {
  if (text.size() > kMaxCandidateText || code.size() > kLongestCode) return EOVERFLOW;
  return is_valid_user_dict_entry(text, code, syllables) ? 0 : EILSEQ;
}

// Add, replace and import share the resource check. Import leaves early, since it brings a path
// and no single entry. What is neither import nor add at the end is taken as a replacement, so
// run() must send no other operation here.
int change_words(UserData& user_data, const LexiconControlRequest& request) {
  if (request.resource != LexiconResource::user_words) return ENOTSUP;
  if (request.operation == Operation::import) {
    return error_of(user_data.import_user_dict(request.kind, request.source_path));
  }
  if (request.operation == Operation::replace) {
    // The old entry is checked as well as the new one, and both before the single call that swaps
    // them.
    if (const int error = check_entry(request.old_text, request.old_code, "")) return error;
  }
  if (const int error = check_entry(request.text, request.code, request.syllables)) return error;
  return error_of(
      request.operation == Operation::add
          ? user_data.add_user_entry(request.kind, request.code, request.text, request.syllables)
          : user_data.replace_user_entry(request.kind, request.old_code, request.old_text,
                                         request.code, request.text, request.syllables));
}

int delete_entries(UserData& user_data, const LexiconControlRequest& request) {
  // Every key is checked before anything is deleted: if the third of three is malformed, the first
  // two stay. An empty list passes and goes on to UserData.
  for (const LexiconEntryKey& entry : request.entries) {
    if (const int error = check_entry(entry.text, entry.code, "")) return error;
  }
  switch (request.resource) {
    case LexiconResource::user_words:
      return error_of(user_data.delete_user_entries(request.kind, request.entries));
    case LexiconResource::candidate_preferences:
      return error_of(user_data.delete_candidate_preferences(request.kind, request.entries));
    default:
      return ENOTSUP;
  }
}

int save(UserData& user_data, const LexiconControlRequest& request) {
  switch (request.resource) {
    case LexiconResource::user_words:
      return error_of(user_data.save_user_dict(request.kind));
    case LexiconResource::candidate_preferences:
      return error_of(user_data.save_candidate_preferences(request.kind));
    default:
      return ENOTSUP;
  }
}

int query(UserData& user_data, const LexiconControlRequest& request, UserDictQueryResult* found) {
  // An exact search needs the user's words and a valid text. An ordinary one takes any resource
  // and any query here, even an empty string, as a list of everything would use. Finding nothing
  // is not an error.
  if (request.exact_text && (request.resource != LexiconResource::user_words ||
                             !is_valid_user_dict_text(request.query))) {
    return EILSEQ;
  }
  *found = user_data.query_lexicon_entries(request.resource, request.query, request.kind,
                                           request.offset, request.limit, request.exact_text);
  return 0;
}

int query_disabled(UserData& user_data, const LexiconControlRequest& request,
                   UserDictQueryResult* found) {
  if (request.resource != LexiconResource::disabled_entries) return ENOTSUP;
  // One malformed text refuses the whole request. With no texts at all the check holds and the
  // query runs.
  if (!std::all_of(request.texts.begin(), request.texts.end(),
                   [](const std::string& text) { return is_valid_user_dict_text(text); })) {
    return EILSEQ;
  }
  *found = user_data.query_disabled_system_entry_status(request.kind, request.texts);
  return 0;
}

int disable_or_restore(UserData& user_data, const LexiconControlRequest& request) {
  // A wrong resource and a malformed text share one error here, where the word functions answer
  // ENOTSUP for the resource.
  if (request.resource != LexiconResource::disabled_entries ||
      !is_valid_user_dict_text(request.text)) {
    return EILSEQ;
  }
  return error_of(request.operation == Operation::disable_system_entry
                      ? user_data.disable_system_entry(request.kind, request.text)
                      : user_data.restore_system_entry(request.kind, request.text));
}

int handle_order(UserData& user_data, const LexiconControlRequest& request,
                 CandidateOrderQueryResult* order) {
  const auto& entries = request.order_entries;
  // These checks hold for all three operations. Query and clear do not use the entries, but any
  // that are sent must still be valid; an empty list passes.
  if (request.resource != LexiconResource::candidate_order ||
      !is_valid_user_dict_code(request.code) ||
      !std::all_of(entries.begin(), entries.end(), [](const ManualCandidateOrderEntry& entry) {
        return is_valid_user_dict_entry(entry.text, entry.code, entry.syllables);
      })) {
    return EILSEQ;
  }
  if (request.operation == Operation::query_candidate_order) {
    *order = user_data.query_candidate_order(request.kind, request.code, request.limit);
    return 0;
  }
  // The conflict is reported beside the status and looked at first. A client that expects version
  // 1 where another is stored gets ESTALE and no order, and has to query again before it retries.
  bool conflict = false;
  const uint32_t status =
      request.operation == Operation::set_candidate_order
          ? user_data.replace_candidate_order(request.kind, request.code, entries,
                                              request.expected_version, &conflict)
          : user_data.clear_candidate_order(request.kind, request.code, request.expected_version,
                                            &conflict);
  if (conflict) return ESTALE;
  // The settings application needs the new version for its next change.
  if (status == 0) *order = user_data.query_candidate_order(request.kind, request.code, kOrderPage);
  return error_of(status);
}

// There is no default case, so a compiler can warn when an operation is added and not handled.
// `none` and values outside the enum end in EILSEQ.
int run(UserData& user_data, const LexiconControlRequest& request, LexiconControlResult* result) {
  switch (request.operation) {
    case Operation::query:
      return query(user_data, request, &result->query);
    case Operation::add:
    case Operation::replace:
    case Operation::import:
      return change_words(user_data, request);
    case Operation::remove:
      return delete_entries(user_data, request);
    case Operation::save:
      return save(user_data, request);
    case Operation::clear:
      // Only the learned choices can be cleared as a whole; the user's words have to be named one
      // by one in a remove request.
      return request.resource == LexiconResource::candidate_preferences
                 ? error_of(user_data.clear_candidate_preferences(request.kind))
                 : ENOTSUP;
    case Operation::query_system_entry_status:
      return query_disabled(user_data, request, &result->query);
    case Operation::disable_system_entry:
    case Operation::restore_system_entry:
      return disable_or_restore(user_data, request);
    case Operation::query_candidate_order:
    case Operation::set_candidate_order:
    case Operation::clear_candidate_order:
      return handle_order(user_data, request, &result->order);
    case Operation::none:
      break;
  }
  return EILSEQ;
}

}  // namespace

bool handle_lexicon_control_request(UserData& user_data, const std::string& request,
                                    std::string* answer) {
  LexiconControlRequest read;
  // The one early way out: `answer` is left untouched. A request that can be decoded gets an
  // answer even when it fails.
  if (!decode_lexicon_request(request, &read)) return false;
  LexiconControlResult result;
  // Set before the work, so that an answer with an error names its operation too.
  result.operation = read.operation;
  // Keeps the flag and the number in step, and may run twice: the second call replaces the first
  // outcome. Errno numbers differ between systems, hence the conversion.
  const auto set_error = [&result](int error) {
    result.succeeded = error == 0;
    result.error_code = static_cast<uint32_t>(kolva::platform::wire_errno(error));
  };
  set_error(run(user_data, read, &result));
  if (encode_lexicon_result(result, answer)) return true;

  // Too long for one frame: the totals still help to ask for less.
  set_error(EOVERFLOW);
  // The rows go and all other fields stay. If even this does not fit, the caller gets false.
  result.query.has_more = false;
  result.query.entries.clear();
  result.order.has_more = false;
  result.order.entries.clear();
  result.order.manual_entries.clear();
  return encode_lexicon_result(result, answer);
}

}  // namespace mivora
