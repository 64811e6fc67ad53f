#pragma once

// Draws the voice panel: a capsule with a microphone and, beside it, level bars, the
// text so far or a notice. Main thread, with a QApplication.

#include <QWidget>
#include <array>
#include <functional>
#include <optional>

#include "KolvaIME/voice/overlay_texts.h"

namespace kolva {

inline constexpr int voiceLevelCount = 22;
using VoiceLevels = std::array<float, voiceLevelCount>;  // the newest last

struct VoiceContent {
  enum class Mode { hidden, listening, recognizing, message };
  struct Wait {
    QString plugin;
    int seconds = 0;

    bool operator==(const Wait&) const = default;
  };

  Mode mode = Mode::hidden;
  VoiceMessage message = VoiceMessage::noSpeech;
  VoiceLevels levels{};
  QString partial;  // the text so far
  std::optional<Wait> wait;
  double phase = 0;  // seconds of animation
  mivora::VoiceLook::Palette palette;
  bool english = false;
  QString font;

  bool operator==(const VoiceContent&) const = default;
};

mivora::VoiceLook::Palette voicePalette(bool dark);

class VoiceOverlayView : public QWidget {
 public:
  static constexpr int height = 52;

  VoiceOverlayView();

  // How wide the panel must be for it.
  int apply(const VoiceContent& content);
  void resetPointer();

  std::function<void()> stopClicked;

 protected:
  void paintEvent(QPaintEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void leaveEvent(QEvent* event) override;

 private:
  double textWidth(const QString& text) const;
  QString label() const;
  int neededWidth() const;
  bool isOverStop(const QPointF& at) const;
  void drawMicrophone(QPainter& painter) const;
  void drawListening(QPainter& painter) const;
  void drawRecognizing(QPainter& painter) const;
  void drawText(QPainter& painter, const QString& text, double from, double to,
                uint32_t color) const;

  VoiceContent content_;
  QString partial_;  // as it fits
  int width_ = 0;
  bool hover_ = false;
  bool pressed_ = false;
};

}  // namespace kolva
