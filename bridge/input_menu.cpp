/*
 * Turns the status of the input method into menu items and into a one-line summary, both in
 * Chinese or English. A constant table gives the order, labels and groups of the menu;
 * input_menu_items walks through it, works out label and check mark from the status and leaves out
 * the settings if asked to. Nothing is stored between calls, so a caller has to build the items
 * again when the status changes. Menu and summary share the code that names a shuangpin scheme.
 */
#include "bridge/input_menu.h"

#include <iterator>
#include <utility>

namespace mivora {

namespace {

// In Chinese and in English.
struct Label {
  const char* chinese;
  const char* english;

  const char* in(bool is_chinese) const { return is_chinese ? chinese : english; }
};

struct ImeMenuItem {
  uint32_t command;
  Label label;
  bool starts_group;
};

// The numbers go out to the caller as KVBMenuItem commands, so they must stay as they are. The
// order in the menu comes from the table below, not from them.
enum Command : uint32_t {
  kPinyin = 1,
  kWubi = 2,
  kSettings = 6,
  kAbout = 7,
  kChinese = 8,
  kEnglish = 9,
  kChinesePunct = 12,
  kFullShape = 13,
  kExit = 14,
  kShuangpin = 15,
  kEnglishPunct = 16,
  kHalfShape = 17,
};

// A true at the end marks the first item of a group.
constexpr ImeMenuItem kImeMenuItems[] = {
    {kChinese, {"中文", "Chinese"}, false},
    {kEnglish, {"英文", "English"}, false},
    {kPinyin, {"全拼", "Full pinyin"}, true},
    {kWubi, {"五笔", "Wubi"}, false},
    {kShuangpin, {"双拼", "Shuangpin"}, false},
    {kChinesePunct, {"中文标点", "Chinese punctuation"}, true},
    {kEnglishPunct, {"英文标点", "English punctuation"}, false},
    {kHalfShape, {"半角", "Half width"}, true},
    {kFullShape, {"全角", "Full width"}, false},
    {kSettings, {"设置…", "Settings…"}, true},
    {kAbout, {"关于", "About"}, false},
    {kExit, {"退出", "Exit"}, true},
};

constexpr uint32_t kWubiMode = 1;
// Already shifted to its place in the flags, so it is compared with them directly, unlike the
// result of layout_of.
constexpr uint32_t kShuangpinStyle = 2 << kStatusPinyinStyleShift;

uint32_t layout_of(const ImeStatus& status) {
  return (status.flags & kStatusLayoutMask) >> kStatusLayoutShift;
}

// Names the scheme in the label, as in "Shuangpin (Xiaohe)"; the Chinese form has full-width
// brackets.
std::string shuangpin_label(const ImeStatus& status, bool chinese, const std::string& imported) {
  const std::string name = shuangpin_scheme_name(layout_of(status), chinese, imported);
  return chinese ? "双拼（" + name + "）" : "Shuangpin (" + name + ")";
}

std::string ime_menu_item_label(const ImeMenuItem& item, bool chinese, const ImeStatus& status,
                                const std::string& imported) {
  return item.command == kShuangpin ? shuangpin_label(status, chinese, imported)
                                    : item.label.in(chinese);
}

// The items of a pair such as Chinese and English test the same bit in opposite ways, so exactly
// one of them is checked. Settings, About and Exit are never checked.
bool is_checked(uint32_t command, const ImeStatus& status) {
  const uint32_t flags = status.flags;
  switch (command) {
    case kChinese:
      return flags & kStatusChinese;
    case kEnglish:
      return !(flags & kStatusChinese);
    case kPinyin:
      return status.input_mode == 0 && !(flags & kStatusPinyinStyleMask);
    case kWubi:
      return status.input_mode == kWubiMode;
    case kShuangpin:
      // The style bit counts only in input mode 0; in Wubi mode it may still be set without a
      // check mark here.
      return status.input_mode == 0 && (flags & kShuangpinStyle);
    case kChinesePunct:
      return flags & kStatusChinesePunct;
    case kEnglishPunct:
      return !(flags & kStatusChinesePunct);
    case kFullShape:
      return flags & kStatusFullShape;
    case kHalfShape:
      return !(flags & kStatusFullShape);
    default:
      return false;
  }
}

Label mode_label(uint32_t flags) {
  // The order decides: Caps Lock hides the language, and word suggestions matter only in English.
  // The menu still checks Chinese or English under Caps Lock.
  if (flags & kStatusCapsLock) return {"大写锁定", "Caps Lock"};
  if (flags & kStatusChinese) return {"中文", "Chinese"};
  if (flags & kStatusEnglishWords) return {"英文（单词联想）", "English (words)"};
  return {"英文（逐字母）", "English (letters)"};
}

}  // namespace

std::string shuangpin_scheme_name(uint32_t number, bool chinese, const std::string& imported) {
  constexpr Label kNames[] = {{"微软", "Microsoft"},    {"小鹤", "Xiaohe"},
                              {"自然码", "Ziranma"},    {"搜狗", "Sogou"},
                              {"智能ABC", "Smart ABC"}, {"首道", "Shoudao"}};
  // Comes before the table, which has no entry for an imported scheme. Its own name is the same in
  // both languages.
  if (number == kImportedLayout) {
    return imported.empty() ? Label{"自定义", "Custom"}.in(chinese) : imported;
  }
  // The table covers 0 to 5. A greater number falls back to entry 1, Xiaohe, instead of reading
  // past the end.
  return kNames[number < std::size(kNames) ? number : 1].in(chinese);
}

// With only the Chinese bit set in mode 0 this gives "Chinese · Full pinyin · Half width · English
// punctuation".
std::string ime_status_summary(const ImeStatus& status, bool chinese, const std::string& imported) {
  std::string style = Label{"全拼", "Full pinyin"}.in(chinese);
  if (status.input_mode == kWubiMode) {
    style = Label{"五笔", "Wubi"}.in(chinese);
  } else if (status.flags & kShuangpinStyle) {
    style = shuangpin_label(status, chinese, imported);
  }
  const Label shape =
      status.flags & kStatusFullShape ? Label{"全角", "Full width"} : Label{"半角", "Half width"};
  const Label punct = status.flags & kStatusChinesePunct ? Label{"中文标点", "Chinese punctuation"}
                                                         : Label{"英文标点", "English punctuation"};
  return std::string(mode_label(status.flags).in(chinese)) + " · " + style + " · " +
         shape.in(chinese) + " · " + punct.in(chinese);
}

}  // namespace mivora

namespace kvb {

std::vector<KVBMenuItem> input_menu_items(const mivora::ImeStatus& status, bool include_settings,
                                          bool chinese, const std::string& imported) {
  using namespace mivora;
  std::vector<KVBMenuItem> items;
  bool starts_group = false;
  for (const ImeMenuItem& item : kImeMenuItems) {
    // Collected before the skip below, so a group keeps its start when its first item is left out:
    // without Settings, About starts the group. The exchange further down clears the flag once an
    // item has taken it.
    starts_group |= item.starts_group;
    if (item.command == kSettings && !include_settings) continue;
    // True for the items that show a state, also when they are unchecked; the other three are
    // plain actions.
    const bool is_state =
        item.command != kSettings && item.command != kAbout && item.command != kExit;
    items.push_back(
        {static_cast<int32_t>(item.command), ime_menu_item_label(item, chinese, status, imported),
         is_checked(item.command, status), std::exchange(starts_group, false), is_state});
  }
  return items;
}

}  // namespace kvb
