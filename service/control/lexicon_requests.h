#pragma once

#include <string>

namespace mivora {

class UserData;

// Lists and changes the user's words, learned choices, disabled entries and candidate
// orders for the settings application (protocols/lexicon_control.h). False without an
// answer when the request makes no sense. Any thread.
bool handle_lexicon_control_request(UserData& user_data, const std::string& request,
                                    std::string* answer);

}  // namespace mivora
