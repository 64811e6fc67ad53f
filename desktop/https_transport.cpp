/*
 * Runs one HTTPS GET per call, inside an event loop on the calling thread. `get` builds an
 * Exchange, whose `run` starts the request and then blocks in the loop while the reply's signals
 * pass the head and the pieces of the body to the sink. A redirect that is followed replaces the
 * reply by a new one in the same loop. Every outcome goes through `end`, be it a finished reply,
 * an idle timeout, a stop request or a sink that refuses, and the first outcome decides the
 * result.
 */
#include "desktop/https_transport.h"

#include <QtCore/QEventLoop>
#include <QtCore/QTimer>
#include <QtNetwork/QNetworkAccessManager>
#include <QtNetwork/QNetworkProxy>
#include <QtNetwork/QNetworkReply>
#include <QtNetwork/QNetworkRequest>
#include <QtNetwork/QSslCertificate>
#include <QtNetwork/QSslConfiguration>
#include <memory>
#include <optional>
#include <vector>

namespace kolva::desktop {
namespace {

constexpr int mostRedirects = 10;
constexpr qint64 bufferSize = 1 << 20;  // what may wait for the disk
// A full read buffer empties in four pieces, as 1 << 20 is four times 1 << 18.
constexpr size_t pieceSize = 1 << 18;

class DesktopProxies : public QNetworkProxyFactory {
 public:
  QList<QNetworkProxy> queryProxy(const QNetworkProxyQuery& query) override {
    return systemProxyForQuery(query);
  }
};

// Disconnects first, because `abort` emits `finished`, which would otherwise end the exchange
// while a redirect is only replacing the reply.
struct LaterDeleted {
  void operator()(QNetworkReply* reply) const {
    reply->disconnect();
    reply->abort();
    reply->deleteLater();
  }
};

// One request with its redirects, in an event loop of its own.
class Exchange {
 public:
  Exchange(const HttpsRequest& request, const HttpsSink& sink, const std::string& authority)
      : request_(request), sink_(sink), piece_(pieceSize) {
    if (request.usesProxy) {
      // The manager takes ownership of the factory.
      manager_.setProxyFactory(new DesktopProxies);
    } else {
      manager_.setProxy(QNetworkProxy::NoProxy);
    }
    // Replaces the whole list of authorities, so the system's no longer count for this exchange.
    if (!authority.empty()) {
      tls_.setCaCertificates(QSslCertificate::fromData(QByteArray::fromStdString(authority)));
    }
    idle_.setSingleShot(true);
    idle_.setInterval(static_cast<int>(request.idleTimeout * 1000));
    QObject::connect(&idle_, &QTimer::timeout, &loop_, [this] { end(false); });
  }

  bool run(const std::stop_token& stop) {
    // Posted, so that it also ends a loop that hasn't begun yet.
    const std::stop_callback stopping(stop, [this] {
      // This runs on the thread that asks for the stop, so it only posts to the loop. The
      // destructor of `stopping` waits for a callback under way, so none touches `loop_` after
      // `run` has returned.
      QMetaObject::invokeMethod(
          &loop_, [this] { end(false); }, Qt::QueuedConnection);
    });
    start(QUrl(QString::fromStdString(request_.url), QUrl::StrictMode));
    loop_.exec();
    return isWhole_.value_or(false);
  }

 private:
  // Only the first call sets the result. When the sink refuses the last piece inside `finish`, the
  // `end(true)` that may follow changes nothing.
  void end(bool isWhole) {
    if (!isWhole_) isWhole_ = isWhole;
    loop_.quit();
  }

  void start(const QUrl& url) {
    QNetworkRequest request(url);
    // Qt must not follow redirects itself, or `allows` would not be asked.
    request.setAttribute(QNetworkRequest::RedirectPolicyAttribute,
                         QNetworkRequest::ManualRedirectPolicy);
    request.setAttribute(QNetworkRequest::CacheLoadControlAttribute,
                         QNetworkRequest::AlwaysNetwork);
    request.setAttribute(QNetworkRequest::CacheSaveControlAttribute, false);
    for (const auto attribute :
         {QNetworkRequest::CookieLoadControlAttribute, QNetworkRequest::CookieSaveControlAttribute,
          QNetworkRequest::AuthenticationReuseAttribute}) {
      request.setAttribute(attribute, QNetworkRequest::Manual);
    }
    request.setAttribute(QNetworkRequest::Http2AllowedAttribute, false);
    request.setSslConfiguration(tls_);
    for (const auto& [name, value] : request_.headers) {
      request.setRawHeader(QByteArray::fromStdString(name), QByteArray::fromStdString(value));
    }
    // Each reply begins afresh, since `received_` is compared with the length that this very reply
    // declares.
    hasHead_ = false;
    received_ = 0;
    idle_.start();
    reply_.reset(manager_.get(request));
    reply_->setReadBufferSize(bufferSize);
    QObject::connect(reply_.get(), &QNetworkReply::metaDataChanged, &loop_, [this] { takeHead(); });
    QObject::connect(reply_.get(), &QIODevice::readyRead, &loop_, [this] { takeBody(); });
    QObject::connect(reply_.get(), &QNetworkReply::finished, &loop_, [this] { finish(); });
  }

  // 0 as long as the reply has no status.
  int status() const { return reply_->attribute(QNetworkRequest::HttpStatusCodeAttribute).toInt(); }

  // Called for new metadata and again before each read of the body; `hasHead_` lets only the first
  // call with a status through.
  void takeHead() {
    if (hasHead_ || isWhole_ || status() == 0) return;
    hasHead_ = true;
    idle_.start();
    if (const auto next = redirect()) {
      // Not inside the reply's own signal.
      QMetaObject::invokeMethod(
          &loop_, [this, next = *next] { start(next); }, Qt::QueuedConnection);
      // Later signals of the old reply, `finished` above all, must not end the loop before the
      // queued start.
      reply_->disconnect();
      return;
    }
    HttpsHead head;
    head.status = status();
    for (const auto& [name, value] : reply_->rawHeaderPairs()) {
      head.headers[name.toLower().toStdString()] = value.toStdString();
    }
    if (!sink_.head(head)) end(false);
  }

  std::optional<QUrl> redirect() {
    const QUrl target = reply_->attribute(QNetworkRequest::RedirectionTargetAttribute).toUrl();
    if (target.isEmpty()) return {};
    const QUrl url = reply_->url().resolved(target);
    const std::string address = url.toEncoded().toStdString();
    if (++redirects_ > mostRedirects || !request_.allows || !request_.allows(address)) return {};
    return url;
  }

  void takeBody() {
    takeHead();
    while (!isWhole_ && hasHead_) {
      const qint64 size = reply_->read(piece_.data(), static_cast<qint64>(piece_.size()));
      if (size <= 0) return;
      received_ += size;
      idle_.start();
      if (!sink_.body({piece_.data(), static_cast<size_t>(size)})) end(false);
    }
  }

  // Qt calls a 404 an error as well, which is an answer like others.
  void finish() {
    // Takes what is still buffered, so that `received_` is final before it is compared.
    takeBody();
    const QVariant length = reply_->header(QNetworkRequest::ContentLengthHeader);
    // With a declared length of 1000, 800 received bytes are a cut answer. Without a length only
    // Qt's error can tell.
    const bool isCut = length.isValid() && received_ < length.toLongLong();
    end(hasHead_ && !isCut && (reply_->error() == QNetworkReply::NoError || status() >= 400));
  }

  const HttpsRequest& request_;
  const HttpsSink& sink_;
  std::vector<char> piece_;
  QEventLoop loop_;
  QTimer idle_;
  QSslConfiguration tls_ = QSslConfiguration::defaultConfiguration();
  QNetworkAccessManager manager_;
  std::unique_ptr<QNetworkReply, LaterDeleted> reply_;  // before its manager goes
  int redirects_ = 0;
  bool hasHead_ = false;
  qint64 received_ = 0;
  std::optional<bool> isWhole_;  // set at the end
};

}  // namespace

bool HttpsTransport::get(const HttpsRequest& request, const HttpsSink& sink,
                         std::stop_token stop) const {
  // Each call has its own loop and manager, so calls on several threads share nothing but
  // `authority_`.
  return Exchange(request, sink, authority_).run(stop);
}

}  // namespace kolva::desktop
