/*
 * Runs the phrase code against exact bytes and real files: one change to a document, the rules for
 * a draft, and the controller reading, editing, importing and exporting in a temporary folder. The
 * fixture loads once when it is made, and its helpers run a task to its end before the test looks
 * at the result. Other writers are imitated by overwriting the file between two steps, and a kill
 * by a forked child that exits just before the replacement.
 */
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "KolvaSettings/logic/phrases/phrases_controller.h"
#include "platform/damaged_files.h"
#include "platform/files.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

// The UTF-8 byte order mark. The document puts it first even when its input had none, so the
// expected bytes begin with it.
const std::string mark = "\xEF\xBB\xBF";

TEST(PhraseDocument, LeavesEverythingElseAsItWas) {
  const auto changed = [](const char* file, const std::function<void(PhraseDocument&)>& change) {
    PhraseDocument document{std::string(file)};
    change(document);
    return document.bytes();
  };
  const auto nothing = [](PhraseDocument&) {};
  const auto removeFirst = [](PhraseDocument& document) { document.remove(0); };
  const auto append = [](PhraseDocument& document) { document.append({"new", 1, "z"}); };
  const auto replace = [](PhraseDocument& document) { document.replace(0, {"new", 2, "z"}); };

  // The second abc keeps its position 2: removing the first renumbers nothing.
  EXPECT_EQ(changed("abc,1=x\n;note\n\nabc,2=y", removeFirst), mark + ";note\n\nabc,2=y");
  EXPECT_EQ(changed("a,1=x\nb,1=y", nothing), mark + "a,1=x\nb,1=y");
  // A last line that ends in a lone CR, or in nothing, must end in one CRLF before the new phrase
  // follows.
  EXPECT_EQ(changed("a,1=x\r", append), mark + "a,1=x\r\nnew,1=z\r\n");
  EXPECT_EQ(changed("a,1=x", append), mark + "a,1=x\r\nnew,1=z\r\n");
  // The first phrase has the lines x and y, with a remark between them. Both go with it, while the
  // remark and the blank lines stay, with their own line ends.
  EXPECT_EQ(changed("a,1=\nx\n;note\ny\n\n\nb,1=c\n", replace),
            mark + "new,2=z\r\n;note\n\n\nb,1=c\n");
  // A,0= doesn't count as a phrase, so even removeAll leaves it.
  EXPECT_EQ(changed("a,1=x\n;one\nA,0=\nb,1=y\n;two\n",
                    [](PhraseDocument& document) { document.removeAll(); }),
            mark + ";one\nA,0=\n;two\n");
}

TEST(PhraseDraft, TakesOnlyWhatReadsBack) {
  EXPECT_EQ(PhraseDraft::edited("", "ABC"), "abc");
  const std::string full(32, 'a');
  // Typing into the middle of a full code must not push letters off its end, so the insertion is
  // dropped whole. Text that is too long for an empty field is cut to 32 instead.
  EXPECT_EQ(PhraseDraft::edited(full, "aaaaXYZ" + full.substr(4)), full);
  EXPECT_EQ(PhraseDraft::edited("", std::string(40, 'B')), std::string(32, 'b'));
  EXPECT_EQ(PhraseDraft::fileText("\r\nfoo \r\nbar  \n\n"), "foo \nbar");
  for (const char* code : {"u", "vv", "", "a1"}) EXPECT_FALSE(PhraseDraft::isAllowedCode(code));

  PhraseDraft draft;
  draft.code = "au";
  // Out of range on purpose: the finished phrase below has position 9.
  draft.position = 12;
  draft.text = ";x\ny";
  EXPECT_EQ(draft.phrase().error().reason.textKey(), "mac.phrases.first_line");
  draft.text = "x\n;y";  // a remark, when it is read
  EXPECT_EQ(draft.phrase().error().reason.textKey(), "mac.phrases.unstorable");
  draft.text = std::string(90001, 'x');
  EXPECT_EQ(draft.phrase().error().reason.textKey(), "mac.phrases.too_long");
  draft.text = "x\ny";
  EXPECT_EQ(*draft.phrase(), (CustomPhrase{"au", 9, "x\ny"}));
}

// The members are built in the order they are declared, folder, path, controller, and before the
// constructor's body, so load() can already use them.
class PhrasesTest : public testing::Test {
 protected:
  PhrasesTest() { load(); }

  void load() { run_until_finished(controller->load()); }
  std::string file() const {
    std::string bytes;
    platform::read_file(path, 1 << 20, &bytes);
    return bytes;
  }
  void write(const std::string& bytes, const std::string& to) const {
    std::filesystem::create_directories(std::filesystem::path(to).parent_path());
    // The unnamed stream closes at the end of the statement, so the bytes are in the file before
    // the next step reads it.
    std::ofstream(to) << bytes;
  }
  void save(const char* code, const char* text) {
    controller->edit([&](PhraseDraft& draft) {
      draft.code = code;
      draft.text = text;
    });
    run_until_finished(controller->saveEditor());
  }
  // With empty UIStrings a text resolves to its keys, which is what the tests compare.
  std::optional<std::string> told() const {
    return controller->prompt() ? std::optional(controller->prompt()->text.resolve(UIStrings()))
                                : std::nullopt;
  }

  const platform::TestFolder folder;
  const std::string path = folder / "phrases/phrases.ini";
  const std::shared_ptr<PhrasesController> controller =
      std::make_shared<PhrasesController>(std::make_shared<FixedPhraseFolder>(folder.path()));
};

TEST_F(PhrasesTest, AreAddedChangedAndRemoved) {
  ASSERT_TRUE(controller->canChange());
  controller->beginAdd();
  save("dz", "人民路一号");
  EXPECT_FALSE(controller->editor());
  EXPECT_TRUE(file().ends_with("dz,1=人民路一号\r\n"));

  // Somebody else adds one and removes the one that is being edited.
  controller->beginEdit(0);
  write("qm,1=x\n", path);
  // The save reads the file anew and no longer finds dz. The editor has to stay open with what was
  // typed, and the other writer's file must stay as it is.
  save("dz", "人民路二号");
  ASSERT_TRUE(controller->editor());
  EXPECT_TRUE(controller->editor()->failure);
  EXPECT_EQ(controller->editor()->text, "人民路二号");
  EXPECT_EQ(file(), "qm,1=x\n");
  controller->cancelEditor();

  // At the last moment.
  controller->beforeReplace = [this] { write("qm,1=y\n", path); };
  controller->beginEdit(0);
  save("qm", "z");
  EXPECT_TRUE(controller->editor());
  EXPECT_EQ(file(), "qm,1=y\n");
  // The hook would overwrite the file again during the removal below.
  controller->beforeReplace = nullptr;
  controller->cancelEditor();

  controller->askRemove(0);
  ASSERT_TRUE(controller->prompt());
  // act() only starts the removal, so the main queue has to run until the phrases are gone.
  controller->prompt()->act();
  EXPECT_TRUE(run_main_queue_until([&] { return controller->phrases().empty(); }, 60));
  EXPECT_EQ(file(), mark);
}

TEST(PhraseFile, LeavesNothingBehindWhenKilled) {
  const platform::TestFolder folder;
  ASSERT_TRUE(PhraseFile::replace(folder.path(), "old", {}, "", {}));
  const pid_t child = ::fork();
  // Only the hook exits with 0; if replace returns, the code is 1 or 2. _exit runs no destructors,
  // so the child can't tidy up, just as if it were killed.
  if (child == 0) {
    const auto die = [] { ::_exit(0); };
    ::_exit(PhraseFile::replace(folder.path(), "new", "old", "", die) ? 1 : 2);
  }
  int status = -1;
  ASSERT_EQ(::waitpid(child, &status, 0), child);
  ASSERT_EQ(status, 0);
  const auto files = [&] {
    return std::distance(std::filesystem::directory_iterator(folder / "phrases"), {});
  };
  // The phrase file and the half-written one beside it; the cleanup must take just the latter.
  EXPECT_EQ(files(), 2);
  mivora::remove_half_written_files(folder.path());
  EXPECT_EQ(files(), 1);
}

TEST_F(PhrasesTest, ComeFromOtherFilesAndGoThere) {
  write("nh,1=\xC4\xE3\xBA\xC3\n", path);  // GBK
  load();
  write(mark + "a,1=x\xFFy\nnh,3=你好\n", folder / "import.ini");
  run_until_finished(controller->importFile(folder / "import.ini"));
  // The imported nh has a text that is already there under that code, so it isn't added again. The
  // broken byte in the other phrase becomes U+FFFD.
  EXPECT_EQ(controller->phrases(),
            (PhrasesController::Phrases{{"nh", 1, "你好"}, {"a", 1, "x\uFFFDy"}}));
  EXPECT_TRUE(controller->canChange()) << "what was broken is not taken over as it is";
  EXPECT_TRUE(platform::file_exists(path + ".gbk-backup"));

  // The link leads to the phrase file itself, so exporting there would overwrite the user's
  // phrases in another format.
  std::filesystem::create_symlink(path, folder / "link");
  run_until_finished(controller->exportTo(folder / "link", PhraseExportFormat::rime));
  EXPECT_EQ(told(), "phrases.error_export\nmac.phrases.export_own");
  run_until_finished(controller->exportTo(folder / "table.txt", PhraseExportFormat::rime));
  EXPECT_EQ(told(), "phrases.exported");
  run_until_finished(controller->importFile(folder.path()));
  EXPECT_TRUE(told()->starts_with("wordlists.error_open")) << *told();
}

}  // namespace
}  // namespace kolva::settings
