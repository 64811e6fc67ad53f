#pragma once

// What the stand-ins of both command-line tools share. Main thread only.

#include <deque>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "KolvaSettings/logic/channel/helper_tool.h"
#include "KolvaSettings/logic/state/json_value.h"

namespace kolva::settings {

class FakeTool : public HelperTool {
 public:
  // Every argument list, options included.
  std::vector<std::vector<std::string>> commands;

  // Given one by one instead of answers; an absent one is a tool that didn't run.
  void script(const std::vector<std::optional<HelperOutput>>& results) {
    scripted_.insert(scripted_.end(), results.begin(), results.end());
  }

  Task<std::optional<HelperOutput>> run(std::vector<std::string> arguments) override;

 protected:
  // The arguments without the options, which begin with "--".
  virtual std::optional<HelperOutput> answer(const std::vector<std::string>& words) = 0;
  bool hasOption(const char* option) const;  // of the command under way

  static HelperOutput reply(const JSONValue& value, int32_t status = 0) {
    return {status, value.serialized(), ""};
  }
  static HelperOutput unknownCommand() { return {2, "", "unknown command"}; }
  // The id that a package would get: its file's name without the last extension.
  static std::string packageID(const std::string& path);

 private:
  std::deque<std::optional<HelperOutput>> scripted_;
};

}  // namespace kolva::settings
