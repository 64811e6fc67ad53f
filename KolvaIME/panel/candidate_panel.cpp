/*
 * Keeps the content, the style and the last caret, and makes a laid out and placed window of them.
 * New content, a new style or a change of the desktop ends in relayout, which calculates the
 * layout, hands it to the view and places the window if it is visible. Showing and moving store
 * the caret first and lay out again only when the layout no longer suits the screen or the
 * compositor. The overlays of a skin follow each placement.
 */
#include "KolvaIME/panel/candidate_panel.h"

#include <QGuiApplication>
#include <QPalette>

#include "KolvaIME/panel/screen_space.h"
#include "KolvaIME/panel/x11_windows.h"
#include "KolvaIME/skins/skin_pass.h"
#include "KolvaIME/window/expanded_grid.h"

namespace kolva {
namespace {

constexpr int emphasisMilliseconds = 160;

RGBColor opaque(const QColor& color) {
  return {static_cast<uint8_t>(color.red()), static_cast<uint8_t>(color.green()),
          static_cast<uint8_t>(color.blue())};
}

// The order is background, text, highlight, highlighted text. The fixed palette is white on black,
// with black on white for the highlight.
HighContrastPalette systemColors(const QPalette& palette, bool dark) {
  // Qt's own colours stay light on some dark desktops.
  if (dark && !opaque(palette.color(QPalette::Window)).isDark()) {
    return {{0, 0, 0}, {255, 255, 255}, {255, 255, 255}, {0, 0, 0}};
  }
  return {opaque(palette.color(QPalette::Window)), opaque(palette.color(QPalette::WindowText)),
          opaque(palette.color(QPalette::Highlight)),
          opaque(palette.color(QPalette::HighlightedText))};
}

}  // namespace

CandidatePanel::CandidatePanel(Desktop desktop) : desktop_(std::move(desktop)) {
  emphasis_.setSingleShot(true);
  emphasis_.setInterval(emphasisMilliseconds);
  emphasis_.callOnTimeout([this] { view_.setCursorEmphasized(false); });
  trustOwnGeometry();
}

void CandidatePanel::configure(const CandidateStyle& style, const ThemeCatalog& catalog) {
  style_ = style;
  catalog_ = catalog;
  // Decoded now rather than while a person types, and kept while they stay the same.
  if (!style_.skin) {
    // A style without a skin lets go of the pictures. With one, they are decoded again only when
    // the key differs.
    pictures_.reset();
  } else if (!pictures_ || pictures_->key() != SkinPictures::Key(*style_.skin)) {
    pictures_ = std::make_unique<SkinPictures>(*style_.skin, skinCrashGuard);
  }
  overlays_.invalidate();
  // The drawn skin belongs to the style that was replaced above, so it must be set anew here
  // before the overlays are drawn again.
  relayout();
}

void CandidatePanel::makeRoomForGrid() {
  const double rows = ExpandedPanelLimits::visibleGridRows + 2;  // the letters and the first page
  // Each row is reckoned at twice the font size: at size 16 that is 32 points for every row.
  view_.makeRoom(QSizeF(currentScreenWidth(), rows * 2 * style_.fontSize).toSize());
}

void CandidatePanel::update(const CandidateWindowContent& content) {
  const auto& now = content.preedit;
  const auto& before = previousPreedit_;
  // The same text with the cursor elsewhere, say from 5 to 2, shows the emphasis. Text that
  // changes, appears or goes away ends it at once, and the timer is stopped with it.
  if (now && before && now->text == before->text) {
    if (now->cursor != before->cursor) emphasizeCursor();
  } else if (now || before) {
    emphasis_.stop();
    view_.setCursorEmphasized(false);
  }
  previousPreedit_ = now;

  view_.updateSparkle(content.page.items);
  input_ = CandidateWindowInput::make(content);
  relayout();
}

void CandidatePanel::emphasizeCursor() {
  view_.setCursorEmphasized(true);
  // Starting a running timer begins its time again, so the emphasis lasts 160 ms from the last
  // move of the cursor.
  emphasis_.start();
}

bool CandidatePanel::isDark() const {
  // A desktop that cannot tell counts as light, and so does any desktop while the style does not
  // follow the system.
  return style_.followSystem && desktop_.isDark && desktop_.isDark();
}

Theme CandidatePanel::configuredLook() const { return Theme::make(style_, catalog_, isDark()); }

Theme CandidatePanel::readableLook() const {
  return configuredLook().forRendering(contrastColors());
}

DisplayOptions CandidatePanel::displayOptions() const {
  return desktop_.displayOptions ? desktop_.displayOptions() : DisplayOptions();
}

std::optional<HighContrastPalette> CandidatePanel::contrastColors() const {
  if (!displayOptions().increaseContrast) return {};
  // Asks the desktop itself, not isDark(): the contrast colours follow it even when the style does
  // not.
  return systemColors(QGuiApplication::palette(), desktop_.isDark && desktop_.isDark());
}

Rect CandidatePanel::frame() const { return fromQtScreen(view_.geometry()); }

void CandidatePanel::relayout() {
  // The memory gets a pointer to this copy and may change it, while input_ stays as the last
  // update made it for the next layout.
  CandidateWindowInput input = input_;
  input.screenWidth = layoutScreenWidth_ = currentScreenWidth();

  const Theme look = configuredLook();
  SkinPass pass = SkinPass::make(look, style_, displayOptions(),
                                 {.background = pictures_ && !pictures_->background().isNull(),
                                  .icon = pictures_ && !pictures_->icon().isNull()});
  drawnSkin_ = pass.skin;
  input.preeditIcon = pass.preeditIcon;
  // What should be clear would be black.
  if (!composited_ && pass.theme.background.alpha < 255) pass.theme.background = look.background;
  // The contrast colours come last, over whatever the skin and the lack of a compositor have made
  // of the theme.
  const Theme theme = pass.theme.forRendering(contrastColors());

  const auto layOut = [&](const auto& fitGridRows) {
    memory_.prepare(&input, style_);
    layout_ = calculateCandidateWindowLayout(input, style_, theme, measurer_);
    return memory_.record(layout_, fitGridRows);
  };
  // The first pass may ask for fewer or other grid rows than were laid out, by the room around the
  // caret. Without a caret, or when the placement has no answer, the rows stay as they are.
  const bool again = layOut([&](const CandidateWindowLayout& layout) {
    if (!lastCaret_) return layout.gridRows;
    return placement_
        .fitExpandedRows(*lastCaret_, layout.size.height, layout.gridRowPitch, layout.gridRows,
                         currentScreens())
        .value_or(layout.gridRows);
  });
  // The second pass accepts its own rows and its answer is not looked at, so there are two passes
  // at most.
  if (again) layOut([](const CandidateWindowLayout& layout) { return layout.gridRows; });

  view_.apply(layout_, theme, style_, pass.surface, pictures_.get());
  if (view_.isVisible()) {
    place();
  } else {
    // A hidden window gets only its size; show gives it its position.
    view_.resize(static_cast<int>(layout_.size.width), static_cast<int>(layout_.size.height));
  }
}

double CandidatePanel::currentScreenWidth() const {
  const Screens screens = currentScreens();
  const double fallback = screens.usable.empty() ? 0 : screens.usable[0].width;
  // The screen of the caret decides. Before a caret is known it is the first usable screen, and 0
  // if there is none.
  return lastCaret_ ? layoutScreenWidth(*lastCaret_, screens, fallback) : fallback;
}

std::optional<Point> CandidatePanel::placementOrigin() {
  if (!lastCaret_) return {};
  const auto placement = placement_.place(*lastCaret_, layout_.size, currentScreens(),
                                          pixelScaleAt(*lastCaret_), layout_.expandedOpen);
  if (!placement) return {};
  return placement->origin;
}

void CandidatePanel::place() {
  const QSize size(static_cast<int>(layout_.size.width), static_cast<int>(layout_.size.height));
  const auto origin = placementOrigin();
  const QRect old = view_.geometry();
  // Without an origin, for want of a caret or a placement, the window keeps its old top left
  // corner and only its size changes.
  view_.setGeometry(QRect(origin ? toQtScreen(*origin, layout_.size) : old.topLeft(), size));
  // The old geometry was read before the change, so this cuts the mask again only when the size
  // differs.
  if (!composited_ && view_.size() != old.size()) applyShape();
  updateOverlays();
}

void CandidatePanel::updateOverlays() {
  const Rect window = frame();
  const Screens screens = currentScreens();
  const auto screen = screens.index(window);
  if (!view_.isVisible() || !drawnSkin_ || !drawnSkin_->hasOverlays() || !pictures_ || !screen) {
    return overlays_.hide();
  }
  overlays_.show(*drawnSkin_, *pictures_,
                 {.window = view_,
                  .frame = window,
                  .monitor = screens.bounds(*screen),
                  .caret = lastCaret_,
                  .aboveCaret = placement_.side() == CandidatePlacementSide::above,
                  .scale = pixelScaleAt(window),
                  .cornerRadius = layout_.config.roundCornerEx,
                  .composited = composited_});
}

// Without a compositor the corners cannot be clear: the window is cut to its shape.
void CandidatePanel::applyShape() {
  // An empty mask takes away one that was set while no compositor ran.
  if (composited_) return view_.setMask({});
  view_.setMask(roundedShape(view_.size(), view_.cornerRadius()));
}

void CandidatePanel::show(const Rect& caretRect) {
  // Stored first, since the screen width below is taken from it.
  lastCaret_ = caretRect;
  const bool wasComposited = composited_;
  // Asked only while hidden, because the translucency has to be set before the window is shown. A
  // changed answer needs a new layout: the theme may lose or regain its clear background.
  if (!view_.isVisible()) composited_ = compositorRuns();
  if (currentScreenWidth() != layoutScreenWidth_ || composited_ != wasComposited) relayout();
  place();
  if (view_.isVisible()) return;
  applyShape();
  view_.setTranslucent(composited_);
  view_.show();
  view_.raise();
  // The call inside place() came while the view was still hidden and so hid the overlays. They
  // need this second one.
  updateOverlays();
}

void CandidatePanel::move(const Rect& caretRect) {
  lastCaret_ = caretRect;
  // A hidden window only remembers the caret.
  if (!view_.isVisible()) return;
  if (currentScreenWidth() != layoutScreenWidth_) relayout();
  place();
}

void CandidatePanel::hide() {
  overlays_.hide();
  view_.hide();
  memory_.hidden();
}

void CandidatePanel::resetPlacement() {
  placement_.reset();
  lastCaret_.reset();
}

}  // namespace kolva
