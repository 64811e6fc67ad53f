#pragma once

// A double-array trie over sorted keys, in the units of darts-clone.

#include <cstdint>
#include <string>
#include <vector>

namespace kolva::resources {

// The keys are sorted, distinct, not empty and without NUL bytes. The value of a
// key is its place in the list.
std::vector<uint32_t> build_double_array(const std::vector<std::string>& keys);

}  // namespace kolva::resources
