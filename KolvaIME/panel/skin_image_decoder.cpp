/*
 * Turns the bytes of a skin's picture into pixels ready to draw: read whole, held against the size
 * the reference names, brought to one format and turned last. A failed read or size check gives a
 * null image.
 */
#include "KolvaIME/panel/skin_image_decoder.h"

#include <QBuffer>
#include <QColorSpace>
#include <QImageReader>
#include <QTransform>

#include "KolvaIME/skins/skin_look.h"
#include "platform/folder_walk.h"

namespace kolva {

QImage orientedImage(const QImage& stored, int orientation) {
  const auto quarterTurns = [](const QImage& image, int count) {
    return image.transformed(QTransform().rotate(90 * count));
  };
  switch (orientation) {
    case 2:
      return stored.mirrored(true, false);
    case 3:
      return stored.mirrored(true, true);
    case 4:
      return stored.mirrored(false, true);
    case 5:
      return quarterTurns(stored.mirrored(false, true), 1);
    case 6:
      return quarterTurns(stored, 1);
    case 7:
      return quarterTurns(stored.mirrored(true, false), 1);
    case 8:
      return quarterTurns(stored, 3);
    default:
      return stored;
  }
}

QImage decodeSkinImage(const SkinImageRef& ref) {
  std::string bytes;
  if (!platform::read_regular_file(ref.file, SkinImageRef::maximumFileBytes, &bytes)) return {};
  // Shares the memory of `bytes`, which must outlive the buffer and the reader.
  QByteArray data = QByteArray::fromRawData(bytes.data(), static_cast<qsizetype>(bytes.size()));
  QBuffer buffer(&data);
  QImageReader reader(&buffer, ref.jpeg ? "jpeg" : "png");
  reader.setAutoDetectImageFormat(false);
  reader.setAutoTransform(false);

  QSize stored(ref.width, ref.height);
  // The reference gives the sides as shown: 300 by 200 with orientation 6 lies in the file as 200
  // by 300.
  if (ref.orientation >= 5 && ref.orientation <= 8) stored.transpose();
  constexpr int largest = SkinImageRef::maximumSide;
  // The size comes from the file's header, so a picture of another size is refused before its
  // pixels are decoded.
  if (stored.width() > largest || stored.height() > largest || reader.size() != stored) return {};
  QImage image = reader.read();
  if (image.size() != stored) return {};
  if (image.colorSpace().isValid()) image.convertToColorSpace(QColorSpace::SRgb);
  image.convertTo(QImage::Format_ARGB32_Premultiplied);
  return orientedImage(image, ref.orientation);
}

}  // namespace kolva
