#pragma once

#include "service/plugin_question.h"

namespace kvb {

// What the user is asked before a plugin may run.
using KVBPluginQuestion = mivora::plugin::Question;

}  // namespace kvb
