#pragma once

// A small badge at the caret that tells the input mode for a moment. Main thread
// only, with a QApplication.

#include <QLabel>
#include <QTimer>

#include "KolvaIME/adapter/candidate_window.h"

namespace kolva {

class PanelStatusIndicator : public StatusIndicator {
 public:
  static constexpr int displayMilliseconds = 800;

  PanelStatusIndicator();

  void show(const std::string& text, const Rect& caretRect, int clientWindowLevel) override;
  void hide() override;

  QWidget& badge() { return badge_; }

 private:
  class Badge : public QLabel {
   public:
    Badge();

   protected:
    void paintEvent(QPaintEvent* event) override;
  };

  Badge badge_;
  QTimer end_;
};

}  // namespace kolva
