/*
 * Runs the cases one after another on a single engine and prints a report for each. After the
 * checks that can end the run with status 1, each line is parsed, the engine's modes are reset
 * through a short session, and a new ScriptPlayer types the steps. The players share the
 * ServiceHost, so what one case changes there can reach the next, except for the modes that are
 * reset. A case with an error does not stop those after it.
 */
#include "KolvaIME/headless/headless_typing.h"

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iostream>
#include <iterator>

#include "KolvaIME/engine/service_host.h"
#include "KolvaIME/headless/case_report.h"
#include "KolvaIME/headless/script_player.h"
#include "platform/encodings.h"

namespace kolva {
namespace {

constexpr double switchWait = 0.4;  // seconds

int fail(const std::string& reason) {
  std::fprintf(stderr, "headless-typing: %s\n", reason.c_str());
  return 1;
}

// The whole file, or all that comes on standard input.
std::optional<std::string> readCases(const std::optional<std::string>& path) {
  std::string text;
  if (!path) {
    text.assign(std::istreambuf_iterator<char>(std::cin), {});
    return text;
  }
  std::ifstream file(*path, std::ios::binary);
  if (!file) return {};
  text.assign(std::istreambuf_iterator<char>(file), {});
  std::u16string units;
  // The converted units are not used; the conversion only tests that the file is valid UTF-8.
  // Standard input is taken without this test.
  const bool isText = text.empty() || platform::utf8_to_utf16_strict(text, &units);
  return file.bad() || !isText ? std::nullopt : std::optional(std::move(text));
}

// Every case begins with the same modes; what was learned stays.
void resetSwitchStates(ServiceHost& host) {
  const auto session = host.makeSession();
  if (!session) return;
  // Caps Lock first: while it is on, the modes are not told as they are.
  if (session->status().imeStatus.capsLock) session->syncCapsLock(false);
  const ImeStatus status = session->status().imeStatus;
  // Read before the first switch, so that a settings change counted while the switches are made is
  // not missed by the wait below.
  const int before = settingsApplied;
  // The toggles flip whatever state there is, so each is called only when the status differs from
  // the wanted one.
  if (!status.chineseMode) session->toggleChinese();
  if (status.fullShape) session->toggleFullShape();
  if (!status.chinesePunct) session->togglePunctuation();
  const bool otherMode = status.inputMode != InputMode::pinyin;
  const bool otherStyle = status.pinyinStyle != PinyinStyle::full;
  if (otherMode) session->switchInputMode(InputMode::pinyin);
  if (otherStyle) session->setPinyinStyle(PinyinStyle::full);
  if (otherMode || otherStyle) waitForSettings(before, switchWait);
  session->end();
}

CaseReport runCase(const std::string& script, ServiceHost& host, const AppSettings& settings,
                   HeadlessVoice* voice) {
  const auto steps = parseScript(script);
  // A refused script returns before the reset and leaves the engine untouched.
  if (!steps) return reportRefusedScript(script);
  resetSwitchStates(host);
  ScriptPlayer player({.sessionFactory = [&host] { return host.makeSession(); },
                       .engineRuns = [&host] { return host.isRunning(); },
                       .settings = [&settings] { return settings.adapter; },
                       .clock = systemUptime,
                       .voiceKeys = host.makeVoiceKeys()},
                      voice);
  player.play(*steps);
  return reportCase(script, player, settings.style);
}

}  // namespace

int HeadlessTyping::run(const LoadedIdentity& identity, const CommandLine& line,
                        HeadlessVoice* voice) {
  if (const auto* error = std::get_if<IdentityError>(&identity)) return fail(error->description());
  const char* home = std::getenv("KOLVA_HOME");
  if (!home || !*home) return fail("set KOLVA_HOME to a scratch folder");
  const auto cases = readCases(line.casesFile);
  if (!cases) return fail("cannot read the cases file");

  ServiceHost host(std::get<ProductIdentity>(identity), line.dataDirectory);
  // The devices must be set before the host starts, while begin expects a running engine.
  if (voice) host.voiceDevices = voice->makeVoiceDevices();
  if (!host.start()) return fail("the engine did not start");
  host.onSettingsChange = [](const std::string&) { settingsApplied++; };
  if (voice) voice->begin();

  int status = 0;
  std::string_view rest = *cases;
  while (!rest.empty()) {
    std::string_view script = rest.substr(0, rest.find('\n'));
    // Uses the length before carriage returns are trimmed, or the cut would fall short. The last
    // line may lack a newline: for "ab" the 3 is held to 2, as removing more than there is would
    // be undefined.
    rest.remove_prefix(std::min(script.size() + 1, rest.size()));
    while (script.starts_with('\r')) script.remove_prefix(1);
    while (script.ends_with('\r')) script.remove_suffix(1);
    // A line starting with "#" is a comment, so a script that begins by typing that character has
    // to write it as {shift+3}.
    if (script.empty() || script.starts_with('#')) continue;

    // Read anew for each case, as an earlier one may have changed the configuration.
    const AppSettings settings = host.appSettings(host.runtimeConfigJSON());
    const CaseReport report = runCase(std::string(script), host, settings, voice);
    if (report.hasError) status = 2;
    std::printf("%s\n", report.json.c_str());
    // Flushed per case so that a reader on a pipe gets each answer before the next case runs.
    std::fflush(stdout);
  }
  if (std::getenv("KOLVA_LOG_STDERR")) {
    std::fputs("headless-typing: the last case is answered\n", stderr);
  }
  host.stop();
  return status;
}

}  // namespace kolva
