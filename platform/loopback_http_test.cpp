#include "platform/loopback_http.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "platform/child_process.h"
#include "platform/files.h"
#include "platform/test_folder.h"

namespace kolva::platform {
namespace {

constexpr int kLong = 60'000;

// Answers each path with the file of that name, byte for byte in small pieces, and writes
// down what it was asked. "endless" and "silent" do what they say.
constexpr const char* kServer = R"(
import os, socket, sys, threading
folder, port = sys.argv[1], int(sys.argv[2])
def serve(peer):
    asked = b""
    while b"\r\n\r\n" not in asked: asked += peer.recv(1000)
    name = asked.split(b" ")[1].decode()[1:]
    head, _, body = asked.partition(b"\r\n\r\n")
    if b"Content-Length: " in head:
        length = int(head.split(b"Content-Length: ")[1].split(b"\r\n")[0])
        while len(body) < length: body += peer.recv(1000)
    open(folder + name + ".asked", "wb").write(head + b"\r\n\r\n" + body)
    try:
        if name == "silent": peer.recv(1)
        if name == "endless":
            peer.sendall(b"HTTP/1.1 200 OK\r\n\r\n")
            while True: peer.sendall(b"x" * 65536)
        answer = open(folder + name, "rb").read()
        step = max(7, len(answer) // 100)
        for i in range(0, len(answer), step): peer.sendall(answer[i:i + step])
    except OSError: pass
    peer.close()
listener = socket.socket()
listener.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
listener.bind(("127.0.0.1", port))
listener.listen()
while True: threading.Thread(target=serve, args=(listener.accept()[0],), daemon=True).start()
)";

class LoopbackHttpTest : public testing::Test {
 protected:
  void SetUp() override {
    port_ = free_port();
    ASSERT_NE(port_, 0);
    ASSERT_EQ(child_.start({"/usr/bin/python3", {"-c", kServer, folder_.path(), port()}}), 0);
    http_.use_server(port_, "secret");
    ASSERT_TRUE(write_file_atomically(folder_ / "up", "HTTP/1.1 200 \r\n\r\n"));
    while (http_.request("/up", nullptr, kLong).status != 200) {
      ASSERT_TRUE(child_.running());
      cancel_.sleep_ms(10);  // not up yet
    }
  }

  std::string port() const { return std::to_string(port_); }

  TestFolder folder_;
  ChildProcess child_;
  CancelSignal cancel_;
  LoopbackHttp http_{child_, cancel_};
  uint16_t port_ = 0;
};

TEST_F(LoopbackHttpTest, ReadsEveryKindOfAnswer) {
  const std::string big(4u << 20, 'x');
  const struct {
    std::string answer;
    int status;
    std::string body;
  } cases[] = {
      {"HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello, and more", 200, "hello"},
      {"HTTP/1.0 503 Busy\r\n\r\nuntil the end", 503, "until the end"},
      {"HTTP/1.1 200 OK\r\nTRANSFER-Encoding:  Chunked\r\n\r\n1a;note=1\r\n" +
           std::string(26, 'a') + "\r\n3\r\nend\r\n0\r\n\r\n",
       200, std::string(26, 'a') + "end"},
      {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n5\r\nhello\r\n", 0, ""},
      {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n400001\r\nhello\r\n", 0, ""},
      {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\nffffffffffffffff\r\nhello\r\n", 0, ""},
      {"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nshort", 0, ""},
      {"HTTP/1.1 200 OK\r\nContent-Length: 4194305\r\n\r\n" + big + "x", 0, ""},
      {"HTTP/1.1 200 OK\r\nContent-Length: 99999999999999999999\r\n\r\n", 0, ""},
      {"HTTP/1.1 200 OK\r\n\r\n" + big, 0, ""},
      {"HTTP/1.1 700 Odd\r\n\r\nx", 0, ""},
      {"HTTP/1.1\r\n\r\nx", 0, ""},
      {"nothing of the kind", 0, ""},
      {"", 0, ""},
  };
  for (const auto& c : cases) {
    ASSERT_TRUE(write_file_atomically(folder_ / "case", c.answer));
    const uint64_t before = http_.responses();
    const HttpAnswer answer = http_.request("/case", nullptr, kLong);
    const std::string named = c.answer.substr(0, 80);
    EXPECT_EQ(answer.status, c.status) << named;
    EXPECT_EQ(answer.body, c.body) << named;
    EXPECT_EQ(http_.responses() - before, c.status != 0) << named;
  }
}

TEST_F(LoopbackHttpTest, AsksInFewWords) {
  const std::string body = "{\"prompt\":\"你好\"}";
  http_.request("/up", &body, kLong);
  std::string asked;
  ASSERT_TRUE(read_file(folder_ / "up.asked", 9999, &asked));
  EXPECT_EQ(asked, "POST /up HTTP/1.1\r\nHost: 127.0.0.1:" + port() +
                       "\r\nAuthorization: Bearer secret\r\nConnection: close\r\n"
                       "Content-Type: application/json\r\nContent-Length: 19\r\n\r\n" +
                       body);
  http_.request("/up", nullptr, kLong);
  ASSERT_TRUE(read_file(folder_ / "up.asked", 9999, &asked));
  EXPECT_EQ(asked, "GET /up HTTP/1.1\r\nHost: 127.0.0.1:" + port() +
                       "\r\nAuthorization: Bearer secret\r\nConnection: close\r\n\r\n");
}

TEST_F(LoopbackHttpTest, GivesUpOnServersThatNeverFinish) {
  EXPECT_EQ(http_.request("/endless", nullptr, kLong).status, 0);
  EXPECT_EQ(http_.request("/silent", nullptr, 50).status, 0);
  std::thread canceller([this] {
    cancel_.sleep_ms(50);
    cancel_.cancel();
  });
  EXPECT_EQ(http_.request("/silent", nullptr, kLong).status, 0);
  canceller.join();
  EXPECT_FALSE(cancel_.sleep_ms(kLong));
  ChildOptions late{"/bin/true"};
  late.cancel = &cancel_;
  EXPECT_EQ(ChildProcess().start(late), ECANCELED);
}

TEST_F(LoopbackHttpTest, KeepsTheKeyFromOtherPrograms) {
  ChildProcess other;
  ASSERT_EQ(other.start({"/bin/sleep", {"3600"}}), 0);
  LoopbackHttp http(other, cancel_);
  http.use_server(port_, "secret");
  ASSERT_TRUE(remove_file(folder_ / "up.asked"));
  EXPECT_EQ(http.request("/up", nullptr, kLong).status, 0);
  EXPECT_TRUE(http.foreign());
  http.use_server(free_port(), "secret");
  EXPECT_EQ(http.request("/up", nullptr, kLong).status, 0);
  EXPECT_FALSE(http.foreign());
  EXPECT_FALSE(file_exists(folder_ / "up.asked"));
}

}  // namespace
}  // namespace kolva::platform
