#pragma once

// One request for a file, and who takes what arrives. Worker threads only.

#include <functional>
#include <map>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

namespace kolva::settings {

struct PackRequest {
  std::string url;
  std::map<std::string, std::string> headers;
  double idleTimeout = 30;  // seconds in which nothing arrives
  bool isLoopback = false;  // for which no proxy is asked
  // Asked before each redirect is followed. One that isn't is the answer itself.
  std::function<bool(const std::string& url)> allows;
};

struct PackResponse {
  int status = 0;
  std::map<std::string, std::string> headers;  // names in lower case

  std::optional<std::string> header(const std::string& name) const {
    const auto found = headers.find(name);
    return found == headers.end() ? std::nullopt : std::optional(found->second);
  }
};

// Both answer whether to go on.
class PackSink {
 public:
  virtual ~PackSink() = default;
  virtual bool receiveHead(const PackResponse& response) = 0;
  virtual bool receiveBody(std::string_view bytes) = 0;
};

class PackTransport {
 public:
  virtual ~PackTransport() = default;
  // Returns when the request has ended; false when it broke off, also because the sink
  // or `stop` wanted that.
  virtual bool transfer(const PackRequest& request, PackSink& sink, std::stop_token stop) = 0;
};

}  // namespace kolva::settings
