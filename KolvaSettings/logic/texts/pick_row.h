#pragma once

#include <string>
#include <vector>

namespace kolva::settings {

// One line of a list that something is chosen from, in the words of the moment.
struct PickRow {
  struct Tag {
    enum class Kind { use, plain, error };
    std::string text;
    Kind kind = Kind::plain;
    bool operator==(const Tag&) const = default;
  };

  std::string id;
  std::string name;
  std::vector<Tag> tags;
  std::string detail;
  bool isError = false;
  bool operator==(const PickRow&) const = default;
};

}  // namespace kolva::settings
