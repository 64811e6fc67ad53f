#pragma once

#include <QImage>

namespace kolva {

struct SkinImageRef;

// The picture as it is shown, in sRGB with premultiplied alpha. Null when the file is
// not what the reference promises.
QImage decodeSkinImage(const SkinImageRef& ref);

// As the EXIF orientation says.
QImage orientedImage(const QImage& stored, int orientation);

}  // namespace kolva
