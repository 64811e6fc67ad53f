#pragma once

// Controls that behave as people expect where Qt's own don't.

#include <QtWidgets/QAbstractButton>
#include <QtWidgets/QComboBox>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QSpinBox>

namespace kolva::settings {

class Switch : public QAbstractButton {
  Q_OBJECT

 public:
  explicit Switch(QWidget* parent = nullptr);
  QSize sizeHint() const override { return {40, 24}; }

 protected:
  void paintEvent(QPaintEvent*) override;
  void keyPressEvent(QKeyEvent* event) override;  // Return works as well as Space
};

// The wheel scrolls the page instead of changing the setting below the pointer.
class ChoiceBox : public QComboBox {
  Q_OBJECT

 public:
  explicit ChoiceBox(QWidget* parent = nullptr);

  // Shows the only choice as text.
  void setPlain(bool isPlain);
  void showPopup() override;
  // Long choices leave room for the row's title.
  QSize sizeHint() const override;
  QSize minimumSizeHint() const override;

 protected:
  void paintEvent(QPaintEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;
  void wheelEvent(QWheelEvent* event) override;

 private:
  bool isPlain_ = false;
};

class NumberBox : public QSpinBox {
  Q_OBJECT

 public:
  explicit NumberBox(QWidget* parent = nullptr);

 protected:
  void wheelEvent(QWheelEvent* event) override;
};

// A control that is off for a while gets the keys back afterwards, unless the user has moved
// on: Qt gives them to its neighbour.
void setControlEnabled(QWidget* control, bool isEnabled);

// Keeps the button's shortcut, which Qt drops when the text changes.
void setButtonText(QAbstractButton* button, const QString& text);

}  // namespace kolva::settings
