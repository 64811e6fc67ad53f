/*
 * Decodes a skin's pictures once and turns them into lists of parts for the candidate window and
 * its overlays. A box or highlight is composed from nine slices, a shadow is computed from the
 * box's outline, and decorations are scaled; the results go into lists ordered by last use. Where
 * a picture does not change along its middle, a small version is made and its middle repeated, so
 * that a new window size can reuse it. Decoding and the first draw for a part and scale run inside
 * the crash guard.
 */
#include "KolvaIME/panel/skin_pictures.h"

#include <QPainter>
#include <QPainterPath>
#include <algorithm>
#include <cmath>
#include <future>

#include "KolvaIME/panel/panel_painter.h"
#include "KolvaIME/panel/skin_image_decoder.h"

namespace kolva {
namespace {

constexpr int largestSide = 16384;  // of a picture that is made here
constexpr int64_t largestArea = int64_t{1} << 26;
constexpr size_t mostComposed = 16;
constexpr qint64 mostComposedBytes = 16 << 20;
constexpr size_t mostShadows = 8;
constexpr int repeated = 16;  // pixels of what lies between the corners
constexpr size_t mostScaled = 24;
constexpr qint64 mostScaledBytes = 96 << 20;

QImage emptyImage(QSize size) {
  if (size.width() < 1 || size.height() < 1 || size.width() > largestSide ||
      size.height() > largestSide || int64_t{size.width()} * size.height() > largestArea) {
    return {};
  }
  QImage image(size, QImage::Format_ARGB32_Premultiplied);
  image.fill(Qt::transparent);
  return image;
}

// Moves the entry that `matches` to the front and answers whether there is one.
template <class Entries, class Matches>
bool bringToFront(Entries& entries, const Matches& matches) {
  const auto found = std::ranges::find_if(entries, matches);
  if (found == entries.end()) return false;
  // The entries before it move back by one and keep their order, so the least recently used stays
  // last, where limitBytes drops it.
  std::rotate(entries.begin(), found, found + 1);
  return true;
}

QRectF qtRect(const Rect& r) { return {r.x, r.y, r.width, r.height}; }

void drawPieces(QPainter& painter, const std::vector<SkinSlicePiece>& pieces, const QImage& image) {
  for (const auto& [source, target] : pieces) {
    // Less than half the size: single pixels would be left out.
    if (target.width * 2 < source.width || target.height * 2 < source.height) {
      // Copied out first, so that smoothing does not mix in pixels of the neighbouring slices. By
      // its width, a source of 40 comes here for a target of 16, but not for one of 20.
      const QImage small = image.copy(qtRect(source).toRect())
                               .scaled(qtRect(target).toRect().size(), Qt::IgnoreAspectRatio,
                                       Qt::SmoothTransformation);
      painter.drawImage(qtRect(target).topLeft(), small);
    } else {
      painter.drawImage(qtRect(target), image, qtRect(source));
    }
  }
}

SkinShape shapeOf(const QImage& image) {
  SkinShape shape{image.width(), image.height(), {}};
  shape.alpha.reserve(static_cast<size_t>(image.width()) * image.height());
  for (int y = 0; y < image.height(); y++) {
    const auto* row = reinterpret_cast<const QRgb*>(image.constScanLine(y));
    for (int x = 0; x < image.width(); x++) {
      shape.alpha.push_back(static_cast<uint8_t>(qAlpha(row[x])));
    }
  }
  return shape;
}

// Which way `same` holds for all pixels that are stretched, against the first of them.
template <class Same>
std::pair<bool, bool> staysTheSame(const QImage& image, const SkinSlice& slice, const Same& same) {
  // The row at slice.top and the column at slice.left serve as samples. With 20 left and 30 right
  // in a width of 100, columns 21 to 69 are held against column 20, in the rows of the corners
  // too.
  const int right = image.width() - slice.right;
  const int bottom = image.height() - slice.bottom;
  bool across = true;
  bool down = true;
  for (int y = 0; y < image.height() && (across || down); y++) {
    const auto* row = reinterpret_cast<const QRgb*>(image.constScanLine(y));
    const auto* top =
        reinterpret_cast<const QRgb*>(image.constScanLine(std::min(slice.top, image.height() - 1)));
    for (int x = 0; x < image.width(); x++) {
      if (x > slice.left && x < right) across = across && same(row[x], row[slice.left]);
      if (y > slice.top && y < bottom) down = down && same(row[x], top[x]);
    }
  }
  return {across, down};
}

// Only the newest of them are kept.
template <class Entries>
void limitBytes(Entries& entries, size_t most, qint64 mostBytes) {
  qint64 total = 0;
  for (const auto& [key, image] : entries) total += image.sizeInBytes();
  // The newest stays even if it is over the limit alone, since scaled() returns the front entry
  // right afterwards.
  while (entries.size() > 1 && (entries.size() > most || total > mostBytes)) {
    total -= entries.back().second.sizeInBytes();
    entries.pop_back();
  }
}

}  // namespace

SkinPictures::Key::Key(const SkinLook& look) : signature(look.imageSignature) {
  if (look.background) background = look.background->image;
  if (look.highlight) highlight = look.highlight->image;
  if (look.preeditIcon) icon = look.preeditIcon->image;
  for (const SkinDecorationSpec& spec : look.decorations) decorations.push_back(spec.image);
}

// With pictures disabled the images stay null, and box, highlight and layer leave them out; a
// shadow can still be made, from the plain box.
SkinPictures::SkinPictures(const SkinLook& look, SkinCrashGuard guard)
    : key_(look), guard_(std::move(guard)), decorations_(key_.decorations.size()) {
  const bool hasPictures = key_.background || key_.highlight || key_.icon || !decorations_.empty();
  if (hasPictures && !look.imagesDisabled) guarded([this] { decodeAll(); });
}

// The end is told on every way out, else the next start would leave the pictures out.
void SkinPictures::guarded(const std::function<void()>& body) {
  if (key_.signature.empty()) return body();
  struct Use {
    const SkinCrashGuard& guard;
    const std::string& signature;
    Use(const SkinCrashGuard& g, const std::string& s) : guard(g), signature(s) {
      if (guard.begin) guard.begin(signature);
    }
    ~Use() {
      if (guard.end) guard.end(signature);
    }
  };
  const Use use(guard_, key_.signature);
  body();
}

// Works in two passes over the same order: threads get as much as fits the limits on files and
// bytes, then the results are taken one by one and the limits counted again, with the pictures
// that could really be decoded.
void SkinPictures::decodeAll() {
  std::vector<const SkinImageRef*> wanted;
  for (const auto* part : {&key_.background, &key_.highlight, &key_.icon}) {
    if (*part) wanted.push_back(&**part);
  }
  for (const SkinImageRef& ref : key_.decorations) wanted.push_back(&ref);
  const auto sizeOf = [](const SkinImageRef& ref) { return int64_t{ref.width} * ref.height * 4; };

  // All that fit if none of them fails, side by side.
  std::map<SkinImageRef, std::future<QImage>> ahead;
  int64_t planned = 0;
  for (const SkinImageRef* ref : wanted) {
    if (ahead.contains(*ref) || ahead.size() >= SkinImageRef::maximumFiles ||
        planned + sizeOf(*ref) > SkinImageRef::maximumDecodedBytes) {
      continue;
    }
    planned += sizeOf(*ref);
    // The pointer leads into key_, which lives as long as this object. Futures of std::async wait
    // in their destructor, so no thread outlasts this function.
    ahead.emplace(*ref, std::async(std::launch::async, [ref] { return decodeSkinImage(*ref); }));
  }

  std::map<SkinImageRef, QImage> known;  // null: cannot be used
  int files = 0;
  int64_t bytes = 0;
  const auto picture = [&](const SkinImageRef& ref) {
    const auto [entry, isNew] = known.try_emplace(ref);
    // A reference used twice is decoded and counted once. One that failed or was over the limits
    // is remembered as null and not tried again.
    if (!isNew || files >= SkinImageRef::maximumFiles ||
        bytes + sizeOf(ref) > SkinImageRef::maximumDecodedBytes) {
      return entry->second;
    }
    const auto decoded = ahead.find(ref);
    // A picture may be missing from `ahead` because the plan counted others that then failed;
    // their room is free again, so it is decoded here.
    entry->second = decoded == ahead.end() ? decodeSkinImage(ref) : decoded->second.get();
    if (!entry->second.isNull()) {
      files++;
      bytes += sizeOf(ref);
    }
    return entry->second;
  };
  if (key_.background) background_ = picture(*key_.background);
  if (key_.highlight) highlight_ = picture(*key_.highlight);
  if (key_.icon) icon_ = picture(*key_.icon);
  std::ranges::transform(key_.decorations, decorations_.begin(), picture);
}

// Scales count as equal when they round to the same thousandth. The pair is noted after the body,
// so a body that throws is guarded again next time.
void SkinPictures::firstDraw(Part part, double scale, const std::function<void()>& body) {
  const std::pair drawing(part, std::lround(scale * 1000));
  if (drawn_.contains(drawing)) return body();
  guarded(body);
  drawn_.insert(drawing);
}

const SkinPictures::Stretching& SkinPictures::stretching(std::optional<Stretching>& known,
                                                         const QImage& picture,
                                                         const SkinSlice& slice) {
  // The pixels are scanned again when the slice changes. The picture needs no check, as each of
  // the two stores belongs to one picture that stays as decoded.
  if (known && known->slice == slice) return *known;
  const auto [across, down] = staysTheSame(picture, slice, std::equal_to<QRgb>());
  // Alpha from 128 up counts as one value, so 200 and 255 have the same outline but 100 and 128 do
  // not.
  const auto solid = [](QRgb pixel) { return std::min(qAlpha(pixel), 128); };
  const auto outline =
      staysTheSame(picture, slice, [&](QRgb a, QRgb b) { return solid(a) == solid(b); });
  return known.emplace(slice, across, down, outline.first && outline.second);
}

SkinParts SkinPictures::box(const SkinBackgroundPicture& background, const QRect& rect,
                            double scale, RGBColor fill, int radius) {
  if (background_.isNull()) return {};
  // The key in composed_ does not hold the source picture; `kind` tells the box from the highlight
  // there.
  return stretched({.kind = 0,
                    .size = rect.size(),
                    .factor = scale / background.image.scale,
                    .slice = background.slice,
                    .opacity = background.opacity,
                    .fill = fill,
                    .radius = std::min(radius, std::min(rect.width(), rect.height()) / 2)},
                   background_, stretching(boxStretching_, background_, background.slice), rect);
}

SkinParts SkinPictures::highlight(const SkinHighlightPicture& highlight, const QRect& rect,
                                  double scale) {
  if (highlight_.isNull()) return {};
  return stretched({.kind = 1,
                    .size = rect.size(),
                    .factor = scale / highlight.image.scale,
                    .slice = highlight.slice},
                   highlight_, stretching(highlightStretching_, highlight_, highlight.slice), rect);
}

// Where the middle stays the same, composes a picture with just 16 pixels between the corners.
// With 12 on both sides it is 40 wide; for a rect of 300 the 16 in the middle then cover 276, and
// at 320 the same entry of composed_ serves again.
SkinParts SkinPictures::stretched(Composed wanted, const QImage& picture,
                                  const Stretching& stretching, const QRect& rect) {
  const auto corner = [&](int inset) {
    // At least the radius, so that the rounding stays out of the pixels that are repeated.
    return std::max(static_cast<int>(std::lround(inset * wanted.factor)), wanted.radius);
  };
  RepeatablePicture small;
  const SkinSlice all{corner(wanted.slice.top), corner(wanted.slice.right),
                      corner(wanted.slice.bottom), corner(wanted.slice.left)};
  const int width = all.left + repeated + all.right;
  const int height = all.top + repeated + all.bottom;
  if (stretching.across && width < rect.width()) {
    wanted.size.setWidth(width);
    small.corners.left = all.left;
    small.corners.right = all.right;
  }
  if (stretching.down && height < rect.height()) {
    wanted.size.setHeight(height);
    small.corners.top = all.top;
    small.corners.bottom = all.bottom;
  }
  small.image = compose(wanted, picture);
  SkinParts parts;
  if (!small.image.isNull()) small.addTo(parts, rect);
  return parts;
}

QImage SkinPictures::compose(const Composed& wanted, const QImage& picture) {
  if (picture.isNull()) return {};
  if (bringToFront(composed_, [&](const auto& entry) { return entry.first == wanted; })) {
    return composed_.front().second;
  }
  QImage image = emptyImage(wanted.size);
  if (image.isNull()) return {};
  QPainter painter(&image);
  painter.setRenderHint(QPainter::SmoothPixmapTransform);
  if (wanted.radius > 0) {
    painter.setRenderHint(QPainter::Antialiasing);
    const double radius =
        std::min<double>(wanted.radius, std::min(wanted.size.width(), wanted.size.height()) / 2.0);
    QPainterPath corners;
    corners.addRoundedRect(QRectF(QPointF(), wanted.size), radius, radius);
    painter.setClipPath(corners);
  }
  // A translucent picture lies over the colour, not over the desktop.
  if (wanted.opacity < 1) {
    painter.fillRect(image.rect(), qtColor(wanted.fill));
    painter.setOpacity(wanted.opacity);
  }
  drawPieces(painter,
             skinNineSlice(picture.width(), picture.height(), wanted.slice, wanted.factor,
                           wanted.size.width(), wanted.size.height()),
             picture);
  painter.end();
  composed_.emplace(composed_.begin(), wanted, image);
  limitBytes(composed_, mostComposed, mostComposedBytes);
  return image;
}

QImage SkinPictures::scaled(const QImage& image, QSize size) {
  if (image.isNull() || size.isEmpty() || size.width() > largestSide ||
      size.height() > largestSide || int64_t{size.width()} * size.height() > largestArea) {
    return {};
  }
  const qint64 source = image.cacheKey();
  // A kept image has the same cache key as before, so parts made from it equal the earlier ones
  // and the overlay panel need not redraw.
  if (bringToFront(scaled_, [&](const auto& entry) {
        return entry.first == source && entry.second.size() == size;
      })) {
    return scaled_.front().second;
  }
  scaled_.emplace(scaled_.begin(), source,
                  image.scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
  limitBytes(scaled_, mostScaled, mostScaledBytes);
  return scaled_.front().second;
}

const RepeatablePicture& SkinPictures::shadow(const SkinLook& look, QSize box, double scale,
                                              int radius) {
  const bool hasShape = look.background && !background_.isNull();
  double corner = radius;
  bool repeats = true;
  if (hasShape) {
    const SkinSlice& s = look.background->slice;
    const double factor = scale / look.background->image.scale;
    corner = std::max(corner, factor * std::max({s.top, s.right, s.bottom, s.left}));
    // Colours do not matter to a shadow, so a picture with a gradient can still have a small one
    // if its outline stays the same.
    repeats = stretching(boxStretching_, background_, s).outline;
  }
  const int inset = skinShadowCorner(*look.shadow, corner, scale);
  // The box shrinks to what the corners need: with an inset of 30 it becomes 76 wide, and boxes of
  // 300 and 400 share an entry.
  const int smallest = 2 * inset + repeated;
  const bool across = repeats && box.width() > smallest;
  const bool down = repeats && box.height() > smallest;
  if (across) box.setWidth(smallest);
  if (down) box.setHeight(smallest);
  if (bringToFront(shadows_, [&](const Shadow& known) {
        return known.spec == *look.shadow && known.scale == scale && known.radius == radius &&
               known.box == box;
      })) {
    return shadows_.front().picture;
  }

  std::optional<SkinShape> shape;
  if (hasShape) {
    // Opacity is left at 1, so no colour is filled in and the alpha is the picture's own, clipped
    // to the radius.
    shape = shapeOf(compose({.size = box,
                             .factor = scale / look.background->image.scale,
                             .slice = look.background->slice,
                             .radius = radius},
                            background_));
  }
  const Rect rect{0, 0, double(box.width()), double(box.height())};
  const Rect reach = skinShadowRect(*look.shadow, rect, scale);
  const std::vector<uint8_t> pixels =
      skinShadowPixels(*look.shadow, reach, rect, radius, scale, shape ? &*shape : nullptr);
  // Borrows the memory of `pixels`; the conversion below makes the copy that is kept.
  const QImage picture(pixels.data(), static_cast<int>(reach.width), static_cast<int>(reach.height),
                       QImage::Format_RGBA8888_Premultiplied);
  // The repeated stretch starts past the shadow's overhang and the inset: 20 outside and an inset
  // of 30 make a corner of 50, and 116 pixels of shadow around a box of 76 leave 16 between the
  // corners.
  const auto within = [&](double outside) { return static_cast<int>(outside) + inset; };
  SkinSlice corners;
  if (across) {
    corners.left = within(-reach.left());
    corners.right = within(reach.right() - rect.right());
  }
  if (down) {
    corners.top = within(-reach.top());
    corners.bottom = within(reach.bottom() - rect.bottom());
  }
  shadows_.insert(shadows_.begin(),
                  {*look.shadow,
                   scale,
                   radius,
                   box,
                   {picture.convertToFormat(QImage::Format_ARGB32_Premultiplied), corners}});
  if (shadows_.size() > mostShadows) shadows_.pop_back();
  return shadows_.front().picture;
}

SkinParts SkinPictures::layer(SkinLayer layer, const SkinLook& look, const SkinSurroundings& around,
                              QPoint origin, double scale, int cornerRadius) {
  SkinParts parts;
  for (const SkinDecorationPlacement& placement : around.placements) {
    const SkinDecorationSpec& spec = look.decorations[placement.index];
    if (!placement.shown() || spec.layer != layer || spec.opacity <= 0) continue;
    const QRect rect = qtRect(placement.rect).toRect();
    // placement.index counts in the look's decorations, so the look must match key_.
    const QImage image = scaled(decorations_[placement.index], rect.size());
    if (image.isNull()) continue;
    // From the window's local space to the panel's: with an origin at -40, a decoration at 10 lies
    // at 50.
    parts.push_back({image, image.rect(), rect.translated(-origin), spec.opacity});
  }
  if (layer == SkinLayer::back && look.hasShadow()) {
    // Added last, so the shadow is painted over the decorations of the back layer. The reach is
    // that of the full box; addTo repeats the small picture across it.
    const QSize box = qtRect(around.box).toRect().size();
    const Rect reach = skinShadowRect(*look.shadow, around.box, scale);
    shadow(look, box, scale, cornerRadius).addTo(parts, qtRect(reach).toRect().translated(-origin));
  }
  return parts;
}

}  // namespace kolva
