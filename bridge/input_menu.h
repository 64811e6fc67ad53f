#pragma once

// The texts of the input menu and of the one-line status, in Chinese or English.
// Pure functions. `imported` is the name of a shuangpin layout that the user
// imported; it may be empty.

#include <cstdint>
#include <string>
#include <vector>

#include "bridge/kvb_values.h"
#include "service/ime_status.h"

namespace mivora {

std::string shuangpin_scheme_name(uint32_t number, bool chinese, const std::string& imported);
std::string ime_status_summary(const ImeStatus& status, bool chinese, const std::string& imported);

}  // namespace mivora

namespace kvb {

std::vector<KVBMenuItem> input_menu_items(const mivora::ImeStatus& status, bool include_settings,
                                          bool chinese, const std::string& imported);

}  // namespace kvb
