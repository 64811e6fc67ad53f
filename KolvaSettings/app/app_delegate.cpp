/*
 * Puts off the program's end while the model still saves, and uses a counter to drop replies to
 * questions that are out of date.
 */
#include "KolvaSettings/app/app_delegate.h"

namespace kolva::settings {

AppDelegate::Termination AppDelegate::shouldTerminate() {
  const int question = ++questions_;
  const bool isSaving = context_.parts().model->finishBeforeQuit([this, question](bool saveFailed) {
    // If asked twice, the reply to question 1 finds questions_ at 2 and tells nobody.
    if (question == questions_ && replyToTerminate) replyToTerminate(saveFailed);
  });
  return isSaving ? Termination::later : Termination::now;
}

}  // namespace kolva::settings
