/*
 * Turns the font name from a setting into a family that is installed here, together with a weight.
 * Names are compared in a normalized form against a table built on first use, in which many names
 * share one list of substitutes. The requested name itself is tried first, then the substitutes in
 * their order, then a few general Chinese families. The caller decides what counts as installed
 * through a callback.
 */
#include "KolvaIME/window/font_names.h"

#include <map>
#include <vector>

#include "platform/ascii.h"

namespace kolva::FontNameMapper {
namespace {

// An empty list of families is allowed. The entry then gives only a weight and leaves the family
// to the system.
struct Entry {
  Weight weight = Weight::regular;
  std::vector<std::string> families;  // the first one that is installed
};

struct Row {
  std::vector<std::string> names;
  Entry entry;
};

// What this system has for Chinese text, behind the families that look most alike.
const std::string sans = "Noto Sans CJK SC";
const std::string serif = "Noto Serif CJK SC";

std::map<std::string, Entry> makeTable() {
  // Order is preference, as resolve() takes the first installed family. The Noto family comes
  // last, so it is used only when the closer matches are absent.
  const std::vector<std::string> hei{"PingFang SC", "Hiragino Sans GB", "Heiti SC", sans};
  // Names that include a style, such as "DengXian Light", have rows of their own, because the
  // substitute family has no style in its name and the weight must be passed separately.
  const std::vector<Row> rows = {
      {{"Microsoft YaHei UI", "Microsoft YaHei", "微软雅黑", "YaHei"}, {Weight::regular, hei}},
      {{"Microsoft YaHei UI Light", "Microsoft YaHei Light"}, {Weight::light, hei}},
      {{"DengXian", "等线"}, {Weight::regular, hei}},
      {{"DengXian Light", "等线 Light"}, {Weight::light, hei}},
      {{"SimHei", "黑体", "STHeiti", "华文黑体", "STXihei", "华文细黑"},
       {Weight::regular, {"Heiti SC", "PingFang SC", "Hiragino Sans GB", sans}}},
      {{"SimSun", "NSimSun", "宋体", "新宋体", "SimSun-ExtB", "STSong", "华文宋体"},
       {Weight::regular, {"Songti SC", "STSong", "PingFang SC", serif, sans}}},
      {{"KaiTi", "KaiTi_GB2312", "楷体", "楷体_GB2312", "STKaiti", "华文楷体"},
       {Weight::regular, {"Kaiti SC", "STKaiti", "Songti SC", "PingFang SC", serif, sans}}},
      {{"FangSong", "FangSong_GB2312", "仿宋", "仿宋_GB2312", "STFangsong", "华文仿宋"},
       {Weight::regular, {"STFangsong", "Songti SC", "Kaiti SC", "PingFang SC", serif, sans}}},
      {{"YouYuan", "幼圆"}, {Weight::regular, {"Yuanti SC", "PingFang SC", sans}}},
      {{"LiSu", "隶书"}, {Weight::regular, {"Libian SC", "Songti SC", "PingFang SC", serif, sans}}},
      {{"Microsoft JhengHei", "Microsoft JhengHei UI", "微軟正黑體"},
       {Weight::regular, {"PingFang TC", "Heiti TC", "PingFang SC", "Noto Sans CJK TC", sans}}},
      {{"MingLiU", "PMingLiU", "細明體", "新細明體"},
       {Weight::regular, {"Songti TC", "PingFang TC", "Songti SC", "Noto Serif CJK TC", sans}}},
      {{"DFKai-SB", "標楷體"},
       {Weight::regular, {"Kaiti TC", "Songti TC", "PingFang TC", "Noto Serif CJK TC", sans}}},
      {{"Yu Gothic", "Yu Gothic UI", "Meiryo", "Meiryo UI", "MS Gothic", "MS PGothic",
        "MS UI Gothic"},
       {Weight::regular,
        {"Hiragino Sans", "Hiragino Kaku Gothic ProN", "PingFang SC", "Noto Sans CJK JP"}}},
      {{"Yu Mincho", "MS Mincho", "MS PMincho"},
       {Weight::regular, {"Hiragino Mincho ProN", "Hiragino Sans", "Noto Serif CJK JP"}}},
      {{"Malgun Gothic", "Gulim", "Dotum", "Batang"},
       {Weight::regular, {"Apple SD Gothic Neo", "PingFang SC", "Noto Sans CJK KR"}}},
      {{"Segoe UI", "Segoe UI Variable", "Segoe UI Variable Text", "Segoe UI Variable Display",
        "Tahoma", "Calibri", "Microsoft Sans Serif", "MS Sans Serif", "MS Shell Dlg",
        "MS Shell Dlg 2", "System", "Segoe Fluent Icons", "Segoe MDL2 Assets"},
       {Weight::regular, {}}},
      {{"Segoe UI Light", "Segoe UI Semilight", "Calibri Light"}, {Weight::light, {}}},
      {{"Segoe UI Semibold"}, {Weight::semibold, {}}},
      {{"Segoe UI Bold"}, {Weight::bold, {}}},
      {{"Arial", "Arial Unicode MS", "Helvetica"},
       {Weight::regular, {"Arial", "Helvetica Neue", "Helvetica"}}},
      {{"Times New Roman", "Cambria", "Book Antiqua", "Palatino Linotype", "Garamond"},
       {Weight::regular, {"Times New Roman", "Times", "Palatino"}}},
      {{"Consolas", "Lucida Console", "Cascadia Code", "Cascadia Mono", "Lucida Sans Typewriter",
        "Courier"},
       {Weight::regular, {"Menlo", "Monaco", "Courier New"}}},
      {{"Segoe UI Emoji", "Segoe UI Emoji Color"}, {Weight::regular, {"Apple Color Emoji"}}},
      {{"Segoe UI Symbol", "Segoe UI Historic", "Symbol", "Cambria Math"},
       {Weight::regular, {"Apple Symbols"}}},
  };
  std::map<std::string, Entry> table;
  for (const Row& row : rows) {
    // Keys are stored normalized, so lookups must normalize too. If a name stood in two rows, the
    // later row would win.
    for (const std::string& name : row.names) table[normalized(name)] = row.entry;
  }
  return table;
}

std::string singleSpaced(std::string_view name) {
  std::string result;
  bool gap = false;
  for (const char c : name) {
    if (c == ' ' || (c >= '\t' && c <= '\r')) {
      // A gap is only noted here and written before the next character. Leading space is dropped
      // because the result is still empty, and trailing space because nothing follows: "  a   b "
      // becomes "a b".
      gap = !result.empty();
      continue;
    }
    if (gap) result += ' ';
    gap = false;
    result += c;
  }
  return result;
}

}  // namespace

std::string normalized(std::string_view name) { return platform::ascii_lower(singleSpaced(name)); }

Resolution resolve(std::string_view name, const IsInstalled& isInstalled) {
  // Built once, at the first call, and shared by later ones.
  static const std::map<std::string, Entry> table = makeTable();
  const std::string requested = singleSpaced(name);
  // The callback gets the name with its spaces tidied but its case kept. An empty name is not
  // asked about and goes on to the general families.
  if (!requested.empty() && isInstalled(requested)) {
    return {requested, Weight::regular, Source::installedAsRequested};
  }
  if (const auto found = table.find(normalized(requested)); found != table.end()) {
    const Entry& entry = found->second;
    for (const std::string& family : entry.families) {
      if (isInstalled(family)) return {family, entry.weight, Source::mapped};
    }
    // A known name ends here even when none of its substitutes is installed: the empty family
    // still carries the weight, and the general families below are not tried.
    return {"", entry.weight, Source::mapped};
  }
  // Only names missing from the table come this far.
  for (const std::string& family :
       {std::string("PingFang SC"), std::string("Hiragino Sans GB"), sans}) {
    if (isInstalled(family)) return {family, Weight::regular, Source::fallback};
  }
  // The defaults of Resolution say the rest: no family, regular weight, fallback.
  return {};
}

}  // namespace kolva::FontNameMapper
