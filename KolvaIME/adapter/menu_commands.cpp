#include "KolvaIME/adapter/input_adapter.h"

namespace kolva {

std::optional<ImeStatus> InputAdapter::menuStatus() {
  if (session_) {
    const StatusOutput output = session_->status();
    if (output.status == EngineStatus::ok) setLastImeStatus(output.imeStatus);
  }
  return lastImeStatus_;
}

void InputAdapter::performMenuCommand(MenuCommand command,
                                      const std::shared_ptr<TextClient>& givenClient) {
  if (givenClient) bind(givenClient);
  const bool isApplications = command == MenuCommand::settings || command == MenuCommand::about ||
                              command == MenuCommand::exit;
  if (isApplications) return;

  isWindowHeldBack_ = false;
  const auto client = client_;
  if (ensureSession(client.get())) {
    endVoice(client.get());
    if (client) endIfStale(*client);
    closeNextWords(true);
    carryOut(command, menuStatus().value_or(ImeStatus()), client.get());
  }
  restoreWindow(client.get());
}

void InputAdapter::carryOut(MenuCommand command, const ImeStatus& status, TextClient* client) {
  const auto endComposition = [&] {
    if (client) endCompositionWithCommit(*client, true, false);
  };
  const auto setPinyin = [&](PinyinStyle style) {
    const bool isPinyin = status.inputMode == InputMode::pinyin;
    if (!isPinyin || status.pinyinStyle != style) endComposition();
    if (!isPinyin && !take(session_->switchInputMode(InputMode::pinyin), client)) return;
    take(session_->setPinyinStyle(style), client);
  };
  const auto setChinese = [&](bool chinese) {
    if (status.chineseMode == chinese) return;
    const KeyOutput output = session_->setChineseMode(chinese);
    if (output.status != EngineStatus::ok) return;
    if (client) {
      apply(output, *client, false, false);
    } else {
      setLastImeStatus(output.imeStatus);
    }
  };
  const auto setChinesePunctuation = [&](bool chinese) {
    if (status.chinesePunct != chinese) take(session_->togglePunctuation(), client);
  };
  const auto setFullShape = [&](bool full) {
    if (status.fullShape != full) take(session_->toggleFullShape(), client);
  };

  switch (command) {
    case MenuCommand::pinyin:
      return setPinyin(PinyinStyle::full);
    case MenuCommand::shuangpin:
      return setPinyin(PinyinStyle::shuangpin);
    case MenuCommand::wubi:
      if (status.inputMode == InputMode::wubi) return;
      endComposition();
      take(session_->switchInputMode(InputMode::wubi), client);
      return;
    case MenuCommand::chinese:
      return setChinese(true);
    case MenuCommand::english:
      return setChinese(false);
    case MenuCommand::englishWords:
      endComposition();
      take(session_->setEnglishWords(!status.englishWords), client);
      return;
    case MenuCommand::chinesePunct:
      return setChinesePunctuation(true);
    case MenuCommand::englishPunct:
      return setChinesePunctuation(false);
    case MenuCommand::fullShape:
      return setFullShape(true);
    case MenuCommand::halfShape:
      return setFullShape(false);
    case MenuCommand::settings:
    case MenuCommand::about:
    case MenuCommand::exit:
      return;
  }
}

// Notes the status of a call that succeeded; false for one that did not.
bool InputAdapter::take(const StatusOutput& output, TextClient* client) {
  if (output.status != EngineStatus::ok) return false;
  if (client) {
    noteStatus(output.imeStatus, *client);
  } else {
    setLastImeStatus(output.imeStatus);
  }
  return true;
}

void InputAdapter::withdrawFromSecureField(TextClient& client) {
  dropVoice(client);
  closeNextWords(true);
  abandonComposition(client, true);
  reportPrivateBox();
}

void InputAdapter::toggleChineseFromMenuBar() {
  isWindowHeldBack_ = false;
  const auto client = client_;
  if (client) {
    if (client->isSecureInputActive()) withdrawFromSecureField(*client);
    endIfStale(*client);
  }
  if (auto session = ensureSession(client.get())) {
    closeNextWords(true);
    StatusOutput output = session->toggleChinese();
    if (output.status == EngineStatus::invalidSession && client) {
      session = renewSession(*client);
      if (session) output = session->toggleChinese();
    }
    take(output, client.get());
  }
  restoreWindow(client.get());
}

void InputAdapter::performMenuBarCommand(MenuCommand command) {
  const auto client = client_;
  if (client && client->isSecureInputActive()) withdrawFromSecureField(*client);
  performMenuCommand(command, nullptr);
}

}  // namespace kolva
