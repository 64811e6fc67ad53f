/*
 * Paints the pieces that SkinPictures returns onto a clear image and judges the result by its
 * pixels. The framed background is compared with its source picture at chosen points, and the
 * shadow as a whole with one computed at full size. Each test asks one SkinPictures for three
 * sizes in turn, so nothing it might keep from one size may spoil the next.
 */
#include "KolvaIME/panel/skin_pictures.h"

#include <gtest/gtest.h>

#include <QPainter>
#include <cstdlib>

#include "KolvaIME/panel/test_application.h"
#include "platform/test_folder.h"

namespace kolva {
namespace {

QImage painted(const SkinParts& parts, QSize size) {
  QImage image(size, QImage::Format_ARGB32_Premultiplied);
  // A new QImage holds undefined pixels; without the fill, the check for an alpha of 255 would
  // prove nothing.
  image.fill(Qt::transparent);
  QPainter painter(&image);
  paintSkinParts(painter, parts);
  return image;
}

// A frame whose pixels differ in all corners and along no edge, and one that differs
// everywhere: the first is repeated, the second stretched.
TEST(SkinPictures, CoverABoxOfAnySize) {
  testApplication();
  const platform::TestFolder folder;
  for (const bool plain : {true, false}) {
    QImage frame(30, 30, QImage::Format_ARGB32);
    for (int y = 0; y < 30; y++) {
      for (int x = 0; x < 30; x++) {
        // In the plain frame 10 to 19 all give 10, so the middle has the single value 80 and can
        // be repeated. Otherwise the value climbs by 8 for each pixel, up to 8 * 29 = 232.
        const auto step = [&](int at) { return plain && at > 10 && at < 20 ? 10 : at; };
        frame.setPixelColor(x, y, QColor(8 * step(x), 8 * step(y), 99));
      }
    }
    SkinLook look;
    look.background = {{.file = folder / (plain ? "a.png" : "b.png"), .width = 30, .height = 30},
                       {10, 10, 10, 10},
                       1};
    ASSERT_TRUE(frame.save(QString::fromStdString(look.background->image.file)));
    SkinPictures pictures(look);
    for (const QSize size : {QSize(200, 150), QSize(200, 25), QSize(22, 150)}) {
      const QImage box = painted(pictures.box(*look.background, QRect({}, size), 1, {}, 0), size);
      // Stretching may round by 1.
      const auto isLike = [&](int x, int y, int ofX, int ofY) {
        const QColor found = box.pixelColor(x, y);
        const QColor wanted = frame.pixelColor(ofX, ofY);
        return found.alpha() == 255 && std::abs(found.red() - wanted.red()) <= 1 &&
               std::abs(found.green() - wanted.green()) <= 1;
      };
      const int right = size.width() - 1;
      const int bottom = size.height() - 1;
      EXPECT_TRUE(isLike(0, 0, 0, 0));
      EXPECT_TRUE(isLike(right, 0, 29, 0));
      // Distances from the far edge are kept: 3 and 4 pixels inside the box is 29 - 3 = 26 and 29
      // - 4 = 25 in the frame.
      EXPECT_TRUE(isLike(right - 3, bottom - 4, 26, 25));
      // A stretched middle has no single source pixel to compare with.
      if (!plain) continue;
      EXPECT_TRUE(isLike(right / 2, bottom / 2, 15, 15));
      EXPECT_TRUE(isLike(right - 3, bottom / 2, 26, 15));
    }
  }
}

// The window may have any size; its shadow is computed for a small one.
TEST(SkinPictures, RepeatTheShadowOfASmallBox) {
  testApplication();
  SkinLook look;
  look.shadow = {{20, 30, 40, 128}, 8, 3, 5};
  SkinPictures pictures(look);
  for (const QSize size : {QSize(300, 200), QSize(300, 30), QSize(30, 200)}) {
    const Rect box{0, 0, double(size.width()), double(size.height())};
    const Rect reach = skinShadowRect(*look.shadow, box, 1);
    const QPoint origin(static_cast<int>(reach.x), static_cast<int>(reach.y));
    const QSize whole(static_cast<int>(reach.width), static_cast<int>(reach.height));
    // Pieces are placed from the corner of the shadow's reach, not of the box, so that the shadow
    // fills the image from (0, 0).
    const QImage shadow =
        painted(pictures.layer(SkinLayer::back, look, {.box = box}, origin, 1, 10), whole);
    const std::vector<uint8_t> exact = skinShadowPixels(*look.shadow, reach, box, 10, 1, nullptr);
    // QImage only borrows the bytes of exact. The formats must agree, since images of different
    // formats do not compare equal.
    EXPECT_EQ(shadow, QImage(exact.data(), whole.width(), whole.height(),
                             QImage::Format_RGBA8888_Premultiplied)
                          .convertToFormat(QImage::Format_ARGB32_Premultiplied));
  }
}

}  // namespace
}  // namespace kolva
