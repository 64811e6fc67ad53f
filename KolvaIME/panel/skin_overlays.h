#pragma once

// What a skin draws around the candidate window: one window behind it with the shadow,
// one in front, both with decorations. They take no focus and let clicks through. Main
// thread only.

#include <QRegion>
#include <memory>
#include <optional>

#include "KolvaIME/panel/floating_window.h"
#include "KolvaIME/panel/skin_parts.h"
#include "KolvaIME/skins/skin_geometry.h"

namespace kolva {

class SkinPictures;

// While it is shown it never shrinks: it is clear where it shows nothing.
class SkinOverlayPanel : public FloatingWindow {
 public:
  SkinOverlayPanel() : FloatingWindow(Qt::WindowTransparentForInput) {}

  // What it shows in `area` of the screen. Parts count in device pixels from there.
  void show(const QRect& area, SkinParts parts, bool composited);
  void invalidate() { parts_.clear(); }

 protected:
  void paint(QPainter& painter, const QRegion& region) override;

 private:
  SkinParts cutOut();
  QRegion covered() const;

  SkinParts parts_;
  SkinParts flat_;  // the same where no compositor runs
  QSize shown_;     // the part of the window that may show something
  bool composited_ = true;
};

class SkinOverlays {
 public:
  struct Around {
    QWindow& window;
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
