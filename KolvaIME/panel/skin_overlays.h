#pragma once

// What a skin draws around the candidate window: one window behind it with the shadow,
// one in front, both with decorations. They take no focus and let clicks through. Main
// thread only.

#include <QWidget>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "KolvaIME/skins/skin_geometry.h"

namespace kolva {

class SkinPictures;

class SkinOverlayPanel : public QWidget {
 public:
  SkinOverlayPanel();

  // The picture covers the window, or more. Without a compositor it has the window's size,
  // which is cut to it.
  void show(QImage picture, double scale, bool composited);
  QImage takePicture() { return std::exchange(picture_, {}); }

  std::vector<double> key;  // of the picture; empty: it must be drawn anew

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  QImage picture_;
};

class SkinOverlays {
 public:
  struct Around {
    QWidget& window;
    Rect frame;  // of the window, on the screen like the next two
    Rect monitor;
    std::optional<Rect> caret;
    bool aboveCaret = false;
    double scale = 1;
    double cornerRadius = 0;  // points
    bool composited = true;   // else there is no shadow
  };
  void show(const SkinLook& look, SkinPictures& pictures, const Around& around);
  void hide();
  void invalidate();

  // For tests; null until they are needed.
  const SkinOverlayPanel* back() const { return back_.get(); }
  const SkinOverlayPanel* front() const { return front_.get(); }

 private:
  bool showLayer(SkinLayer layer, const SkinLook& look, SkinPictures& pictures,
                 const SkinSurroundings& surroundings, const Around& around);

  std::unique_ptr<SkinOverlayPanel> back_;
  std::unique_ptr<SkinOverlayPanel> front_;
};

}  // namespace kolva
