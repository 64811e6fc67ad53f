#pragma once

// `KolvaIME --headless-typing`: types key scripts, one a line, with the real engine
// and prints what the text field and the candidate window show, as one line of JSON
// each. KOLVA_HOME names the scratch folder that the engine works in.

#include "KolvaIME/app/command_line.h"
#include "KolvaIME/app/product_identity.h"

namespace kolva {

class HeadlessVoice;

namespace HeadlessTyping {

// The exit status: 0; 1 when nothing could be typed; 2 when a case had an error.
int run(const LoadedIdentity& identity, const CommandLine& line, HeadlessVoice* voice = nullptr);

}  // namespace HeadlessTyping

}  // namespace kolva
