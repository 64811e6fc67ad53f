#pragma once

// The folders and names a program of ours finds itself in.
//
// Every folder returned ends in "/", or is empty when it cannot be worked out.
// Nothing is cached: a changed environment variable counts from the next call.
// All functions may be called from any thread.

#include <string>

namespace kolva::platform {

enum class Directory { UserData = 0, LocalData = 1, Log = 2, Resource = 3, Temp = 4 };

// An override comes before the environment variable and the default; an empty
// path takes it back.
void set_directory_override(Directory kind, const std::string& path);

// Where the folder is, without creating it.
std::string directory_location(Directory kind);

// The same, created with its missing parents (Resource never is). Empty when
// that fails.
std::string directory(Directory kind);

// The path of a folder with its final "/"; an empty one stays empty.
std::string with_slash(std::string path);

std::string home_directory();
std::string executable_path();
std::string executable_directory();
std::string process_name();

}  // namespace kolva::platform
