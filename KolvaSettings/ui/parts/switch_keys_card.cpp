/*
 * Adds a row to a card for each switch key of a page, with notes that show only while they have
 * text. One editor and one recorder serve all rows, which reach them through copies of `Shared`. A
 * click on a key starts the recorder for that slot, the recorder hands the choice to the editor,
 * and the page follows both, so that either one's change reaches the rows and notes. Clearing a
 * key, choosing its side and restoring the defaults stop a running recording first.
 */
#include "KolvaSettings/ui/parts/switch_keys_card.h"

#include <QtCore/QSignalBlocker>
#include <QtWidgets/QHBoxLayout>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QToolButton>
#include <QtWidgets/QVBoxLayout>

#include "KolvaSettings/logic/keys/switch_key_text.h"
#include "KolvaSettings/logic/search/settings_search.h"
#include "KolvaSettings/ui/parts/controls.h"
#include "KolvaSettings/ui/parts/key_recorder.h"
#include "KolvaSettings/ui/parts/look.h"
#include "KolvaSettings/ui/parts/prompt.h"

namespace kolva::settings {
namespace {

constexpr int leastKeyWidth = 190;
// The order is that of the items in the side box: its handler turns an item's index straight into
// an entry here.
constexpr std::array sides = {TapSide::either, TapSide::left, TapSide::right};

// What the rows of one card share.
struct Shared {
  // Copies of this live in the callbacks of the rows. The editor is shared by them, but the
  // recorder is a plain pointer that is good only as long as the page, its parent.
  SwitchKeysParts parts;
  std::shared_ptr<SwitchKeysEditor> editor;
  KeyRecorder* recorder;  // of the page

  const UIStrings& strings() const { return parts.text->strings(); }
  // The returned text holds only a view of `key`, so the characters must outlive it, as those of a
  // string literal do.
  Text say(std::string_view key) const {
    return [text = parts.text, key] { return text->tr(key); };
  }
  bool isRecording(SwitchSlot slot) const { return recorder->slot() == slot; }
  void choose(SwitchSlot slot, const KeyChoice& choice) const {
    // Stopped first, because a recording that went on could replace this choice with the next keys
    // pressed.
    recorder->stop();
    editor->choose(slot, choice);
  }
};

// The key, its side when it is tapped, and a button that clears it.
class KeyControl : public QWidget {
 public:
  KeyControl(Shared shared, SwitchSlot slot, QWidget* accessory)
      : shared_(std::move(shared)),
        slot_(slot),
        key_(new QPushButton(this)),
        clear_(new QPushButton(this)),
        side_(new ChoiceBox(this)) {
    auto* down = new QVBoxLayout(this);
    down->setContentsMargins(0, 0, 0, 0);
    down->setSpacing(8);
    auto* across = new QHBoxLayout;
    across->setSpacing(8);
    down->addLayout(across);
    across->addWidget(key_);
    across->addWidget(clear_);
    down->addWidget(side_, 0, Qt::AlignRight);
    if (accessory) down->addWidget(accessory, 0, Qt::AlignRight);
    key_->setMinimumWidth(leastKeyWidth);
    key_->setObjectName("key");
    clear_->setObjectName("clear");
    // The items get their words in refresh(), since these depend on the language and on the key's
    // family. The side is stored as data, by which refresh() finds the item to select.
    for (const TapSide side : sides) side_->addItem("", static_cast<int>(side));
    connect(key_, &QPushButton::clicked, this, [this] { record(); });
    connect(clear_, &QPushButton::clicked, this, [this] { shared_.choose(slot_, NoKey()); });
    // `activated` comes only from the user, not from the index that refresh() sets. The choice is
    // read anew and only its side replaced: index 2 on a tapped key gives the same family with
    // `TapSide::right`. A choice that is no tap is left alone.
    connect(side_, &QComboBox::activated, this, [this](int index) {
      const KeyChoice now = shared_.editor->keys().choice(slot_);
      if (const auto* tap = std::get_if<KeyTap>(&now)) {
        shared_.choose(slot_, KeyTap{tap->family, sides.at(index)});
      }
    });
  }

  void refresh() {
    const UIStrings& strings = shared_.strings();
    const KeyChoice choice = shared_.editor->keys().choice(slot_);
    const bool isRecording = shared_.isRecording(slot_);
    const bool isNone = std::holds_alternative<NoKey>(choice);
    const std::string text =
        isRecording ? strings("keys.press") : SwitchKeyText::name(choice, strings);
    setButtonText(key_, QString::fromStdString(text));
    const look::Colors& colors = look::colors();
    // The first match wins: a rejected key while recording, then recording as such, then an empty
    // slot, then a key that is set. A rejection therefore colours only the slot that is being
    // recorded.
    const QColor color = isRecording && shared_.recorder->rejection() ? colors.error
                         : isRecording                                ? colors.accent
                         : isNone                                     ? colors.second
                                                                      : colors.text;
    const QString style = QString("color: %1;").arg(color.name());
    // Setting a style sheet makes Qt style the widget again even if the text is the same, and
    // refreshes are frequent.
    if (key_->styleSheet() != style) key_->setStyleSheet(style);
    key_->setAccessibleName(QString::fromStdString(strings(labelKey(slot_)) + " " + text));

    setButtonText(clear_, QString::fromStdString(strings("mac.keys.clear")));
    clear_->setEnabled(!isNone);
    const auto* tap = std::get_if<KeyTap>(&choice);
    side_->setVisible(tap != nullptr);
    // Only a tapped key has a side. For a shortcut or an empty slot the box is hidden, and `tap`
    // is null from here on.
    if (!tap) return;
    side_->setAccessibleName(key_->accessibleName());
    // Texts and index now come from the editor, so the box must not announce them as changes.
    const QSignalBlocker silent(side_);
    for (int i = 0; i < side_->count(); ++i) {
      side_->setItemText(
          i, QString::fromStdString(SwitchKeyText::side(sides.at(i), tap->family, strings)));
    }
    side_->setCurrentIndex(side_->findData(static_cast<int>(tap->side)));
  }

 private:
  void record() {
    // Otherwise problem() would go on showing the last refusal for this slot while the new
    // recording runs.
    shared_.editor->dismissRefusal();
    key_->setFocus();  // it takes no input method, which would get the keys otherwise
    // The callback holds the editor and not `this`, so it doesn't depend on this control.
    shared_.recorder->start(slot_,
                            [editor = shared_.editor](SwitchSlot slot, const KeyChoice& choice) {
                              editor->choose(slot, choice);
                            });
  }

  const Shared shared_;
  const SwitchSlot slot_;
  QPushButton* key_;
  QPushButton* clear_;
  ChoiceBox* side_;
};

// Why the slot didn't get its key.
std::string problem(const Shared& shared, SwitchSlot slot) {
  // A key that the recorder rejected comes before one that the editor refused, as it belongs to
  // the recording under way. The editor keeps one refusal at a time, so its slot is compared; an
  // empty result hides the note.
  if (shared.isRecording(slot) && shared.recorder->rejection()) {
    return shared.strings()(KeyRecording::textKey(*shared.recorder->rejection()));
  }
  const auto& refused = shared.editor->refused();
  if (!refused || refused->slot != slot) return "";
  return SwitchKeyText::refusal(refused->reason, slot, shared.strings());
}

// Only a shortcut with modifiers or the like, held as `KeyboardShortcut`, is checked against the
// system's; a tap or an empty slot gives no advice.
std::string advice(const Shared& shared, SwitchSlot slot) {
  const KeyChoice choice = shared.editor->keys().choice(slot);
  const auto* shortcut = std::get_if<mivora::KeyboardShortcut>(&choice);
  const auto key = shortcut ? systemShortcutAdvice(*shortcut) : std::nullopt;
  return key ? shared.strings()(*key) : "";
}

void addNote(Card& card, const Text& text, NoteKind kind) {
  // The text is asked a second time to decide on visibility, so it should be cheap and free of
  // side effects.
  card.note(text, kind).shown([text] { return !text().empty(); });
}

void addSlot(const Shared& shared, Card& card, SwitchSlot slot, QWidget* accessory) {
  auto* control = new KeyControl(shared, slot, accessory);
  const char* hint = hintKey(slot);
  card.widget(shared.say(labelKey(slot)), hint ? shared.say(hint) : Text(), control)
      .anchor(searchAnchor(slot).data())
      .then([control] { control->refresh(); });
  addNote(
      card, [shared, slot] { return problem(shared, slot); }, NoteKind::error);
  // The advice gives way to an error, so a slot never shows both at once.
  addNote(
      card, [shared, slot] { return problem(shared, slot).empty() ? advice(shared, slot) : ""; },
      NoteKind::warning);
  // The last note depends on the voice key's mode as well as on the key, and is read from both
  // each time.
  if (slot != SwitchSlot::voice) return;
  addNote(
      card,
      [shared] {
        const auto key = SwitchKeyText::holdNote(shared.parts.model->string(VoiceKeys::keyMode),
                                                 shared.editor->keys().choice(SwitchSlot::voice));
        return key ? shared.strings()(*key) : "";
      },
      NoteKind::warning);
}

}  // namespace

void addSwitchKeys(const SwitchKeysParts& parts, Page& page, Card& card, SettingsPage on,
                   QWidget* voiceMode) {
  auto* recorder = new KeyRecorder;
  // The page deletes the recorder, which must live as long as the callbacks below that use it.
  recorder->setParent(&page);
  const Shared shared{parts, std::make_shared<SwitchKeysEditor>(parts.model), recorder};
  const bool isKeysPage = on == SettingsPage::keys;
  for (const SwitchSlot slot : slotsOn(on)) {
    addSlot(shared, card, slot, slot == SwitchSlot::voice ? voiceMode : nullptr);
  }
  if (isKeysPage) {
    // This row leads to the voice key on its own page, and shows only while that page is shown.
    card.button({}, shared.say("keys.voice_moved"), shared.say("models.go"),
                [router = parts.router] { router->show(SettingsPage::voice, "voice-key"); })
        .shown([] { return PageRegistry::info(SettingsPage::voice).isShown; });
    card.note(shared.say("keys.capture_hint"));
  }
  card.note(shared.say("mac.keys.not_kept"), NoteKind::warning).shown([shared] {
    return shared.editor->notKept();
  });
  addNote(
      card,
      [shared, on] {
        return SwitchKeyText::clearedNote(shared.editor->cleared(), on, shared.strings());
      },
      NoteKind::warning);

  const auto restore = [shared, on, &page] {
    // Recording and refusal end before the question is asked, whatever the answer. The defaults
    // come back only through its first button; the second has no action.
    shared.recorder->stop();
    shared.editor->dismissRefusal();
    const UIStrings& strings = shared.strings();
    ask(page.window(),
        strings(on == SettingsPage::voice ? "voice.key_restore_confirm" : "keys.restore_confirm"),
        {{strings("keys.restore"), [shared, on] { shared.editor->restoreDefaults(on); }},
         {strings("button.cancel"), {}}});
  };
  Row& row = card.button({}, {}, shared.say("keys.restore"), restore);
  if (isKeysPage) row.anchor("keys-restore");

  // Both are followed because the rows read from both: the choices and refusals from the editor,
  // the recording state and rejection from the recorder.
  page.follow(*shared.editor);
  page.follow(*recorder);
  page.onVisit([shared] { shared.editor->forget(); }, [recorder] { recorder->stop(); });
}

}  // namespace kolva::settings
