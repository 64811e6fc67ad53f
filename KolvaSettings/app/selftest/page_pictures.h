#pragma once

// Pictures of a window's pages, each of which must show something new. Main thread only.

#include <QtCore/QByteArray>
#include <QtGui/QImage>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "KolvaSettings/logic/state/task.h"

class QWidget;

namespace kolva::settings::SelfTest {

// Who drew what, by the bytes of the picture.
using Pictures = std::map<QByteArray, std::string>;

struct Drawing {
  enum class Problem { none, noPane, noBitmap, blank, repeated };
  Problem problem = Problem::none;
  std::string detail;  // of a blank picture, or who drew the same before
  QImage picture;

  explicit operator bool() const { return problem == Problem::none; }
};

// Waits until the window's page is drawn, at most 3 seconds, and adds it under `name`.
Task<Drawing> draw(QWidget* window, std::shared_ptr<Pictures> seen, std::string name);

// Into the folder of "--png-dir", if there is one. A picture that can't be written is
// no failure.
void keep(const QImage& picture, const std::vector<std::string>& arguments,
          const std::string& name);

}  // namespace kolva::settings::SelfTest
