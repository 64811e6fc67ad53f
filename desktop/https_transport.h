#pragma once

// Fetches a file over HTTPS, piece by piece. Blocks: any thread but the main one, which
// needs a Qt application.

#include <functional>
#include <map>
#include <stop_token>
#include <string>
#include <string_view>

namespace kolva::desktop {

struct HttpsRequest {
  std::string url;
  std::map<std::string, std::string> headers;
  double idleTimeout = 30;  // seconds in which nothing arrives
  bool usesProxy = true;    // that of the desktop
  // Asked before a redirect is followed. One that isn't is the answer itself.
  std::function<bool(const std::string& url)> allows;
};

struct HttpsHead {
  int status = 0;
  std::map<std::string, std::string> headers;  // names in lower case
};

// Both answer whether to go on.
struct HttpsSink {
  std::function<bool(const HttpsHead&)> head;
  std::function<bool(std::string_view)> body;
};

class HttpsTransport {
 public:
  // `authority`, a certificate as PEM text, takes the place of the system's: for tests.
  explicit HttpsTransport(std::string authority = {}) : authority_(std::move(authority)) {}

  // True when the whole answer has come; false when it broke off, whoever wanted that.
  bool get(const HttpsRequest& request, const HttpsSink& sink, std::stop_token stop) const;

 private:
  const std::string authority_;
};

}  // namespace kolva::desktop
