#pragma once

// What the two ends of the control socket share.

#include <sys/socket.h>
#include <sys/un.h>

#include <cstdint>
#include <string>

namespace mivora::control_socket {

sockaddr_un socket_address(const std::string& path);
int peer_of(int fd, ucred* peer);
uid_t uid_or_own(int64_t uid);  // negative: this process's user

}  // namespace mivora::control_socket
