#pragma once

// Everything behind the window, made once from the command line. Main thread only.

#include <memory>
#include <string>
#include <vector>

#include "KolvaSettings/logic/channel/staging_area.h"
#include "KolvaSettings/ui/pages/pages.h"
#include "desktop/appearance.h"
#include "formats/info_plist.h"

namespace kolva::settings {

class FakeBackend;
class InputSources;

class AppContext {
 public:
  // Options: "--selftest" and "--fake-backend", which do without an input method,
  // "--control-socket PATH", "--channel NAME", "--ui-dir DIR", "--page ID", "--guide".
  explicit AppContext(const std::vector<std::string>& arguments);
  ~AppContext();

  const PageParts& parts() const { return parts_; }
  const mivora::InfoPlist& info() const { return info_; }  // of this application's bundle
  const std::string& identifier() const { return identifier_; }
  StagingArea& staging() const { return *parts_.staging; }
  FakeBackend* fake() const { return fake_.get(); }  // null with a real input method

  // Loads the settings and follows them.
  void open();

 private:
  void makeDataParts(const std::vector<std::string>& arguments, const std::string& bundle,
                     const std::shared_ptr<DataFolderTransport>& dataFolder);

  mivora::InfoPlist info_;
  std::string identifier_;  // of this application; empty outside a bundle
  PageParts parts_;
  std::shared_ptr<FakeBackend> fake_;
  std::unique_ptr<InputSources> sources_;
  const desktop::Appearance appearance_;
};

}  // namespace kolva::settings
