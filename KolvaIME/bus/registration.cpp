/*
 * Writes two files into the person's own folders: the component description that tells IBus how to
 * start the program, and a session variable that makes the daemon look where the description lies.
 * A file that already holds the wanted text is left alone, so registering again changes nothing
 * and says so.
 */
#include "KolvaIME/bus/registration.h"

#include <cstdio>
#include <cstdlib>

#include "KolvaIME/app/product_identity.h"
#include "KolvaIME/bus/component.h"
#include "platform/directories.h"
#include "platform/files.h"
#include "platform/system_facts.h"
#include "platform/user_files.h"

namespace kolva {
namespace {

// Has to stay in the search path written below: a set IBUS_COMPONENT_PATH replaces the daemon's
// default, and the other input methods would vanish from the list.
constexpr const char* systemComponents = "/usr/share/ibus/component";

// Takes the variable only if it holds an absolute path. Unset, empty or relative, it gives way to
// the standard folder, which is joined to the home directory without a slash in between.
std::string personalFolder(const char* variable, const char* standard) {
  const char* set = std::getenv(variable);
  if (set && *set == '/') return platform::with_slash(set);
  return platform::home_directory() + standard;
}

// For the daemon's command line.
std::string quoted(const std::string& argument) {
  std::string text = "'";
  // A single quote cannot stand within single quotes, so the text is closed, an escaped quote
  // added and the text opened again: it's becomes 'it'\''s'.
  for (const char c : argument) text += c == '\'' ? std::string("'\\''") : std::string(1, c);
  return text + "'";
}

enum class Written { already, now, failed };

Written writeFile(const std::string& folder, const std::string& name, const std::string& text) {
  std::string before;
  if (mivora::read_user_data_file(folder + name, &before) && before == text) {
    return Written::already;
  }
  if (!platform::create_directories(folder) ||
      !mivora::write_user_data_file_atomically(folder + name, text)) {
    std::fprintf(stderr, "kolva: cannot write %s%s\n", folder.c_str(), name.c_str());
    return Written::failed;
  }
  return Written::now;
}

}  // namespace

int registerInputSource() {
  const Bundle bundle = Bundle::main();
  const auto version = bundle.info.find("CFBundleShortVersionString");
  const std::string contents = bundle.path + "Contents/";
  const std::string command = quoted(contents + "Helpers/kolva-supervisor") + " " +
                              quoted(contents + "MacOS/KolvaIME") + " " + component::startedByBus;
  // Ends in a slash, as writeFile puts the name straight behind it; the search path leaves that
  // slash out.
  const std::string components =
      personalFolder("XDG_DATA_HOME", ".local/share/") + "ibus/component/";
  const std::string sessions = personalFolder("XDG_CONFIG_HOME", ".config/") + "environment.d/";

  const Written file =
      writeFile(components, "kolva.xml",
                component::file(command, version == bundle.info.end() ? "" : version->second));
  // The daemon looks into the system's folder only, unless the session says more.
  const Written session = writeFile(sessions, "60-kolva.conf",
                                    "IBUS_COMPONENT_PATH=" + std::string(systemComponents) + ":" +
                                        components.substr(0, components.size() - 1) + "\n");
  // Both files have been tried by now, so the failure of one does not keep the other from being
  // written.
  if (file == Written::failed || session == Written::failed) return 1;

  const bool chinese = platform::user_interface_is_chinese();
  if (file == Written::already && session == Written::already) {
    std::puts(chinese ? "柯瓦已经注册过。" : "Kolva is registered already.");
  } else {
    std::puts(chinese ? "柯瓦已注册。" : "Kolva is registered.");
  }
  std::puts(chinese ? "请注销并重新登录，然后在桌面的输入法列表中选择“Kolva 柯瓦”。"
                    : "Log out and in again, then choose \"Kolva 柯瓦\" among the desktop's input "
                      "methods.");
  return 0;
}

}  // namespace kolva
