#pragma once

// Everything behind the window, made once from the command line. Main thread only.

#include <memory>
#include <string>
#include <vector>

#include "KolvaSettings/logic/channel/staging_area.h"
#include "KolvaSettings/ui/pages/pages.h"

namespace kolva::settings {

class InputSources;

class AppContext {
 public:
  // Options: "--fake-backend", "--control-socket PATH", "--channel NAME", "--ui-dir DIR",
  // "--page ID", "--guide".
  explicit AppContext(const std::vector<std::string>& arguments);
  ~AppContext();

  const PageParts& parts() const { return parts_; }
  const std::string& identifier() const { return identifier_; }
  StagingArea& staging() { return *staging_; }

  // Loads the settings and follows them.
  void open();

 private:
  std::string identifier_;  // of this application; empty outside a bundle
  PageParts parts_;
  std::shared_ptr<StagingArea> staging_;
  std::unique_ptr<InputSources> sources_;
};

}  // namespace kolva::settings
