/*
 * Tests of ModelStore on a temporary folder, with models of a few bytes that come from memory
 * instead of a network. The fixture turns a map of names and bytes into an Installation and notes
 * which files were asked for, so that a test can tell reuse from a new fetch. The tests go through
 * updates, a fetch that fails and is taken up again, damaged records and nested installations. The
 * last one runs an update in a child process and kills it before one file change after another, to
 * see that a usable model is there each time.
 */
#include "KolvaSettings/logic/packs/model_store.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/ptrace.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <set>

#include "KolvaSettings/logic/packs/test_release.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

class Models : public testing::Test {
 protected:
  Models() { platform::create_directory(folder / "data"); }

  static PackFile describe(const std::string& name, const std::string& bytes) {
    return {name, bytes.size(), platform::sha256_hex(bytes)};
  }
  // Installs `files` as the given version. The map is sorted, so files are asked for by name order
  // and the first name becomes the translator's "model" in the record. `fetched` is emptied first
  // and afterwards tells of this call alone.
  PackResult<void> install(const ModelStore& store, uint32_t version,
                           std::map<std::string, std::string> files) {
    fetched.clear();
    ModelStore::Installation wanted;
    wanted.version = version;
    for (const auto& [name, bytes] : files) wanted.files.push_back(describe(name, bytes));
    if (!store.voice) wanted.extra = {{"model", wanted.files.front().file}};
    wanted.fetch = [&](const PackFile& file, const std::string& to,
                       const PackProgress&) -> PackResult<void> {
      // Stands in for a broken connection at one file. While `missing` is empty, no file in these
      // tests matches it.
      if (file.file == missing) return PackError::network();
      fetched.push_back(file.file);
      return PackFiles::writeAtomically(files[file.file], to);
    };
    return store.install(wanted, {});
  }
  std::string read(const std::string& path) {
    std::string text;
    platform::read_file(path, 1 << 20, &text);
    return text;
  }

  platform::TestFolder folder;
  const ModelStore translator{folder / "data", {}};
  std::string missing;
  std::vector<std::string> fetched;
};

TEST_F(Models, AnUpdateFetchesOnlyWhatChanged) {
  ASSERT_TRUE(install(translator, 3, {{"m.gguf", "weights"}}));
  EXPECT_EQ(read(translator.recordFile()), "{\"dir\":\"v3\",\"model\":\"m.gguf\",\"version\":3}\n");
  EXPECT_EQ(translator.installed()->shownVersion(), "3");
  EXPECT_EQ(translator.translatorModel()->file, translator.root() + "/v3/m.gguf");

  // Version 4 has the same bytes as version 3, so its file is taken from the installed folder and
  // nothing is fetched. Only the new folder stays.
  ASSERT_TRUE(install(translator, 4, {{"m.gguf", "weights"}}));
  EXPECT_THAT(fetched, IsEmpty());
  EXPECT_THAT(PackFiles::names(translator.root()), UnorderedElementsAre("translator.json", "v4"));

  // Again, over a file that was damaged.
  platform::write_file_atomically(translator.root() + "/v4/m.gguf", "w");
  // The damaged file has one byte instead of seven, so it no longer fits its description and is
  // replaced, although the version is the same.
  ASSERT_TRUE(install(translator, 4, {{"m.gguf", "weights"}}));
  EXPECT_EQ(read(translator.root() + "/v4/m.gguf"), "weights");
  EXPECT_THAT(PackFiles::names(translator.root()), UnorderedElementsAre("translator.json", "v4"));
}

TEST_F(Models, WhatWasFetchedIsNotFetchedAgain) {
  const ModelStore store{folder / "data", VoiceModelKind::senseVoice};
  std::map<std::string, std::string> files;
  for (const std::string& name : requiredFiles(VoiceModelKind::senseVoice)) files[name] = name;
  missing = "tokens.txt";
  // The names are sorted, so two files have arrived when "tokens.txt" fails. They stay in the
  // download folder, and there is neither a record nor a version folder yet.
  EXPECT_EQ(install(store, 1, files).error(), PackError::network());
  EXPECT_THAT(fetched, ElementsAre("model.int8.onnx", "silero_vad.onnx"));
  EXPECT_TRUE(store.hasLeftovers());
  EXPECT_THAT(PackFiles::names(store.root()), ElementsAre("download"));
  missing.clear();
  ASSERT_TRUE(install(store, 1, files));
  EXPECT_THAT(fetched, ElementsAre("tokens.txt"));
  EXPECT_FALSE(store.hasLeftovers());
  // A record of a voice model has no "model" entry, because the fixture adds that only for the
  // translator.
  EXPECT_EQ(read(store.recordFile()), "{\"dir\":\"v1\",\"version\":1}\n");
  ASSERT_TRUE(store.remove());
  EXPECT_FALSE(PackFiles::exists(store.root()));
}

TEST_F(Models, ReadsOnlyRecordsThatLeadToAWholeModel) {
  ASSERT_TRUE(install(translator, 3, {{"m.gguf", "weights"}}));
  // A version that isn't a number is tolerated, and so is a missing prompt. A prompt of another
  // style, a model file that isn't there and a missing "model" are not. "../translator/v3" leads
  // to the right folder but is refused, since only a plain version folder's name is accepted.
  const struct {
    const char* record;
    bool isInstalled;
  } cases[] = {
      {R"({"dir":"v3","model":"m.gguf","version":"x"})", true},
      {R"({"dir":"v3","model":"m.gguf","prompt":"kolva-mt-1"})", true},
      {R"({"dir":"v3","model":"m.gguf","prompt":"other"})", false},
      {R"({"dir":"v3","model":"other.gguf"})", false},
      {R"({"dir":"../translator/v3","model":"m.gguf"})", false},
      {R"({"dir":"v3"})", false},
      {R"([])", false},
  };
  for (const auto& test : cases) {
    platform::write_file_atomically(translator.recordFile(), test.record);
    EXPECT_EQ(translator.installed().has_value(), test.isInstalled) << test.record;
  }
  // A record that doesn't read is kept aside.
  ASSERT_TRUE(install(translator, 5, {{"m.gguf", "weights"}}));
  // This is the text of the last case above, so that case has to stay last.
  EXPECT_EQ(read(translator.recordFile() + ".unreadable"), "[]");
}

TEST_F(Models, OneInstallationAtATime) {
  ModelStore::Installation wanted;
  wanted.version = 1;
  wanted.files = {describe("m.gguf", "weights")};
  // Both calls run inside the outer installation, on the same thread. They have to fail at once
  // with busy, as waiting would never end.
  wanted.fetch = [&](const PackFile&, const std::string& to, const PackProgress&) {
    EXPECT_EQ(install(translator, 2, {{"m.gguf", "x"}}).error(), PackError::busy());
    EXPECT_EQ(translator.removeLeftovers().error(), PackError::busy());
    return PackFiles::writeAtomically("weights", to);
  };
  // Fails after everything was fetched but before the new version counts. The error comes back
  // unchanged, nothing is installed, and what was fetched stays until removeLeftovers takes it
  // away.
  wanted.beforeCommit = [] { return PackResult<void>(PackError::moving()); };
  EXPECT_EQ(translator.install(wanted, {}).error(), PackError::moving());
  EXPECT_FALSE(translator.installed());
  ASSERT_TRUE(translator.removeLeftovers());
  EXPECT_FALSE(PackFiles::exists(translator.root()));
}

// Runs `work` in a process of its own, which is killed when it is about to change files
// for the `step`th time. True when it came to its end before.
bool killedAt(int step, const std::function<void()>& work) {
  // The system calls that count as steps. Writes and fsync are among them, so that half-written
  // files are tried too, not just renames and removals.
  static const std::set<uint64_t> changes = {SYS_rename, SYS_renameat, SYS_renameat2, SYS_link,
                                             SYS_linkat, SYS_unlink,   SYS_rmdir,     SYS_unlinkat,
                                             SYS_mkdir,  SYS_write,    SYS_fsync};
  const pid_t child = ::fork();
  if (child == 0) {
    ::ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
    ::raise(SIGSTOP);
    work();
    ::_exit(0);
  }
  // The first stop is the child's own SIGSTOP, which holds it until the options are set.
  // PTRACE_O_TRACESYSGOOD marks stops at system calls, so that they can be told from stops by
  // signals.
  int status = 0;
  ::waitpid(child, &status, 0);
  ::ptrace(PTRACE_SETOPTIONS, child, nullptr, PTRACE_O_TRACESYSGOOD);
  while (WIFSTOPPED(status)) {
    __ptrace_syscall_info info{};
    ::ptrace(PTRACE_GET_SYSCALL_INFO, child, sizeof info, &info);
    // `step` goes down only at the entry of a listed call: with 2, two changes pass and the child
    // is killed at the third.
    if (info.op == PTRACE_SYSCALL_INFO_ENTRY && changes.count(info.entry.nr) && step-- == 0) {
      ::kill(child, SIGKILL);
    }
    // Resumes without handing on a signal, so the SIGSTOP doesn't take effect again. If the child
    // can't be resumed, it is killed, and the wait below then ends the loop.
    if (::ptrace(PTRACE_SYSCALL, child, nullptr, nullptr) != 0) ::kill(child, SIGKILL);
    ::waitpid(child, &status, 0);
  }
  return WIFEXITED(status) && WEXITSTATUS(status) == 0;
}

TEST_F(Models, WhereverAnUpdateIsKilledOneVersionWorks) {
  // A child without work never reaches this step and must exit normally. If it doesn't, tracing
  // doesn't work here.
  if (!killedAt(1'000'000, [] {})) GTEST_SKIP() << "processes may not be traced here";
  // 4 is an ordinary update. 3 installs other bytes under the version in use, where the old and
  // the new folder want the same name.
  for (const uint32_t next : {4u, 3u}) {
    std::set<std::string> found;
    int step = 0;
    for (bool isWhole = false; !isWhole; ++step) {
      // Puts "old" back before each round, and so also proves that an installation gets over
      // whatever the last kill left behind.
      ASSERT_TRUE(install(translator, 3, {{"m.gguf", "old"}}));
      isWhole = killedAt(step, [&] { (void)install(translator, next, {{"m.gguf", "new"}}); });
      const auto model = translator.translatorModel();
      ASSERT_TRUE(model) << "version " << next << ", killed at step " << step;
      found.insert(read(model->file));
    }
    // Guards against a test that proves nothing: at least ten rounds were killed, and both
    // outcomes were seen.
    EXPECT_GT(step, 10);
    EXPECT_THAT(found, UnorderedElementsAre("old", "new"));
  }
}

}  // namespace
}  // namespace kolva::settings
