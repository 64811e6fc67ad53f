#pragma once

// A small window beside the caret that takes no focus and paints itself. Main thread
// only.
//
// It changes its size with nearly every key. A widget would take new memory for that
// again and again; this one keeps the most that it ever needed.

#include <QBackingStore>
#include <QPixmap>
#include <QRegion>
#include <QWindow>

class QPainter;

namespace kolva {

class FloatingWindow : public QWindow {
 public:
  // Before it is shown: whether what is clear shows what lies beneath.
  void setTranslucent(bool translucent);

  // Draws that part anew, in points, once the event loop turns.
  void update(const QRegion& region);
  void update() { update(QRect(0, 0, everything, everything)); }

  // Takes the memory for so large a window now, when nobody waits for it.
  void makeRoom(const QSize& size);

  QPixmap grab();  // for tests and pictures

 protected:
  explicit FloatingWindow(Qt::WindowFlags more = {});

  // All that lies in `region`, which is clear and cuts off the rest.
  virtual void paint(QPainter& painter, const QRegion& region) = 0;

  bool event(QEvent* event) override;
  void paintEvent(QPaintEvent* event) override;

 private:
  static constexpr int everything = 1 << 20;  // whatever its size is by then

  QSize roomyStore() const;
  void draw(const QRegion& exposed);

  QBackingStore store_;
  double scale_ = 0;  // of the screen that it is for
  QRegion dirty_;
  bool isAsked_ = false;  // to draw
};

}  // namespace kolva
