#pragma once

namespace kolva::platform {

// An errno value of this system in the numbering that peers expect on the
// control channel and in files (Darwin's). What has no number there becomes EIO.
int wire_errno(int error);

}  // namespace kolva::platform
