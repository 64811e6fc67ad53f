#pragma once

namespace kolva::platform {

// An errno value of this system in the numbering that peers expect on the
// control channel and in files (Darwin's). What has no number there becomes EIO.
int wire_errno(int error);

// The way back, for the system's description of a number that a peer sent. EIO when
// this system has no such error.
int errno_from_wire(int number);

}  // namespace kolva::platform
