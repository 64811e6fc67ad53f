#pragma once

// A picture of the keyboard with what a shuangpin layout types on each key. Main thread only.

#include <QtWidgets/QWidget>
#include <string>

#include "KolvaSettings/logic/schemes/scheme_keyboard.h"

namespace kolva::settings {

class KeyboardPicture : public QWidget {
  Q_OBJECT

 public:
  explicit KeyboardPicture(QWidget* parent = nullptr);

  // `zeroText` marks the key that begins syllables without an initial.
  void show(const SchemeKeyboard& keyboard, const std::string& name, const std::string& zeroText);
  QSize sizeHint() const override;
  QSize minimumSizeHint() const override;

 protected:
  void paintEvent(QPaintEvent*) override;

 private:
  void paintLetter(QPainter* painter, const QRectF& area, const std::string& key) const;

  SchemeKeyboard keyboard_;
  std::string zeroText_;
};

}  // namespace kolva::settings
