#include "KolvaIME/panel/skin_pictures.h"

#include <QPainter>
#include <QPainterPath>
#include <algorithm>
#include <cmath>

#include "KolvaIME/panel/panel_painter.h"
#include "KolvaIME/panel/skin_image_decoder.h"

namespace kolva {
namespace {

constexpr int largestSide = 16384;  // of a picture that is made here
constexpr int64_t largestArea = int64_t{1} << 26;
constexpr size_t mostComposed = 16;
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
  std::rotate(entries.begin(), found, found + 1);
  return true;
}

QRectF qtRect(const Rect& r) { return {r.x, r.y, r.width, r.height}; }

void drawPieces(QPainter& painter, const std::vector<SkinSlicePiece>& pieces, const QImage& image) {
  for (const auto& [source, target] : pieces) {
    // Less than half the size: single pixels would be left out.
    if (target.width * 2 < source.width || target.height * 2 < source.height) {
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

// Whether the outline stays the same where the picture is stretched.
bool repeatsBetweenCorners(const QImage& image, const SkinSlice& slice) {
  const auto solid = [&](int x, int y) { return std::min(qAlpha(image.pixel(x, y)), 128); };
  const int right = image.width() - slice.right;
  const int bottom = image.height() - slice.bottom;
  if (slice.left >= right || slice.top >= bottom) return true;  // one pixel is stretched
  for (int y = 0; y < image.height(); y++) {
    for (int x = 0; x < image.width(); x++) {
      const bool across = x > slice.left && x < right;
      const bool down = y > slice.top && y < bottom;
      if ((across && solid(x, y) != solid(slice.left, y)) ||
          (down && solid(x, y) != solid(x, slice.top))) {
        return false;
      }
    }
  }
  return true;
}

}  // namespace

SkinPictures::Key::Key(const SkinLook& look) : signature(look.imageSignature) {
  if (look.background) background = look.background->image;
  if (look.highlight) highlight = look.highlight->image;
  if (look.preeditIcon) icon = look.preeditIcon->image;
  for (const SkinDecorationSpec& spec : look.decorations) decorations.push_back(spec.image);
}

SkinPictures::SkinPictures(const SkinLook& look, SkinCrashGuard guard)
    : key_(look), guard_(std::move(guard)), decorations_(key_.decorations.size()) {
  const bool hasPictures = key_.background || key_.highlight || key_.icon || !decorations_.empty();
  if (hasPictures && !look.imagesDisabled) guarded([this] { decodeAll(); });
  if (!background_.isNull()) {
    shapeRepeats_ = repeatsBetweenCorners(background_, look.background->slice);
  }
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

void SkinPictures::decodeAll() {
  std::map<SkinImageRef, QImage> known;  // null: cannot be used
  int files = 0;
  int64_t bytes = 0;
  const auto picture = [&](const SkinImageRef& ref) {
    const auto [entry, isNew] = known.try_emplace(ref);
    const int64_t size = int64_t{ref.width} * ref.height * 4;
    if (!isNew || files >= SkinImageRef::maximumFiles ||
        bytes + size > SkinImageRef::maximumDecodedBytes) {
      return entry->second;
    }
    entry->second = decodeSkinImage(ref);
    if (!entry->second.isNull()) {
      files++;
      bytes += size;
    }
    return entry->second;
  };
  if (key_.background) background_ = picture(*key_.background);
  if (key_.highlight) highlight_ = picture(*key_.highlight);
  if (key_.icon) icon_ = picture(*key_.icon);
  std::ranges::transform(key_.decorations, decorations_.begin(), picture);
}

void SkinPictures::firstDraw(Part part, double scale, const std::function<void()>& body) {
  const std::pair drawing(part, std::lround(scale * 1000));
  if (drawn_.contains(drawing)) return body();
  guarded(body);
  drawn_.insert(drawing);
}

QImage SkinPictures::boxPicture(const SkinBackgroundPicture& background, QSize size, double scale,
                                RGBColor fill, int radius) {
  return compose({.kind = 0,
                  .size = size,
                  .factor = scale / background.image.scale,
                  .slice = background.slice,
                  .opacity = background.opacity,
                  .fill = fill,
                  .radius = radius},
                 background_);
}

QImage SkinPictures::highlightPicture(const SkinHighlightPicture& highlight, QSize size,
                                      double scale) {
  return compose(
      {.kind = 1, .size = size, .factor = scale / highlight.image.scale, .slice = highlight.slice},
      highlight_);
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
  if (composed_.size() > mostComposed) composed_.pop_back();
  return image;
}

QImage SkinPictures::scaled(const QImage& image, QSize size) {
  if (image.isNull() || size.isEmpty() || size.width() > largestSide ||
      size.height() > largestSide || int64_t{size.width()} * size.height() > largestArea) {
    return {};
  }
  const qint64 source = image.cacheKey();
  if (bringToFront(scaled_, [&](const auto& entry) {
        return entry.first == source && entry.second.size() == size;
      })) {
    return scaled_.front().second;
  }
  scaled_.emplace(scaled_.begin(), source,
                  image.scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
  qint64 total = 0;
  for (const auto& [key, entry] : scaled_) total += entry.sizeInBytes();
  while (scaled_.size() > 1 && (scaled_.size() > mostScaled || total > mostScaledBytes)) {
    total -= scaled_.back().second.sizeInBytes();
    scaled_.pop_back();
  }
  return scaled_.front().second;
}

// Computed for a small box whose middle is repeated: the window changes its size with
// nearly every key.
const SkinPictures::Shadow& SkinPictures::shadow(const SkinLook& look, QSize box, double scale,
                                                 int radius) {
  const bool hasShape = look.background && !background_.isNull();
  double corner = radius;
  if (hasShape) {
    const SkinSlice& s = look.background->slice;
    const double factor = scale / look.background->image.scale;
    corner = std::max(corner, factor * std::max({s.top, s.right, s.bottom, s.left}));
  }
  const int inset = skinShadowCorner(*look.shadow, corner, scale);
  if (!hasShape || shapeRepeats_) box = box.boundedTo({2 * inset + 1, 2 * inset + 1});
  if (shadow_ && shadow_->spec == *look.shadow && shadow_->scale == scale &&
      shadow_->radius == radius && shadow_->box == box) {
    return *shadow_;
  }

  std::optional<SkinShape> shape;
  if (hasShape) {
    shape = shapeOf(boxPicture(*look.background, box, scale, {0, 0, 0}, radius));
  }
  const Rect rect{0, 0, double(box.width()), double(box.height())};
  const Rect reach = skinShadowRect(*look.shadow, rect, scale);
  const std::vector<uint8_t> pixels =
      skinShadowPixels(*look.shadow, reach, rect, radius, scale, shape ? &*shape : nullptr);
  const QImage picture(pixels.data(), static_cast<int>(reach.width), static_cast<int>(reach.height),
                       QImage::Format_RGBA8888_Premultiplied);
  const auto within = [&](double outside) { return static_cast<int>(outside) + inset; };
  shadow_ = {.spec = *look.shadow,
             .scale = scale,
             .radius = radius,
             .box = box,
             .picture = picture.convertToFormat(QImage::Format_ARGB32_Premultiplied),
             .slice = {within(-reach.top()), within(reach.right() - rect.right()),
                       within(reach.bottom() - rect.bottom()), within(-reach.left())}};
  return *shadow_;
}

QImage SkinPictures::layer(SkinLayer layer, const SkinLook& look, const SkinSurroundings& around,
                           const Rect& bounds, double scale, int cornerRadius, QImage earlier) {
  const QSize size = qtRect(bounds).toRect().size();
  QImage image = std::move(earlier);
  if (image.format() == QImage::Format_ARGB32_Premultiplied && image.width() >= size.width() &&
      image.height() >= size.height()) {
    image.setDevicePixelRatio(1);
    image.fill(Qt::transparent);
  } else {
    image = emptyImage(size);
  }
  if (image.isNull()) return {};
  QPainter painter(&image);
  painter.translate(-bounds.x, -bounds.y);
  for (const SkinDecorationPlacement& placement : around.placements) {
    const SkinDecorationSpec& spec = look.decorations[placement.index];
    if (!placement.shown() || spec.layer != layer) continue;
    const QRect rect = qtRect(placement.rect).toRect();
    painter.setOpacity(spec.opacity);
    painter.drawImage(rect.topLeft(), scaled(decorations_[placement.index], rect.size()));
  }
  painter.setOpacity(1);
  if (layer == SkinLayer::back && look.hasShadow()) {
    const QSize box = qtRect(around.box).toRect().size();
    const Shadow& small = shadow(look, box, scale, cornerRadius);
    const Rect reach = skinShadowRect(*look.shadow, around.box, scale);
    SkinSlice slice = small.slice;
    if (small.box.width() == box.width()) slice.left = slice.right = 0;
    if (small.box.height() == box.height()) slice.top = slice.bottom = 0;
    painter.translate(reach.x, reach.y);
    for (const SkinSlicePiece& piece :
         skinNineSlice(small.picture.width(), small.picture.height(), slice, 1,
                       static_cast<int>(reach.width), static_cast<int>(reach.height))) {
      painter.drawImage(qtRect(piece.target), small.picture, qtRect(piece.source));
    }
  }
  return image;
}

}  // namespace kolva
