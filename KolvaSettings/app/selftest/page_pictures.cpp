/*
 * Takes pictures of the window's detail pane and judges whether each shows a page of its own.
 * draw() looks at the window again and again until look() finds a picture that is neither blank
 * nor known, and then enters it in the shared `seen`. detailPane() finds the part of the pane that
 * the sidebar leaves free, and checkNotBlank() counts colours.
 */
#include "KolvaSettings/app/selftest/page_pictures.h"

#include <QtWidgets/QAbstractItemView>
#include <algorithm>
#include <chrono>
#include <cstring>
#include <unordered_map>

#include "KolvaSettings/app/selftest/selftest.h"
#include "KolvaSettings/logic/navigation/router.h"

namespace kolva::settings::SelfTest {
namespace {

constexpr double betweenPictures = 0.03;  // seconds
constexpr std::chrono::seconds longestWait(3);
constexpr int leastSide = 100;
constexpr size_t leastColours = 8;

// A copy of the pixels, so the key outlives the picture.
QByteArray bytes(const QImage& picture) {
  return {reinterpret_cast<const char*>(picture.constBits()), picture.sizeInBytes()};
}

Drawing look(QWidget* window, const Pictures& seen) {
  using enum Drawing::Problem;
  const auto detail = detailPane(window);
  if (!detail) return {noPane, "", {}};
  // One format for each picture, so that equal pixels give equal bytes and can be found in `seen`.
  const QImage picture =
      detail->pane->grab(detail->shown).toImage().convertToFormat(QImage::Format_RGB32);
  if (picture.isNull()) return {noBitmap, "", {}};
  if (const Failure blankness = checkNotBlank(picture)) return {blank, *blankness, picture};
  const auto same = seen.find(bytes(picture));
  if (same != seen.end()) return {repeated, same->second, picture};
  return {none, "", picture};
}

}  // namespace

std::optional<DetailPane> detailPane(QWidget* root) {
  const auto* sidebar = root->findChild<QWidget*>("sidebar");
  auto* pane = root->findChild<QWidget*>("detail");
  if (!pane || !sidebar || !sidebar->findChild<QAbstractItemView*>()) return {};
  QRect shown = pane->rect();
  const QPoint corner = pane->mapFromGlobal(sidebar->mapToGlobal(QPoint(0, 0)));
  // The sidebar may lie over the left edge of the pane. With a pane 900 wide and a sidebar 200
  // wide at its corner, `covered` runs from 0 to 199, and `shown` starts at 200 and is 700 wide. A
  // gap of one pixel at the edge still counts as covered.
  const QRect covered = QRect(corner, sidebar->size()) & shown;
  if (!covered.isEmpty() && covered.left() <= shown.left() + 1) {
    shown.setLeft(covered.right() + 1);
  }
  if (shown.width() < leastSide || shown.height() < leastSide) return {};
  return DetailPane{pane, shown};
}

Failure checkNotBlank(const QImage& picture) {
  if (picture.isNull() || picture.pixelFormat().redSize() != 8 || picture.depth() < 24) {
    return "no 8-bit pixel data";
  }
  const QImage pixels = picture.convertToFormat(QImage::Format_RGB32);
  std::unordered_map<QRgb, size_t> colours;
  for (int y = 0; y < pixels.height(); ++y) {
    const auto* line = reinterpret_cast<const QRgb*>(pixels.constScanLine(y));
    for (int x = 0; x < pixels.width(); ++x) ++colours[line[x]];
  }
  if (colours.size() < leastColours) {
    return "blank (" + std::to_string(colours.size()) + " colours)";
  }
  // The most frequent colour counts as the background. At least 1% of the pixels must differ from
  // it: of 1000 pixels, 10 are enough and 9 are not.
  size_t background = 0;
  for (const auto& [colour, count] : colours) background = std::max(background, count);
  const size_t total = static_cast<size_t>(pixels.width()) * pixels.height();
  const size_t others = total - background;
  if (others * 100 >= total) return {};
  return "blank (" + std::to_string(others) + " of " + std::to_string(total) +
         " pixels differ from the background)";
}

Task<Drawing> draw(QWidget* window, std::shared_ptr<Pictures> seen, std::string name) {
  const auto deadline = std::chrono::steady_clock::now() + longestWait;
  for (;;) {
    // Pausing first gives the event loop time to lay out and paint a page that was only just
    // selected.
    auto turn = pause(betweenPictures);
    co_await turn;
    Drawing drawing = look(window, *seen);
    if (drawing) seen->emplace(bytes(drawing.picture), name);
    // A blank or repeated picture may just be early, for instance when the page before is still on
    // screen, so it is tried again until the deadline. A missing pane ends the wait at once. The
    // last drawing is returned with its problem, and a failed one is not entered in `seen`.
    if (drawing || drawing.problem == Drawing::Problem::noPane ||
        std::chrono::steady_clock::now() >= deadline) {
      co_return drawing;
    }
  }
}

void keep(const QImage& picture, const std::vector<std::string>& arguments,
          const std::string& name) {
  const auto folder = optionValue(arguments, "--png-dir");
  if (folder) picture.save(QString::fromStdString(*folder + "/" + name + ".png"));
}

}  // namespace kolva::settings::SelfTest
