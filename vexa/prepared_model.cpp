/*
 * Keeps a copy of a model with its weights prepared for this processor, and opens sessions from
 * it. `prepared_folder` names the copy's folder after what the preparation depends on, so a change
 * there leads to a new folder. `prepared_session` builds the copy if it is absent, clears out
 * folders with other keys and opens it. The runtime should be loaded before the folder is asked
 * for, since its version is part of the key and empty until then.
 */
#include "vexa/prepared_model.h"

#include <fcntl.h>
#include <unistd.h>

#include <chrono>
#include <cinttypes>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <system_error>

#include "platform/files.h"
#include "platform/fnv1a.h"
#include "vexa/onnx_runtime.h"

namespace vexa {
namespace {

namespace fs = std::filesystem;

constexpr uint64_t kHashStart = 0x14650fb0739d0383;

// The lines of the processor's name and of its features, which decide how weights are
// prepared.
std::string processor() {
  // Stops at the first blank line, so the first processor's block stands for all. Without the file
  // the text is empty.
  std::ifstream info("/proc/cpuinfo");
  std::string text;
  for (std::string line; std::getline(info, line) && !line.empty();) {
    for (const char* field : {"model name", "flags", "Features", "CPU part"}) {
      if (line.starts_with(field)) text += "|" + line;
    }
  }
  return text;
}

// Both files must be whole before they get their names.
void flush(const fs::path& path) {
  const int file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
  const bool flushed = file >= 0 && ::fsync(file) == 0;
  // Saved at once, because `close` may change errno.
  const int error = errno;
  if (file >= 0) ::close(file);
  if (!flushed) throw std::system_error(error, std::generic_category());
}

void build(const fs::path& folder, const std::string& model_path, int threads) {
  // Also makes the cache folder above it, in which the temporary folder is created.
  fs::create_directories(folder);
  // Another process may be building the same copy.
  std::string name = folder.string() + ".tmp.XXXXXX";
  // Fills in the X's in place. The temporary folder lies beside the final one, so the renames stay
  // within one file system.
  if (!::mkdtemp(name.data())) throw std::system_error(errno, std::generic_category());
  const fs::path work = name;
  try {
    cpu_session(model_path, {threads, work / "vexa.onnx"});
    // The graph gets its name last, because its presence counts as a finished copy. If the process
    // stops after the data, the next call builds again.
    for (const char* file : {"vexa.data", "vexa.onnx"}) {
      if (!fs::exists(work / file)) continue;  // a small graph holds all its data
      flush(work / file);
      fs::rename(work / file, folder / file);
    }
  } catch (...) {
    // The form that does not throw, so that the first error is the one passed on.
    std::error_code ignored;
    fs::remove_all(work, ignored);
    throw;
  }
  fs::remove_all(work);
}

}  // namespace

std::string prepared_folder(const std::string& cache_dir, const std::string& model_dir,
                            const std::string& model_file) {
  std::string key;
  for (const std::string& file : {model_file, std::string("tokenizer.json")}) {
    kolva::platform::FileInfo info;
    kolva::platform::get_file_info(model_dir + "/" + file, &info);
    // Size and time stand for the content, which is not read. The folder is left out of the key,
    // so a moved model keeps its copy.
    key += fs::path(file).filename().string() + "|" + std::to_string(info.size) + "|" +
           std::to_string(info.mtime_ns) + "|";
  }
  key += onnx_runtime_version() + processor();
  // 16 hex digits, padded with zeros, and the closing null.
  char name[17];
  std::snprintf(name, sizeof name, "%016" PRIx64, kolva::platform::fnv1a64(key, kHashStart));
  return cache_dir + "/" + name;
}

std::unique_ptr<Session> prepared_session(const std::string& cache_dir, const std::string& folder,
                                          const std::string& model_path, int threads,
                                          std::string* note) {
  const fs::path copy = fs::path(folder) / "vexa.onnx";
  try {
    if (!fs::exists(copy)) {
      const auto start = std::chrono::steady_clock::now();
      build(folder, model_path, threads);
      const auto spent = std::chrono::steady_clock::now() - start;
      *note +=
          "prepacked cache built in " +
          std::to_string(std::chrono::duration_cast<std::chrono::milliseconds>(spent).count()) +
          " ms; ";
    }
    // Any other folder in `cache_dir` is deleted, so nothing else may be kept in folders there.
    // Plain files stay.
    for (const fs::directory_entry& entry : fs::directory_iterator(cache_dir)) {
      // What begins with our key may be a copy that another process is making.
      const std::string key = fs::path(folder).filename();
      if (entry.is_directory() && !entry.path().filename().string().starts_with(key)) {
        fs::remove_all(entry.path());
      }
    }
    std::unique_ptr<Session> session = cpu_session(copy, {threads, {}});
    *note += "prepacked weights mapped from " + copy.string();
    return session;
  } catch (const std::exception& error) {
    std::error_code ignored;
    // Removed so that the next call builds afresh instead of failing on the same copy. The result
    // is null, and the note tells why.
    fs::remove(copy, ignored);
    fs::remove(fs::path(folder) / "vexa.data", ignored);
    *note += "prepacked cache unusable (" + load_error_note(error) + "); ";
    return nullptr;
  }
}

}  // namespace vexa
