#pragma once

// Candidates with what they mean, as they look while typing. Main thread only.

#include <QtWidgets/QWidget>
#include <string>
#include <utility>
#include <vector>

namespace kolva::settings {

class GlossPreviewBox : public QWidget {
  Q_OBJECT

 public:
  using Rows = std::vector<std::pair<std::string, std::string>>;  // candidate and gloss

  using QWidget::QWidget;

  // One below the other, or side by side with the gloss below each.
  void show(const Rows& rows, bool isHorizontal);
  QSize sizeHint() const override;

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  struct Cell {
    QRect area;
    QRect gloss;
  };
  std::vector<Cell> cells() const;

  std::vector<std::pair<QString, QString>> rows_;
  bool isHorizontal_ = false;
};

}  // namespace kolva::settings
