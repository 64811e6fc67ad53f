/*
 * Splits full-pinyin letters by looking pieces up in a sorted list of syllables. There are two
 * ways through: a backtracking search that collects complete splits up to a limit, and a greedy
 * pass that takes one piece after another and never goes back. Both ask is_syllable, a binary
 * search, so the list must stay in byte order. The state of a search lives in a Search object made
 * for each call, which leaves the segmentor itself without any.
 */
#include "engine/spelling/pinyin_segmentor.h"

#include <algorithm>
#include <array>

namespace mivora {
namespace {

// clang-format off
constexpr std::array<std::string_view, 405> kSyllables = {
    "a", "ai", "an", "ang", "ao", "ba", "bai", "ban", "bang", "bao", "bei", "ben", "beng", "bi",
    "bian", "biao", "bie", "bin", "bing", "bo", "bu", "ca", "cai", "can", "cang", "cao", "ce",
    "cen", "ceng", "cha", "chai", "chan", "chang", "chao", "che", "chen", "cheng", "chi",
    "chong", "chou", "chu", "chua", "chuai", "chuan", "chuang", "chui", "chun", "chuo", "ci",
    "cong", "cou", "cu", "cuan", "cui", "cun", "cuo", "da", "dai", "dan", "dang", "dao", "de",
    "dei", "deng", "di", "dian", "diao", "die", "ding", "diu", "dong", "dou", "du", "duan",
    "dui", "dun", "duo", "e", "ei", "en", "eng", "er", "fa", "fan", "fang", "fei", "fen",
    "feng", "fo", "fou", "fu", "ga", "gai", "gan", "gang", "gao", "ge", "gei", "gen", "geng",
    "gong", "gou", "gu", "gua", "guai", "guan", "guang", "gui", "gun", "guo", "ha", "hai",
    "han", "hang", "hao", "he", "hei", "hen", "heng", "hong", "hou", "hu", "hua", "huai",
    "huan", "huang", "hui", "hun", "huo", "ji", "jia", "jian", "jiang", "jiao", "jie", "jin",
    "jing", "jiong", "jiu", "ju", "juan", "jue", "jun", "ka", "kai", "kan", "kang", "kao", "ke",
    "ken", "keng", "kong", "kou", "ku", "kua", "kuai", "kuan", "kuang", "kui", "kun", "kuo",
    "la", "lai", "lan", "lang", "lao", "le", "lei", "leng", "li", "lia", "lian", "liang",
    "liao", "lie", "lin", "ling", "liu", "long", "lou", "lu", "luan", "lun", "luo", "lv", "lve",
    "ma", "mai", "man", "mang", "mao", "me", "mei", "men", "meng", "mi", "mian", "miao", "mie",
    "min", "ming", "miu", "mo", "mou", "mu", "na", "nai", "nan", "nang", "nao", "ne", "nei",
    "nen", "neng", "ni", "nian", "niang", "niao", "nie", "nin", "ning", "niu", "nong", "nou",
    "nu", "nuan", "nuo", "nv", "nve", "o", "ou", "pa", "pai", "pan", "pang", "pao", "pei",
    "pen", "peng", "pi", "pian", "piao", "pie", "pin", "ping", "po", "pou", "pu", "qi", "qia",
    "qian", "qiang", "qiao", "qie", "qin", "qing", "qiong", "qiu", "qu", "quan", "que", "qun",
    "ran", "rang", "rao", "re", "ren", "reng", "ri", "rong", "rou", "ru", "rua", "ruan", "rui",
    "run", "ruo", "sa", "sai", "san", "sang", "sao", "se", "sen", "seng", "sha", "shai", "shan",
    "shang", "shao", "she", "shei", "shen", "sheng", "shi", "shou", "shu", "shua", "shuai",
    "shuan", "shuang", "shui", "shun", "shuo", "si", "song", "sou", "su", "suan", "sui", "sun",
    "suo", "ta", "tai", "tan", "tang", "tao", "te", "teng", "ti", "tian", "tiao", "tie", "ting",
    "tong", "tou", "tu", "tuan", "tui", "tun", "tuo", "wa", "wai", "wan", "wang", "wei", "wen",
    "weng", "wo", "wu", "xi", "xia", "xian", "xiang", "xiao", "xie", "xin", "xing", "xiong",
    "xiu", "xu", "xuan", "xue", "xun", "ya", "yan", "yang", "yao", "ye", "yi", "yin", "ying",
    "yong", "you", "yu", "yuan", "yue", "yun", "za", "zai", "zan", "zang", "zao", "ze", "zei",
    "zen", "zeng", "zha", "zhai", "zhan", "zhang", "zhao", "zhe", "zhei", "zhen", "zheng",
    "zhi", "zhong", "zhou", "zhu", "zhua", "zhuai", "zhuan", "zhuang", "zhui", "zhun", "zhuo",
    "zi", "zong", "zou", "zu", "zuan", "zui", "zun", "zuo",
};
// clang-format on
static_assert(std::is_sorted(kSyllables.begin(), kSyllables.end()));

// Bounds the lengths that are tried at each position; "zhuang" has six letters. A longer entry in
// the list would never be found by either split.
constexpr size_t kLongestSyllable = 6;
constexpr size_t kMaxSplits = 16;

// In sorted order, the entries that start with `text` follow directly on the place where `text`
// itself would stand, so looking at the first one is enough: "zhon" lands on "zhong".
bool begins_a_syllable(std::string_view text) {
  const auto* next = std::lower_bound(kSyllables.begin(), kSyllables.end(), text);
  return next != kSyllables.end() && next->starts_with(text);
}

// One depth-first search over one text. `pieces_` is the path from the start to the current
// position, and each finished path is copied into `splits_`. It serves for a single run, as the
// result is moved out at the end, and the text must outlive it.
class Search {
 public:
  Search(const PinyinSegmentor& segmentor, std::string_view text)
      : segmentor_(segmentor), text_(text), hopeless_(text.size() + 1) {}

  std::vector<std::vector<std::string>> run() {
    // Without this test, empty text would count as finished at once and give one split with no
    // pieces.
    if (!text_.empty()) from(0);
    return std::move(splits_);
  }

 private:
  void from(size_t position) {
    // Stopping here once the limit is reached also ends the callers' loops quickly, since every
    // further call returns at once.
    if (splits_.size() == kMaxSplits || hopeless_[position]) return;
    if (position == text_.size()) {
      splits_.push_back(pieces_);
      return;
    }
    const size_t before = splits_.size();
    const std::string_view rest = text_.substr(position);
    bool matched = false;
    // Trying long pieces first fixes the order of the results. "xian" gives "xian", then "xia n",
    // "xi an" and "xi a n".
    for (size_t length = std::min(kLongestSyllable, rest.size()); length > 0; --length) {
      if (!segmentor_.is_syllable(rest.substr(0, length))) continue;
      matched = true;
      pieces_.emplace_back(rest.substr(0, length));
      from(position + length);
      pieces_.pop_back();
    }
    // An unfinished tail is accepted only where no syllable fits at all, even if the one that
    // fitted led nowhere. So "xion" gives "xi o n" and not "xion" as the beginning of "xiong".
    if (!matched && begins_a_syllable(rest)) {
      splits_.push_back(pieces_);
      splits_.back().emplace_back(rest);
    }
    // Without this mark, text that cannot be split is searched in every way.
    hopeless_[position] = splits_.size() == before;
  }

  const PinyinSegmentor& segmentor_;
  const std::string_view text_;
  std::vector<bool> hopeless_;
  std::vector<std::string> pieces_;
  std::vector<std::vector<std::string>> splits_;
};

}  // namespace

std::span<const std::string_view> full_pinyin_syllables() { return kSyllables; }

// The whole text must match an entry exactly, in lower case; empty text is no syllable.
bool PinyinSegmentor::is_syllable(std::string_view text) const {
  return std::binary_search(kSyllables.begin(), kSyllables.end(), text);
}

std::vector<std::vector<std::string>> PinyinSegmentor::segment(std::string_view text) const {
  return Search(*this, text).run();
}

// Taking the longest piece can strand letters that another split would use: "nanguo" becomes
// "nang", "u", "o", while segment() finds "nan", "guo" first.
std::vector<std::string> PinyinSegmentor::segment_best(std::string_view text) const {
  std::vector<std::string> pieces;
  while (!text.empty()) {
    // The length stops at 1 whether or not that letter is a syllable, so each round removes
    // something and the loop ends.
    size_t length = std::min(kLongestSyllable, text.size());
    while (length > 1 && !is_syllable(text.substr(0, length))) --length;
    pieces.emplace_back(text.substr(0, length));
    text.remove_prefix(length);
  }
  return pieces;
}

}  // namespace mivora
