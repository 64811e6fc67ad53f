#pragma once

// The search field and the list of what it found. Main thread only.

#include <QtWidgets/QLineEdit>
#include <functional>
#include <memory>
#include <string>

#include "KolvaSettings/logic/search/search_controller.h"

class QListWidget;

namespace kolva::settings {

class SearchField : public QLineEdit {
  Q_OBJECT

 public:
  SearchField(std::shared_ptr<SearchController> search, std::function<void(int)> choose,
              QWidget* parent);
  void refresh(const std::string& placeholder);

 protected:
  void keyPressEvent(QKeyEvent* event) override;

 private:
  const std::shared_ptr<SearchController> search_;
  const std::function<void(int)> choose_;
  int focused_ = 0;  // the last request that was followed
};

class SearchResults : public QWidget {
  Q_OBJECT

 public:
  SearchResults(std::shared_ptr<SearchController> search, std::function<void(int)> choose,
                QWidget* parent);
  void refresh(const std::string& nothingFound);

 private:
  const std::shared_ptr<SearchController> search_;
  QListWidget* list_;
};

}  // namespace kolva::settings
