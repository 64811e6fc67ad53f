/*
 * Draws one frame of a candidate window from a finished layout, back to front, so that later steps
 * cover earlier ones. paintPanel builds a PanelPainter for a single call; it holds references into
 * the PanelPicture and to its fonts, so all of them must outlive that call. Where a skin has a
 * picture for the background or the selection, it is tried first, and the theme's flat colour
 * steps in when nothing was painted. Coordinates are the layout's, except in paintPicture, which
 * works in device pixels.
 */
#include "KolvaIME/panel/panel_painter.h"

#include <QLinearGradient>
#include <QPainter>
#include <QPainterPath>
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "KolvaIME/panel/candidate_fonts.h"
#include "KolvaIME/panel/shaped_text.h"
#include "KolvaIME/panel/skin_pictures.h"
#include "KolvaIME/skins/sparkle.h"

namespace kolva {
namespace {

constexpr int rowsOfOneThread = 24;  // pixels

// Ends of the gradient behind the recommended candidate, for themes without a recommendation of
// their own. recommendPurple is also the plain colour of the star.
constexpr RGBColor recommendBlue{66, 133, 255};
constexpr RGBColor recommendPurple{156, 104, 255};
constexpr RGBColor selectedBlue{52, 112, 240};
constexpr RGBColor selectedPurple{128, 82, 236};

QRectF qtRect(const Rect& r) { return {r.x, r.y, r.width, r.height}; }

QPainterPath rounded(const QRectF& rect, double radius) {
  QPainterPath path;
  path.addRoundedRect(rect, radius, radius);
  return path;
}

// Halves the alpha the colour already has, so a translucent colour gets fainter still: 255 becomes
// 128, 128 becomes 64.
RGBColor faded(RGBColor color) {
  return color.withAlpha(static_cast<uint8_t>(std::lround(color.alpha * 0.5)));
}

// From the top left to the bottom right, over the whole rectangle.
QLinearGradient diagonal(const QRectF& rect, QColor from, QColor to) {
  // The gradient runs at 45 degrees whatever the shape. A quarter of width plus height, taken both
  // in x and in y, makes its ends level with the two corners: for 200 x 40 the reach is 60, from
  // (40, -40) to (160, 80), and the colour at the corner (0, 0) is exactly `from`.
  const double reach = (rect.width() + rect.height()) / 4;
  QLinearGradient gradient(rect.center() - QPointF(reach, reach),
                           rect.center() + QPointF(reach, reach));
  gradient.setColorAt(0, from);
  gradient.setColorAt(1, to);
  return gradient;
}

// Four tips a quarter turn apart, the first pointing up when the angle is 0, since y grows
// downwards. tip(4) is tip(0) again, which closes the shape.
QPainterPath starPath(const SparkleStar& star) {
  const auto tip = [&](int k) {
    const double angle = star.angle + (k - 1) * std::numbers::pi / 2;
    return QPointF(std::cos(angle), std::sin(angle)) * star.radius;
  };
  const QPointF center(star.center.x, star.center.y);
  QPainterPath path(center + tip(0));
  for (int k = 0; k < 4; k++) {  // sides that curve inwards
    // The control points lie near the centre and pull each side inwards. With radius 10 and angle
    // 0, the side from (0, -10) to (10, 0) is bent by (0.7, -2.2) and (2.2, -0.7).
    path.cubicTo(center + 0.22 * tip(k) + 0.07 * tip(k + 1),
                 center + 0.07 * tip(k) + 0.22 * tip(k + 1), center + tip(k + 1));
  }
  path.closeSubpath();
  return path;
}

class PanelPainter {
 public:
  PanelPainter(QPainter& painter, const PanelPicture& picture)
      : painter_(painter),
        picture_(picture),
        layout_(picture.layout),
        theme_(picture.theme),
        style_(picture.style),
        bounds_(0, 0, layout_.size.width, layout_.size.height),
        textFont_(candidateFont(FontSpec::typographic(style_.fontName, style_.fontSize))),
        labelFont_(scaledFont(theme_.typeScale().label)),
        commentFont_(scaledFont(theme_.typeScale().comment)),
        glossFont_(
            candidateFont(FontSpec::typographic(style_.fontName, glossFontPoint(style_.fontSize)))),
        buttonFont_(candidateFont(FontSpec::typographic(style_.fontName, 9))) {}

  void paint() {
    painter_.setRenderHint(QPainter::Antialiasing);
    paintBackground();
    if (layout_.preedit && !layout_.preeditText.empty()) paintPreedit(*layout_.preedit);
    for (const CandidateRow& row : layout_.rows) paintRow(row);
    if (layout_.showsPageButtons()) {
      paintPageButton(CandidatePageDirection::previous);
      paintPageButton(CandidatePageDirection::next);
    }
    paintScrollbar();
    paintExpandButton();
    // Last, so that row fills and pictures that reach the edge do not cover the line.
    paintBorder();
  }

 private:
  void paintBackground() {
    // A skin comes together with its pictures, so paintPicture may use them here without a check
    // of its own.
    if (picture_.skin && picture_.skin->background) {
      // The picture is made in device pixels, so the radius must be too: 6 at a scale of 1.5 is 9.
      const int radius = static_cast<int>(std::lround(picture_.cornerRadius * pixelScale_));
      if (paintPicture(bounds_, [&](SkinPictures& pictures, const QRect& rect) {
            return pictures.box(*picture_.skin->background, rect, pixelScale_, theme_.background,
                                radius);
          })) {
        return;
      }
    }
    // Also reached with a skin whose picture gave no parts, so the panel never stays without a
    // background.
    fill(rounded(bounds_, picture_.cornerRadius), theme_.background);
  }

  // In device pixels, so that nothing blurs. `parts` may have none.
  template <class Parts>
  bool paintPicture(const QRectF& rect, const Parts& parts) {
    // Becomes true only when parts were found and drawn. The background and the selection rely on
    // this to choose their fallback.
    bool painted = false;
    picture_.pictures->firstDraw(SkinPictures::Part::box, pixelScale_, [&] {
      // Position and size are rounded separately: at a scale of 1.25, x 3 becomes 4 and a width of
      // 21 becomes 26.
      const QRect pixels(QPointF(rect.topLeft() * pixelScale_).toPoint(),
                         (rect.size() * pixelScale_).toSize());
      const SkinParts found = parts(*picture_.pictures, pixels);
      if (found.empty()) return;
      painter_.save();
      // Undoes the scale of the device, so that one unit is one pixel while the parts are drawn.
      // The restore below brings the layout's units back for the next step.
      painter_.scale(1 / pixelScale_, 1 / pixelScale_);
      paintSkinParts(painter_, found);
      painter_.restore();
      painted = true;
    });
    return painted;
  }

  const QFont& scaledFont(double scale) const {
    return candidateFont(TypeScale::font(style_.fontName, style_.fontSize, scale));
  }

  // In bands, if need be: Qt hands tall translucent shapes to other threads, and waiting
  // for them takes longer than the drawing.
  void fill(const QPainterPath& path, const QBrush& brush) {
    const QRectF box = path.boundingRect();
    // The band is given in pixels and needed in layout units: 24 pixels are 12 units at a scale of
    // 2.
    const double band = rowsOfOneThread / pixelScale_;
    if (brush.isOpaque() || box.height() < band) return painter_.fillPath(path, brush);
    // The bands must meet without overlapping, because a translucent row painted twice would come
    // out denser. At a scale of 2, a shape from 10.4 to 40 is filled in bands that start at 10, 22
    // and 34.
    for (double y = std::floor(box.top()); y < box.bottom(); y += band) {
      painter_.save();
      // One unit wider on each side, so that the soft edges of the shape are not cut. Intersecting
      // keeps a clip that the painter already has.
      painter_.setClipRect(QRectF(box.left() - 1, y, box.width() + 2, band), Qt::IntersectClip);
      painter_.fillPath(path, brush);
      painter_.restore();
    }
  }
  void fill(const QPainterPath& path, RGBColor color) { fill(path, QBrush(qtColor(color))); }

  // With its top at the top of the rectangle, which cuts what does not fit.
  void text(const std::string& text, const QRectF& rect, const QFont& font, RGBColor color,
            bool struck = false) {
    // The size check also catches a rectangle that smallText has shifted until no height was left.
    if (text.empty() || rect.width() <= 0 || rect.height() <= 0) return;
    painter_.save();
    painter_.setClipRect(rect, Qt::IntersectClip);
    painter_.setPen(qtColor(color));
    // Drawing starts from the base line, so the rounded ascent is added to the top. smallText
    // rounds in the same way; otherwise its base line could be off by one.
    shapedText(text, font)
        .draw(painter_, QPointF(rect.x(), rect.y() + std::round(QFontMetricsF(font).ascent())),
              struck);
    painter_.restore();
  }

  // Smaller text stands on the same line as the candidate's.
  void smallText(const std::string& string, const Rect& rect, const QFont& font, RGBColor color) {
    // Works for rectangles that share their top with the candidate's. Ascents of 17.6 and 12.3
    // give 18 - 12 = 6 units down; a font taller than the candidate's is not moved up but stays at
    // the top.
    const double shift = std::max(
        std::round(QFontMetricsF(textFont_).ascent()) - std::round(QFontMetricsF(font).ascent()),
        0.0);
    // Only the top moves. The bottom stays, and with it the limit at which the text is cut.
    text(string, qtRect(rect).adjusted(0, shift, 0, 0), font, color);
  }

  // With high contrast all kinds share one colour, and the strike that paintPreedit adds is then
  // the only mark of a corrected run. The return after the switch serves values outside the
  // enumeration.
  RGBColor runColor(PreeditRunKind kind) const {
    if (theme_.highContrast) return theme_.preeditText;
    switch (kind) {
      case PreeditRunKind::converted:
        return theme_.text;
      case PreeditRunKind::active:
        return theme_.preeditText;
      case PreeditRunKind::separator:
        return theme_.preeditSeparator;
      case PreeditRunKind::auxSuffix:
        return theme_.preeditCursor;
      case PreeditRunKind::auxError:
        return theme_.auxErrorText;
      case PreeditRunKind::corrected:
        return faded(theme_.preeditText);
    }
    return theme_.preeditText;
  }

  void paintPreedit(const PreeditGeometry& preedit) {
    // The preedit line takes font and size from the theme, while the candidates take theirs from
    // the style.
    const QFont& font =
        candidateFont(FontSpec::typographic(theme_.fontName, theme_.preeditFontSize));
    for (const PreeditRun& run : preedit.runs) {
      text(run.text, qtRect(run.rect), font, runColor(run.kind),
           run.kind == PreeditRunKind::corrected);
    }
    if (preedit.iconRect.width > 0 && picture_.pictures) {
      paintPicture(qtRect(preedit.iconRect), [](SkinPictures& pictures, const QRect& rect) {
        const QImage icon = pictures.scaled(pictures.icon(), rect.size());
        // A null icon becomes an empty list, for which paintPicture draws nothing. The result is
        // not looked at, as the icon has no fallback.
        return icon.isNull() ? SkinParts() : SkinParts{{icon, icon.rect(), rect}};
      });
    }
    if (preedit.cursorRect.width > 0) {
      // The softer colour needs all three: no high contrast, a cursor in focus and no emphasis.
      // Otherwise the cursor has its full colour.
      const bool idle = !theme_.highContrast && preedit.cursorInFocus && !picture_.cursorEmphasized;
      painter_.fillRect(qtRect(preedit.cursorRect),
                        qtColor(idle ? theme_.preeditCursorIdle() : theme_.preeditCursor));
    }
    const LayoutConfig& config = layout_.config;
    // The divider lies a third of the spacing below the line, rounded down: 2 for a spacing of 8.
    // It stops 2 units inside the margins, so with a width of 200 and a margin of 10 it runs from
    // 12 to 188.
    const double y = preedit.rect.bottom() + std::floor(config.spacing / 3);
    painter_.fillRect(QRectF(config.marginX + 2, y, bounds_.width() - 2 * config.marginX - 4, 1),
                      qtColor(theme_.preeditDivider()));
  }

  void paintRow(const CandidateRow& row) {
    const bool selected = row.index == layout_.highlighted;
    const bool hovered = picture_.hover == CandidateHit{CandidateHit::Kind::candidate, row.index};
    // A recommended row without room for the mark is drawn like an ordinary one, with neither wash
    // nor star.
    const bool marked = row.recommended && row.markRect.width > 0;
    const QPainterPath shape = rounded(qtRect(row.highlightRect), layout_.config.roundCorner);

    // The conditions go from cheap to costly, and the picture is drawn as part of the last one.
    // The result is true only if it really appeared.
    const bool pictured =
        selected && picture_.skin && picture_.skin->highlight &&
        paintPicture(qtRect(row.highlightRect), [&](SkinPictures& pictures, const QRect& rect) {
          return pictures.highlight(*picture_.skin->highlight, rect, pixelScale_);
        });
    const bool flat = selected && !pictured;  // the theme's own selection
    // A marked row gets its selection from the wash instead, so the two never lie on top of each
    // other.
    if (flat && !marked) fill(shape, theme_.hilitedBack);
    // A selected row shows no hover. A marked one shows it only outside the built-in themes, and
    // there the wash is painted over it.
    if (hovered && !selected && !(marked && theme_.builtIn)) fill(shape, theme_.hoverBack());
    // Takes `flat`, not `selected`: over a skin's selection picture the wash keeps its unselected
    // colours.
    if (marked) paintWash(shape, flat);

    RGBColor label = theme_.labelText;
    RGBColor body = theme_.text;
    RGBColor comment = hovered && !theme_.builtIn ? theme_.text : theme_.commentText;
    RGBColor gloss = theme_.commentText;
    if (selected) {
      label = theme_.selectedLabelText.value_or(theme_.hilitedText);
      body = theme_.hilitedText;
      // Falls back in steps: the theme's own annotation colour, then the comment colour of a soft
      // selection, then the colour of the selected text. Comment and gloss always match in a
      // selected row.
      comment = gloss = theme_.selectedAnnotationText.value_or(
          theme_.softSelection() ? theme_.selectedCommentText : theme_.hilitedText);
    } else if (layout_.candidatesGreyed) {
      // Greying changes only the candidate's text, and the selected row is exempt because its
      // branch comes first.
      body = theme_.greyedText.value_or(theme_.commentText);
    }

    if (!row.labelHidden) smallText(row.label, row.labelRect, labelFont_, label);
    text(row.text, qtRect(row.textRect), textFont_, body);
    smallText(row.comment, row.commentRect, commentFont_, comment);
    for (const CandidateRow::GlossLine& line : row.glossLines()) {
      text(line.text, qtRect(line.rect), glossFont_, gloss);
    }
    // After the wash and the texts, so that the star lies on top of both.
    if (marked) paintStar(row.markRect, flat);
  }

  // The recommended candidate, selected or not, stands on a gradient.
  void paintWash(const QPainterPath& shape, bool selected) {
    RGBColor from = selected ? selectedBlue : recommendBlue;
    RGBColor to = selected ? selectedPurple : recommendPurple;
    double alpha = 1;
    // A theme's own recommendation wins over glass, and glass over the defaults. When selected,
    // the first and the last keep an alpha of 1; glass sets one for both states but leaves the
    // colours as they are.
    if (const auto& own = theme_.recommendation) {
      from = selected ? own->selectedFrom : own->from;
      to = selected ? own->selectedTo : own->to;
      if (!selected) alpha = own->washOpacity;
    } else if (theme_.glass) {
      alpha = PanelGlass::washAlpha(theme_.appearance(), selected);
    } else if (!selected) {
      alpha = theme_.background.isDark() ? 0.26 : 0.13;
    }
    const uint8_t byte = PanelGlass::byte(alpha);
    // withAlpha replaces the alpha of the two colours, so any transparency that a theme gave them
    // does not count here.
    fill(shape, diagonal(shape.boundingRect(), qtColor(from.withAlpha(byte)),
                         qtColor(to.withAlpha(byte))));
  }

  void paintStar(const Rect& mark, bool selected) {
    const SparkleStar star = sparkleStar(mark, picture_.sparkleTime);
    // Below half a unit there would be nothing to see, so the star is left out.
    if (star.radius < 0.5) return;
    const QPainterPath path = starPath(star);
    if (const auto& own = theme_.recommendation) {
      fill(path,
           diagonal(path.boundingRect(), qtColor(selected ? own->selectedStarFrom : own->starFrom),
                    qtColor(selected ? own->selectedStarTo : own->starTo)));
    } else if (selected && !(theme_.glass && theme_.appearance() == PanelAppearance::light)) {
      fill(path, RGBColor{255, 255, 255, PanelGlass::byte(0.96)});
    } else {
      fill(path, recommendPurple);
    }
  }

  void paintPageButton(CandidatePageDirection direction) {
    const bool previous = direction == CandidatePageDirection::previous;
    const QRectF rect = qtRect(previous ? layout_.previousButtonRect : layout_.nextButtonRect);
    // Pages count from 1: on page 1 of 3 only the next button is enabled, on page 3 only the
    // previous one. A disabled button ignores hovering and keeps the preedit colour.
    const bool enabled =
        previous ? layout_.pageCurrent >= 2 : layout_.pageCurrent < layout_.pageTotal;
    const bool hovered = picture_.hover.kind == (previous ? CandidateHit::Kind::previousPage
                                                          : CandidateHit::Kind::nextPage);
    RGBColor color = theme_.preeditText;
    if (enabled && hovered) {
      const double corner = layout_.config.roundCorner;
      // One less than the corner of a row but at least 1: 6 gives 5, while 2 and 0 both give 1.
      fill(rounded(rect, corner > 2 ? corner - 1 : 1), theme_.hilitedBack);
      color = theme_.hilitedText;
    } else if (enabled) {
      color = previous ? theme_.prevPage : theme_.nextPage;
    }
    painter_.setFont(buttonFont_);
    painter_.setPen(qtColor(color));
    painter_.drawText(rect, Qt::AlignCenter, previous ? QStringLiteral("<") : QStringLiteral(">"));
  }

  void paintScrollbar() {
    const Rect& track = layout_.scrollbarTrackRect;
    if (track.width <= 0 || track.height <= 0) return;
    // Half the width makes the ends round; the thumb uses the same radius.
    const double radius = track.width / 2;
    // About a tenth of full strength, against 102 of 255, or 40 percent, for the thumb. With high
    // contrast the track is left out and the thumb is opaque.
    if (!theme_.highContrast) fill(rounded(qtRect(track), radius), theme_.text.withAlpha(26));
    if (layout_.scrollbarThumbRect.height > 0) {
      fill(rounded(qtRect(layout_.scrollbarThumbRect), radius),
           theme_.text.withAlpha(theme_.highContrast ? 255 : 102));
    }
  }

  void paintExpandButton() {
    if (layout_.expandButtonRect.width <= 0) return;
    const QRectF rect = qtRect(layout_.expandButtonRect);
    if (picture_.hover.kind == CandidateHit::Kind::expandButton) {
      fill(rounded(rect, 4), theme_.hoverBack());
    }
    // Points down to open, up to close.
    const double bend = layout_.expandButtonOpen ? -1.7 : 1.7;
    const std::array<QPointF, 3> chevron{rect.center() + QPointF(-3.4, -bend),
                                         rect.center() + QPointF(0, bend),
                                         rect.center() + QPointF(3.4, -bend)};
    painter_.setPen(
        QPen(qtColor(theme_.nextPage), 1.7, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    painter_.drawPolyline(chevron.data(), chevron.size());
  }

  void paintBorder() {
    const double width = layout_.config.borderWidth;
    if (width <= 0) return;
    // The pen straddles its path, so the path is moved inwards by half the width. A border of 2
    // then runs 1 unit from the edge and covers 0 to 2, all inside the window.
    const double half = width / 2;
    // In a skinned theme the outer side of the line keeps the window's radius: 10 with a border of
    // 2 gives a path of 9. A border wider than twice the radius ends in square corners, not a
    // negative radius.
    const double radius =
        theme_.skinned ? std::max(picture_.cornerRadius - half, 0.0) : picture_.cornerRadius;
    painter_.setPen(QPen(qtColor(theme_.border), width));
    painter_.setBrush(Qt::NoBrush);
    painter_.drawRoundedRect(bounds_.adjusted(half, half, -half, -half), radius, radius);
  }

  // Members are initialised in this order, whatever the constructor's list says: painter_ before
  // pixelScale_, picture_ before what is taken from it, and style_ and theme_ before the fonts.
  QPainter& painter_;
  // Needs a painter that has begun, since an inactive one has no device.
  const double pixelScale_ = painter_.device()->devicePixelRatioF();
  const PanelPicture& picture_;
  const CandidateWindowLayout& layout_;
  const Theme& theme_;
  const CandidateStyle& style_;
  const QRectF bounds_;
  const QFont& textFont_;
  const QFont& labelFont_;
  const QFont& commentFont_;
  const QFont& glossFont_;
  const QFont& buttonFont_;
};

}  // namespace

void paintPanel(QPainter& painter, const PanelPicture& picture) {
  PanelPainter(painter, picture).paint();
}

}  // namespace kolva
