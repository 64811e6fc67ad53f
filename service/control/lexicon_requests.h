#pragma once

#include <string>

namespace mivora {

class SessionManager;

// Lists and changes the user's words, learned choices, disabled entries and candidate
// orders for the settings application (protocols/lexicon_control.h). False without an
// answer when the request makes no sense. Any thread.
bool handle_lexicon_control_request(SessionManager& manager, const std::string& request,
                                    std::string* answer);

}  // namespace mivora
