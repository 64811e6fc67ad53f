#pragma once

// Asks whether a plugin may run, or may hear the user. Everything but the one button is
// a no: Return, Escape, closing the window, a newer question. Main thread only.

#include <QDialog>
#include <QPointer>
#include <functional>
#include <string>

#include "bridge/kvb_plugin_question.h"

namespace kolva {

struct PluginQuestionText {
  std::string title;
  std::string message;
  std::string signature;  // whose program it is; may be empty
  std::string allow;
  std::string refuse;
};

PluginQuestionText pluginQuestionText(const kvb::KVBPluginQuestion& question);

class PluginConfirmation {
 public:
  ~PluginConfirmation() { withdraw(); }

  // Returns at once. `answer` is called once.
  void ask(const PluginQuestionText& text, std::function<void(bool)> answer);
  void withdraw();

  QDialog* windowForTesting() const { return window_; }

 private:
  void finish(bool allowed);

  QPointer<QDialog> window_;
  std::function<void(bool)> answer_;
};

}  // namespace kolva
