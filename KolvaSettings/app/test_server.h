/*
 * Runs an HTTPS server on the local host with a self-signed certificate. A test makes the
 * certificate, starts the server with it, fills the maps of files or whole answers, and points the
 * code under test at the server's address. Requests are served from the event loop of the server's
 * thread, so that loop must run while a client waits. The text of each request is kept for the
 * test to look at.
 */
#pragma once

// For tests: a server of their own, with a certificate made when it starts.

#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <QtNetwork/QSslCertificate>
#include <QtNetwork/QSslConfiguration>
#include <QtNetwork/QSslKey>
#include <QtNetwork/QSslServer>
#include <QtNetwork/QSslSocket>
#include <map>
#include <string>
#include <vector>

namespace kolva::settings {

struct Certificate {
  std::string pem;
  std::string key;
};

inline Certificate makeCertificate() {
  EVP_PKEY* key = EVP_EC_gen("P-256");
  X509* certificate = X509_new();
  // Versions count from 0, so 2 means X.509 version 3, the one that may carry extensions.
  X509_set_version(certificate, 2);
  ASN1_INTEGER_set(X509_get_serialNumber(certificate), 1);
  // Valid from a day before now to a day after it; 86400 is a day in seconds.
  X509_gmtime_adj(X509_getm_notBefore(certificate), -86400);
  X509_gmtime_adj(X509_getm_notAfter(certificate), 86400);
  X509_set_pubkey(certificate, key);
  X509_NAME* name = X509_get_subject_name(certificate);
  X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC,
                             reinterpret_cast<const unsigned char*>("localhost"), -1, -1, 0);
  // Issuer and subject are the same, as the certificate is signed with its own key.
  X509_set_issuer_name(certificate, name);
  // Clients check the host against these names. The address from url() is an IP, so it needs the
  // IP entry.
  X509_EXTENSION* names =
      X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, "DNS:localhost,IP:127.0.0.1");
  // The certificate takes a copy of the extension, so ours is freed next.
  X509_add_ext(certificate, names, -1);
  X509_EXTENSION_free(names);
  // Signing comes last, because the signature covers all that was set above.
  X509_sign(certificate, key, EVP_sha256());

  const auto text = [](const auto& write) {
    BIO* bytes = BIO_new(BIO_s_mem());
    write(bytes);
    char* data = nullptr;
    // The data still belongs to the BIO, so it is copied before the BIO is freed.
    const long size = BIO_get_mem_data(bytes, &data);
    std::string all(data, static_cast<size_t>(size));
    BIO_free(bytes);
    return all;
  };
  Certificate made{text([&](BIO* out) { PEM_write_bio_X509(out, certificate); }),
                   text([&](BIO* out) {
                     PEM_write_bio_PrivateKey(out, key, nullptr, nullptr, 0, nullptr, nullptr);
                   })};
  X509_free(certificate);
  EVP_PKEY_free(key);
  return made;
}

// Answers on the main thread: one request a connection.
class ReleaseServer {
 public:
  explicit ReleaseServer(const Certificate& certificate) {
    QSslConfiguration tls = QSslConfiguration::defaultConfiguration();
    tls.setLocalCertificate(QSslCertificate(QByteArray::fromStdString(certificate.pem)));
    tls.setPrivateKey(QSslKey(QByteArray::fromStdString(certificate.key), QSsl::Ec));
    server_.setSslConfiguration(tls);
    QObject::connect(&server_, &QTcpServer::pendingConnectionAvailable, &server_, [this] {
      while (QTcpSocket* socket = server_.nextPendingConnection()) serve(socket);
    });
    // Without a port given, the system picks a free one, which url() then asks for.
    server_.listen(QHostAddress::LocalHost);
  }

  std::string url() const {
    return "https://127.0.0.1:" + std::to_string(server_.serverPort()) + "/";
  }

  std::map<std::string, std::string> files;    // by path
  std::map<std::string, std::string> answers;  // whole ones, head and body
  std::vector<std::string> requests;

 private:
  void serve(QTcpSocket* socket) {
    QObject::connect(socket, &QTcpSocket::disconnected, socket, &QObject::deleteLater);
    QObject::connect(socket, &QTcpSocket::readyRead, socket, [this, socket] {
      // Peeking leaves the bytes in the socket, so a head that comes in pieces is looked at again
      // from its start.
      const std::string request = socket->peek(1 << 16).toStdString();
      if (request.find("\r\n\r\n") == std::string::npos) return;
      socket->readAll();
      requests.push_back(request);
      // The path loses its leading slash: in "GET /a.txt HTTP/1.1" the name starts at 5 and the
      // next space is at 10, which leaves "a.txt". The keys of both maps are written that way.
      const std::string path = request.substr(5, request.find(' ', 5) - 5);
      socket->write(QByteArray::fromStdString(answer(path, request)));
      // Closes only after the waiting bytes are written.
      socket->disconnectFromHost();
    });
  }

  std::string answer(const std::string& path, const std::string& request) const {
    if (const auto found = answers.find(path); found != answers.end()) return found->second;
    const auto found = files.find(path);
    if (found == files.end()) return "HTTP/1.1 404 Not Found\r\nContent-Length: 3\r\n\r\nno\n";
    const std::string& bytes = found->second;
    const size_t range = request.find("Range: bytes=");
    if (range == std::string::npos) return head("200 OK", bytes.size(), "") + bytes;
    // The number ends at the dash, and the answer runs to the end of the file: "bytes=4-" on a
    // file of 10 bytes gives 6 bytes and "bytes 4-9/10".
    const size_t first = std::stoull(request.substr(range + 13));
    return head("206 Partial Content", bytes.size() - first,
                "Content-Range: bytes " + std::to_string(first) + "-" +
                    std::to_string(bytes.size() - 1) + "/" + std::to_string(bytes.size()) +
                    "\r\n") +
           bytes.substr(first);
  }

  // Each line in more must bring its own line end, since the blank line that closes the head
  // follows directly.
  static std::string head(const std::string& status, size_t length, const std::string& more) {
    return "HTTP/1.1 " + status + "\r\nContent-Length: " + std::to_string(length) + "\r\n" + more +
           "\r\n";
  }

  QSslServer server_;
};

}  // namespace kolva::settings
