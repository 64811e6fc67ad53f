#pragma once

// Where the translation model that the user installed lies, and the program that runs it.

#include <string>
#include <string_view>

#include "protocols/llama_server.h"

namespace mivora::mt {

// Beside a program of ours in the application's folder; empty for any other program.
std::string bundled_server_program(std::string_view executable);

std::string translator_directory();  // with a final "/"; empty when there is no user folder

// False when no model is installed, or when what is needed to run it is not there.
bool find_installed(const Runtime& runtime, InstalledModel* model);

}  // namespace mivora::mt
