/*
 * Tests the server over real sockets, with peers that write and read frames as a client program
 * would. The fixture keeps the settings in a string, and its handlers act on the text they get, so
 * a test picks success, refusal or an exception by what it sends. The tests cover answers and
 * revisions, clients that misbehave or stay silent, editors at work at the same time, and stopping
 * during a blocked write.
 */
#include "service/control/control_server.h"

#include <gmock/gmock.h>

#include <memory>
#include <stdexcept>

#include "platform/test_folder.h"

namespace mivora {
namespace {

using control_socket::Deadline;
using control_socket::Fd;
using kolva::platform::TestFolder;

// A minute is far more than a step needs; it makes a test fail where it would otherwise hang.
Deadline soon() { return Deadline::after_ms(60'000); }

struct Peer {
  explicit Peer(const std::string& path) {
    EXPECT_EQ(control_socket::connect_socket(path, {}, soon(), -1, &fd), 0);
  }
  void send(ControlMessageType type, const std::string& payload, ConfigGeneration generation = {}) {
    std::vector<uint8_t> packet;
    ASSERT_TRUE(build_control_packet(type, generation, payload, &packet));
    EXPECT_EQ(control_socket::write_frame(fd.get(), -1, soon(), packet), 0);
  }
  ControlMessage read() {
    ControlMessage message;
    EXPECT_EQ(control_socket::read_frame(fd.get(), -1, soon(), &message), 0);
    return message;
  }
  // False when the server refuses the connection.
  bool is_served() {
    std::vector<uint8_t> packet;
    ControlMessage answer;
    // Connecting succeeds even when the server drops the connection right after, so only an
    // answered ping proves that the peer has a place.
    return build_control_packet(ControlMessageType::ping, {}, "", &packet) &&
           control_socket::write_frame(fd.get(), -1, soon(), packet) == 0 &&
           control_socket::read_frame(fd.get(), -1, soon(), &answer) == 0;
  }
  bool is_closed() {
    ControlMessage message;
    // Expects the end of the connection as the very next thing: a frame or a timeout gives another
    // result.
    return control_socket::read_frame(fd.get(), -1, soon(), &message) == ECONNRESET;
  }
  Fd fd;
};

class ControlServerTest : public testing::Test {
 protected:
  void start(const ControlSocketOptions& options = {}) {
    // The words steer the handlers: "throw", "refuse" and "fail" make a change go wrong in three
    // ways, "long" makes settings that are one byte too big for a frame, and other text becomes
    // the settings.
    ASSERT_TRUE(server_.start(
        [this] {
          std::lock_guard lock(mutex_);
          return settings_;
        },
        [this](UserConfigMutationKind, const std::string& text, uint64_t* error) {
          if (text == "throw") throw std::runtime_error("no");
          if (text == "refuse") {
            *error = ECANCELED;
            return false;
          }
          if (text == "fail") return false;
          std::lock_guard lock(mutex_);
          settings_ = text == "long" ? std::string(kControlMaxPayload + 1, 'x') : text;
          return true;
        },
        [](ControlMessageType type, const std::string& text, ControlMessageType* answer_type,
           std::string* answer) {
          // A type that doesn't belong to the request, which the server must not pass on.
          if (type == ControlMessageType::pluginRequest) *answer_type = ControlMessageType::pong;
          *answer = text;
          return text != "refuse";
        },
        path_, options));
  }

  // Connects until there is room.
  std::unique_ptr<Peer> served_peer() {
    auto peer = std::make_unique<Peer>(path_);
    while (!peer->is_served()) peer = std::make_unique<Peer>(path_);
    return peer;
  }

  void set(const std::string& settings) {
    {
      // Released before publishing, because the snapshot handler takes the same mutex and would
      // otherwise wait for ever.
      std::lock_guard lock(mutex_);
      settings_ = settings;
    }
    EXPECT_TRUE(server_.publish_snapshot());
  }

  const TestFolder folder_;
  const std::string path_ = folder_ / "kolva-dev.sock";
  std::mutex mutex_;
  std::string settings_ = "{}";
  // Declared last and so destroyed first: its threads have ended before the mutex and the settings
  // they use go away.
  ControlServer server_;
};

TEST_F(ControlServerTest, AnswersChangesAndTellsAllWhoSubscribed) {
  start();
  Peer editor(path_);
  Peer reader(path_);
  reader.send(ControlMessageType::subscribe, encode_control_subscribe({1}));
  const ControlMessage first = reader.read();
  EXPECT_EQ(first.payload, "{}");
  EXPECT_EQ(first.generation, server_.generation());
  EXPECT_EQ(first.generation.revision, 1u);
  EXPECT_NE(first.generation.epoch, 0u);
  EXPECT_EQ(server_.subscriber_count(), 1u);

  // The second "a" succeeds but stays at revision 2, as the text is the same. "fail" gives no
  // reason and gets the server's EILSEQ, sent as 92; the exception becomes EIO, 5; "refuse" brings
  // its own ECANCELED, 89; "long" ends in EOVERFLOW, 84. None of them uses up a revision, so "b"
  // gets 3.
  struct {
    const char* text;
    ControlMutationResult result;
    uint64_t revision;
  } cases[] = {{"a", {1, 0}, 2},     {"a", {1, 0}, 2},       {"fail", {0, 92}, 2},
               {"throw", {0, 5}, 2}, {"refuse", {0, 89}, 2}, {"long", {0, 84}, 2},
               {"b", {1, 0}, 3}};
  for (const auto& [text, result, revision] : cases) {
    editor.send(ControlMessageType::patchUserConfig, text);
    const ControlMessage answer = editor.read();
    EXPECT_EQ(answer.type, ControlMessageType::mutationResult);
    EXPECT_EQ(answer.payload, encode_control_mutation_result(result)) << text;
    EXPECT_EQ(answer.generation, (ConfigGeneration{first.generation.epoch, revision})) << text;
  }
  // Revision 2 may be replaced in the queue before it is sent, so the reader waits for the last
  // text and doesn't count frames.
  std::string heard;
  while (heard != "b") heard = reader.read().payload;
}

TEST_F(ControlServerTest, ClosesOnlyTheConnectionThatMisbehaves) {
  ControlSocketOptions options;
  // One place for the good peer and one for the bad ones in turn. Each bad peer must therefore
  // really be gone before the next is served.
  options.max_clients = 2;
  start(options);
  Peer good(path_);
  good.send(ControlMessageType::ping, "");
  EXPECT_EQ(good.read().type, ControlMessageType::pong);
  struct {
    ControlMessageType type;
    std::string payload;
    ConfigGeneration generation;
  } cases[] = {{ControlMessageType::ping, "x", {}},
               {ControlMessageType::ping, "", {1, 0}},
               {ControlMessageType::replaceUserConfig, "", {}},
               {ControlMessageType::subscribe, encode_control_subscribe({0}), {}},
               {ControlMessageType::subscribe, encode_control_subscribe({1, 2}), {}},
               {ControlMessageType::wordListRequest, "refuse", {}},
               {ControlMessageType::wordListRequest, "", {}},
               {ControlMessageType::pluginRequest, "wrong answer", {}}};
  for (const auto& [type, payload, generation] : cases) {
    // The place of the one before is free in a moment.
    const auto bad = served_peer();
    bad->send(type, payload, generation);
    EXPECT_TRUE(bad->is_closed()) << static_cast<int>(type) << payload;
  }
  // Gets no answer and does no harm: the next frame read is the pong of the ping that follows.
  good.send(ControlMessageType{99}, "ignored");
  good.send(ControlMessageType::ping, "");
  EXPECT_EQ(good.read().type, ControlMessageType::pong);

  const auto second = served_peer();
  // The good peer and the second hold both places.
  EXPECT_TRUE(Peer(path_).is_closed());  // one too many
}

TEST_F(ControlServerTest, EndsSilentConnectionsButNoSubscriptions) {
  ControlSocketOptions options;
  options.idle_timeout_ms = 50;
  start(options);
  Peer reader(path_);
  reader.send(ControlMessageType::subscribe, encode_control_subscribe({1}));
  reader.read();
  // Each of these peers says nothing until the server closes it after about 50 ms. The reader is
  // silent through both waits, longer than the limit, and must still hear the change below.
  EXPECT_TRUE(Peer(path_).is_closed());
  EXPECT_TRUE(Peer(path_).is_closed());
  set("later");
  EXPECT_EQ(reader.read().payload, "later");
}

TEST_F(ControlServerTest, PublishesTheNewestSettingsLast) {
  start();
  std::vector<std::thread> editors;
  // The texts run from 0 to 49, 100 to 149 and so on, so the 200 changes all differ and each one
  // needs a revision of its own.
  for (int editor = 0; editor < 4; ++editor) {
    editors.emplace_back([this, editor] {
      Peer peer(path_);
      for (int i = 0; i < 50; ++i) {
        peer.send(ControlMessageType::patchUserConfig, std::to_string(editor * 100 + i));
        peer.read();
      }
    });
  }
  for (std::thread& editor : editors) editor.join();
  Peer reader(path_);
  reader.send(ControlMessageType::subscribe, encode_control_subscribe({1}));
  // All editors have had their answers, so nothing changes the settings any more, and the stored
  // snapshot has to match them. An older text here would mean that a publisher was overtaken.
  EXPECT_EQ(reader.read().payload, settings_);
}

TEST_F(ControlServerTest, StopsAtOnceWhileAClientDoesNotRead) {
  settings_ = std::string(kControlMaxPayload, 'x');
  ControlSocketOptions options;
  // Ten minutes, so that the time limit can't be what ends the blocked write; only the stop can.
  options.io_timeout_ms = 600'000;
  start(options);
  Peer deaf(path_);
  // The handler sends each text back at full length and nobody reads it, so the server's thread
  // gets stuck writing.
  for (int i = 0; i < 5; ++i) deaf.send(ControlMessageType::lexiconRequest, settings_);
  server_.stop();
  const ConfigGeneration before = server_.generation();
  // The same object and path must work again, which needs the stop signal of the last run cleared.
  // The new epoch shows that this is another run, though its revision is 1 again.
  start();
  EXPECT_NE(server_.generation().epoch, before.epoch);
}

}  // namespace
}  // namespace mivora
