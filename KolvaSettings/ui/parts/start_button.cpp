/*
 * Builds one row from callbacks that ask the starter afresh on each call, so its message and
 * button follow the starter's state; they share ownership of what they read.
 */
#include "KolvaSettings/ui/parts/start_button.h"

namespace kolva::settings {

Row& addStartRow(Card& card, const std::shared_ptr<InputMethodStarter>& starter,
                 const std::shared_ptr<Localizer>& text) {
  const Text message = [starter, text]() -> std::string {
    const auto message = starter->message();
    return message ? text->format(message->key, message->args) : "";
  };
  return card
      .button(
          {}, message, [text] { return text->tr("mac.not_running.start"); },
          [starter] { starter->start(); })
      .enabled([starter] { return starter->canStart(); });
}

}  // namespace kolva::settings
