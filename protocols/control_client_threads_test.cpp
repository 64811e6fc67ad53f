/*
 * Runs the real client against a server played by the test, over a socket in a folder of its own.
 * The server accepts, reads and writes in a fixed order while the client works on its thread, so
 * each blocking read also serves as the point where the two meet. Covered are the resending of
 * patches, the growing pauses and the single request.
 */
#include "protocols/control_client.h"

#include <gtest/gtest.h>
#include <poll.h>

#include "platform/test_folder.h"

namespace mivora {
namespace {

using control_socket::Deadline;
using control_socket::Fd;
using kolva::platform::TestFolder;

// Long enough for a slow machine; a passing test doesn't wait it out.
Deadline soon() { return Deadline::after_ms(60'000); }

// The server's part, played by the test.
class Server {
 public:
  explicit Server(const std::string& path) {
    EXPECT_EQ(control_socket::open_listener(path, {}, &listener_), 0);
  }
  ~Server() { control_socket::close_listener(&listener_); }

  // Drops the client before.
  void accept() {
    // Closing the old connection first is what makes a subscribed client come back, and the wait
    // below then sees it arrive.
    client_.reset();
    EXPECT_EQ(control_socket::wait_fd(listener_.fd.get(), POLLIN, -1, soon()), 0);
    client_.reset(control_socket::accept_client(listener_.fd.get(), {}));
  }
  std::string read(ControlMessageType type) {
    ControlMessage message;
    EXPECT_EQ(control_socket::read_frame(client_.get(), -1, soon(), &message), 0);
    EXPECT_EQ(message.type, type);
    return message.payload;
  }
  void write(ControlMessageType type, uint64_t revision, const std::string& payload) {
    std::vector<uint8_t> packet;
    ASSERT_TRUE(build_control_packet(type, {1, revision}, payload, &packet));
    EXPECT_EQ(control_socket::write_frame(client_.get(), -1, soon(), packet), 0);
  }

 private:
  control_socket::Listener listener_;
  Fd client_;
};

TEST(ControlClient, SendsPatchesOneByOneAndAgainWhenNoAnswerCame) {
  const TestFolder folder;
  const std::string path = folder / "kolva-dev.sock";
  Server server(path);
  std::atomic<uint64_t> newest{0};
  ControlClient client;
  client.patch_user_config("{\"a\":1}");
  client.patch_user_config("{\"b\":2}");
  client.patch_user_config("");
  ASSERT_TRUE(client.start(
      [&](const ConfigGeneration& generation, const std::string&) { newest = generation.revision; },
      path, nullptr));
  // The refused call must leave the first callback in place; the null one passed here would stop
  // `newest` from being updated.
  EXPECT_FALSE(client.start(nullptr, path, nullptr));
  EXPECT_EQ(errno, EALREADY);

  server.accept();
  // Four bytes of process id, two of pointer size and two reserved.
  EXPECT_EQ(server.read(ControlMessageType::subscribe).size(), 8u);
  server.write(ControlMessageType::configSnapshot, 7, "{}");
  EXPECT_EQ(server.read(ControlMessageType::patchUserConfig), "{\"a\":1}");

  server.accept();  // the old connection ends without an answer
  server.read(ControlMessageType::subscribe);
  // Certain by now: the client reads the old connection's snapshot before it finds the end behind
  // it, and only then subscribes again.
  EXPECT_EQ(newest, 7u);
  EXPECT_EQ(server.read(ControlMessageType::patchUserConfig), "{\"a\":1}");
  // A refusal is an answer as well: the first patch leaves the queue and the second follows.
  server.write(ControlMessageType::mutationResult, 8, encode_control_mutation_result({0, 22}));
  EXPECT_EQ(server.read(ControlMessageType::patchUserConfig), "{\"b\":2}");

  // Two answers to one patch: something is wrong, so start anew.
  server.write(ControlMessageType::mutationResult, 9, encode_control_mutation_result({1, 0}));
  server.write(ControlMessageType::mutationResult, 9, encode_control_mutation_result({1, 0}));
  server.accept();
  server.read(ControlMessageType::subscribe);
  client.stop();
}

TEST(ControlClient, PausesLongerAfterEachFailure) {
  int32_t current = 0;
  // The starting 0 is lifted to 100 and then doubled. 1600 is more than half of 2000, so the next
  // pause is the maximum itself and stays there.
  for (const int32_t expected : {100, 200, 400, 800, 1600, 2000, 2000}) {
    const ControlPause pause = control_pause(current, false, {});
    EXPECT_EQ(pause.wait_ms, expected);
    current = pause.next_ms;
  }
  // `current` has reached 2000 here, yet a healthy connection starts over at the least pause.
  EXPECT_EQ(control_pause(current, true, {}).wait_ms, 100);
}

TEST(ControlClient, AsksOneQuestionOnAConnectionOfItsOwn) {
  const TestFolder folder;
  const std::string path = folder / "kolva-dev.sock";
  ControlMessage answer;
  EXPECT_EQ(
      send_control_request(path, {}, {0, 0}, ControlMessageType::lexiconRequest, "{}", -1, &answer),
      ENOENT);
  // The server may start listening after the request below has begun, which is why that one gets a
  // minute to connect.
  std::thread peer([&] {
    Server server(path);
    server.accept();
    EXPECT_EQ(server.read(ControlMessageType::lexiconRequest), "{}");
    server.write(ControlMessageType::lexiconResult, 0, "[1]");
  });
  EXPECT_EQ(send_control_request(path, {}, {60'000, 60'000}, ControlMessageType::lexiconRequest,
                                 "{}", -1, &answer),
            0);
  EXPECT_EQ(answer.type, ControlMessageType::lexiconResult);
  EXPECT_EQ(answer.payload, "[1]");
  peer.join();
}

}  // namespace
}  // namespace mivora
