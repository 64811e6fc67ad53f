#pragma once

// The input method that this settings application came with, and starting it.

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "KolvaSettings/logic/state/observable.h"
#include "KolvaSettings/logic/state/task.h"
#include "KolvaSettings/logic/texts/error_messages.h"

namespace kolva::settings {

struct InputMethodHost {
  std::string url;  // its application folder
  std::string bundleIdentifier;
  std::string channel;  // of its control socket; may be empty
  bool operator==(const InputMethodHost&) const = default;

  // Absent unless the settings application lies in an input method that it belongs to.
  static std::optional<InputMethodHost> locate(const std::string& settingsBundle,
                                               const std::optional<std::string>& identifier);

  // Whether all that the neural model for words needs is there.
  bool hasContextModel(const std::optional<std::string>& modelDirectory,
                       const std::optional<std::string>& wholeGraph) const;
};

class InputMethodStarter : public Observable,
                           public std::enable_shared_from_this<InputMethodStarter> {
 public:
  enum class State { failed, idle, alreadyRunning, starting, noAnswer };

  // `open` gives the text of an error, or nothing.
  InputMethodStarter(
      InputMethodHost host, std::function<bool()> isRunning,
      std::function<Task<std::optional<std::string>>(std::string url)> open,
      std::function<Task<bool>()> answerTime = [] { return pause(10); });

  // Absent when the user chose another channel, or there is nothing to start.
  static std::optional<InputMethodHost> hostFor(const std::vector<std::string>& arguments,
                                                const std::string& settingsBundle,
                                                const std::optional<std::string>& identifier,
                                                const std::optional<std::string>& channel);

  const InputMethodHost& host() const { return host_; }
  State state() const { return state_; }
  bool canStart() const { return state_ != State::starting; }
  std::optional<ErrorMessage> message() const;
  Task<void> start();

 private:
  void become(State state);

  const InputMethodHost host_;
  const std::function<bool()> isRunning_;
  const std::function<Task<std::optional<std::string>>(std::string)> open_;
  const std::function<Task<bool>()> answerTime_;
  State state_ = State::idle;
  std::string error_;
};

}  // namespace kolva::settings
