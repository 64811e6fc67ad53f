/*
 * Answers questions about the system from the C library, /etc/os-release and the environment,
 * afresh on every call.
 */
#include "platform/system_facts.h"

#include <sys/utsname.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <string>
#include <string_view>

namespace kolva::platform {

void random_bytes(void* out, size_t size) { ::arc4random_buf(out, size); }

uint64_t thread_id() { return static_cast<uint64_t>(::gettid()); }

// The distribution's version; the kernel's where the distribution has none.
std::string os_version() {
  std::ifstream file("/etc/os-release");
  constexpr std::string_view kKey = "VERSION_ID=";
  for (std::string line; std::getline(file, line);) {
    if (!line.starts_with(kKey)) continue;
    line.erase(0, kKey.size());
    // The value may stand in quotes: VERSION_ID="22.04" gives 22.04.
    std::erase_if(line, [](char c) { return c == '"' || c == '\''; });
    if (!line.empty()) return line;
  }
  utsname names;
  return ::uname(&names) == 0 ? names.release : "";
}

uint64_t physical_memory_bytes() {
  const long pages = ::sysconf(_SC_PHYS_PAGES);
  const long page_size = ::sysconf(_SC_PAGESIZE);
  // sysconf gives -1 for what it can't tell; the answer is then 0.
  if (pages <= 0 || page_size <= 0) return 0;
  return static_cast<uint64_t>(pages) * static_cast<uint64_t>(page_size);
}

bool user_interface_is_chinese() {
  for (const char* variable : {"LANGUAGE", "LC_ALL", "LC_MESSAGES", "LANG"}) {
    const char* value = std::getenv(variable);
    // The first variable that isn't empty decides, even against later ones: LANGUAGE=de with
    // LANG=zh_CN gives false.
    if (value && *value) return std::string_view(value).starts_with("zh");
  }
  return false;
}

}  // namespace kolva::platform
