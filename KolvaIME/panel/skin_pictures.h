#pragma once

// The pictures of one skin: decoded once, drawn at any size. Main thread only.

#include <QImage>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "KolvaIME/panel/skin_parts.h"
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
  const QImage& icon() const { return icon_; }

  // Runs `body`, guarded the first time for each part and scale.
  void firstDraw(Part part, double scale, const std::function<void()>& body);

  // Sizes and radius in device pixels, `scale` in device pixels a point. Nothing when
  // there is no such picture.
  SkinParts box(const SkinBackgroundPicture& background, const QRect& rect, double scale,
                RGBColor fill, int radius);
  SkinParts highlight(const SkinHighlightPicture& highlight, const QRect& rect, double scale);
  QImage scaled(const QImage& image, QSize size);

  // What a layer shows, from `origin` on, which is in the window's local space.
  SkinParts layer(SkinLayer layer, const SkinLook& look, const SkinSurroundings& around,
                  QPoint origin, double scale, int cornerRadius);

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
  // Which way a picture stays the same where it is stretched, so that a small one can be
  // repeated: the window changes its size with nearly every key.
  struct Stretching {
    SkinSlice slice;
    bool across = false;
    bool down = false;
    bool outline = false;  // both ways, but of the outline alone
  };
  struct Shadow {
    SkinShadowSpec spec;
    double scale = 0;
    int radius = 0;
    QSize box;
    RepeatablePicture picture;
  };

  void guarded(const std::function<void()>& body);
  void decodeAll();
  const Stretching& stretching(std::optional<Stretching>& known, const QImage& picture,
                               const SkinSlice& slice);
  SkinParts stretched(Composed wanted, const QImage& picture, const Stretching& stretching,
                      const QRect& rect);
  QImage compose(const Composed& wanted, const QImage& picture);
  const RepeatablePicture& shadow(const SkinLook& look, QSize box, double scale, int radius);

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
  std::vector<Shadow> shadows_;
  std::optional<Stretching> boxStretching_;
  std::optional<Stretching> highlightStretching_;
};

}  // namespace kolva
