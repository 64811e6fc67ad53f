#pragma once

// The list of skins: each with the candidate window in its colours, its name and what it
// is used for. Holds no state but the rows that it was given. Main thread only.

#include <QtWidgets/QListWidget>
#include <functional>
#include <string>
#include <vector>

#include "KolvaSettings/logic/skins/skin_entry.h"

namespace kolva::settings {

class SkinListView : public QListWidget {
  Q_OBJECT

 public:
  // `select` hears of a click or an arrow key, `use` of a double click or Return.
  SkinListView(std::function<void(const std::string& id)> select,
               std::function<void(const std::string& id)> use, QWidget* parent = nullptr);

  void show(std::vector<SkinRow> rows, const std::string& chosen);
  const std::vector<SkinRow>& rows() const { return rows_; }
  QSize sizeHint() const override;

 private:
  std::vector<SkinRow> rows_;
};

}  // namespace kolva::settings
