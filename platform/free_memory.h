#pragma once

namespace kolva::platform {

// Gives the system back what the program has freed. Takes milliseconds: after loading
// something large, never behind a key.
void return_free_memory();

}  // namespace kolva::platform
