#pragma once

// The candidate window and the mode indicator, as the input adapters drive them.
// All adapters share one of each.

#include <functional>
#include <memory>
#include <string>

#include "KolvaIME/values/geometry.h"
#include "KolvaIME/values/window_content.h"

namespace kolva {

struct CandidateStyle;
class ThemeCatalog;

struct CandidateWindowHandlers {
  std::function<void(int)> onCandidateSelected;  // index on the page
  std::function<void(CandidatePageDirection)> onPageRequested;
  std::function<void(int)> onGlobalCandidateSelected;  // index in the whole list
  std::function<void(ExpandedPanelAction)> onExpandedPanelAction;
};

class CandidateWindow {
 public:
  virtual ~CandidateWindow() = default;

  virtual bool isVisible() const = 0;
  virtual int displayedCandidateCount() const = 0;
  virtual bool supportsExpandedPanel() const = 0;

  virtual void update(const CandidateWindowContent& content) = 0;
  // Caret rectangles are in screen coordinates.
  virtual void show(const Rect& caretRect, int clientWindowLevel) = 0;
  virtual void move(const Rect& caretRect) = 0;
  virtual void hide() = 0;
  virtual void resetPlacement() = 0;

  // One owner at a time, held weakly; clearing does nothing for another object.
  virtual void setHandlers(const std::shared_ptr<const void>& owner,
                           CandidateWindowHandlers handlers) = 0;
  virtual void clearHandlers(const std::shared_ptr<const void>& owner) = 0;
};

class ConfigurableCandidateWindow : public CandidateWindow {
 public:
  virtual void configure(const CandidateStyle& style, const ThemeCatalog& catalog) = 0;
};

class StatusIndicator {
 public:
  virtual ~StatusIndicator() = default;

  virtual void show(const std::string& text, const Rect& caretRect, int clientWindowLevel) = 0;
  virtual void hide() = 0;
};

}  // namespace kolva
