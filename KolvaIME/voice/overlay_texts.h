#pragma once

// What the voice panel says, and how texts are cut to its width.

#include <QString>
#include <functional>

#include "bridge/kvb_voice.h"

namespace kolva {

using VoiceMessage = mivora::VoiceUi::Message;

QString voiceMessageText(VoiceMessage message, bool english);
QString recognizingText(bool english);

// `width` measures a text as it will be drawn.
using TextWidth = std::function<double(const QString&)>;

// "正在识别 3 秒 · Name · Esc 取消"; a long name is cut.
QString waitingText(const QString& plugin, int seconds, bool english, double room,
                    const TextWidth& width);
// The end of a text that is too long: the newest words.
QString fittedTail(const QString& text, double room, const TextWidth& width);
QString singleLine(QString text);

// From the setting `ui.language`.
bool usesEnglish(const std::string& language, bool systemPrefersChinese);

}  // namespace kolva
