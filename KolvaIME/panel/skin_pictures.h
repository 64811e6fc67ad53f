#pragma once

// The pictures of one skin: decoded once, drawn at any size. Main thread only.

#include <QImage>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "KolvaIME/skins/skin_geometry.h"
#include "KolvaIME/skins/skin_look.h"
#include "KolvaIME/skins/skin_shadow.h"

namespace kolva {

// Called around what a damaged picture might crash: a process that dies in between
// leaves a mark for the next start. Both get the signature of the skin's pictures.
struct SkinCrashGuard {
  std::function<void(const std::string& signature)> begin = {};
  std::function<void(const std::string& signature)> end = {};
};

class SkinPictures {
 public:
  // Two looks with equal keys show the same pictures.
  struct Key {
    std::string signature;
    std::optional<SkinImageRef> background;
    std::optional<SkinImageRef> highlight;
    std::optional<SkinImageRef> icon;
    std::vector<SkinImageRef> decorations;

    explicit Key(const SkinLook& look);
    bool operator==(const Key&) const = default;
  };
  enum class Part { box, overlay };

  explicit SkinPictures(const SkinLook& look, SkinCrashGuard guard = {});

  const Key& key() const { return key_; }
  // Null when they cannot be used.
  const QImage& background() const { return background_; }
  const QImage& highlight() const { return highlight_; }
  const QImage& icon() const { return icon_; }

  // Runs `body`, guarded the first time for each part and scale.
  void firstDraw(Part part, double scale, const std::function<void()>& body);

  // Sizes and radius in device pixels, `scale` in device pixels a point. Null when
  // there is no such picture.
  QImage boxPicture(const SkinBackgroundPicture& background, QSize size, double scale,
                    RGBColor fill, int radius);
  QImage highlightPicture(const SkinHighlightPicture& highlight, QSize size, double scale);
  QImage scaled(const QImage& image, QSize size);

  // What a layer shows within `bounds`, which are in the window's local space. Draws
  // into an earlier answer that is large enough: new memory takes longer than the drawing.
  QImage layer(SkinLayer layer, const SkinLook& look, const SkinSurroundings& around,
               const Rect& bounds, double scale, int cornerRadius, QImage earlier = {});

 private:
  struct Composed {
    int kind = 0;
    QSize size;
    double factor = 0;
    SkinSlice slice;
    double opacity = 1;
    RGBColor fill;
    int radius = 0;

    bool operator==(const Composed&) const = default;
  };
  struct Shadow {
    SkinShadowSpec spec;
    double scale = 0;
    int radius = 0;
    QSize box;  // as large as it need be to be repeated, or the exact one
    QImage picture;
    SkinSlice slice;
  };

  void guarded(const std::function<void()>& body);
  void decodeAll();
  QImage compose(const Composed& wanted, const QImage& picture);
  const Shadow& shadow(const SkinLook& look, QSize box, double scale, int radius);

  const Key key_;
  const SkinCrashGuard guard_;
  QImage background_;
  QImage highlight_;
  QImage icon_;
  std::vector<QImage> decorations_;

  std::set<std::pair<Part, long>> drawn_;
  // The most recently used come first.
  std::vector<std::pair<Composed, QImage>> composed_;
  std::vector<std::pair<qint64, QImage>> scaled_;  // by the source's cache key
  std::optional<Shadow> shadow_;
  bool shapeRepeats_ = true;  // of the window, as the background picture cuts it out
};

}  // namespace kolva
