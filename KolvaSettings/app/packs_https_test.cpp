// Packs over a real connection.

#include <gtest/gtest.h>

#include <QtTest/QTest>

#include "KolvaSettings/app/pack_https.h"
#include "KolvaSettings/app/test_server.h"
#include "KolvaSettings/app/window_fixture.h"
#include "KolvaSettings/logic/packs/pack_downloader.h"
#include "KolvaSettings/logic/packs/test_release.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

// Serves a release from this process and fetches it through the real transport. downloader() reads
// `authority` anew at each call, so a test that changes it changes which server the next download
// believes.
class PacksOverHttps : public testing::Test {
 protected:
  PacksOverHttps() {
    release.addTranslator(3, std::string(3'000'000, 'w'));
    server.files = release.primary;
  }

  // Runs on a thread while the server answers on this one.
  template <typename Work>
  auto wait(Work work) {
    // qWaitFor runs the event loop on this thread. If it blocked instead, the server couldn't
    // answer and the worker would wait in vain.
    const auto task = on_worker(std::move(work));
    EXPECT_TRUE(QTest::qWaitFor([&] { return task.finished(); }, 60000));
    return task.result();
  }
  PackResult<TranslatorManifest> check() {
    // The downloader is built in the capture, on this thread, so the worker doesn't touch the
    // fixture.
    return wait([downloader = downloader()] { return downloader.checkTranslator({}); });
  }
  // Empty when the manifest was accepted, otherwise the kind of error.
  std::optional<PackError::Kind> failure() {
    const auto checked = check();
    return checked ? std::nullopt : std::optional(checked.error().kind);
  }
  PackDownloader downloader() const {
    return {PackTrust{release.signer.publicKey(), server.url(), {}, {}, {}}, "1.0",
            makePackTransport(authority)};
  }

  QApplication& application = theApplication();
  TestRelease release;
  // Members are built in the order they are declared, and `authority` and `server` both need the
  // certificate.
  const Certificate certificate = makeCertificate();
  std::string authority = certificate.pem;
  ReleaseServer server{certificate};
  platform::TestFolder folder;
};

using Kind = PackError::Kind;

TEST_F(PacksOverHttps, AFileComesWholeAndGoesOnWhereItStopped) {
  const auto manifest = check();
  ASSERT_TRUE(manifest);
  const PackFile file = manifest->model;
  const std::string& bytes = server.files["translator/m.gguf"];
  // The connection breaks after a million bytes.
  server.answers["translator/m.gguf"] =
      "HTTP/1.1 200 OK\r\nContent-Length: 3000000\r\n\r\n" + bytes.substr(0, 1'000'000);
  const PackDownloader::File wanted{"translator/m.gguf", file, folder / "m", {}, {}};
  const auto done = wait([this, downloader = downloader(), wanted]() mutable {
    // Stands in for the pause between two tries. Removing the broken answer here lets the next
    // request reach the real file; it is posted because the server lives on the main thread. True
    // lets the download go on.
    downloader.wait = [this](double, const std::stop_token&) {
      post_to_main([this] { server.answers.clear(); });
      return true;
    };
    return downloader.download(wanted, {}, {});
  });
  ASSERT_TRUE(done);
  EXPECT_TRUE(*PackFiles::matches(folder / "m", file, {}));
  // Bytes 0 to 999,999 had arrived, so the next request has to begin at 1000000.
  EXPECT_NE(server.requests.back().find("Range: bytes=1000000-\r\n"), std::string::npos);
  EXPECT_NE(server.requests.back().find("User-Agent: KolvaIME-Update/1.0\r\n"), std::string::npos);
}

TEST_F(PacksOverHttps, OnlyTheRightServerIsBelieved) {
  // Made the same way, but not the certificate this server shows.
  authority = makeCertificate().pem;
  EXPECT_EQ(failure(), Kind::network);
  authority.clear();
  EXPECT_EQ(failure(), Kind::network);
  // The connection has to fail in the handshake, before a request is sent.
  EXPECT_TRUE(server.requests.empty());
}

TEST_F(PacksOverHttps, RedirectsLeadOnlyToSafePlaces) {
  const auto redirect = [&](const std::string& target) {
    server.answers["translator/translator.json"] =
        "HTTP/1.1 302 Found\r\nLocation: " + target + "\r\nContent-Length: 0\r\n\r\n";
  };
  // The same manifest under another path, so a redirect that is followed ends in success.
  server.files["elsewhere"] = server.files["translator/translator.json"];
  redirect("/elsewhere");
  EXPECT_EQ(failure(), std::nullopt);
  // Cutting off the 5 letters of "https" and putting "http" in front gives the same server without
  // TLS, which must be refused.
  redirect("http" + server.url().substr(5) + "elsewhere");
  EXPECT_EQ(failure(), Kind::network);
  redirect("/translator/translator.json");  // round and round
  EXPECT_EQ(failure(), Kind::network);
}

TEST_F(PacksOverHttps, OtherAnswersAreNotTaken) {
  auto& answer = server.answers["translator/translator.json"];
  // The length is right, ten characters and a line end, so the transfer succeeds and it is the
  // content that fails: invalid, not network.
  answer = "HTTP/1.1 200 OK\r\nContent-Type: text/html\r\nContent-Length: 12\r\n\r\n<h1>Log in\r\n";
  EXPECT_EQ(failure(), Kind::invalid);
  answer = "HTTP/1.1 200 OK\r\nContent-Encoding: gzip\r\nContent-Length: 2\r\n\r\n{}";
  EXPECT_EQ(failure(), Kind::network);
  // 900 bytes are promised and 2 are sent, so the answer counts as cut off.
  answer = "HTTP/1.1 200 OK\r\nContent-Length: 900\r\n\r\n{}";
  EXPECT_EQ(failure(), Kind::network);
  // Without a prepared answer the server goes by its files, and this one is removed next. `answer`
  // refers to an entry of the map and mustn't be used from here on.
  server.answers.clear();
  server.files.erase("translator/translator.json");
  EXPECT_EQ(failure(), Kind::notFound);
}

}  // namespace
}  // namespace kolva::settings
