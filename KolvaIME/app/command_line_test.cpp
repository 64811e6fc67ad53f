/*
 * Checks which mode wins when several switches are given, and how options get their values.
 */
#include "KolvaIME/app/command_line.h"

#include <gtest/gtest.h>

namespace kolva {
namespace {

TEST(CommandLine, ChoosesOneMode) {
  // In the last case "--headless-typing" stands where the value of "--data-dir" belongs, and it
  // still chooses the mode.
  const std::pair<std::vector<std::string>, RunMode> cases[] = {
      {{}, RunMode::application},
      {{"--data-dir", "/data"}, RunMode::application},
      {{"--selftest", "--register"}, RunMode::registerInputSource},
      {{"--headless-typing", "--selftest"}, RunMode::selfTest},
      {{"--data-dir", "--headless-typing"}, RunMode::headlessTyping},
  };
  for (const auto& [arguments, mode] : cases) EXPECT_EQ(CommandLine::parse(arguments).mode, mode);
}

TEST(CommandLine, TakesAnOptionWithoutAValueForAbsent) {
  // "--cases" is the last argument, so nothing follows that could be its value.
  const CommandLine line = CommandLine::parse({"--data-dir", "/data", "--cases"});
  EXPECT_EQ(line.dataDirectory, "/data");
  EXPECT_EQ(line.casesFile, std::nullopt);
}

}  // namespace
}  // namespace kolva
