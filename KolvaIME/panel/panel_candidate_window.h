/*
 * Lets several input adapters share one candidate panel behind the common window interface.
 * Whoever sets the handlers last owns them, and the count of shown candidates is kept here from
 * the last update or configuration.
 */
#pragma once

#include <memory>

#include "KolvaIME/adapter/candidate_window.h"

namespace kolva {

class CandidatePanel;

// The candidate panel as the input adapters drive it. The panel must live longer.
class PanelCandidateWindow : public ConfigurableCandidateWindow {
 public:
  explicit PanelCandidateWindow(CandidatePanel& panel) : panel_(panel) {}

  bool isVisible() const override;
  int displayedCandidateCount() const override { return shownCount_; }
  bool supportsExpandedPanel() const override { return true; }

  void update(const CandidateWindowContent& content) override;
  void show(const Rect& caretRect, int clientWindowLevel) override;
  void move(const Rect& caretRect) override;
  void hide() override;
  void resetPlacement() override;

  void setHandlers(const std::shared_ptr<const void>& owner,
                   CandidateWindowHandlers handlers) override;
  void clearHandlers(const std::shared_ptr<const void>& owner) override;

  void configure(const CandidateStyle& style, const ThemeCatalog& catalog) override;

 private:
  CandidatePanel& panel_;
  // Weak, so that the window does not keep an owner alive; it serves only for comparison when
  // handlers are cleared.
  std::weak_ptr<const void> handlerOwner_;
  int shownCount_ = 0;  // candidates of the page row
};

}  // namespace kolva
