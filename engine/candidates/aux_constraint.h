#pragma once

// Shape codes that narrow a page: which table, which letters.

#include <cstdint>
#include <memory>
#include <string>

namespace mivora {

class AuxCodeTable;

enum class AuxScheme : uint8_t { components = 0, wubi = 1, strokes = 2, user = 3, pack = 4 };

enum class AuxMatchMode : uint8_t {
  last = 0,  // the last Han character of a candidate must fit
  any = 1,
};

struct AuxConstraint {
  bool active = false;
  std::shared_ptr<const AuxCodeTable> table;
  AuxScheme scheme = AuxScheme::components;
  AuxMatchMode match_mode = AuxMatchMode::last;
  std::string code;
};

}  // namespace mivora
