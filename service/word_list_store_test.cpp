/*
 * Exercises the word list store on real files in a temporary user folder: the index that names the
 * lists, the list files, appending during a long import, handing words to the dictionaries, and
 * backups. The fixture points the process-wide user data folder at its own temporary folder before
 * each test. The tests put files in place through the store's own paths, call the store, and then
 * check both what it returns and what lies on disk. Damaged, missing and foreign files are part of
 * the input, because the store has to carry on with them.
 */
#include "service/word_list_store.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/dict/dict.h"
#include "platform/data_folders.h"
#include "platform/files.h"
#include "platform/json.h"
#include "platform/test_folder.h"
#include "resources/make/dict_writer.h"

namespace mivora::word_lists {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

std::vector<std::string> ids(const Index& index) {
  std::vector<std::string> ids;
  for (const WordListInfo& info : index) ids.push_back(info.id);
  return ids;
}

class WordListStore : public testing::Test {
 protected:
  void SetUp() override {
    set_data_dir(KOLVA_TEST_DATA);  // English words, read once in a process
    set_user_data_dir(folder.path());
  }
  // Runs before the folder member is destroyed, so the setting does not go on naming a removed
  // folder.
  void TearDown() override { set_user_data_dir(""); }

  // A fatal assertion returns only from the function it stands in, so a failure here ends the
  // helper and not the test that called it.
  void write_list(const std::string& id, std::vector<WordListEntry> words) {
    ResolvedWordList list;
    list.name = "name of " + id;
    list.words = std::move(words);
    ASSERT_TRUE(ensure_directory());
    ASSERT_TRUE(write_word_list(list_path(id), list));
  }
  void write_index(const std::string& text) {
    ASSERT_TRUE(ensure_directory());
    ASSERT_TRUE(kolva::platform::write_file_atomically(index_path(), text));
  }

  kolva::platform::TestFolder folder;
  Index index;
};

TEST_F(WordListStore, ALongImportIsAppendedAndSettledWhenItIsOver) {
  const std::string id = "my-zh";
  // Words are numbered from 0, so list(3) is list(2) with one more word at its end. That is why
  // appending only the last word of list(3) must give the same contents as writing list(3) whole.
  const auto list = [](int count) {
    ResolvedWordList words;
    for (int i = 0; i < count; ++i) words.words.push_back({"词" + std::to_string(i), "ci:yi", ""});
    return std::make_shared<const ResolvedWordList>(std::move(words));
  };
  // The index starts with a count of 2, so the 3 read back below can only come from the append.
  write_index(R"({"lists":[{"id":"my-zh","added":2}]})");
  ASSERT_TRUE(write_my_list(id, list(2)));
  ResolvedWordList added;
  added.words = {list(3)->words.back()};
  ASSERT_TRUE(append_my_list(id, list(3), added));
  ResolvedWordList stored;
  ASSERT_TRUE(load_word_list(list_path(id), &stored));
  EXPECT_EQ(word_list_contents(stored), word_list_contents(*list(3)));
  ASSERT_TRUE(load_index(&index));
  EXPECT_EQ(index.at(0).added, 3U);

  let_wait();
  // Asking changes the answer: the first call after let_wait() says false and the second says true
  // with nothing in between. An extra or missing call here would turn the results round.
  EXPECT_FALSE(word_lists_wait());  // more may come
  EXPECT_TRUE(word_lists_wait());
  // Settling ends the waiting, and works without either dictionary.
  settle_word_lists(nullptr, nullptr);
  EXPECT_FALSE(word_lists_wait());

  // Somebody else has written the file.
  ASSERT_TRUE(write_word_list(list_path(id), *list(1)));
  // The file now holds one word where the store had left three. The append has to refuse, and the
  // word count below shows that the other writer's file was left as it was.
  EXPECT_FALSE(append_my_list(id, list(4), added));
  EXPECT_EQ(read_list(id)->words.size(), 1U);
}

TEST_F(WordListStore, TheIndexReadsBackInItsOrder) {
  // With neither an index nor lists, loading succeeds and writes nothing.
  EXPECT_TRUE(load_index(&index));
  EXPECT_FALSE(kolva::platform::file_exists(index_path()));
  index.resize(2);
  // "wl2" stands before "wl1" on purpose: an index sorted by id on its way to disk or back would
  // fail the order check.
  index[0].id = "wl2";
  index[0].enabled = false;
  index[0].wubi = 7;
  index[1].id = "wl1";
  index[1].name = "词";
  ASSERT_TRUE(save_index(index));
  std::string text;
  ASSERT_TRUE(kolva::platform::read_file(index_path(), UINT64_MAX, &text));
  // Pins the layout on disk: the format number first, one space for each level, and "added"
  // written even when it is 0.
  EXPECT_THAT(text,
              testing::StartsWith("{\n \"format\": 1,\n \"lists\": [\n  {\n   \"added\": 0,"));
  Index back;
  ASSERT_TRUE(load_index(&back));
  EXPECT_THAT(ids(back), ElementsAre("wl2", "wl1"));
  EXPECT_FALSE(back[0].enabled);
  EXPECT_EQ(back[0].wubi, 7u);
  EXPECT_EQ(back[1].name, "词");
  // The byte 0xFF occurs nowhere in valid UTF-8, so this name cannot be stored as JSON text and
  // saving must report failure.
  index[0].name = "\xFF";
  EXPECT_FALSE(save_index(index));
}

TEST_F(WordListStore, ALostOrDamagedIndexIsBuiltFromTheLists) {
  // Written as b, a, my-zh, while the rebuilt index is expected in the order a, b, my-zh. The two
  // files with unusable ids further down must not appear in it.
  write_list("b", {{"你好", "ni:hao", "", 1000}});
  write_list("a", {});
  write_list("my-zh", {});
  kolva::platform::write_file_atomically(list_path("not a list"), "");
  kolva::platform::write_file_atomically(list_path(""), "");
  // Each text fails in its own way: empty, no lists, a slash in an id, a wrong type, a negative
  // count, no id, and text behind the end. One bad entry is enough for the whole index to be built
  // anew.
  for (const char* damaged :
       {"", "{}", "{\"lists\":[{\"id\":\"a/b\"}]}",
        "{\"lists\":[{\"id\":\"a\",\"enabled\":\"x\"}]}",
        "{\"lists\":[{\"id\":\"a\",\"read\":-1}]}", "{\"lists\":[{}]}", "{\"lists\":[]} x"}) {
    write_index(damaged);
    ASSERT_TRUE(load_index(&index)) << damaged;
    EXPECT_THAT(ids(index), ElementsAre("a", "b", "my-zh")) << damaged;
    std::string aside;
    // The damaged text is kept beside the index, and each round replaces the copy of the round
    // before.
    EXPECT_TRUE(kolva::platform::read_file(index_path() + ".damaged", UINT64_MAX, &aside));
    EXPECT_EQ(aside, damaged);
  }
  // A missing index is rebuilt too, and this time written, since there are lists to put in it.
  std::filesystem::remove(index_path());
  ASSERT_TRUE(load_index(&index));
  EXPECT_TRUE(kolva::platform::file_exists(index_path()));
  EXPECT_EQ(index[1].name, "name of b");
  // Both counts come from the list file itself: "b" has one word, and that word has a pinyin
  // reading.
  EXPECT_EQ(index[1].added, 1u);
  EXPECT_EQ(index[1].pinyin, 1u);
  EXPECT_EQ(index[1].imported_at.size(), 16u);
}

TEST_F(WordListStore, WordsReachTheDictionariesWhileTheirListIsOn) {
  ASSERT_TRUE(kolva::resources::write_dict_file(folder / "x.dict.bin",
                                                {{"ni", "你", 9}, {"hao", "好", 9}}));
  Dict pinyin(UserDictKind::pinyin);
  Dict wubi(UserDictKind::wubi);
  ASSERT_TRUE(pinyin.open_dict(folder / "x.dict.bin"));
  write_list("on", {{"你好", "ni:hao", "wqvb", 1000}});
  write_list("off", {{"你好", "ni:hao", "", 1000}, {"好", "hao", "", 100}});
  // "gone" has no list file. It must not keep the other lists from being applied.
  write_index("{\"lists\":[{\"id\":\"on\"},{\"id\":\"off\",\"enabled\":false},{\"id\":\"gone\"}]}");
  std::string text;
  // The three bytes put in front of the text below are the UTF-8 byte order mark, and the list
  // must still load with them.
  ASSERT_TRUE(kolva::platform::read_file(list_path("on"), UINT64_MAX, &text));
  // As some editors save it.
  ASSERT_TRUE(kolva::platform::write_file_atomically(list_path("on"), "\xEF\xBB\xBF" + text));
  apply_word_lists(&pinyin, &wubi);
  ASSERT_TRUE(pinyin.extension() && wubi.extension());
  EXPECT_TRUE(pinyin.extension()->contains("你好", "ni:hao"));
  EXPECT_TRUE(wubi.extension()->contains("你好", "wqvb"));
  // "你好" is in both lists, and one list that is on is enough to keep it. "好" is only in the list
  // that is off, so it is switched off although the dictionary file has it.
  EXPECT_FALSE(pinyin.extension()->switched_off("你好"));
  EXPECT_TRUE(pinyin.extension()->switched_off("好"));
  EXPECT_TRUE(wubi.extension()->switched_off("好"));
  write_index("{\"lists\":[]}");
  // With no lists the dictionary has no extension at all, rather than an empty one. A null
  // dictionary is skipped.
  apply_word_lists(&pinyin, nullptr);
  EXPECT_FALSE(pinyin.extension());
}

TEST_F(WordListStore, ABackupCarriesTheFiles) {
  std::string text;
  // Nothing to back up is a success with empty text, and so is an index whose only list has no
  // file.
  EXPECT_TRUE(snapshot_word_lists(&text));
  EXPECT_EQ(text, "");
  write_index("{\"lists\":[{\"id\":\"gone\"}]}");
  EXPECT_TRUE(snapshot_word_lists(&text));
  EXPECT_EQ(text, "");
  write_list("a", {{"你好", "ni:hao", "", 1000}});
  write_index("{\"lists\":[{\"id\":\"gone\"},{\"id\":\"a\",\"name\":\"x\"}]}");
  ASSERT_TRUE(snapshot_word_lists(&text));
  const auto backup = nlohmann::json::parse(text);
  ASSERT_EQ(backup["lists"].size(), 1u);
  // The name comes from the index: the list file itself says "name of a".
  EXPECT_EQ(backup["lists"][0]["name"], "x");
  ResolvedWordList list;
  EXPECT_TRUE(parse_word_list_contents(backup["lists"][0]["contents"].get<std::string>(), &list));
  EXPECT_EQ(list.added, 1u);
}

TEST_F(WordListStore, NamesAndNumbers) {
  index.resize(3);
  index[0].id = "my-zh";
  index[1].id = new_id({});
  for (WordListInfo& info : index) info.language = "zh";
  EXPECT_TRUE(is_valid_id(index[1].id));
  EXPECT_NE(new_id(index), index[1].id);
  // All three entries have the language but two are counted, so the language alone does not
  // decide.
  EXPECT_EQ(count_language(index, "zh"), 2u);
  EXPECT_EQ(file_name_of("/a\\b/c.txt"), "c.txt");
  EXPECT_EQ(file_name_of("C:\\c.txt"), "c.txt");
  // The double extension goes as a whole and in any case, while a name that is nothing but an
  // extension is kept.
  EXPECT_EQ(stem_of("Words.DICT.YAML"), "Words");
  EXPECT_EQ(stem_of(".txt"), ".txt");
  // Counts characters, not bytes: "中文a" is three characters in seven bytes.
  EXPECT_EQ(first_characters("中文abc", 3), "中文a");
  EXPECT_EQ(first_characters("中", 3), "中");
  kolva::platform::write_file_atomically(folder / "empty", "");
  EXPECT_EQ(file_checksum(folder / "empty"), "cbf29ce484222325-0");
  EXPECT_EQ(file_checksum(folder / "none"), "");
  // Grows the file to one byte over 64 MiB without writing the data. Beyond that size the answer
  // is the same empty string as for a missing file.
  std::filesystem::resize_file(folder / "empty", 64 * 1024 * 1024 + 1);
  EXPECT_EQ(file_checksum(folder / "empty"), "");
}

}  // namespace
}  // namespace mivora::word_lists
