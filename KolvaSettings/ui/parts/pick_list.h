#pragma once

// A list to choose from: each line with a name, tags and a detail, maybe behind a picture.
// Holds no state but the rows that it was given. Main thread only.

#include <QtWidgets/QListWidget>
#include <functional>
#include <string>
#include <vector>

#include "KolvaSettings/logic/texts/pick_row.h"

namespace kolva::settings {

class PickList : public QListWidget {
  Q_OBJECT

 public:
  // `select` hears of a click or an arrow key, `use` of a double click or Return.
  explicit PickList(std::function<void(const std::string& id)> select,
                    std::function<void(const std::string& id)> use = {}, QWidget* parent = nullptr);

  void show(std::vector<PickRow> rows, const std::string& chosen);
  QSize sizeHint() const override;

 protected:
  virtual QSize pictureSize() const { return {0, 0}; }
  virtual void paintPicture(QPainter* /*painter*/, const QRect& /*area*/, int /*row*/) const {}

 private:
  class Delegate;

  std::vector<PickRow> rows_;
};

}  // namespace kolva::settings
