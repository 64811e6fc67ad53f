#pragma once

// The one candidate window of the process: lays out what it is told to show, puts
// itself beside the caret and never takes the focus. Main thread only, with a
// QApplication.

#include <functional>
#include <memory>
#include <optional>

#include "KolvaIME/panel/candidate_fonts.h"
#include "KolvaIME/panel/panel_view.h"
#include "KolvaIME/panel/skin_overlays.h"
#include "KolvaIME/panel/skin_pictures.h"
#include "KolvaIME/theme/candidate_style.h"
#include "KolvaIME/theme/panel_glass.h"
#include "KolvaIME/theme/theme_catalog.h"
#include "KolvaIME/window/placement.h"
#include "KolvaIME/window/window_memory.h"

namespace kolva {

class CandidatePanel {
 public:
  // What the desktop says now. After a change call `desktopChanged`.
  struct Desktop {
    std::function<bool()> isDark;
    std::function<DisplayOptions()> displayOptions;
  };
  explicit CandidatePanel(Desktop desktop = {});

  SkinCrashGuard skinCrashGuard;  // for the pictures of skins; set before `configure`

  void configure(const CandidateStyle& style, const ThemeCatalog& catalog);
  void desktopChanged() { relayout(); }

  // So that the first open grid finds its memory.
  void makeRoomForGrid();

  // Does not show the window.
  void update(const CandidateWindowContent& content);
  void show(const Rect& caretRect);
  void move(const Rect& caretRect);
  void hide();
  void resetPlacement();

  void setHandlers(CandidateWindowHandlers handlers) { view_.handlers = std::move(handlers); }

  bool isVisible() const { return view_.isVisible(); }
  bool isSparkling() const { return view_.isSparkling(); }
  const CandidateWindowLayout& layout() const { return layout_; }
  Rect frame() const;
  // The scheme as it is configured, whatever contrast changes in the drawing.
  Theme configuredLook() const;
  // The same with the system's colours for a person who asks for more contrast.
  Theme readableLook() const;

  // For tests and pictures.
  CandidatePanelView& view() { return view_; }
  const SkinOverlays& overlays() const { return overlays_; }

 private:
  DisplayOptions displayOptions() const;
  std::optional<HighContrastPalette> contrastColors() const;
  void relayout();
  void emphasizeCursor();
  bool isDark() const;
  double currentScreenWidth() const;
  std::optional<Point> placementOrigin();
  void place();
  void applyShape();
  void updateOverlays();

  Desktop desktop_;
  std::unique_ptr<SkinPictures> pictures_;
  const SkinLook* drawnSkin_ = nullptr;  // of the style
  CandidatePanelView view_;
  SkinOverlays overlays_;
  FontMeasurer measurer_;
  CandidateStyle style_;
  ThemeCatalog catalog_;
  CandidateWindowLayout layout_;
  CandidateWindowInput input_;
  CandidateWindowMemory memory_;
  CandidatePlacementTracker placement_;
  std::optional<Rect> lastCaret_;
  double layoutScreenWidth_ = 0;
  std::optional<PreeditInput> previousPreedit_;
  QTimer emphasis_;  // runs while the caret shows its full colour
  bool composited_ = true;
};

}  // namespace kolva
