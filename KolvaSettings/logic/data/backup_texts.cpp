/*
 * Builds names for backup files and texts for their times and sizes, and keeps the last backup
 * folder in the preferences. A name is a prefix and a local-time stamp, with a number added while
 * it is taken.
 */
#include "KolvaSettings/logic/data/backup_texts.h"

#include <cstdio>

#include "KolvaSettings/logic/channel/backup_requests.h"
#include "platform/preferences.h"
#include "platform/system_facts.h"

namespace kolva::settings {
namespace {

constexpr int mostNames = 9999;
constexpr int64_t megabyte = 1 << 20;

template <typename... Args>
std::string print(const char* format, Args... args) {
  char text[96];
  // Longer text would be cut to 95 characters.
  std::snprintf(text, sizeof text, format, args...);
  return text;
}

}  // namespace

std::string DefaultsFolderMemory::lastBackupFolder() const {
  std::string folder;
  platform::read_preference(domain_, key, &folder);
  return folder;
}

void DefaultsFolderMemory::setLastBackupFolder(const std::string& folder) {
  platform::write_preference(domain_, key, folder);
}

std::string BackupNaming::stamp(std::time_t time) {
  const std::tm local = platform::local_time(time);
  return print("%04d%02d%02d-%02d%02d", local.tm_year + 1900, local.tm_mon + 1, local.tm_mday,
               local.tm_hour, local.tm_min);
}

std::string BackupNaming::name(const std::string& prefix, std::time_t time,
                               const std::function<bool(const std::string&)>& isTaken) {
  const std::string base = prefix + stamp(time);
  const std::string ending = std::string(".") + BackupOps::fileExtension;
  std::string name = base + ending;
  // The first clash gives " (2)". The loop ends after " (9999)", which is returned without asking
  // isTaken.
  for (int number = 2; number <= mostNames && isTaken(name); ++number) {
    name = base + " (" + std::to_string(number) + ")" + ending;
  }
  return name;
}

std::string BackupText::localTime(const std::string& utc) {
  std::tm time{};
  int end = 0;
  const int read = std::sscanf(utc.c_str(), "%d-%d-%dT%d:%d:%dZ%n", &time.tm_year, &time.tm_mon,
                               &time.tm_mday, &time.tm_hour, &time.tm_min, &time.tm_sec, &end);
  // %n isn't counted among the six, and end stays 0 unless the "Z" matched. So "42.5Z" reads six
  // numbers but is returned unchanged, as is text after the "Z".
  if (read != 6 || end != static_cast<int>(utc.size())) return utc;
  // tm counts years from 1900 and months from 0: 2024-03 becomes 124 and 2.
  time.tm_year -= 1900;
  time.tm_mon -= 1;
  const std::tm local = platform::local_time(::timegm(&time));
  return print("%04d-%02d-%02d %02d:%02d", local.tm_year + 1900, local.tm_mon + 1, local.tm_mday,
               local.tm_hour, local.tm_min);
}

std::string BackupText::size(int64_t bytes) {
  if (bytes >= megabyte) {
    return print("%.1f MB", static_cast<double>(bytes) / static_cast<double>(megabyte));
  }
  // Rounds up: 1025 bytes give 2048 / 1024, so "2 KB".
  return std::to_string((bytes + 1023) / 1024) + " KB";
}

}  // namespace kolva::settings
