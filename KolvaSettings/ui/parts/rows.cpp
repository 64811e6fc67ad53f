/*
 * Lays out settings as rows in cards and fills them from functions instead of stored values. The
 * methods that add a row with a value build its control, pass what the user does to the binding,
 * and register an update that reads the binding back. Card::refresh decides which rows are shown
 * and refreshes those; each sets its texts, colours and enabled state, then runs its updates.
 * These updates block signals or rely on signals that only user input causes, so a refresh doesn't
 * write to the bindings.
 */
#include "KolvaSettings/ui/parts/rows.h"

#include <QtCore/QSignalBlocker>
#include <QtCore/QVariantAnimation>
#include <QtGui/QClipboard>
#include <QtGui/QGuiApplication>
#include <QtGui/QPainter>
#include <QtGui/QStandardItemModel>
#include <QtWidgets/QHBoxLayout>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QProgressBar>
#include <QtWidgets/QVBoxLayout>

#include "KolvaSettings/ui/parts/controls.h"
#include "KolvaSettings/ui/parts/look.h"
#include "desktop/open.h"

namespace kolva::settings {
namespace {

constexpr int leastRowHeight = 44;
constexpr int fadeMilliseconds = 400;

void setLabel(QLabel* label, const Text& text) {
  // A missing function counts as empty text, and an empty label is hidden so that it takes no room
  // in the row.
  const QString now = text ? QString::fromStdString(text()) : QString();
  if (label->text() != now) label->setText(now);
  label->setVisible(!now.isEmpty());
}

void setColor(QLabel* label, const QColor& color) {
  QPalette palette = label->palette();
  if (palette.color(QPalette::WindowText) == color) return;
  // Without a colour group this sets the colour for active, inactive and disabled alike, so a
  // disabled label doesn't fall back to another one.
  palette.setColor(QPalette::WindowText, color);
  label->setPalette(palette);
}

}  // namespace

QLabel* plainLabel(QWidget* parent) {
  auto* label = new QLabel(parent);
  label->setTextFormat(Qt::PlainText);
  label->setWordWrap(true);
  return label;
}

Row::Row(Text title, Text hint, QWidget* control, QWidget* parent)
    : QWidget(parent), title_(std::move(title)), hint_(std::move(hint)), control_(control) {
  auto* across = new QHBoxLayout(this);
  across->setContentsMargins(16, 8, 16, 8);
  across->setSpacing(16);
  auto* texts = new QVBoxLayout;
  texts->setSpacing(3);
  titleLabel_ = plainLabel(this);
  hintLabel_ = plainLabel(this);
  hintLabel_->setFont(look::hintFont());
  // The stretches above and below keep the texts in the middle when the control is higher than
  // they are.
  texts->addStretch();
  texts->addWidget(titleLabel_);
  texts->addWidget(hintLabel_);
  texts->addStretch();
  // A list, for one, takes the whole width.
  const bool isWide = control_ && !title_ && !hint_ &&
                      control_->sizePolicy().horizontalPolicy() == QSizePolicy::Expanding;
  // The flag serves as the stretch factor. A wide control gets 1 and the empty texts 0, and
  // without an alignment it fills its cell. Otherwise the texts take the spare width and the
  // control stays at the edge, centred in height.
  across->addLayout(texts, isWide ? 0 : 1);
  if (control_) across->addWidget(control_, isWide, isWide ? Qt::Alignment() : Qt::AlignVCenter);
  setMinimumHeight(leastRowHeight);
}

Row& Row::enabled(std::function<bool()> enabled) {
  enabled_ = std::move(enabled);
  return *this;
}

Row& Row::shown(std::function<bool()> shown) {
  shown_ = std::move(shown);
  return *this;
}

Row& Row::anchor(const char* name) {
  setObjectName(name);
  return *this;
}

Row& Row::kind(NoteKind kind) {
  kind_ = kind;
  return *this;
}

Row& Row::selectable() {
  for (QLabel* label : {titleLabel_, hintLabel_}) {
    label->setTextInteractionFlags(Qt::TextSelectableByMouse);
  }
  return *this;
}

Row& Row::then(std::function<void()> update) {
  updates_.push_back(std::move(update));
  return *this;
}

void Row::refresh() {
  const bool enabled = !enabled_ || enabled_();
  setLabel(titleLabel_, title_);
  setLabel(hintLabel_, hint_);
  // Only the title turns pale in a disabled row; the hint keeps the colour of its kind, so a
  // warning stays visible.
  setColor(titleLabel_, enabled ? look::colors().text : look::colors().second);
  const look::Colors& colors = look::colors();
  setColor(hintLabel_, kind_ == NoteKind::hint      ? colors.second
                       : kind_ == NoteKind::warning ? colors.warning
                                                    : colors.error);
  if (control_) {
    control_->setEnabled(enabled);
    control_->setAccessibleName(titleLabel_->text());
    control_->setAccessibleDescription(hintLabel_->text());
  }
  // Last, and in the order they were added, so that an update can replace what was set above:
  // Card::button puts its label in place of the accessible name.
  for (const auto& update : updates_) update();
}

void Row::setLit(bool lit) {
  const double target = lit ? 1 : 0;
  if (light_ == target) return;
  auto* fade = new QVariantAnimation(this);
  // Starts from the present light rather than from 0 or 1, so the colour doesn't jump. Each call
  // makes an animation of its own, which deletes itself at the end.
  fade->setStartValue(light_);
  fade->setEndValue(target);
  fade->setDuration(fadeMilliseconds);
  fade->setEasingCurve(QEasingCurve::OutCubic);
  connect(fade, &QVariantAnimation::valueChanged, this, [this](const QVariant& value) {
    light_ = value.toDouble();
    update();
  });
  fade->start(QAbstractAnimation::DeleteWhenStopped);
}

void Row::paintEvent(QPaintEvent*) {
  if (light_ <= 0) return;
  QPainter painter(this);
  painter.setRenderHint(QPainter::Antialiasing);
  QColor color = look::colors().accent;
  // At full light the accent has an opacity of 0.2, halfway through 0.1. Child widgets paint after
  // their parent, so the glow lies beneath the texts and the control.
  color.setAlphaF(0.2 * light_);
  painter.setPen(Qt::NoPen);
  painter.setBrush(color);
  painter.drawRoundedRect(QRectF(rect()).adjusted(6, 2, -6, -2), 6, 6);
}

// Members are initialized in the order of their declaration: frame_ has to stay declared before
// layout_, which is built on it.
Card::Card(Text header, QWidget* parent)
    : QWidget(parent),
      header_(std::move(header)),
      frame_(new QFrame(this)),
      layout_(new QVBoxLayout(frame_)) {
  auto* down = new QVBoxLayout(this);
  down->setContentsMargins(0, 0, 0, 0);
  down->setSpacing(8);
  if (header_) {
    headerLabel_ = plainLabel(this);
    QFont font = look::hintFont();
    font.setWeight(QFont::DemiBold);
    headerLabel_->setFont(font);
    headerLabel_->setContentsMargins(16, 0, 16, 0);
    down->addWidget(headerLabel_);
  }
  frame_->setObjectName("card");
  layout_->setContentsMargins(0, 4, 0, 4);
  layout_->setSpacing(0);
  down->addWidget(frame_);
}

Row& Card::add(Row* row) {
  // lines_[i - 1] belongs above rows_[i], so three rows have two lines. `refresh` relies on this:
  // rows and lines must be added together.
  if (!rows_.empty()) {
    auto* line = new QWidget(frame_);
    auto* inset = new QHBoxLayout(line);
    inset->setContentsMargins(16, 0, 16, 0);
    auto* hairline = new QFrame(line);
    hairline->setObjectName("hairline");
    hairline->setFixedHeight(1);
    inset->addWidget(hairline);
    layout_->addWidget(line);
    lines_.push_back(line);
  }
  layout_->addWidget(row);
  rows_.push_back(row);
  return *row;
}

Row& Card::toggle(Text title, Text hint, Binding<bool> binding) {
  auto* control = new Switch;
  Row& row = add(new Row(std::move(title), std::move(hint), control, frame_));
  connect(control, &QAbstractButton::clicked, &row, [control, binding](bool on) {
    // The switch has already flipped itself when this runs. Reading the binding back returns it to
    // the old state if the new value hasn't been taken.
    binding.set(on);
    control->setChecked(binding.get());  // the change may wait for an answer
  });
  return row.then([control, binding] { control->setChecked(binding.get()); });
}

Row& Card::choice(Text title, Text hint, std::function<std::vector<Choice>()> choices,
                  Binding<std::string> binding) {
  auto* control = new ChoiceBox;
  Row& row = add(new Row(std::move(title), std::move(hint), control, frame_));
  // Changes the entries in place instead of clearing the box. With five entries and three on
  // offer, indexes 4 and 3 go, and the others get a new title only where it differs.
  const auto update = [control, choices, binding] {
    const QSignalBlocker silent(control);
    const std::vector<Choice> offered = choices();
    while (control->count() > static_cast<int>(offered.size())) {
      control->removeItem(control->count() - 1);
    }
    for (int i = 0; i < static_cast<int>(offered.size()); ++i) {
      const QString text = QString::fromStdString(offered[i].title);
      // After the loop above there are at most as many entries as offers, so the index reaches the
      // count just when an entry is missing.
      if (i == control->count()) control->addItem(text);
      if (control->itemText(i) != text) control->setItemText(i, text);
      control->setItemData(i, QString::fromStdString(offered[i].value));
      if (auto* model = qobject_cast<QStandardItemModel*>(control->model())) {
        model->item(i)->setEnabled(offered[i].canChoose);
        // How Qt knows a line between choices.
        model->item(i)->setData(text.isEmpty() ? "separator" : QVariant(),
                                Qt::AccessibleDescriptionRole);
      }
    }
    // A value that isn't on offer gives -1, and the box shows no choice.
    control->setCurrentIndex(control->findData(QString::fromStdString(binding.get())));
  };
  connect(control, &QComboBox::activated, &row, [control, binding, update](int index) {
    binding.set(control->itemData(index).toString().toStdString());
    // Shows what the binding holds now, which may not be what was picked.
    update();
  });
  return row.then(update);
}

Row& Card::number(Text title, Text hint, int lower, int upper, Binding<int64_t> binding) {
  auto* control = new NumberBox;
  // Before the connection is made: a range that leaves out the present value moves it and emits
  // valueChanged, which would reach the binding.
  control->setRange(lower, upper);
  Row& row = add(new Row(std::move(title), std::move(hint), control, frame_));
  connect(control, &QSpinBox::valueChanged, &row, [binding](int value) { binding.set(value); });
  return row.then([control, binding] {
    // Unblocked, setValue would write to the binding. With a range of 0 to 10 and a stored 12 the
    // box shows 10, and the 12 stays stored until the user changes the number.
    const QSignalBlocker silent(control);
    control->setValue(static_cast<int>(binding.get()));
  });
}

Row& Card::text(Text title, Text hint, Binding<std::string> binding) {
  auto* control = new QLineEdit;
  control->setMinimumWidth(180);
  Row& row = add(new Row(std::move(title), std::move(hint), control, frame_));
  const auto update = [control, binding] {
    const QString now = QString::fromStdString(binding.get());
    // setText moves the caret and clears the mark for modified text, so equal text is left alone.
    if (control->text() != now) control->setText(now);
  };
  connect(control, &QLineEdit::editingFinished, &row, [control, binding, update] {
    binding.set(control->text().toStdString());
    update();
  });
  // What somebody is typing stays.
  return row.then([control, update] {
    // A field that has the focus but hasn't been edited still follows the binding.
    if (!control->hasFocus() || !control->isModified()) update();
  });
}

Row& Card::button(Text title, Text hint, Text label, std::function<void()> press) {
  auto* control = new QPushButton;
  // In a dialog, Return pressed in another field could otherwise press this button.
  control->setAutoDefault(false);
  Row& row = add(new Row(std::move(title), std::move(hint), control, frame_));
  connect(control, &QPushButton::clicked, &row, [press = std::move(press)] { press(); });
  return row.then([control, label = std::move(label)] {
    setButtonText(control, QString::fromStdString(label()));
    control->setAccessibleName(control->text());
  });
}

Row& Card::link(Text title, std::string address) {
  return button(
      std::move(title), {}, [] { return std::string("↗"); },
      [address] { desktop::openWithDesktop(address); });
}

Row& Card::note(Text text, NoteKind kind) {
  // The text goes in as the hint, since the kind colours the hint and not the title.
  return add(new Row({}, std::move(text), nullptr, frame_)).kind(kind);
}

Row& Card::progress(Text title, std::function<double()> done) {
  auto* control = new QProgressBar;
  control->setFixedWidth(200);
  control->setTextVisible(false);
  return add(new Row(std::move(title), {}, control, frame_)).then([control, done] {
    const double now = done();
    // A range from 0 to 0 makes the bar show that it is busy, without an amount. Otherwise 0.25
    // becomes 250 of 1000.
    control->setRange(0, now < 0 ? 0 : 1000);
    control->setValue(qRound(now * 1000));
  });
}

Row& Card::widget(Text title, Text hint, QWidget* control) {
  return add(new Row(std::move(title), std::move(hint), control, frame_));
}

void Card::refresh() {
  if (headerLabel_) {
    setLabel(headerLabel_, header_);
    setColor(headerLabel_, look::colors().second);
  }
  // Each row that appears would lay out all of them anew.
  layout_->setEnabled(false);
  bool first = true;
  for (size_t i = 0; i < rows_.size(); ++i) {
    const bool wanted = rows_[i]->isWanted();
    // Rows that aren't wanted are hidden without being asked for texts or values, so those
    // functions may rely on what the `shown` function tests. Wanted ones are filled before they
    // appear.
    if (wanted) rows_[i]->refresh();
    rows_[i]->setVisible(wanted);
    // The first row that is shown has no line above it. With row 0 hidden, row 1 appears without a
    // line and row 2 with one.
    if (i > 0) lines_[i - 1]->setVisible(wanted && !first);
    if (wanted) first = false;
  }
  layout_->setEnabled(true);
  // A control that shows more or less than before has told its row alone, until the next
  // turn of the event loop. Whoever asks for the height of the card must hear it now.
  for (Row* row : rows_) row->layout()->activate();
  // From the inside out: the rows have settled, now the frame and then the card, as each needs the
  // heights of what it holds.
  layout_->activate();
  layout()->activate();
  // Without a wanted row the whole card goes, header included.
  setVisible(!first);
}

}  // namespace kolva::settings
