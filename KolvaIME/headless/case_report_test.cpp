/*
 * Plays short scripts against ToySession, without the real engine, and checks the reports made of
 * them. One test compares the whole text, which fixes the sorted keys, the compact form and the
 * escaped slash; the others look at single keys or at hasError.
 */
#include "KolvaIME/headless/case_report.h"

#include <gtest/gtest.h>

#include "KolvaIME/adapter/toy_session.h"
#include "KolvaIME/headless/script_player.h"
#include "platform/json.h"

namespace kolva {
namespace {

// The parsed script is dereferenced unchecked, so it must be one that parseScript accepts. The
// clock stands at 0.
CaseReport run(const std::string& script) {
  ScriptPlayer player({.sessionFactory = [] { return std::make_shared<ToySession>(); },
                       .settings = [] { return AdapterSettings(); },
                       .clock = [] { return 0.0; }});
  player.play(*parseScript(script));
  return reportCase(script, player, {});
}

TEST(CaseReport, SaysWhatTheUserSees) {
  const CaseReport report = run("nihao");
  EXPECT_FALSE(report.hasError);
  EXPECT_EQ(report.json,
            R"({"candidates":["你好","拟好"],"caret":6,"composing":true,"drawn_glosses":["",""],)"
            R"("extent":"exhausted","glosses":["",""],"highlighted":0,"indicator":[],)"
            R"("labels":"1. 2.","line":"nihao","marked":"ni'hao","page":"1\/1",)"
            R"("page_buttons":"none","passed":[],"preedit_window":"","text":"ni'hao",)"
            R"("window":true})");
}

TEST(CaseReport, LeavesOutWhatAHiddenWindowHolds) {
  const auto report = nlohmann::json::parse(run("nihao{space}.").json);
  EXPECT_EQ(report["text"], "你好");
  EXPECT_EQ(report["passed"], nlohmann::json({"."}));
  EXPECT_EQ(report["candidates"], nlohmann::json::array());
  EXPECT_FALSE(report.contains("highlighted"));
}

// The voice step parses but fails in play, as the player gets no voice. "{x" lacks its closing
// brace and cannot go through run.
TEST(CaseReport, TellsOfStepsThatFailed) {
  EXPECT_TRUE(run("{voice:hello}n").hasError);
  EXPECT_EQ(reportRefusedScript("{x").json,
            R"({"error":"cannot parse the key script","line":"{x"})");
}

}  // namespace
}  // namespace kolva
