#pragma once

// Leads the user through moving the folder of their data, and follows the move, which
// the input method carries out. Main thread only; made with std::make_shared.

#include <memory>
#include <optional>
#include <stop_token>
#include <string>

#include "KolvaSettings/logic/data/data_folder_client.h"
#include "KolvaSettings/logic/state/observable.h"
#include "KolvaSettings/logic/texts/error_messages.h"

namespace kolva::settings {

class DataFolderFlow : public Observable, public std::enable_shared_from_this<DataFolderFlow> {
 public:
  // In seconds.
  struct Timing {
    double poll = 0.25;     // between two looks at a move, and before the first new try
    double longestTry = 2;  // between two tries to reach the input method
    double deadline = 900;  // for reaching it
    double measure = 0.2;   // between two measurements of what was copied
  };

  // Without a way to the input method nothing can be changed.
  explicit DataFolderFlow(std::shared_ptr<DataFolderTransport> transport)
      : DataFolderFlow(std::move(transport), Timing()) {}
  DataFolderFlow(std::shared_ptr<DataFolderTransport> transport, Timing timing)
      : hasClient_(transport != nullptr), client_(std::move(transport)), timing_(timing) {}

  struct Phase {
    enum class Kind {
      idle,
      checking,    // a request is under way
      chooseMode,  // the folder holds data already: what shall become of it?
      confirm,
      moving,
    };
    Kind kind = Kind::idle;
    DataFolderCheck check;                       // of the two questions
    DataFolderMode mode = DataFolderMode::copy;  // of `confirm`
    uint64_t move = 0;                           // of `moving`
    bool operator==(const Phase&) const = default;
  };

  // What listeners are told of.
  const std::optional<DataFolderInfo>& info() const { return info_; }
  const Phase& phase() const { return phase_; }
  const std::optional<ErrorMessage>& notice() const { return notice_; }
  const ErrorMessage& progress() const { return progress_; }  // of a move
  bool isMoving() const { return phase_.kind == Phase::Kind::moving; }
  bool canChange() const;
  bool canChooseDefault() const;

  // Asks where the data is, until the input method answers, and takes up a move that is
  // under way. A stop ends the following, not the move.
  Task<void> refresh(std::stop_token stop);

  // An absent folder is the default one.
  Task<void> choose(std::optional<std::string> folder);
  void chooseMode(DataFolderMode mode);
  void confirm();  // the move begins
  void cancel();   // any of the questions

 private:
  // What a move copies, to be measured here: the input method can't be asked meanwhile.
  struct Copying {
    std::string folder;
    uint64_t total = 0;
  };
  static std::optional<Copying> copying(bool copies, const std::string& folder, uint64_t total);

  void enter(Phase::Kind kind) { enter(Phase{kind, {}, DataFolderMode::copy, 0}); }
  void enter(Phase phase);
  void fail(ErrorMessage notice);
  Task<void> move(DataFolderCheck check, DataFolderMode mode);
  Task<void> follow(uint64_t id, std::optional<Copying> copying, std::stop_token stop);
  Task<void> measure(Copying copying, std::stop_token stop);
  void show(const DataFolderMoveStatus* status);
  void showLine(ErrorMessage line);

  const bool hasClient_;
  const DataFolderClient client_;
  const Timing timing_;
  std::optional<DataFolderInfo> info_;
  Phase phase_;
  std::optional<ErrorMessage> notice_;
  std::optional<SettingsError> unavailable_;  // why the last question had no answer
  ErrorMessage progress_ = DataFolderText::progress(nullptr);
  std::optional<ErrorMessage> counted_;  // the line of our own measurement
};

}  // namespace kolva::settings
