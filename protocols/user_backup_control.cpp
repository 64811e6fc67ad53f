/*
 * Turns backup requests and results into JSON texts and back. Both request functions ask is_valid,
 * so what can't be sent is refused on receipt as well. Decoding fills a local value and moves it
 * to the caller's only at the end, so a failed call leaves the target as it was. Which members a
 * document has depends on the operation and, in a result, on success.
 */
#include "protocols/user_backup_control.h"

#include "protocols/control_json.h"

namespace mivora {
namespace {

using control_json::json;
using control_json::Reader;
using Operation = UserBackupOperation;

constexpr size_t kLongestPath = 32768;
constexpr uint32_t kAllComponents = 0xFF;
// In the order of the enum's values from 1 to 3; a name out of place would stand for another
// operation.
constexpr const char* kOperationNames[] = {"inspect", "export", "import"};
constexpr control_json::Names<1, 3> kOperations(kOperationNames);

// Export and import need at least one component bit and none above the lowest eight: 0 and 256 are
// refused. Inspecting needs no choice, so the mask isn't checked there. The path is measured in
// bytes.
bool is_valid(const UserBackupControlRequest& request) {
  const bool components = request.components >= 1 && request.components <= kAllComponents;
  return kOperations.of(request.operation) && !request.path.empty() &&
         request.path.size() <= kLongestPath &&
         (components || request.operation == Operation::inspect);
}

void read_operation(Reader& reader, Operation* operation) {
  std::string name;
  reader.text("operation", &name);
  reader.require(kOperations.parse(name, operation));
}

}  // namespace

bool decode_user_backup_request(const std::string& text, UserBackupControlRequest* request) {
  json document;
  if (!request || !control_json::parse(text, &document)) return false;
  UserBackupControlRequest read;
  Reader reader(document);
  read_operation(reader, &read.operation);
  reader.text("path", &read.path);
  // Optional for the sake of inspect. Left out, it stays 0, which is_valid refuses for the other
  // two operations.
  reader.optional_number("components", &read.components);
  if (!reader.ok() || !is_valid(read)) return false;
  *request = std::move(read);
  return true;
}

bool encode_user_backup_request(const UserBackupControlRequest& request, std::string* text) {
  if (!text) return false;
  // Cleared before the check, so that a refused request leaves no old text behind.
  text->clear();
  if (!is_valid(request)) return false;
  json document = {{"operation", kOperations.of(request.operation)}, {"path", request.path}};
  if (request.operation != Operation::inspect) document["components"] = request.components;
  return control_json::write(document, text);
}

bool decode_user_backup_result(const std::string& text, UserBackupControlResult* result) {
  json document;
  if (!result || !control_json::parse(text, &document)) return false;
  UserBackupControlResult read;
  Reader reader(document);
  read_operation(reader, &read.operation);
  reader.flag("succeeded", &read.succeeded);
  reader.number("error_code", &read.error_code);
  if (reader.ok() && read.succeeded) {
    const json* summary = reader.find("summary");
    const json none;
    // A missing summary is read as a JSON null, which has none of the members required below, so a
    // success without one is refused.
    Reader member(summary ? *summary : none);
    member.number("format_version", &read.summary.format_version);
    member.number("components", &read.summary.components);
    member.text("app_version", &read.summary.app_version);
    member.text("created_at_utc", &read.summary.created_at_utc);
    member.number("entry_count", &read.summary.entry_count);
    member.number("total_size", &read.summary.total_size);
    reader.require(member.ok());
  }
  if (read.operation == Operation::import) {
    reader.optional_number("imported_count", &read.imported_count);
    reader.optional_number("skipped_count", &read.skipped_count);
  }
  if (reader.ok()) *result = std::move(read);
  return reader.ok();
}

bool encode_user_backup_result(const UserBackupControlResult& result, std::string* text) {
  const char* operation = kOperations.of(result.operation);
  if (!text || !operation) return false;
  json document = {
      {"operation", operation}, {"succeeded", result.succeeded}, {"error_code", result.error_code}};
  if (result.succeeded) {
    const UserBackupSummary& summary = result.summary;
    document["summary"] = {
        {"format_version", summary.format_version}, {"components", summary.components},
        {"app_version", summary.app_version},       {"created_at_utc", summary.created_at_utc},
        {"entry_count", summary.entry_count},       {"total_size", summary.total_size}};
  }
  // This depends on the operation alone, so a failed import tells its counts too.
  if (result.operation == Operation::import) {
    document["imported_count"] = result.imported_count;
    document["skipped_count"] = result.skipped_count;
  }
  return control_json::write(document, text);
}

}  // namespace mivora
