#include "KolvaIME/panel/panel_status_indicator.h"

#include "KolvaIME/panel/screen_space.h"
#include "KolvaIME/window/placement.h"

namespace kolva {

PanelStatusIndicator::PanelStatusIndicator() {
  constexpr int shownFor = 800;  // milliseconds
  label_.setWindowFlags(Qt::Tool | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint |
                        Qt::WindowDoesNotAcceptFocus | Qt::BypassWindowManagerHint);
  label_.setAttribute(Qt::WA_ShowWithoutActivating);
  label_.setAttribute(Qt::WA_X11DoNotAcceptFocus);
  label_.setStyleSheet("background: #303030; color: white; padding: 4px 8px; font-size: 15px;");
  end_.setSingleShot(true);
  end_.setInterval(shownFor);
  QObject::connect(&end_, &QTimer::timeout, &label_, &QWidget::hide);
}

void PanelStatusIndicator::show(const std::string& text, const Rect& caretRect, int) {
  label_.setText(QString::fromStdString(text));
  label_.adjustSize();
  const Rect caret = resolvedCaret(caretRect);
  const Size size{static_cast<double>(label_.width()), static_cast<double>(label_.height())};
  const auto origin = calculateIndicatorOrigin(caret, size, currentScreens(), pixelScaleAt(caret));
  if (!origin) return;
  label_.move(toQtScreen(*origin, size));
  label_.show();
  end_.start();
}

void PanelStatusIndicator::hide() {
  end_.stop();
  label_.hide();
}

}  // namespace kolva
