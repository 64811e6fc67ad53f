/*
 * Builds ImeStatus values from flag bits and compares the summary, the layout names and the menu
 * titles with literal English and Chinese texts, so a change of wording or order fails here.
 */
#include "bridge/input_menu.h"

#include <gmock/gmock.h>

namespace kvb {
namespace {

using mivora::ime_status_summary;

std::vector<std::string> checked(const mivora::ImeStatus& status) {
  std::vector<std::string> titles;
  for (const KVBMenuItem& item : input_menu_items(status, true, false, "")) {
    if (item.checked) titles.push_back(item.title);
  }
  return titles;
}

TEST(InputMenu, ShowsTheStatus) {
  constexpr uint32_t kShuangpin = 64;
  constexpr uint32_t kCapsLock = 2;
  const mivora::ImeStatus pinyin;
  const mivora::ImeStatus shuangpin{pinyin.flags | kShuangpin};
  // The shuangpin bit stays set, yet the menu below checks Wubi and no shuangpin entry: the second
  // field outranks the flag.
  const mivora::ImeStatus wubi{shuangpin.flags, 1};
  EXPECT_EQ(ime_status_summary(pinyin, false, ""),
            "Chinese · Full pinyin · Half width · Chinese punctuation");
  EXPECT_EQ(ime_status_summary(shuangpin, true, ""), "中文 · 双拼（小鹤） · 半角 · 中文标点");
  // Caps Lock replaces the default flags here instead of joining them.
  EXPECT_EQ(ime_status_summary({kCapsLock}, false, ""),
            "Caps Lock · Full pinyin · Half width · English punctuation");
  EXPECT_THAT(checked(pinyin),
              testing::ElementsAre("Chinese", "Full pinyin", "Chinese punctuation", "Half width"));
  EXPECT_THAT(checked(shuangpin), testing::Contains("Shuangpin (Xiaohe)"));
  EXPECT_THAT(checked(wubi),
              testing::ElementsAre("Chinese", "Wubi", "Chinese punctuation", "Half width"));
}

TEST(InputMenu, NamesShuangpinLayouts) {
  EXPECT_EQ(mivora::shuangpin_scheme_name(6, false, "Mine"), "Xiaohe");
  EXPECT_EQ(mivora::shuangpin_scheme_name(7, true, "我的"), "我的");
  // Number 7 takes the imported name and falls back on "Custom" when that is empty; number 6
  // ignores it.
  EXPECT_EQ(mivora::shuangpin_scheme_name(7, false, ""), "Custom");
}

TEST(InputMenu, StartsTheLastGroupWithoutTheSettings) {
  const auto items = input_menu_items({}, false, false, "");
  ASSERT_EQ(items.size(), 11u);
  EXPECT_EQ(items[9].title, "About");
  EXPECT_TRUE(items[9].startsGroup);
  EXPECT_FALSE(items[9].isStateCommand);
}

}  // namespace
}  // namespace kvb
