#pragma once

// The list of schemes in their manager: name, where it comes from, and whether it can be
// used. Holds no state but the rows that it was given. Main thread only.

#include <QtWidgets/QListWidget>
#include <functional>
#include <string>
#include <vector>

#include "KolvaSettings/logic/schemes/scheme_entry.h"

namespace kolva::settings {

class SchemeListView : public QListWidget {
  Q_OBJECT

 public:
  // `select` hears of a click or an arrow key.
  explicit SchemeListView(std::function<void(const std::string& ref)> select,
                          QWidget* parent = nullptr);

  // `inUse` is the word for the scheme that is in use.
  void show(std::vector<SchemeRow> rows, const std::string& chosen, const std::string& inUse);
  const std::vector<SchemeRow>& rows() const { return rows_; }
  const std::string& inUse() const { return inUse_; }

 private:
  std::vector<SchemeRow> rows_;
  std::string inUse_;
};

}  // namespace kolva::settings
