/*
 * Checks the package from its parts up to the saved file: first the redactor and the filters with
 * given texts, then collect() on files written for the test, the input made from facts and
 * answers, and at last the controller. The fixture gives each of its tests a temporary folder of
 * its own, so their files don't meet. Many results are compared as exact text, so a change in
 * wording or in the order of keys shows up here.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>

#include "KolvaSettings/logic/diagnostics/bundle.h"
#include "KolvaSettings/logic/diagnostics/diagnostics_controller.h"
#include "KolvaSettings/logic/diagnostics/facts.h"
#include "formats/zip.h"
#include "platform/files.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

TEST(Redactor, TakesOutWhoTheUserIs) {
  // The slash at the end of the folder and the blanks around the first name must not matter.
  // "debian" and "user" are given as names too, yet the last case expects them to stay: replacing
  // them would spoil the system's name and the placeholder itself.
  const DiagnosticsRedactor redactor({{"/home/demo/", "~"}, {"/srv/mine", "<data folder>"}},
                                     {" demo\n", "Demo's Studio", "张三", "debian", "user", "d"});
  // A folder matches only up to the end of a path component: "/home/demo2" and "/srv/mine.old"
  // aren't below the given folders. Upper and lower case are the same. A Latin name next to a
  // letter or digit stays, as in "codemo" and "demo2", while an underscore ends it; a Chinese name
  // is found inside running text, where no blanks mark its ends.
  const std::pair<const char*, const char*> cases[] = {
      {"/home/demo/x /HOME/DEMO/y", "~/x ~/y"},
      {"/home/demo2/x, /home/anna", "/home/<user>/x, /home/<user>"},
      {"/srv/mine/a /srv/mine.old/a", "<data folder>/a /srv/mine.old/a"},
      {"/media/anna/My Stick/a b", "/media/<user>/<volume>/a b"},
      {"/run/media/anna/Stick/a", "/run/media/<user>/<volume>/a"},
      {"/Users/guest/x /Users/Shared/x", "/Users/<user>/x /Users/Shared/x"},
      {"/System/Volumes/Data/Users/guest", "/Users/<user>"},
      {"/Volumes/Backup Disk/a:b", "/Volumes/<volume>/a:b"},
      {"Demo's Studio, demo_1, codemo, demo2", "<user>, <user>_1, codemo, demo2"},
      {"他叫张三丰", "他叫<user>丰"},
      {"Debian GNU/Linux, <user>", "Debian GNU/Linux, <user>"},
  };
  for (const auto& [text, redacted] : cases) EXPECT_EQ(redactor.redact(text), redacted);
  const JSONValue json = JSONValue::Object{{"demo", JSONValue::Array{"demo", 3}}};
  // Only values are redacted. The key "demo" stays, because keys are the fixed names of fields.
  EXPECT_EQ(redactor.redactJSON(json).serialized(), R"({"demo":["<user>",3]})");
}

TEST(Filters, KeepOnlyKnownMessages) {
  const DiagnosticsRedactor redactor({{"/home/demo", "~"}}, {});
  const std::string leftOut = "(message left out: not one this version knows)";
  // Pairs of a message and what is left of it. Fixed words, numbers and error codes stay; a path
  // shrinks to its last name, or to "<name>" as for "my file"; free text such as the part of the
  // settings that a parser quotes is dropped. A message that fits no known pattern is replaced as
  // a whole.
  const std::pair<std::string, std::string> cases[] = {
      {"no dictionaries are loaded", "no dictionaries are loaded"},
      {"the new settings are longer than 65536 bytes",
       "the new settings are longer than 65536 bytes"},
      {"the new settings are not valid JSON: 我的 [json.exception.parse_error.101] at 'secret'",
       "the new settings are not valid JSON: [json.exception.parse_error.101] (details left out)"},
      {"cannot write /home/demo/x/default.json: Permission denied",
       "cannot write default.json: Permission denied"},
      {"cannot write /home/demo/my file: Permission denied",
       "cannot write <name>: Permission denied"},
      {"cannot read the themes /home/demo/themes.json", "cannot read the themes themes.json"},
      {"shuangpin scheme custom:weg cannot be loaded (scheme.err_not_package, /home/demo/weg); "
       "using xiaohe_shuangpin",
       "shuangpin scheme custom:weg cannot be loaded (scheme.err_not_package, details left out); "
       "using xiaohe_shuangpin"},
      {"cannot load the skin: /home/demo/a.png", "cannot load the skin: (details left out)"},
      {"manifest size mismatch: data/pinyin.dict expected=5 actual=4",
       "manifest size mismatch: pinyin.dict expected=5 actual=4"},
      {"manifest missing pinyin_dict", "manifest missing pinyin_dict"},
      {"manifest parse failed: at 'secret'", "manifest parse failed: <name>"},
      {"somebody typed 你好", leftOut},
  };
  for (const auto& [message, kept] : cases) {
    EXPECT_EQ(DiagnosticsFilters::problemMessage(message, redactor), kept);
  }
  // The carriage return goes, the blank line isn't counted, and only "something else" remains to
  // be reported as a line of another shape.
  EXPECT_EQ(DiagnosticsFilters::problems("2025-03-01 09:30:05 KolvaIME [settings] no dictionaries "
                                         "are loaded\r\n\nsomething else\n",
                                         redactor),
            "2025-03-01 09:30:05 KolvaIME [settings] no dictionaries are loaded\n"
            "(1 lines of another shape left out)\n");
}

TEST(Filters, KeepOnlyKnownRecordsAndFields) {
  const DiagnosticsRedactor redactor({}, {});
  // The second record has an unknown event and the third isn't an object: these are the two left
  // out, while the blank line doesn't count. In the others, unknown fields go one by one, also
  // inside "switch_keys". "fuzzy_groups" may be a number or a list, and from the list only the
  // known kind of name stays. Keys come out sorted.
  const std::string records =
      R"({"event":"start","t":1,"version":"0.1.0","user":"anna","macos":null}
{"event":"input","text":"你好"}
[1]

{"event":"config","settings":{"theme":"/a","phrase":"x","fuzzy_groups":32,"switch_keys":{"style":true,"x":1}}}
{"event":"config","settings":{"fuzzy_groups":["n_l","你",{}]}}
)";
  EXPECT_EQ(DiagnosticsFilters::experience(records, redactor),
            R"({"event":"start","t":1,"version":"0.1.0"}
{"event":"config","settings":{"fuzzy_groups":32,"switch_keys":{"style":true},"theme":"/a"}}
{"event":"config","settings":{"fuzzy_groups":["n_l"]}}
(2 other records left out)
)");
}

TEST(Filters, ACrashReportKeepsItsStackAndNoMemory) {
  // A report is two JSON values: the header on the first line and the body in the rest, which may
  // span several lines.
  const auto report = DiagnosticsFilters::parseReport(
      R"({"app_name":"KolvaIME","bundleID":"org.x","secret":1}
{"procName":"KolvaIME","procPath":"/opt/K.app/Contents/MacOS/KolvaIME","threads":[{"id":7,
"triggered":true,"threadState":{"rax":1},"frames":[{"imageIndex":0,"imageOffset":5,"sourceFile":"/b/c.cpp"}]},3],
"exception":{"signal":"SIGSEGV","rawCodes":[1,2]},"termination":{"namespace":"X","reasons":["a"]},
"asi":{"lib":["abort() called\nmore","typed 你好"],"other":["x"]}})");
  ASSERT_TRUE(report);
  const DiagnosticsFilters::CrashOwner owner{"KolvaIME", {"org.x"}, {}};
  EXPECT_TRUE(DiagnosticsFilters::belongs(*report, owner));
  // Either the bundle identifier or a part of the program's path is enough to own a report, but
  // the process name has to match in both cases.
  EXPECT_TRUE(DiagnosticsFilters::belongs(*report, {"KolvaIME", {}, "/K.app/Contents/"}));
  EXPECT_FALSE(DiagnosticsFilters::belongs(*report, {"KolvaIME", {"org.y"}, {}}));
  EXPECT_FALSE(DiagnosticsFilters::belongs(*report, {"Other", {"org.x"}, {}}));
  // Parsing the filtered report again shows that it still has the shape of a report.
  const auto kept = DiagnosticsFilters::parseReport(
      DiagnosticsFilters::crashReport(*report, DiagnosticsRedactor({}, {})));
  ASSERT_TRUE(kept);
  EXPECT_EQ(kept->header.serialized(), R"({"app_name":"KolvaIME","bundleID":"org.x"})");
  // The registers in "threadState" are gone, "sourceFile" is cut to its last name, and of the
  // library messages only the known first line stays. The thread that was the number 3 becomes an
  // empty object, so the threads after it would keep their positions.
  EXPECT_EQ(
      kept->body.serialized(),
      R"({"asi":{"lib":["abort() called"]},"exception":{"rawCodes":[1,2],"signal":"SIGSEGV"},)"
      R"("procName":"KolvaIME","procPath":"/opt/K.app/Contents/MacOS/KolvaIME",)"
      R"("termination":{"namespace":"X"},"threads":[{"frames":[{"imageIndex":0,"imageOffset":5,)"
      R"("sourceFile":"c.cpp"}],"id":7,"triggered":true},{}]})");
  EXPECT_TRUE(DiagnosticsFilters::isReport("KolvaIME-2025.ips", "KolvaIME"));
  // Each name breaks one rule: no dash after the process, no digit after the dash, another process
  // whose name merely begins the same, and an ending in upper case.
  for (const char* name : {"KolvaIME.ips", "KolvaIME-x.ips", "KolvaIMEx-2.ips", "KolvaIME-2.IPS"}) {
    EXPECT_FALSE(DiagnosticsFilters::isReport(name, "KolvaIME")) << name;
  }
}

class Diagnostics : public testing::Test {
 protected:
  // A failed ASSERT leaves only this helper, not the test that called it.
  void write(const std::string& name, const std::string& bytes) {
    platform::create_directories(std::filesystem::path(folder / name).parent_path());
    ASSERT_TRUE(platform::write_file_atomically(folder / name, bytes));
  }
  std::vector<std::string> names(const DiagnosticsBundle& bundle) {
    std::vector<std::string> all;
    for (const auto& entry : bundle.entries) all.push_back(entry.name);
    return all;
  }

  platform::TestFolder folder;
  // A message the filter knows, in the shape it expects, so it passes unchanged; the sizes
  // compared below rely on that.
  const std::string line = "2025-03-01 09:30:05 KolvaIME [settings] no dictionaries are loaded\n";
};

TEST_F(Diagnostics, GatherEachFileOnceAndWithinItsLimits) {
  write("K.app/Contents/a", "hi");
  // The target doesn't exist, which doesn't matter: a link is described by its text and not
  // followed.
  std::filesystem::create_symlink("../../out", folder / "K.app/Contents/link");
  std::filesystem::create_directory_symlink(folder / "one", folder / "same");
  write("one/problems.log", line);
  // Passes the limit by less than one line, so the first line has to be cut away.
  std::string log;
  while (log.size() <= DiagnosticsCollector::logLimit) log += line;
  write("two/problems.log", log);
  const std::string report = "{\"bundleID\":\"org.x\"}\n{\"procName\":\"K\"}";
  // Twelve good reports are two more than are kept for one process.
  for (int i = 10; i < 22; ++i) write("crashes/K-" + std::to_string(i) + ".ips", report);
  write("crashes/K-99.ips", "damaged");

  DiagnosticsInput input;
  input.appBundle = folder / "K.app";
  input.logFolders = {folder / "none", folder / "one", folder / "same", folder / "two"};
  input.crashFolders = {folder / "crashes"};
  input.crashOwners = {{"K", {"org.x"}, {}}};
  input.now = 1740821405;
  const auto bundle = DiagnosticsCollector::collect(input, {});
  ASSERT_TRUE(bundle);
  // README, info and file list, two logs and ten crash reports.
  EXPECT_EQ(bundle->entries.size(), 15u);
  // The damaged report is written last and also has the greatest path, so it is looked at first,
  // even when all the times are equal. Otherwise the limit could be reached before it, and there
  // would be no note.
  EXPECT_THAT(bundle->entries[0].data, HasSubstr("A crash report of K could not be read"));
  EXPECT_THAT(bundle->entries[1].data, HasSubstr("\"2025-03-01T09:30:05Z\""));
  EXPECT_EQ(bundle->entries[2].data,
            "app: K.app\n"
            "8f434346648f6b96df89dda901c5176b10a6d83961dd3c1ac88b59b2dc327aa4  2  Contents/a\n"
            "link  Contents/link -> (outside)\n");
  EXPECT_EQ(bundle->entries[3].name, "logs/problems.log");
  EXPECT_EQ(bundle->entries[4].name, "logs/folder-2/problems.log");
  // The division rounds down to whole lines: 2097152 / 67 gives 31300 lines, or 2097100 bytes.
  EXPECT_EQ(bundle->entries[4].data.size(),
            DiagnosticsCollector::logLimit / line.size() * line.size());
  EXPECT_THAT(bundle->entries[4].data, Not(HasSubstr("left out")));
  // The damaged report took no number, so the tenth good one still ends the list.
  EXPECT_EQ(bundle->entries.back().name, "crashes/K-10.ips");

  std::stop_source stop;
  stop.request_stop();
  EXPECT_FALSE(DiagnosticsCollector::collect(input, stop.get_token()));
}

TEST_F(Diagnostics, AMovedFolderSaysNothingAboutItsOwner) {
  write("K.app/Contents/Info.plist",
        "<plist><dict><key>CFBundleExecutable</key><string>KolvaIME</string>"
        "<key>KolvaAppSupportDir</key><string>Kolva</string></dict></plist>");
  DiagnosticsFacts facts;
  facts.homes = {"/home/zhangsan"};
  facts.userNames = {"zhangsan", "张三"};
  facts.computerNames = {"zhangsan-nas"};
  facts.host = InputMethodHost{folder / "K.app", "org.x", ""};
  DiagnosticsAnswers answers;
  answers.dataFolder = DataFolderInfo();
  // Differs from the default path, which makes the folder a moved one. The slash at its end must
  // not appear doubled in the log folder.
  answers.dataFolder->path = "/srv/zhangsan/kolva/";
  answers.dataFolder->defaultPath = "/home/zhangsan/Library/Application Support/Kolva";
  const DiagnosticsInput input = diagnosticsInput(facts, answers, 0);
  EXPECT_THAT(input.logFolders, ElementsAre("/srv/zhangsan/kolva/logs",
                                            "/home/zhangsan/Library/Application Support/Kolva/logs",
                                            "/home/zhangsan/Library/Logs/KolvaIME"));
  EXPECT_EQ(input.crashOwners.size(), 3u);
  // The info says only that the folder was moved, not where to.
  EXPECT_EQ(input.info.at("data_folder"), JSONValue("moved"));
  // The data folder has the user's name inside its path. It has to be replaced as a whole, before
  // the name alone, or the rest of the path would stay readable.
  EXPECT_EQ(input.redactor.redact("/srv/zhangsan/kolva/x /home/zhangsan/y zhangsan-nas 张三"),
            "<data folder>/x ~/y <user> <user>");
}

TEST_F(Diagnostics, ThePackageIsSavedWhereTheUserWants) {
  const auto controller =
      std::make_shared<DiagnosticsController>([] { return finished_task(DiagnosticsInput()); });
  ASSERT_TRUE(run_until_finished(controller->prepare()));
  ASSERT_EQ(controller->state(), DiagnosticsController::State::ready);
  // The folder "none" doesn't exist, so writing fails. The next save works without another
  // prepare(), which shows that the package was kept.
  ASSERT_TRUE(run_until_finished(controller->save(folder / "none/a.zip")));
  EXPECT_TRUE(controller->failure());
  ASSERT_TRUE(run_until_finished(controller->save(folder / "a.zip")));
  EXPECT_EQ(controller->state(), DiagnosticsController::State::saved);
  std::string bytes;
  ASSERT_TRUE(platform::read_file(folder / "a.zip", 1 << 20, &bytes));
  mivora::ZipReader zip;
  ASSERT_TRUE(zip.open(bytes));
  EXPECT_EQ(zip.records()[0].name, "README.txt");

  // Starting again from saved is allowed. The task still has to be run to its end, since it must
  // notice the cancelling by itself and leave the state idle.
  const auto task = controller->prepare();
  controller->cancel();
  ASSERT_TRUE(run_until_finished(task));
  EXPECT_EQ(controller->state(), DiagnosticsController::State::idle);
}

}  // namespace
}  // namespace kolva::settings
