/*
 * Writes what the commands report to the two streams of an Environment. Lines, diagnostics and
 * JSON go to `out`, problems and failures to `err`, and both ways pass through printable(). fail()
 * and json_result() also return the exit status, so a command can end with them in one statement.
 * The free functions build the texts and JSON values that are handed to Output. Output keeps a
 * reference to its Environment, which has to outlive it.
 */
#include "tools/skin/output.h"

#include <algorithm>
#include <array>
#include <cstdio>

#include "platform/ordered_json.h"

namespace mivora::skin_tool {

using kolva::platform::OrderedJson;

namespace {

// Control characters in names of files and skins must not reach the terminal.
std::string printable(const std::string& text) {
  std::string shown;
  for (size_t i = 0; i < text.size(); ++i) {
    auto byte = static_cast<unsigned char>(text[i]);
    const auto next = static_cast<unsigned char>(i + 1 < text.size() ? text[i + 1] : 0);
    const bool wide_control = byte == 0xC2 && next >= 0x80 && next <= 0x9F;
    if (wide_control) byte = static_cast<unsigned char>(text[++i]);
    if (wide_control || byte == 0x7F || (byte < 0x20 && byte != '\t' && byte != '\n')) {
      std::array<char, 8> code;
      std::snprintf(code.data(), code.size(), "\\u%04x", byte);
      shown += code.data();
    } else {
      shown += text[i];
    }
  }
  return shown;
}

}  // namespace

void Output::line(const std::string& text) const { environment_.out(printable(text) + "\n"); }
void Output::problem(const std::string& text) const { environment_.err(printable(text) + "\n"); }

int Output::fail(const std::string& text) const {
  problem("错误 / error: " + text);
  return kError;
}

void Output::diagnostics(const std::vector<SkinDiagnostic>& list) const {
  for (const SkinDiagnostic& diagnostic : list) {
    line((diagnostic.error ? "错误 error" : "警告 warning") +
         (diagnostic.pointer.empty() ? "" : "  " + diagnostic.pointer));
    line("  " + diagnostic.zh);
    line("  " + diagnostic.en);
  }
}

void Output::json(const OrderedJson& value) const { line(kolva::platform::json_text(value, 2)); }

// Takes the object by value, so adding `ok` does not touch the caller's. The member and the exit
// status come from the same flag and cannot disagree.
int Output::json_result(OrderedJson object, bool ok) const {
  object["ok"] = ok;
  json(object);
  return ok ? 0 : kError;
}

std::string summary(size_t errors, size_t warnings) {
  const std::string first = std::to_string(errors);
  const std::string second = std::to_string(warnings);
  return first + " 个错误、" + second + " 个警告 / " + first + " error(s), " + second +
         " warning(s)";
}

size_t count_errors(const std::vector<SkinDiagnostic>& list) {
  return std::count_if(list.begin(), list.end(),
                       [](const SkinDiagnostic& one) { return one.error; });
}

OrderedJson message_json(const Problem& problem) {
  return {{"zh", problem.zh}, {"en", problem.en}};
}

OrderedJson diagnostics_json(const std::vector<SkinDiagnostic>& list, bool errors) {
  OrderedJson array = OrderedJson::array();
  for (const SkinDiagnostic& one : list) {
    if (one.error != errors) continue;
    array.push_back({{"pointer", one.pointer}, {"zh", one.zh}, {"en", one.en}});
  }
  return array;
}

}  // namespace mivora::skin_tool
