/*
 * Pins down what parseScript makes of a line: one table pairs accepted lines with their exact
 * steps, the other lists lines that must give nullopt. Steps compare by value, so a wrong label or
 * repeat count fails a case too.
 */
#include "KolvaIME/headless/key_script.h"

#include <gtest/gtest.h>

namespace kolva {
namespace {

using Steps = std::vector<ScriptStep>;

// In {kp**3} the first star is part of the key's name and the second starts the count. Three
// presses are one press and two repeats, hence the 2.
TEST(KeyScript, TypesCharactersAndNamedKeys) {
  const std::pair<const char*, Steps> cases[] = {
      {"", {}},
      {"a A", {Step::Key{0, {}, "a"}, Step::Key{49, {}, "space"}, Step::Key{0, {56}, "A"}}},
      {"}{{?", {Step::Key{30, {56}, "}"}, Step::Key{33, {56}, "{"}, Step::Key{44, {56}, "?"}}},
      {"{Enter}{kp*}{kp**3}{bs*1}",
       {Step::Key{36, {}, "enter"}, Step::Key{67, {}, "kp*"}, Step::Key{67, {}, "kp*", 2},
        Step::Key{51, {}, "bs"}}},
      {"{ctrl+shift+a*2}", {Step::Key{0, {59, 56}, "ctrl+shift+a", 1}}},
      {"{shift}{hold:rshift}{release:rshift}{lose:ctrl}{caps}",
       {Step::ModifierTap{56}, Step::Modifier{60, true}, Step::Modifier{60, false},
        Step::LoseModifier{59}, Step::Simple::capsLock}},
      {"{select:1}{menu:wubi}{idle:120000}{secure:off}{voice:}{commit*2}",
       {Step::Click{0}, Step::Menu{MenuCommand::wubi}, Step::Idle{120000}, Step::Secure{false},
        Step::Voice{""}, Step::Simple::commit}},
  };
  for (const auto& [line, expected] : cases) EXPECT_EQ(parseScript(line), expected) << line;
}

// Good characters before the mistake do not save a line, as "ab{" shows. 120001 lies one past the
// longest idle accepted above.
TEST(KeyScript, RefusesAWholeLineForOneMistake) {
  for (const char* line :
       {"ab{", "{enter", "{nokey}", "你", "a\tb", "{bs*0}", "{bs*-1}", "{idle:120001}", "{idle:0}",
        "{select:0}", "{menu:exit}", "{hold:a}", "{+a}", "{ctrl+}", "{ctrl+kp+}", "{a}", "{}"}) {
    EXPECT_EQ(parseScript(line), std::nullopt) << line;
  }
}

}  // namespace
}  // namespace kolva
