/*
 * Looks after user files that an editor changed or an interrupted write left behind. Text is
 * brought to UTF-8 by its byte-order mark, damaged contents are copied beside the original before
 * anybody overwrites it, and temporary files go once their writer is gone. The functions share no
 * state and work on what the disk holds at that moment.
 */
#include "platform/damaged_files.h"

#include <signal.h>

#include <cerrno>
#include <vector>

#include "platform/directories.h"
#include "platform/encodings.h"
#include "platform/files.h"
#include "platform/problem_log.h"

namespace mivora {
namespace {

constexpr int kMaxDamagedCopies = 20;

// At most nine digits, so the value fits an int and `std::stoi` cannot throw.
bool is_number(std::string_view text) {
  return !text.empty() && text.size() < 10 &&
         text.find_first_not_of("0123456789") == std::string_view::npos;
}

// "words.tsv.tmp.1234.5" was being written by process 1234.
bool is_half_written(const std::string& name) {
  // The last mark counts, since the file's own name may contain ".tmp." too.
  constexpr std::string_view kMark = ".tmp.";
  const size_t mark = name.rfind(kMark);
  if (mark == std::string::npos) return false;
  const std::string numbers = name.substr(mark + kMark.size());
  const size_t dot = numbers.find('.');
  if (dot == std::string::npos || !is_number(numbers.substr(0, dot)) ||
      !is_number(numbers.substr(dot + 1))) {
    return false;
  }
  // `std::stoi` stops at the dot: "1234.5" gives 1234.
  const pid_t writer = std::stoi(numbers);
  // Signal 0 sends nothing and only asks whether the process exists. Other errors, such as EPERM,
  // mean that it does, so the file stays. Zero is ruled out because it would address our own
  // process group.
  return writer > 0 && ::kill(writer, 0) != 0 && errno == ESRCH;
}

}  // namespace

std::string text_from_editor(std::string bytes) {
  // Text without a known mark passes through unchanged; the UTF-8 mark is three bytes, the UTF-16
  // marks two.
  if (bytes.starts_with("\xEF\xBB\xBF")) return bytes.substr(3);
  const bool big_endian = bytes.starts_with("\xFE\xFF");
  if (!big_endian && !bytes.starts_with("\xFF\xFE")) return bytes;
  return kolva::platform::utf16_to_utf8(
      kolva::platform::utf16_from_bytes(bytes.data() + 2, bytes.size() - 2, big_endian));
}

bool keep_damaged_copy(const std::string& path, std::string_view bytes) {
  std::string kept;
  for (int i = 1; i <= kMaxDamagedCopies; ++i) {
    const std::string copy = path + ".damaged" + (i == 1 ? "" : "-" + std::to_string(i));
    // An identical copy is enough, so reading the same damaged file again adds neither a copy nor
    // a log entry.
    if (kolva::platform::read_file(copy, bytes.size(), &kept) && kept == bytes) return true;
    kolva::platform::FileInfo info;
    // The newest copy takes the last name, whoever holds it.
    if (i < kMaxDamagedCopies && kolva::platform::get_file_info(copy, &info)) continue;
    int error = 0;
    const bool written = kolva::platform::write_file_atomically(copy, bytes, &error);
    log_problem("userdata", path + " holds lines that cannot be read; " +
                                (written ? "its old text is kept in " + copy
                                         : "it stays as it is, since no copy can be kept: " +
                                               kolva::platform::error_text(error)));
    return written;
  }
  return false;
}

void remove_half_written_files(const std::string& folder) {
  std::vector<std::string> folders = {kolva::platform::with_slash(folder)};
  for (size_t i = 0; i < folders.size(); ++i) {
    // A copy, because `push_back` below may move the strings in `folders`.
    const std::string here = folders[i];
    std::vector<kolva::platform::DirectoryEntry> entries;
    kolva::platform::list_directory(here, &entries);
    for (const auto& entry : entries) {
      if (entry.info.is_directory) {
        // Only the first folder adds others, which keeps the search one level deep.
        if (i == 0) folders.push_back(here + entry.name + "/");
      } else if (is_half_written(entry.name)) {
        kolva::platform::remove_file(here + entry.name);
      }
    }
  }
}

}  // namespace mivora
