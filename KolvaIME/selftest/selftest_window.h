#pragma once

namespace kolva::SelfTestWindow {

// `KolvaIME --selftest-window`: checks the candidate window and its neighbours, without
// an engine. The exit status: 0 when every check passed, else 1.
int run(int argc, char** argv);

}  // namespace kolva::SelfTestWindow
