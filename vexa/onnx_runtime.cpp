/*
 * Opens ONNX Runtime with dlopen and hands its function table to the C++ wrapper.
 * `load_onnx_runtime` has to succeed before anything else of that library is used. One mutex
 * guards the load and `api_base`, whose being set marks success, so later calls return at once.
 * Built without the headers, loading fails with a reason and the version is empty.
 */
#include "vexa/onnx_runtime.h"

#include <dlfcn.h>

#include <mutex>

#include "platform/directories.h"
#include "platform/files.h"
#include "vexa/onnx_headers.h"

namespace vexa {

#ifdef KOLVA_ONNX_RUNTIME

namespace {

constexpr int kApiVersion = 24;
constexpr char kLibrary[] = "Frameworks/libonnxruntime.so";

std::mutex& loader_mutex() {
  static std::mutex& mutex = *new std::mutex;  // threads may still load at exit
  return mutex;
}

const OrtApiBase* api_base = nullptr;  // set once a load has succeeded

// Beside the folder of the program, or of the resources for tests and tools.
std::string library_path() {
  using kolva::platform::Directory;
  const std::string beside_program = kolva::platform::executable_directory() + "../" + kLibrary;
  if (kolva::platform::file_exists(beside_program)) return beside_program;
  const std::string beside_resources =
      kolva::platform::directory_location(Directory::Resource) + "../" + kLibrary;
  // If neither file is there, the path beside the program is returned, so that the error of the
  // open names it.
  return kolva::platform::file_exists(beside_resources) ? beside_resources : beside_program;
}

std::string version_of(const OrtApiBase& base) {
  const char* version = base.GetVersionString ? base.GetVersionString() : nullptr;
  return version ? version : "unknown";
}

std::string open_library() {
  const std::string path = library_path();
  // RTLD_NOW resolves the functions here, so a library that lacks one fails with a reason instead
  // of at a later call.
  void* library = ::dlopen(path.c_str(), RTLD_LOCAL | RTLD_NOW);  // never closed
  if (!library) {
    const char* reason = ::dlerror();
    return "cannot open " + path + ": " + (reason ? reason : "unknown error");
  }
  const auto get_base =
      reinterpret_cast<const OrtApiBase* (*)()>(::dlsym(library, "OrtGetApiBase"));
  if (!get_base) return path + " has no OrtGetApiBase: not ONNX Runtime";
  const OrtApiBase* base = get_base();
  if (!base || !base->GetApi) return path + ": OrtGetApiBase gave nothing";
  // Null when the library is too old for the version that the headers were chosen for.
  const OrtApi* api = base->GetApi(kApiVersion);
  if (!api) {
    return path + " (version " + version_of(*base) + ") does not offer API version " +
           std::to_string(kApiVersion);
  }
  // The wrapper calls through this table, so it is set first. `api_base` comes last: after any
  // failure above it is still null and the next call tries again.
  Ort::InitApi(api);
  api_base = base;
  return {};
}

}  // namespace

bool load_onnx_runtime(std::string* error) {
  std::lock_guard lock(loader_mutex());
  if (api_base) return true;
  std::string reason = open_library();
  // An empty reason means success.
  if (reason.empty()) return true;
  if (error) *error = std::move(reason);
  return false;
}

std::string onnx_runtime_version() {
  std::lock_guard lock(loader_mutex());
  return api_base ? version_of(*api_base) : std::string();
}

#else

bool load_onnx_runtime(std::string* error) {
  if (error) *error = "built without ONNX Runtime";
  return false;
}

std::string onnx_runtime_version() { return {}; }

#endif

}  // namespace vexa
