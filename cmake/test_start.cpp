// Linked into every test program and benchmark: they start in their build folder.
//
// KOLVA_TEST_DATA is relative to it, since an absolute path in the compiler's
// arguments would keep checkouts from sharing compiled tests.

#include <filesystem>

namespace {

[[gnu::constructor]] void enter_build_folder() {
  std::error_code ignored;
  std::filesystem::current_path(
      std::filesystem::read_symlink("/proc/self/exe", ignored).parent_path(), ignored);
}

}  // namespace

// The font library keeps a little for as long as the process lives.
extern "C" const char* __lsan_default_suppressions() { return "leak:libfontconfig"; }
