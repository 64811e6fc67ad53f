#include "service/plugins/program_check.h"

#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "platform/directories.h"
#include "platform/files.h"
#include "platform/sha256.h"

namespace mivora::plugin {
namespace {

constexpr const char* kOwnProgram = "a plugin cannot run a program of the input method";

std::string resolved(const std::string& path) {
  char* real = ::realpath(path.c_str(), nullptr);
  std::string result = real ? real : path;
  ::free(real);
  return result;
}

std::string first_bytes(const std::string& path) {
  std::string bytes(4, '\0');
  std::FILE* file = kolva::platform::open_file(path, "re");
  if (!file) return "";
  bytes.resize(std::fread(bytes.data(), 1, bytes.size(), file));
  std::fclose(file);
  return bytes;
}

bool same_contents(const std::string& a, const std::string& b) {
  std::string hash_of_a;
  std::string hash_of_b;
  return kolva::platform::sha256_file_hex(a, &hash_of_a, nullptr) &&
         kolva::platform::sha256_file_hex(b, &hash_of_b, nullptr) && hash_of_a == hash_of_b;
}

// `program` has no links in it.
bool is_own_program(const std::string& program) {
  constexpr std::string_view kContents = ".app/Contents/";
  const std::string own = resolved(kolva::platform::executable_path());
  const size_t bundle = own.rfind(kContents);
  if (bundle != std::string::npos &&
      program.starts_with(own.substr(0, bundle + std::string_view(".app/").size()))) {
    return true;
  }
  const std::string folder = own.substr(0, own.rfind('/') + 1);
  kolva::platform::FileInfo info;
  if (!kolva::platform::get_file_info(program, &info)) return false;
  for (const std::string& programs : {folder, folder + "../Helpers/"}) {
    std::vector<kolva::platform::DirectoryEntry> entries;
    if (bundle == std::string::npos || !kolva::platform::list_directory(programs, &entries)) break;
    for (const auto& entry : entries) {
      if (entry.info.is_regular_file && entry.info.size == info.size &&
          same_contents(programs + entry.name, program)) {
        return true;
      }
    }
  }
  return false;
}

std::string without_last_slashes(std::string folder) {
  while (folder.size() >= 4 && (folder.back() == '/' || folder.back() == '\\')) folder.pop_back();
  return folder;
}

std::string find_program(const std::string& name, const std::string& skip,
                         const std::string& search_path) {
  for (size_t start = 0; start <= search_path.size();) {
    const size_t end = std::min(search_path.find(':', start), search_path.size());
    const std::string folder = without_last_slashes(search_path.substr(start, end - start));
    start = end + 1;
    if (!folder.starts_with('/') || folder == skip) continue;
    const std::string path = folder + "/" + name;
    if (kolva::platform::file_exists(path) && ::access(path.c_str(), X_OK) == 0) return path;
  }
  return "";
}

}  // namespace

bool resolve_command(const Manifest& manifest, const std::string& skip_folder, std::string* program,
                     std::string* error, const std::string& search_path) {
  const std::string name = manifest.command.empty() ? "" : manifest.command.front();
  std::string problem;
  std::string path = name;
  if (name.empty()) {
    problem = "\"command\" names no program";
  } else if (name.find('/') == std::string::npos) {
    path = find_program(name, without_last_slashes(skip_folder),
                        search_path.empty() ? kProgramSearchPath : search_path);
  } else if (!name.starts_with('/')) {
    path = manifest.folder + "/" + name;
  }
  if (problem.empty()) {
    problem =
        kolva::platform::file_exists(path) ? program_refusal(path) : "program not found: " + name;
  }
  if (problem.empty()) {
    *program = path;
  } else if (error) {
    *error = problem;
  }
  return problem.empty();
}

std::string program_refusal(const std::string& path) {
  struct stat status;
  if (::stat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) {
    return "program not found: " + path;
  }
  if ((status.st_mode & 0111) == 0 || ::access(path.c_str(), X_OK) != 0) {
    return "the program is not executable: " + path;
  }
  const std::string head = first_bytes(path);
  if (head.starts_with("#!")) {
    return "scripts cannot be started directly: name the interpreter (" + path + ")";
  }
  if (head !=
      "\x7F"
      "ELF")
    return "not a program of this system: " + path;
  return is_own_program(resolved(path)) ? kOwnProgram : "";
}

ProgramSignature program_signature(const std::string& path) {
  ProgramSignature signature;
  struct stat status;
  if (::stat(path.c_str(), &status) != 0) return signature;
  const bool part_of_system = status.st_uid == 0 && (status.st_mode & 022) == 0;
  signature.state = part_of_system ? "apple" : "unsigned";
  return signature;
}

}  // namespace mivora::plugin
