/*
 * Looks words up from three threads while the main thread replaces the extension words, and checks
 * that a reader sees either the whole list or none of it.
 */
#include <gtest/gtest.h>

#include <thread>

#include "engine/dict/dict.h"
#include "platform/test_folder.h"
#include "resources/make/dict_writer.h"

namespace mivora {
namespace {

// Word lists are switched on and off while people type.
TEST(DictThreads, LookUpWhileTheWordListsAreReplaced) {
  const kolva::platform::TestFolder folder;
  ASSERT_TRUE(kolva::resources::write_dict_file(folder / "x.dict.bin", {{"ni:hao", "你好", 5}}));
  Dict dict(UserDictKind::pinyin);
  ASSERT_TRUE(dict.open_dict(folder / "x.dict.bin"));
  const std::vector<uint32_t> ids{dict.syllable_to_id("ni"), dict.syllable_to_id("hao")};

  std::vector<std::thread> readers;
  for (int i = 0; i < 3; ++i) {
    readers.emplace_back([&] {
      for (int round = 0; round < 500; ++round) {
        const size_t found = dict.lookup_by_ids(ids, 9).size();
        // One word comes from the dictionary file; with both extension words there are three. Two
        // would mean that a reader saw half a list.
        EXPECT_TRUE(found == 1 || found == 3) << found;
        dict.lookup_extension_key("nh", 9, 0);
      }
    });
  }
  for (int round = 0; round < 200; ++round) {
    dict.set_extension({{"妮好", "ni:hao", 6}, {"拟好", "ni:hao", 9}}, {});
    dict.set_extension({}, {});
  }
  for (std::thread& reader : readers) reader.join();
}

}  // namespace
}  // namespace mivora
