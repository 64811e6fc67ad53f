#pragma once

#include <QLabel>
#include <QTimer>

#include "KolvaIME/adapter/candidate_window.h"

namespace kolva {

// Tells of a change of mode in a small window at the caret, for a moment.
class PanelStatusIndicator : public StatusIndicator {
 public:
  PanelStatusIndicator();

  void show(const std::string& text, const Rect& caretRect, int clientWindowLevel) override;
  void hide() override;

 private:
  QLabel label_;
  QTimer end_;
};

}  // namespace kolva
