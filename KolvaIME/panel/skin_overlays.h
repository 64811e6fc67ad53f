#pragma once

// What a skin draws around the candidate window: one window behind it with the shadow,
// one in front, both with decorations. They take no focus and let clicks through. Main
// thread only.

#include <QBackingStore>
#include <QRegion>
#include <QWidget>
#include <QWindow>
#include <memory>
#include <optional>

#include "KolvaIME/panel/skin_parts.h"
#include "KolvaIME/skins/skin_geometry.h"

namespace kolva {

class SkinPictures;

// Draws at once and only what changed. While it is shown it never shrinks: it is clear
// where it shows nothing, and each new size would cost new memory.
class SkinOverlayPanel : public QWindow {
 public:
  SkinOverlayPanel();

  // What it shows in `area` of the screen. Parts count in device pixels from there.
  void show(const QRect& area, SkinParts parts, bool composited);
  void invalidate() { parts_.clear(); }

 protected:
  void exposeEvent(QExposeEvent* event) override;

 private:
  void cutOut(QSize size);
  QRegion covered() const;
  void draw(QRegion region);

  QBackingStore store_;
  SkinParts parts_;
  QSize shown_;  // the part of it that may show something
  bool composited_ = true;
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
