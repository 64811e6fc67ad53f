#pragma once

// HTTP with a server that we started ourselves on this machine.
//
// The port is no secret and may be taken by another program, so the key goes only to
// our own child. Several threads may send requests at once.

#include <atomic>
#include <cstdint>
#include <string>

#include "platform/cancel_signal.h"
#include "platform/child_process.h"

namespace kolva::platform {

// A port of 127.0.0.1 that nobody uses at the moment; 0 when there is none.
uint16_t free_port();

struct HttpAnswer {
  int status = 0;  // 0: no complete answer came
  std::string body;
};

class LoopbackHttp {
 public:
  // Both must outlive this object.
  LoopbackHttp(ChildProcess& child, const CancelSignal& cancel) : child_(child), cancel_(cancel) {}

  // Whom to talk to from now on. Not while requests are under way.
  void use_server(uint16_t port, std::string key);

  // Sends JSON, or with no body asks for the path. The time is for the whole exchange;
  // answers end at 4 MiB.
  HttpAnswer request(const std::string& path, const std::string* body, int timeout_ms);

  uint64_t responses() const { return responses_; }  // complete answers so far
  bool foreign() const { return foreign_; }          // another program has the port

 private:
  ChildProcess& child_;
  const CancelSignal& cancel_;
  uint16_t port_ = 0;
  std::string key_;
  std::atomic<uint64_t> responses_ = 0;
  std::atomic<bool> foreign_ = false;
};

}  // namespace kolva::platform
