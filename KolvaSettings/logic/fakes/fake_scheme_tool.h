#pragma once

// Stands in for `kolva-scheme`: schemes that are kept in memory. The only file it writes
// is the one that an export names.

#include <string>
#include <vector>

#include "KolvaSettings/logic/fakes/fake_tool.h"
#include "KolvaSettings/logic/schemes/scheme_kind.h"

namespace kolva::settings {

class FakeSchemeTool : public FakeTool {
 public:
  struct Pack {
    SchemeKind kind = SchemeKind::shuangpin;
    std::string id;
    std::string name;
    std::string englishName;
    std::string version;
    std::string author;
    std::string license;
    std::string format;
    std::string state = "ok";  // "warnings", "failed"
    int warnings = 0;
    std::string error;
    std::string folder;

    bool selectable() const { return state != "failed"; }
    bool operator==(const Pack&) const = default;
  };

  explicit FakeSchemeTool(std::vector<Pack> imported = {}) : packs(std::move(imported)) {}

  std::vector<Pack> packs;  // that the user imported

 protected:
  std::optional<HelperOutput> answer(const std::vector<std::string>& words) override;

 private:
  HelperOutput import(const std::string& path);
  HelperOutput exported(const std::string& ref, const std::vector<std::string>& words) const;
  HelperOutput removed(const Pack& pack);
  static HelperOutput checked(Pack* pack);
  JSONValue entries(SchemeKind kind) const;
  Pack* find(SchemeKind kind, const std::string& id);
};

}  // namespace kolva::settings
