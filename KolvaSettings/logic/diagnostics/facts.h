#pragma once

// What is known about this computer, its user and the two programs, and what of that goes
// into a package for somebody who helps.

#include <ctime>
#include <optional>
#include <string>
#include <vector>

#include "KolvaSettings/logic/channel/input_method_host.h"
#include "KolvaSettings/logic/data/data_folder_client.h"
#include "KolvaSettings/logic/diagnostics/bundle.h"
#include "KolvaSettings/logic/guide/guide_controller.h"
#include "formats/info_plist.h"

namespace kolva::settings {

struct DiagnosticsFacts {
  std::vector<std::string> homes;  // the user's, the one in use first
  std::vector<std::string> userNames;
  std::vector<std::string> computerNames;
  JSONValue::Object system;
  std::string settingsBundle;
  mivora::InfoPlist settings;  // of that bundle
  std::optional<InputMethodHost> host;

  // Short reads of this computer. Any thread.
  static DiagnosticsFacts read(std::string settingsBundle, mivora::InfoPlist settings,
                               std::optional<InputMethodHost> host);
};

// What only the running programs know.
struct DiagnosticsAnswers {
  std::optional<DataFolderInfo> dataFolder;  // when the input method answered
  std::string pointer;                       // the folder that the user chose; may be empty
  InputSourceState inputSource = InputSourceState::unknown;
  std::optional<bool> isRunning;
};

mivora::InfoPlist readInfoPlist(const std::string& bundle);

// The folder that the user chose for the data, as the input method remembers it.
std::string dataFolderPointer(const InputMethodHost& host);

DiagnosticsInput diagnosticsInput(const DiagnosticsFacts& facts, const DiagnosticsAnswers& answers,
                                  std::time_t now);

}  // namespace kolva::settings
