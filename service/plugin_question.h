#pragma once

// What the user is asked before a plugin may run. Texts are in the user's language.

#include <string>

namespace mivora::plugin {

struct Question {
  bool voice = false;  // acknowledge a voice plugin, instead of consenting to one
  bool chinese = false;
  std::string plugin_id;
  std::string title;
  std::string message;
  std::string program;  // path
  std::string signature_state;
  std::string signer;
  std::string team;
  bool quarantined = false;
};

}  // namespace mivora::plugin
