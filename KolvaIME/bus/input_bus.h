#pragma once

// The desktop's input-method bus, as the application sees it. Main thread only.

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "KolvaIME/adapter/key_map.h"
#include "KolvaIME/adapter/text_client.h"
#include "KolvaIME/values/menu_entry.h"

namespace kolva {

// What the desktop's panel shows of us.
struct BusMenu {
  std::string face;  // 中, 英, A or 柯
  std::string tooltip;
  std::vector<InputMethodMenuEntry> entries;

  bool operator==(const BusMenu&) const = default;
};

// Candidates that the desktop itself draws, where no program may place a window.
struct LookupTable {
  struct Candidate {
    std::string label;
    std::string text;
  };
  std::vector<Candidate> candidates;  // of this page
  int highlighted = 0;
  bool isHorizontal = false;
  std::string note;  // beside them: the letters typed, and the page
  bool hasPreviousPage = false;
  bool hasNextPage = false;
};

// What comes from the bus. A field is one text box, or one window of a program
// that does not tell its boxes apart; it keeps its client object.
struct InputBusEvents {
  using Client = std::shared_ptr<TextClient>;

  std::function<void(const std::string& field, const Client&)> focusIn;
  std::function<void(const std::string& field, const Client&)> focusOut;
  std::function<void(const std::string& field, const Client&)> reset;  // drop the composition
  std::function<void(const std::string& field)> closed;
  // True when the key is eaten.
  std::function<bool(const std::string& field, const Client&, const KeyInput&)> keyDown;
  std::function<bool(const std::string& field, const Client&, const ModifierEvent&)> flagsChanged;

  std::function<void(int64_t tag)> menuChosen;
  std::function<void()> selectionChanged;  // see `isSelected`

  std::function<void(int index)> candidateClicked;  // in the lookup table
  std::function<void(bool forward)> pageRequested;
};

class InputBus {
 public:
  virtual ~InputBus() = default;

  // Connects, now or as soon as there is a bus, and again whenever it was lost.
  virtual void start(InputBusEvents events) = 0;
  virtual void stop() = 0;

  virtual bool isSelected() const = 0;  // we are the input method that people type with
  virtual void setMenu(const BusMenu& menu) = 0;
  virtual void showLookupTable(const LookupTable& table) = 0;
  virtual void hideLookupTable() = 0;
  virtual ModifierFlags modifiers() const = 0;  // of the last key event
};

}  // namespace kolva
