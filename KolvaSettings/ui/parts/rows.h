#pragma once

// What pages are made of: cards, each a list of rows.
//
// Rows are built once and hold no state. Each has functions for its text, value, enabled
// and shown, and `refresh` asks them all again. Main thread only.

#include <QtWidgets/QFrame>
#include <QtWidgets/QLabel>
#include <cstdint>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "KolvaSettings/logic/settings/binding.h"

class QBoxLayout;

namespace kolva::settings {

// Asked at each refresh, so that it follows the language.
using Text = std::function<std::string()>;

// Text from outside stays as it is: no markup, no shortcut marks.
QLabel* plainLabel(QWidget* parent);

enum class NoteKind { hint, warning, error };

class Row : public QWidget {
  Q_OBJECT

 public:
  // `control` stands at the right edge; it may be null.
  Row(Text title, Text hint, QWidget* control, QWidget* parent);

  Row& enabled(std::function<bool()> enabled);
  Row& shown(std::function<bool()> shown);
  // By which the search finds the row.
  Row& anchor(const char* name);
  // What the hint is; its colour tells.
  Row& kind(NoteKind kind);
  // The user can copy what the row says.
  Row& selectable();
  // Runs at the end of each refresh: for what a control shows.
  Row& then(std::function<void()> update);

  void refresh();
  bool isWanted() const { return !shown_ || shown_(); }
  QWidget* control() const { return control_; }

  // Shows that the search led here.
  void setLit(bool lit);

 protected:
  void paintEvent(QPaintEvent*) override;

 private:
  const Text title_;
  const Text hint_;
  QLabel* titleLabel_ = nullptr;
  QLabel* hintLabel_ = nullptr;
  QWidget* const control_;
  std::function<bool()> enabled_;
  std::function<bool()> shown_;
  std::vector<std::function<void()>> updates_;
  NoteKind kind_ = NoteKind::hint;
  double light_ = 0;
};

struct Choice {
  std::string value;
  std::string title;  // empty: a line between choices
  bool canChoose = true;
};

class Card : public QWidget {
  Q_OBJECT

 public:
  explicit Card(Text header = {}, QWidget* parent = nullptr);

  Row& toggle(Text title, Text hint, Binding<bool> binding);
  Row& choice(Text title, Text hint, std::function<std::vector<Choice>()> choices,
              Binding<std::string> binding);
  Row& number(Text title, Text hint, int lower, int upper, Binding<int64_t> binding);
  // Taken with Return, or when the field is left.
  Row& text(Text title, Text hint, Binding<std::string> binding);
  Row& button(Text title, Text hint, Text label, std::function<void()> press);
  Row& link(Text title, std::string address);
  Row& note(Text text, NoteKind kind = NoteKind::hint);
  // From 0 to 1; below 0: nobody knows.
  Row& progress(Text title, std::function<double()> done);
  Row& widget(Text title, Text hint, QWidget* control);

  void refresh();
  const std::vector<Row*>& rows() const { return rows_; }

 private:
  Row& add(Row* row);

  const Text header_;
  QLabel* headerLabel_ = nullptr;
  QFrame* const frame_;
  QBoxLayout* const layout_;
  std::vector<Row*> rows_;
  std::vector<QWidget*> lines_;  // above each row but the first
};

}  // namespace kolva::settings
