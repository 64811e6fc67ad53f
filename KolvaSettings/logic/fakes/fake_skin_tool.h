#pragma once

// Stands in for `kolva-skin`: skins that are kept in memory. It touches no file.

#include <string>
#include <vector>

#include "KolvaSettings/logic/fakes/fake_tool.h"

namespace kolva::settings {

class FakeSkinTool : public FakeTool {
 public:
  struct Warning {
    std::string chinese;
    std::string english;
    std::string pointer;
  };
  struct Skin {
    std::string id;
    std::string name;
    std::string englishName;
    std::string base = "moon_light";
    std::string author;
    std::string version;
    std::string summary;
    bool ok = true;
    std::vector<Warning> warnings;
    bool builtIn = false;
    // Background, border, text, highlight and its text.
    std::vector<std::string> look = {"#fbf7ef", "#d9cdb4", "#3a3226", "#b5772a", "#ffffff"};
  };

  explicit FakeSkinTool(std::vector<Skin> kept = {}, std::string reportedFolder = defaultFolder())
      : skins(std::move(kept)), folder_(std::move(reportedFolder)) {}
  static std::string defaultFolder();

  std::vector<Skin> skins;
  std::string configured;  // the one that the settings name; may be missing

 protected:
  std::optional<HelperOutput> answer(const std::vector<std::string>& words) override;

 private:
  JSONValue list() const;
  JSONValue entry(const Skin& skin) const;
  HelperOutput import(const std::string& path);

  const std::string folder_;
};

}  // namespace kolva::settings
