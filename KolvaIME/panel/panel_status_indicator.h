#pragma once

// A small badge at the caret that tells the input mode for a moment. Main thread
// only, with a QApplication.

#include <QLabel>
#include <QTimer>

#include <functional>

#include "KolvaIME/adapter/candidate_window.h"
#include "KolvaIME/theme/theme.h"

namespace kolva {

class PanelStatusIndicator : public StatusIndicator {
 public:
  static constexpr int displayMilliseconds = 800;

  // `look`: of the candidate window, whose colours the badge wears.
  explicit PanelStatusIndicator(std::function<Theme()> look);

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

  const std::function<Theme()> look_;
  Badge badge_;
  QTimer end_;
};

}  // namespace kolva
