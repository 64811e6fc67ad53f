/*
 * Carries pack downloads over HTTPS by translating between two interfaces: a pack request becomes
 * an HTTPS request, and the head and body that come back go to the caller's sink. The factory
 * returns the base type, so callers depend on PackTransport alone.
 */
#include "KolvaSettings/app/pack_https.h"

#include "desktop/https_transport.h"

namespace kolva::settings {
namespace {

class HttpsPackTransport : public PackTransport {
 public:
  explicit HttpsPackTransport(const std::string& authority) : https_(authority) {}

  bool transfer(const PackRequest& request, PackSink& sink, std::stop_token stop) override {
    const desktop::HttpsRequest wanted{request.url, request.headers, request.idleTimeout,
                                       !request.isLoopback, request.allows};
    // Both callbacks hold `sink` by reference and pass its answer back unchanged, so they are good
    // only during this call.
    const desktop::HttpsSink taker{[&](const desktop::HttpsHead& head) {
                                     return sink.receiveHead({head.status, head.headers});
                                   },
                                   [&](std::string_view bytes) { return sink.receiveBody(bytes); }};
    return https_.get(wanted, taker, std::move(stop));
  }

 private:
  const desktop::HttpsTransport https_;
};

}  // namespace

std::shared_ptr<PackTransport> makePackTransport(const std::string& authority) {
  return std::make_shared<HttpsPackTransport>(authority);
}

}  // namespace kolva::settings
