#pragma once

// Colours, fonts and line symbols of the settings window, in light and dark. Main thread.

#include <QtGui/QColor>
#include <QtGui/QFont>
#include <QtGui/QPixmap>
#include <string_view>

class QApplication;
class QWidget;

namespace kolva::settings::look {

struct Colors {
  QColor window, sidebar, card, line, text, second, field, off, accent, warning, error;
};

bool isDark();
const Colors& colors();

// Colours, font and style of the whole application; again when light turns dark.
void apply(QApplication& application, bool dark);

// The font for texts in this language, "zh-CN", and Qt's own texts in it.
void writeIn(std::string_view language);

// The style sheet, for a part of a window or for a dialog, with all that is inside. Not for
// the whole window: restyling a control is slow, and so a part that is hidden gets other
// colours only when it is shown.
void dress(QWidget* part);

QFont titleFont();
QFont hintFont();

// A line symbol, sharp at the screen's scale.
QPixmap symbol(const char* name, const QColor& color, int size, qreal scale);

}  // namespace kolva::settings::look
