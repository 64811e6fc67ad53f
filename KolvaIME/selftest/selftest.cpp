/*
 * Checks an installation from the inside, in stages that each need the one before: the identity, a
 * home and the data files, then a started engine, its settings, menu and typing. Failures are
 * counted in one Reporter, and the run stops early where going on would only repeat the same
 * failure. The engine's host is stopped at the end of its own checks; those for retry, loss, menu
 * states and failure language get only the identity and the data folder.
 */
#include "KolvaIME/selftest/selftest.h"

#include <algorithm>

#include "KolvaIME/adapter/key_map.h"
#include "KolvaIME/app/app_settings.h"
#include "KolvaIME/engine/service_host.h"
#include "KolvaIME/selftest/start_scenarios.h"
#include "KolvaIME/values/json_value.h"
#include "platform/directories.h"
#include "platform/files.h"

namespace kolva {
namespace {

// Accepts 1 to 32 lower-case letters, digits and hyphens. A missing channel arrives here as an
// empty name and fails.
bool isChannelName(const std::string& name) {
  constexpr size_t longest = 32;
  return !name.empty() && name.size() <= longest &&
         name.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-") == std::string::npos;
}

// Reads the switches directly from the JSON and compares them with what the host makes of the same
// text, so the check holds for any configuration and not only for the defaults.
void checkRunningSettings(Reporter& reporter, const ServiceHost& host) {
  const std::string text = host.runtimeConfigJSON();
  const auto json = JSONValue::parse(text);
  reporter.check(json.has_value(), "the runtime settings parse");
  // A missing section, a missing key and a value that is no boolean all count as off.
  const auto vexa = [&](const char* key) {
    const JSONValue* section = json ? (*json)["vexa"] : nullptr;
    const JSONValue* value = section ? (*section)[key] : nullptr;
    return value && value->boolValue().value_or(false);
  };
  const bool enabled = vexa("enable");
  const AdapterSettings adapter = host.appSettings(text).adapter;
  reporter.check(adapter.preeditType == "composition", "preedit type is composition",
                 adapter.preeditType);
  reporter.check(
      adapter.readsContext == enabled,
      std::string("context reading follows vexa.enable (") + (enabled ? "on" : "off") + ")");
  // Checks both directions: at least 1 unit with the model on, and less than 1 with it off.
  reporter.check((adapter.contextReadUnits >= 1) == enabled,
                 "context units are read for the model only",
                 std::to_string(adapter.contextReadUnits));
  reporter.check(adapter.showsNextWords == (enabled && vexa("next_words")),
                 "next words follow vexa.enable and vexa.next_words");
}

// Works on fixed texts and needs no engine, so a failure here lies in the reader and not in the
// installed configuration.
void checkSettingsReader(Reporter& reporter) {
  const AppSettings full = AppSettings::read(
      R"({"style": {"preedit_type": "preview", "font_face": "Test Font", "font_point": 20,
          "layout": "horizontal"}, "privacy": {"collect_input": true}})",
      false);
  const AdapterSettings& adapter = full.adapter;
  reporter.check(adapter.preeditType == "preview", "settings: preview preedit type");
  reporter.check(adapter.reportsInputTarget, "settings: collect_input");
  reporter.check(!adapter.uiLanguageIsChinese, "settings: interface language");
  reporter.check(full.style.fontName == "Test Font" && full.style.fontSize == 20 &&
                     full.style.orientation == CandidateOrientation::horizontal,
                 "settings: candidate style");
  // The text above has no such section; both features must then be off.
  reporter.check(!adapter.readsContext && !adapter.showsNextWords,
                 "settings: no vexa, no context and no next words");

  const auto read = [](const char* json) { return AppSettings::read(json, true).adapter; };
  const AdapterSettings both = read(R"({"vexa": {"enable": true, "next_words": true}})");
  reporter.check(both.readsContext && both.showsNextWords,
                 "settings: vexa.enable reads the context, vexa.next_words shows next words");
  const AdapterSettings one = read(R"({"vexa": {"enable": true, "next_words": false}})");
  reporter.check(one.readsContext && !one.showsNextWords, "settings: vexa.next_words off");
  reporter.check(read("{not json") == AdapterSettings(),
                 "settings: a broken document keeps the defaults");
  // The 3 stands where a string belongs. Only that key falls back; the document itself is valid.
  reporter.check(read(R"({"style": {"preedit_type": 3}})").preeditType == "composition",
                 "settings: a wrong type keeps the default");
}

void checkMenu(Reporter& reporter, ServiceHost& host) {
  // The number is written out on purpose: items carry their command as a number, and renumbering
  // the commands fails here.
  reporter.check(menuCommand(13) == MenuCommand::fullShape, "menu: command from an item");
  reporter.check(!menuCommand(9999), "menu: unknown tag");
  const auto status = host.currentStatus();
  if (!status) return reporter.check(false, "a status can be read");
  const auto items = host.menuItems(*status, false);
  reporter.check(items.size() >= 10, "the menu has items", std::to_string(items.size()));
  const auto has = [&](MenuCommand command) {
    return std::ranges::any_of(
        items, [&](const auto& item) { return item.command == static_cast<int>(command); });
  };
  reporter.check(has(MenuCommand::chinese) && has(MenuCommand::exit),
                 "the menu has the mode and exit commands");
}

void checkEngine(Reporter& reporter, ServiceHost& host) {
  checkRunningSettings(reporter, host);
  checkSettingsReader(reporter);
  constexpr uint64_t needed = 0x3E7;  // all but voice
  // 0x3E7 is 11 1110 0111 in binary, so bits 3 and 4 are left out. Masking first lets the host
  // offer more than is needed.
  reporter.check((host.clientCapabilities() & needed) == needed,
                 "the sessions ask for the refresh and the next words, and draw the expanded "
                 "panel");
  reporter.check(host.lastParameters().backgroundRefresh && host.lastParameters().backgroundWorkers,
                 "the service runs the continuation and next-words workers");
  checkMenu(reporter, host);

  // The pointer lives only as long as this if statement, so the session is ended and let go before
  // the host stops.
  if (const auto session = host.makeSession()) {
    SelfTest::typeWord(*session, reporter);
    session->end();
    reporter.say("the session ends");
  } else {
    reporter.check(false, "a session is made");
  }
  host.stop();
  host.stop();
  reporter.check(host.state() == ServiceHost::State::stopped,
                 "the engine stops, twice without harm");
  reporter.check(!host.makeSession(), "no session after stop");
}

}  // namespace

// Plays the part of the window as well as the keyboard: each key press tells the engine what a
// candidate window would be showing at that moment. It takes the focus and gives it back, so the
// session can be used again. The lifecycle child calls it too, with a Reporter of its own.
void SelfTest::typeWord(BridgeSession& session, Reporter& reporter) {
  reporter.check(session.focusIn().status == EngineStatus::ok, "focus in");
  KeyOutput last;
  // The answer to the key-up is dropped; last keeps the answer to the key-down, and the next press
  // is described from it. The first letter therefore goes out with no candidates and no
  // composition, and the second with whatever the first brought.
  const auto press = [&](uint32_t key) {
    session.processKey({.virtualKey = key, .isKeyUp = true});
    const int count = static_cast<int>(last.page.input.items.size());
    last = session.processKey({.virtualKey = key,
                               .candidateWindowVisible = last.composing && count > 0,
                               .visibleCandidateCount = count,
                               .wasComposing = last.composing});
  };
  // The virtual key codes of letters are their capitals in ASCII, so N is sent as 0x4E.
  for (const char letter : std::string("NIHAO")) {
    press(static_cast<uint32_t>(letter));
    reporter.check(last.status == EngineStatus::ok && last.eaten,
                   std::string("key ") + letter + " is taken",
                   "status " + std::to_string(static_cast<int>(last.status)));
  }
  // This refers into last, which the next press overwrites. The checks of the page have to come
  // before Space.
  const CandidatePageInput& page = last.page.input;
  reporter.check(last.composing, "composing after nihao");
  // Looks only for the first syllable, so that a preedit of "nihao" passes as well as one of
  // "ni'hao".
  reporter.check(last.displayPreedit.text.find(u"ni") != std::u16string::npos,
                 "the preedit shows the typed pinyin");
  reporter.check(!page.items.empty(), "candidates come back", std::to_string(page.items.size()));
  reporter.check(page.highlighted == 0, "the first candidate is highlighted");
  press(VK::space);
  reporter.check(!last.commitText.empty(), "Space commits the first candidate");
  reporter.check(last.eaten, "Space is taken");
  session.focusOut();
}

int SelfTest::run(const LoadedIdentity& loaded, const std::optional<std::string>& dataDirectory) {
  Reporter reporter;
  if (const auto* error = std::get_if<IdentityError>(&loaded)) {
    reporter.check(false, "identity", error->description());
    return 1;
  }
  const auto& identity = std::get<ProductIdentity>(loaded);
  reporter.say("identity " + identity.bundleIdentifier + ", support folder " +
               identity.appSupportDirectory);
  const std::string channel = identity.controlChannel.value_or("");
  reporter.check(isChannelName(channel), "control channel '" + channel + "' from the Info.plist");

  // Made before the host and, as locals go in reverse order, destroyed after it: the engine never
  // outlives its home.
  const ScratchHome home("kolva-selftest");
  if (!home.error().empty()) reporter.check(false, "a home to work in", home.error());
  ServiceHost host(identity, dataDirectory);
  const std::string& data = host.dataDirectory();
  // Each file gets its own line, so one run names everything that is missing.
  for (const char* file :
       {"default.json", "themes.json", "punctuation.json", "pinyin.dict.bin", "wubi86.dict.bin"}) {
    reporter.check(platform::file_exists(platform::with_slash(data) + file),
                   std::string("data file ") + file);
  }
  // The failures so far would also keep the engine from a fair start, so they are reported without
  // one.
  if (reporter.failures() > 0) return reporter.finish();

  const bool isStarted = host.start();
  reporter.check(isStarted, "the engine starts", host.startFailure().value_or("unknown"));
  if (!isStarted) return reporter.finish();
  checkEngine(reporter, host);
  checkStartRetry(reporter, identity, data);
  checkLostEngine(reporter, identity, data);
  checkMenuStates(reporter, identity, data);
  checkStartFailureLanguage(reporter, identity, data);
  return reporter.finish();
}

}  // namespace kolva
