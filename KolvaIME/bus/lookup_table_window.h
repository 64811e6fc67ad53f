#pragma once

// The candidate window where no program may place one: the desktop draws the
// candidates, and tells of clicks.

#include "KolvaIME/adapter/candidate_window.h"
#include "KolvaIME/bus/input_bus.h"

namespace kolva {

class LookupTableWindow : public ConfigurableCandidateWindow {
 public:
  explicit LookupTableWindow(InputBus& bus) : bus_(bus) {}

  bool isVisible() const override { return isVisible_; }
  int displayedCandidateCount() const override {
    return static_cast<int>(table_.candidates.size());
  }
  bool supportsExpandedPanel() const override { return false; }

  void update(const CandidateWindowContent& content) override;
  void show(const Rect& caretRect, int clientWindowLevel) override;
  void move(const Rect&) override {}
  void hide() override;
  void resetPlacement() override {}
  void setHandlers(const std::shared_ptr<const void>& owner,
                   CandidateWindowHandlers handlers) override;
  void clearHandlers(const std::shared_ptr<const void>& owner) override;
  // The desktop has fonts and colours of its own.
  void configure(const CandidateStyle& style, const ThemeCatalog&) override;

  // From the bus.
  void candidateClicked(int index);
  void pageRequested(bool forward);

 private:
  InputBus& bus_;
  bool isVisible_ = false;
  bool isHorizontal_ = false;
  LookupTable table_;
  CandidateWindowHandlers handlers_;
  std::weak_ptr<const void> owner_;
};

// There the desktop's panel tells the mode.
class NoStatusIndicator : public StatusIndicator {
 public:
  void show(const std::string&, const Rect&, int) override {}
  void hide() override {}
};

}  // namespace kolva
