#pragma once

#include <string>

namespace kvb {

// What the user is asked before a plugin may run.
struct KVBPluginQuestion {
  bool voice = false;    // acknowledge a voice plugin, instead of consenting to one
  bool chinese = false;  // the language of the texts
  std::string pluginID;
  std::string title;
  std::string message;
  std::string program;
  std::string signatureState;
  std::string signer;
  std::string team;
  bool quarantined = false;
};

}  // namespace kvb
