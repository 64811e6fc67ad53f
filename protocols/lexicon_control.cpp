/*
 * Turns lexicon requests and results into JSON text and back. The operation is read first and
 * decides which other members are read or written, so the switches for decoding and encoding have
 * to change together. Decoders collect failures in a Reader, fill a local record and hand it over
 * only when everything was right. Results share three members; listing operations add `query` and
 * those about candidate order add `order`, whether or not the operation succeeded.
 */
#include "protocols/lexicon_control.h"

#include "protocols/control_json.h"

namespace mivora {
namespace {

using control_json::json;
using control_json::Names;
using control_json::Reader;
using Operation = LexiconControlOperation;

// Names belong to enum values by their place, so a new one goes where its value stands, and the
// count given to Names below grows with it. Peers read these words, so changing one breaks the
// exchange with them. "delete" is the one that differs from its enumerator, `remove`.
constexpr const char* kOperationNames[] = {"query",
                                           "add",
                                           "replace",
                                           "delete",
                                           "import",
                                           "save",
                                           "clear",
                                           "query_system_entry_status",
                                           "disable_system_entry",
                                           "restore_system_entry",
                                           "query_candidate_order",
                                           "set_candidate_order",
                                           "clear_candidate_order"};
constexpr const char* kKindNames[] = {"pinyin", "wubi"};
constexpr const char* kResourceNames[] = {"user_lexicon", "candidate_preference",
                                          "disabled_system_lexicon", "manual_candidate_order"};
constexpr const char* kReasonNames[] = {"default", "user_lexicon", "learned", "manual"};
// Operations count from 1 because `none` has no name: it can be neither sent nor received.
constexpr Names<1, 13> kOperations(kOperationNames);
constexpr Names<0, 2> kKinds(kKindNames);
constexpr Names<0, 4> kResources(kResourceNames);
constexpr Names<0, 4> kReasons(kReasonNames);

// Reads a member that must be there and match a name exactly. If it is missing, `name` stays
// empty, which is in none of the tables, so the check fails too.
template <typename Enum, typename NamesOf>
void read_name(Reader& reader, const char* key, const NamesOf& names, Enum* out) {
  std::string name;
  reader.text(key, &name);
  reader.require(names.parse(name, out));
}

// Each item by `read_item(Reader&, Item*)`.
template <typename Item, typename ReadItem>
void read_list(Reader& reader, const char* key, std::vector<Item>* out, ReadItem read_item) {
  const json* items = reader.array(key);
  // Leaves `out` empty, so callers that need at least one item check for that themselves.
  if (!items) return;
  for (const json& item : *items) {
    Reader member(item);
    // The item is built in place with its defaults, which stay where an optional member is
    // missing. The reference is used before the next item can move the vector's storage.
    read_item(member, &out->emplace_back());
    // Each item has a Reader of its own, so its failure has to be passed to the outer one;
    // otherwise a bad item would go unnoticed.
    reader.require(member.ok());
  }
}

// Syllables must be there, even if empty, unlike in an add request, where they may be left out.
void read_order_entry(Reader& reader, ManualCandidateOrderEntry* entry) {
  reader.text("text", &entry->text);
  reader.text("code", &entry->code);
  reader.text("syllables", &entry->syllables);
}

void read_order_entries(Reader& reader, const char* key,
                        std::vector<ManualCandidateOrderEntry>* out) {
  read_list(reader, key, out, read_order_entry);
  // Has no lower limit: an empty list is a valid order. Both the request's entries and the
  // result's manual_entries come through here.
  reader.require(out->size() <= kMaxLexiconPage);
}

json order_json(const std::vector<ManualCandidateOrderEntry>& entries) {
  // An explicit array, since a default json value would be written as null and not as [] when
  // there are no entries.
  json items = json::array();
  for (const ManualCandidateOrderEntry& entry : entries) {
    items.push_back({{"text", entry.text}, {"code", entry.code}, {"syllables", entry.syllables}});
  }
  return items;
}

void read_limit(Reader& reader, LexiconControlRequest* request) {
  reader.number("limit", &request->limit);
  // Zero is refused and doesn't mean "no limit".
  reader.require(request->limit >= 1 && request->limit <= kMaxLexiconPage);
}

// The items are bare strings and not objects, so read_list, which opens a Reader on each item,
// doesn't fit.
void read_texts(Reader& reader, LexiconControlRequest* request) {
  const json* texts = reader.array("texts");
  if (!texts) return;
  for (const json& text : *texts) {
    // The type is tested first because get_ref throws for anything but a string. For ["a",""] the
    // second item fails the check.
    reader.require(text.is_string() && !text.get_ref<const std::string&>().empty());
    // Stops before push_back, where converting a value that is no string would throw.
    if (!reader.ok()) return;
    request->texts.push_back(text);
  }
  reader.require(!request->texts.empty() && request->texts.size() <= kMaxLexiconPage);
}

// Expects the operation to be read already. Members that the operation doesn't use are not read,
// and their fields keep the defaults.
void read_request_members(Reader& reader, LexiconControlRequest* request) {
  switch (request->operation) {
    case Operation::query:
      reader.text("query", &request->query);
      reader.number("offset", &request->offset);
      read_limit(reader, request);
      reader.optional_flag("exact_text", &request->exact_text);
      break;
    case Operation::replace:
      reader.text("old_text", &request->old_text);
      reader.text("old_code", &request->old_code);
      // A replacement names the old entry and then needs all that an added one does.
      [[fallthrough]];
    case Operation::add:
      reader.text("text", &request->text);
      reader.text("code", &request->code);
      reader.optional_text("syllables", &request->syllables);
      break;
    case Operation::remove:
      read_list(reader, "entries", &request->entries, [](Reader& item, LexiconEntryKey* entry) {
        item.text("text", &entry->text);
        item.text("code", &entry->code);
      });
      // Checked after reading the list, so both an empty and an overlong one refuse the whole
      // request; nothing is cut to fit.
      reader.require(!request->entries.empty() && request->entries.size() <= kMaxLexiconPage);
      break;
    case Operation::import:
      reader.text("source_path", &request->source_path);
      reader.require(!request->source_path.empty());
      break;
    case Operation::query_system_entry_status:
      read_texts(reader, request);
      break;
    case Operation::disable_system_entry:
    case Operation::restore_system_entry:
      reader.text("text", &request->text);
      break;
    case Operation::query_candidate_order:
      reader.text("code", &request->code);
      read_limit(reader, request);
      break;
    case Operation::set_candidate_order:
      read_order_entries(reader, "entries", &request->order_entries);
      // Setting an order also needs the code and the expected version, which are all that clearing
      // needs.
      [[fallthrough]];
    case Operation::clear_candidate_order:
      reader.text("code", &request->code);
      reader.number("expected_version", &request->expected_version);
      break;
    // Save and clear need nothing beyond the three common members. `none` can't get here from
    // decoding; it is listed because the switch has no default, which lets compilers warn about an
    // enumerator that was forgotten.
    case Operation::none:
    case Operation::save:
    case Operation::clear:
      break;
  }
}

// Used for both reading and writing results, so the two sides agree on which operations carry a
// listing. is_about_order does the same for orders.
bool lists_entries(Operation operation) {
  return operation == Operation::query || operation == Operation::query_system_entry_status;
}

bool is_about_order(Operation operation) {
  return operation == Operation::query_candidate_order ||
         operation == Operation::set_candidate_order ||
         operation == Operation::clear_candidate_order;
}

void read_listing(Reader& reader, UserDictQueryResult* listing) {
  reader.number("resource_total", &listing->resource_total);
  reader.number("match_total", &listing->match_total);
  reader.number("offset", &listing->offset);
  reader.flag("has_more", &listing->has_more);
  read_list(reader, "entries", &listing->entries, [](Reader& item, UserDictEntryInfo* entry) {
    item.text("text", &entry->text);
    item.text("code", &entry->code);
    // May be negative, unlike a count, so the field has to stay signed.
    item.number("frequency", &entry->frequency);
    item.number("sequence", &entry->sequence);
    // Optional when read, though write_listing sends it every time, even when empty.
    item.optional_text("syllables", &entry->syllables);
  });
}

// All of these members are required for each of the three order operations, so an answer to
// setting or clearing an order has to bring them as well.
void read_order(Reader& reader, CandidateOrderQueryResult* order) {
  reader.text("input_code", &order->input_code);
  reader.number("version", &order->version);
  reader.flag("has_more", &order->has_more);
  read_order_entries(reader, "manual_entries", &order->manual_entries);
  read_list(reader, "entries", &order->entries, [](Reader& item, CandidateOrderEntryInfo* entry) {
    item.text("text", &entry->text);
    item.text("code", &entry->code);
    item.text("syllables", &entry->syllables);
    // A reason that isn't in the table fails this item, and through read_list the whole result.
    read_name(item, "reason", kReasons, &entry->reason);
    item.flag("available", &entry->available);
  });
}

void write_listing(const UserDictQueryResult& listing, json* document) {
  json entries = json::array();
  for (const UserDictEntryInfo& entry : listing.entries) {
    entries.push_back({{"text", entry.text},
                       {"code", entry.code},
                       {"frequency", entry.frequency},
                       {"sequence", entry.sequence},
                       {"syllables", entry.syllables}});
  }
  // update() adds to the members already set, so the operation, succeeded and error_code stay.
  document->update({{"resource_total", listing.resource_total},
                    {"match_total", listing.match_total},
                    {"offset", listing.offset},
                    {"has_more", listing.has_more},
                    {"entries", std::move(entries)}});
}

bool write_order(const CandidateOrderQueryResult& order, json* document) {
  json entries = json::array();
  for (const CandidateOrderEntryInfo& entry : order.entries) {
    const char* reason = kReasons.of(entry.reason);
    // A reason without a name can't be sent. This returns before update(), so the document is
    // still unchanged.
    if (!reason) return false;
    entries.push_back({{"text", entry.text},
                       {"code", entry.code},
                       {"syllables", entry.syllables},
                       {"reason", reason},
                       {"available", entry.available}});
  }
  document->update({{"input_code", order.input_code},
                    {"version", order.version},
                    {"has_more", order.has_more},
                    {"manual_entries", order_json(order.manual_entries)},
                    {"entries", std::move(entries)}});
  return true;
}

}  // namespace

// `*request` is assigned only when everything was read, so after a failure the caller's record is
// as it was.
bool decode_lexicon_request(const std::string& text, LexiconControlRequest* request) {
  json document;
  if (!request || !control_json::parse(text, &document)) return false;
  LexiconControlRequest read;
  Reader reader(document);
  read_name(reader, "operation", kOperations, &read.operation);
  read_name(reader, "kind", kKinds, &read.kind);
  read_name(reader, "resource", kResources, &read.resource);
  // Without a known operation there is no telling which members to expect, so they are read only
  // if the names were good.
  if (reader.ok()) read_request_members(reader, &read);
  if (reader.ok()) *request = std::move(read);
  return reader.ok();
}

bool encode_lexicon_request(const LexiconControlRequest& request, std::string* text) {
  const char* operation = kOperations.of(request.operation);
  const char* kind = kKinds.of(request.kind);
  const char* resource = kResources.of(request.resource);
  // A null name means an enum value outside its table, such as the operation `none`.
  if (!text || !operation || !kind || !resource) return false;
  json document = {{"operation", operation}, {"kind", kind}, {"resource", resource}};
  switch (request.operation) {
    case Operation::query:
      document["query"] = request.query;
      document["exact_text"] = request.exact_text;
      document["offset"] = request.offset;
      document["limit"] = request.limit;
      break;
    case Operation::replace:
      document["old_text"] = request.old_text;
      document["old_code"] = request.old_code;
      [[fallthrough]];
    case Operation::add:
      document["text"] = request.text;
      document["code"] = request.code;
      // Left out when empty; the decoder takes a missing member as empty, so nothing is lost.
      if (!request.syllables.empty()) document["syllables"] = request.syllables;
      break;
    case Operation::remove: {
      // The one size check made here. Other ranges are checked in decoding: a query with limit 0
      // is written, and decode_lexicon_request refuses it.
      if (request.entries.empty() || request.entries.size() > kMaxLexiconPage) return false;
      // Refers to the array inside the document, so what is pushed lands there. The braces of this
      // case keep later labels from jumping over the reference's initialization.
      json& entries = document["entries"] = json::array();
      for (const LexiconEntryKey& entry : request.entries) {
        entries.push_back({{"text", entry.text}, {"code", entry.code}});
      }
      break;
    }
    case Operation::import:
      document["source_path"] = request.source_path;
      break;
    case Operation::query_system_entry_status:
      document["texts"] = request.texts;
      break;
    case Operation::disable_system_entry:
    case Operation::restore_system_entry:
      document["text"] = request.text;
      break;
    case Operation::query_candidate_order:
      document["code"] = request.code;
      document["limit"] = request.limit;
      break;
    case Operation::set_candidate_order:
      document["entries"] = order_json(request.order_entries);
      [[fallthrough]];
    case Operation::clear_candidate_order:
      document["code"] = request.code;
      document["expected_version"] = request.expected_version;
      break;
    case Operation::none:
    case Operation::save:
    case Operation::clear:
      break;
  }
  // Can still fail, for instance on a string that isn't valid UTF-8.
  return control_json::write(document, text);
}

bool decode_lexicon_result(const std::string& text, LexiconControlResult* result) {
  json document;
  if (!result || !control_json::parse(text, &document)) return false;
  LexiconControlResult read;
  Reader reader(document);
  read_name(reader, "operation", kOperations, &read.operation);
  reader.flag("succeeded", &read.succeeded);
  reader.number("error_code", &read.error_code);
  // At most one of these two applies, since no operation is both a listing and about order. For
  // the rest, `query` and `order` keep their defaults.
  if (reader.ok() && lists_entries(read.operation)) read_listing(reader, &read.query);
  if (reader.ok() && is_about_order(read.operation)) read_order(reader, &read.order);
  if (reader.ok()) *result = std::move(read);
  return reader.ok();
}

bool encode_lexicon_result(const LexiconControlResult& result, std::string* text) {
  const char* operation = kOperations.of(result.operation);
  if (!text || !operation) return false;
  json document = {
      {"operation", operation}, {"succeeded", result.succeeded}, {"error_code", result.error_code}};
  // Decided by the operation, not by `succeeded`: a failed query still sends its listing, empty or
  // not, and decode_lexicon_result requires it.
  if (lists_entries(result.operation)) write_listing(result.query, &document);
  // Returns before anything is written, so `*text` keeps its old content.
  if (is_about_order(result.operation) && !write_order(result.order, &document)) return false;
  return control_json::write(document, text);
}

}  // namespace mivora
