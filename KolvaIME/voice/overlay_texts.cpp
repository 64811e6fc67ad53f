/*
 * Supplies the wording of the voice panel in Chinese and English and cuts texts to a given width.
 * Widths come from a function of the caller, so nothing here depends on a font. Both cutting
 * functions work on character boundaries, so that an emoji or an accented letter is not split; one
 * shortens a name at its end, the other drops the start of a text.
 */
#include "KolvaIME/voice/overlay_texts.h"

#include <QTextBoundaryFinder>
#include <iterator>
#include <vector>

namespace kolva {
namespace {

struct Text {
  const char* chinese;
  const char* english;
};

// By the message's number.
constexpr Text messages[] = {
    {"没有检测到人声", "No speech detected"},
    {"没有识别出文字", "No text recognized"},
    {"没有找到麦克风", "No microphone found"},
    {"麦克风权限已关闭（系统设置 > 隐私与安全性 > 麦克风）",
     "Microphone access is off (System Settings > Privacy & Security > Microphone)"},
    {"麦克风无法使用", "The microphone cannot be used"},
    {"请先在设置中下载语音模型", "Download the voice model in Settings first"},
    {"语音输入未开启（设置 >“语音输入”页）", "Voice input is off (Settings > Voice input)"},
    {"请重启这个程序后再使用语音输入", "Restart this program to use voice input"},
    {"语音识别失败", "Speech recognition failed"},
    {"语音插件还不能用，请到设置里检查", "The voice plugin is not ready. Check it in Settings"},
    {"语音插件还在加载，请稍后再说", "The voice plugin is still loading. Try again shortly"},
    {"语音插件出错了", "The voice plugin failed"},
    {"语音插件没有及时返回", "The voice plugin did not answer in time"},
    {"这里不能使用语音插件（密码框，或还不知道是什么输入框）",
     "Voice plugins are not used here (a password field, or the field is not known yet)"},
    {"语音插件的设置改了，这一段已取消",
     "The voice plugin settings changed; this recording was cancelled"},
    {"插件不支持该语言，请在设置里换一种识别语言",
     "The plugin does not support this language. Choose another recognition language in Settings"},
    {"请允许使用麦克风，然后再按一次语音输入快捷键",
     "Allow microphone access, then press the voice input shortcut again"},
    {"安全输入（如密码框）时不能使用语音输入",
     "Voice input is off during secure input (such as a password field)"},
};

// Where the characters of a text end, as people count them; 0 comes first.
std::vector<qsizetype> characterEnds(const QString& text) {
  // ends[n] is the length of the first n characters in UTF-16 units: a letter followed by an emoji
  // of two units gives {0, 1, 3}. The leading 0 keeps size() - 1 valid for an empty text.
  std::vector<qsizetype> ends{0};
  QTextBoundaryFinder finder(QTextBoundaryFinder::Grapheme, text);
  for (qsizetype at = finder.toNextBoundary(); at > 0; at = finder.toNextBoundary()) {
    ends.push_back(at);
  }
  return ends;
}

const QChar ellipsis(0x2026);

}  // namespace

QString voiceMessageText(VoiceMessage message, bool english) {
  // The number is used directly as the index, so the table needs a row for each message, in the
  // order of the enumeration.
  const Text& text = messages[static_cast<size_t>(message)];
  return QString::fromUtf8(english ? text.english : text.chinese);
}

QString recognizingText(bool english) {
  return english ? QStringLiteral("Recognizing") : QStringLiteral("正在识别");
}

QString waitingText(const QString& plugin, int seconds, bool english, double room,
                    const TextWidth& width) {
  constexpr size_t longestName = 40;
  const QString whole = singleLine(plugin);
  const std::vector<qsizetype> ends = characterEnds(whole);
  const auto label = [&](const QString& name) {
    const QString wait = english ? QStringLiteral(" %1 s · %2 · Esc cancels")
                                 : QStringLiteral(" %1 秒 · %2 · Esc 取消");
    // Both values go in with one call: a "%1" inside a plugin's name is then left alone, which
    // chained calls would replace.
    return recognizingText(english) + wait.arg(QString::number(seconds), name);
  };
  // Starts with at most 40 characters and no ellipsis. While that is too wide, the loop below
  // takes one more character off and adds the ellipsis. At 0 it stops, and the label is returned
  // even if it is still too wide.
  size_t count = std::min(ends.size() - 1, longestName);
  QString text = label(whole.left(ends[count]));
  while (count > 0 && width(text) > room) text = label(whole.left(ends[--count]) + ellipsis);
  return text;
}

QString fittedTail(const QString& text, double room, const TextWidth& width) {
  if (width(text) <= room) return text;
  const std::vector<qsizetype> ends = characterEnds(text);
  // Binary search for the fewest leading characters to drop. With ten characters and an ellipsis
  // of 10 each and a room of 60, the middles 5, 3 and 4 are tried and 5 are dropped. If nothing
  // fits, just the ellipsis is left.
  size_t low = 1;
  size_t high = ends.size() - 1;
  while (low < high) {
    const size_t middle = (low + high) / 2;
    if (width(ellipsis + text.mid(ends[middle])) > room) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return ellipsis + text.mid(ends[low]);
}

QString singleLine(QString text) {
  // Replaced first, as the loop below would make two spaces of the pair.
  text.replace(QStringLiteral("\r\n"), QStringLiteral(" "));
  for (QChar& c : text) {
    const char16_t unit = c.unicode();
    if ((unit >= 0x09 && unit <= 0x0D) || unit == 0x85 || unit == 0x2028 || unit == 0x2029) {
      c = u' ';
    }
  }
  return text;
}

bool usesEnglish(const std::string& language, bool systemPrefersChinese) {
  // A language that starts with neither "en" nor "zh", such as "auto", leaves the choice to the
  // system.
  if (language.starts_with("en")) return true;
  return !language.starts_with("zh") && !systemPrefersChinese;
}

}  // namespace kolva
