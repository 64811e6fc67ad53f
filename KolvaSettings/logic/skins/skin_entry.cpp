/*
 * Reads the JSON about skins into plain structs and forgives what is absent or of the wrong kind.
 * Only what can't be used is dropped: an entry or report without an id, and a message without text
 * in either language. SkinMessage::read() is the common base, through which entries get their
 * problem and reports their last warning.
 */
#include "KolvaSettings/logic/skins/skin_entry.h"

#include "KolvaSettings/logic/texts/one_line.h"

namespace kolva::settings {
namespace {

bool flag(const JSONValue& object, const char* key) {
  const JSONValue* value = object.member(key);
  return value && value->boolValue().value_or(false);
}

}  // namespace

// Takes a null pointer, so callers can pass the result of member() unchecked. Text in one language
// is enough.
std::optional<SkinMessage> SkinMessage::read(const JSONValue* value) {
  if (!value || !value->isObject()) return {};
  SkinMessage message{value->text("zh"), value->text("en"), value->text("pointer")};
  if (message.chinese.empty() && message.english.empty()) return {};
  return message;
}

// Unreadable messages are skipped and the order is kept; callers show the first, and SkinReport
// takes the last.
std::vector<SkinMessage> SkinMessage::readAll(const JSONValue* values) {
  std::vector<SkinMessage> messages;
  if (!values || !values->arrayValue()) return messages;
  for (const JSONValue& value : *values->arrayValue()) {
    if (const auto message = read(&value)) messages.push_back(*message);
  }
  return messages;
}

LocalText SkinMessage::text() const {
  // The place is added in both languages: "Bad colour" with the pointer "/look/text" reads "Bad
  // colour (/look/text)".
  const std::string place = pointer.empty() ? "" : " (" + pointer + ")";
  return LocalText::byLanguage(LocalText::literal(oneLine(chinese + place)),
                               LocalText::literal(oneLine(english + place)));
}

std::optional<SkinEntry> SkinEntry::read(const JSONValue& value) {
  SkinEntry entry;
  entry.id = value.text("id");
  if (entry.id.empty()) return {};
  entry.name = value.text("name");
  entry.englishName = value.text("name_en");
  entry.origin = value.text("origin");
  entry.ok = flag(value, "ok");
  entry.missing = flag(value, "missing");
  if (const JSONValue* warnings = value.member("warnings")) {
    entry.warnings = warnings->intValue().value_or(0);
  }
  entry.author = value.text("author");
  entry.version = value.text("version");
  entry.summary = value.text("description");
  entry.renamable = flag(value, "renamable");
  entry.deletable = flag(value, "deletable");
  if (const JSONValue* look = value.member("look")) {
    entry.look = SkinColors{look->text("background"), look->text("border"), look->text("text"),
                            look->text("highlight_background"), look->text("highlight_text")};
  }
  entry.problem = SkinMessage::read(value.member("problem"));
  if (const JSONValue* patch = value.member("patch")) entry.patch = *patch;
  return entry;
}

// The id serves as both names, since nothing else is known of the skin. With the origin "user",
// rows() gives it no tag for packaged skins.
SkinEntry SkinEntry::missingSkin(const std::string& id) {
  SkinEntry entry;
  entry.id = entry.name = entry.englishName = id;
  entry.origin = "user";
  entry.missing = true;
  return entry;
}

std::optional<SkinReport> SkinReport::read(const JSONValue& value) {
  SkinReport report{value.text("id"),
                    flag(value, "ok"),
                    flag(value, "using_last_good"),
                    flag(value, "images_disabled"),
                    {}};
  if (report.id.empty()) return {};
  const auto warnings = SkinMessage::readAll(value.member("warnings"));
  // Stays empty without warnings, and statusLine() then doesn't mention disabled images.
  if (!warnings.empty()) report.lastWarning = warnings.back();
  return report;
}

}  // namespace kolva::settings
