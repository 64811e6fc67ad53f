/*
 * Talks to a running service over its real control socket and compares the answers with what the
 * core in the same process holds. The fixture starts the service with a channel in a temporary
 * folder, and each test opens its own connections to the path it keeps. A request is one frame
 * written and one frame read back, so a connection that also receives snapshots must have them
 * read in turn. The tests cover settings patches, the lexicon requests and imported word lists.
 */
#include <thread>

#include "protocols/control_client.h"
#include "service/test_service.h"

namespace kvb {
namespace {

using mivora::ControlMessage;
using mivora::ControlMessageType;
using mivora::control_socket::Deadline;
using mivora::control_socket::Fd;

// Counted from the moment of the call, so each socket operation gets its own minute and a service
// that hangs makes the test fail instead of blocking it.
Deadline soon() { return Deadline::after_ms(60'000); }

class CoreControlTest : public ServiceTest {
 protected:
  void SetUp() override {
    ServiceTest::SetUp();
    // start() reads params_, so these are set before it. The path can be asked for only
    // afterwards, because start() also starts the control server.
    params_.runs_background_workers = true;
    params_.control_channel = "ime";
    params_.control_socket_dir = sockets_.path();
    start();
    path_ = core_->control_socket_path();
  }

  Fd connect() {
    Fd fd;
    // EXPECT, not ASSERT: a function that returns a value cannot use ASSERT. After a failure the
    // test goes on and its later reads and writes fail too.
    EXPECT_EQ(mivora::control_socket::connect_socket(path_, {}, soon(), -1, &fd), 0);
    return fd;
  }
  static void write(const Fd& fd, const std::vector<uint8_t>& bytes) {
    EXPECT_EQ(mivora::control_socket::write_frame(fd.get(), -1, soon(), bytes), 0);
  }
  static ControlMessage read(const Fd& fd) {
    ControlMessage message;
    EXPECT_EQ(mivora::control_socket::read_frame(fd.get(), -1, soon(), &message), 0);
    return message;
  }
  // Takes the next frame on the connection as the answer, whatever it is. A snapshot still waiting
  // there would be mistaken for it, which is why subscribers and editors use separate connections.
  static ControlMessage ask(const Fd& fd, ControlMessageType type, const std::string& payload) {
    std::vector<uint8_t> packet;
    EXPECT_TRUE(mivora::build_control_packet(type, {}, payload, &packet));
    write(fd, packet);
    return read(fd);
  }

  const kolva::platform::TestFolder sockets_;
  std::string path_;
};

TEST_F(CoreControlTest, ChangesSettingsAndTellsEverybodyOnce) {
  const Fd reader = connect();
  const auto subscribe = mivora::encode_control_subscribe({1});
  const ControlMessage first = ask(reader, ControlMessageType::subscribe, subscribe);
  // The answer to the subscription is already the first snapshot. It is used up here, so the next
  // frame on this connection must come from a change.
  EXPECT_EQ(first.payload, core_->runtime_json());

  const Fd editor = connect();
  // Both answers contain zero bytes, so the comparisons below give the length 8. Without it the
  // string would end at the first zero: one byte for `done`, none for `illegal`.
  const char* done = "\1\0\0\0\0\0\0\0";
  const char* illegal = "\0\0\0\0\x5c\0\0\0";
  const auto patch = [&](const char* json) {
    return ask(editor, ControlMessageType::patchUserConfig, json);
  };
  const ControlMessage changed = patch(R"({"voice":{"enable":true}})");
  EXPECT_EQ(changed.payload, std::string(done, 8));
  EXPECT_EQ(changed.generation.revision, first.generation.revision + 1);
  EXPECT_EQ(patch("{").payload, std::string(illegal, 8));
  // Repeating a value that is already set answers with the same generation. The broken patch
  // before it has made no new revision either.
  EXPECT_EQ(patch(R"({"voice":{"enable":true}})").generation, changed.generation);

  // Read only after all three patches: the first waiting frame must belong to the one that changed
  // something.
  const ControlMessage heard = read(reader);
  EXPECT_EQ(heard.generation, changed.generation);
  EXPECT_EQ(heard.payload, core_->runtime_json());
}

TEST_F(CoreControlTest, EndsWithTheSameSettingsForAllWhenTwoEdit) {
  std::vector<std::thread> editors;
  for (const char* key : {"page_size", "min_code_length"}) {
    editors.emplace_back([this, key] {
      // One connection for each thread, since on a shared one a thread could read the other's
      // answer.
      const Fd editor = connect();
      for (int i = 0; i < 100; ++i) {
        // The values run through 3, 4, 5, 6, 7 again and again; each thread changes only its own
        // key.
        const std::string json =
            std::string("{\"engine\":{\"") + key + "\":" + std::to_string(3 + i % 5) + "}}";
        ask(editor, ControlMessageType::patchUserConfig, json);
      }
    });
  }
  for (std::thread& editor : editors) editor.join();
  const Fd reader = connect();
  EXPECT_EQ(
      ask(reader, ControlMessageType::subscribe, mivora::encode_control_subscribe({1})).payload,
      core_->runtime_json());
}

TEST_F(CoreControlTest, ListsAndChangesTheUsersWords) {
  const Fd editor = connect();
  // `members` is pasted behind the closing quote of the resource, so it is either empty or starts
  // with a comma.
  const auto request = [&](const std::string& operation, const std::string& resource,
                           const std::string& members) {
    return ask(editor, ControlMessageType::lexiconRequest,
               R"({"kind":"pinyin","operation":")" + operation + R"(","resource":")" + resource +
                   "\"" + members + "}")
        .payload;
  };
  const auto error = [](int code) {
    // The comma at the end keeps a code from matching a longer one, such as 9 in 92.
    return testing::HasSubstr("\"error_code\":" + std::to_string(code) + ",");
  };
  const std::string word = R"(,"code":"keerwa","text":"柯尔娃","syllables":"ke:er:wa")";
  EXPECT_THAT(request("add", "user_lexicon", word), error(0));
  // The resource is refused before the entry is looked at: ENOTSUP, 45 on the wire.
  EXPECT_THAT(request("add", "candidate_preference", word), error(45));
  // Code and text are swapped. Both are short enough, so the validity check refuses them with
  // EILSEQ, 92 on the wire.
  EXPECT_THAT(request("add", "user_lexicon", R"(,"code":"柯尔娃","text":"keerwa")"), error(92));
  EXPECT_THAT(
      request("add", "user_lexicon", R"(,"code":"a","text":")" + std::string(256, 'x') + "\""),
      error(84));
  EXPECT_THAT(
      request("query", "user_lexicon", R"(,"query":"","offset":0,"limit":9)"),
      AllOf(error(0), testing::HasSubstr(R"("code":"keerwa")"), testing::HasSubstr("柯尔娃")));
  const uint32_t session = core_->create_session(0);
  // Typing the code shows that the word has reached the dictionary the sessions use, not just the
  // list.
  EXPECT_THAT(texts(type(session, "keerwa")), testing::Contains("柯尔娃"));
  // No order was stored for this code, so version 1 is a conflict: ESTALE, 70 on the wire.
  EXPECT_THAT(request("set_candidate_order", "manual_candidate_order",
                      R"(,"code":"shi","expected_version":1,"entries":[])"),
              error(70));
  EXPECT_THAT(
      request("delete", "user_lexicon", R"(,"entries":[{"code":"keerwa","text":"柯尔娃"}])"),
      error(0));
  EXPECT_THAT(request("clear", "user_lexicon", ""), error(45));
}

TEST_F(CoreControlTest, ImportsWordListsAndKeepsTheUsersOwnWords) {
  using testing::HasSubstr;
  const Fd editor = connect();
  const auto request = [&](const std::string& members) {
    return ask(editor, ControlMessageType::wordListRequest, "{\"operation\":" + members + "}")
        .payload;
  };
  const auto error = [](int code) {
    return HasSubstr("\"error_code\":" + std::to_string(code) + ",");
  };
  // A new session for each question, so no keys typed earlier can influence the candidates.
  const auto offers = [this](const std::string& keys, const char* word) {
    const uint32_t session = core_->create_session(0);
    const Words offered = texts(type(session, keys));
    core_->end_session(session);
    return std::find(offered.begin(), offered.end(), word) != offered.end();
  };
  const auto write = [](const std::string& path, const std::string& text) {
    ASSERT_TRUE(kolva::platform::write_file_atomically(path, text));
  };

  // Two names with the same content: the second import must be refused and name the first list.
  write(sockets_ / "k.txt", "昊天奇石 hao tian qi shi\n");
  write(sockets_ / "z.txt", "昊天奇石 hao tian qi shi\n");
  const std::string imported = request(R"("import","path":")" + (sockets_ / "k.txt") + "\"");
  EXPECT_THAT(imported, error(0));
  EXPECT_TRUE(offers("haotianqishi", "昊天奇石"));
  EXPECT_THAT(request(R"("import","path":")" + (sockets_ / "z.txt") + "\""),
              AllOf(error(0x20000007), HasSubstr(R"("existing_name":"k")")));
  EXPECT_THAT(request(R"("preview","path":")" + (sockets_ / "z.doc") + "\""), error(0x20000009));
  // The 6 skips `"id":"` and leaves the `wl` in the id, which then runs to the next quote.
  const size_t id = imported.find(R"("id":"wl)") + 6;
  const std::string list = imported.substr(id, imported.find('"', id) - id);
  EXPECT_THAT(request(R"("set_enabled","enabled":false,"id":")" + list + "\""), error(0));
  EXPECT_FALSE(offers("haotianqishi", "昊天奇石"));
  EXPECT_THAT(request(R"("remove","id":")" + list + "\""), error(0));
  EXPECT_THAT(request(R"("remove","id":")" + list + "\""), error(96));

  // In a raw string `\n` stays two characters, which JSON turns into a line break: two words, the
  // second without syllables.
  EXPECT_THAT(request(R"("add_words","text":"昊天 hao tian\nKolva Key")"),
              AllOf(error(0), HasSubstr(R"("status":"added")")));
  EXPECT_TRUE(offers("haotian", "昊天"));
  // An editor has put its mark at the start of the file.
  const std::string path = user_ / "wordlists/my-zh.tsv";
  write(path, "\xEF\xBB\xBF" + user_file("wordlists/my-zh.tsv"));
  EXPECT_THAT(request(R"("add_words","text":"奇石 qi shi")"), error(0));
  // The total counts all three words although the limit is 2, so the mark has cost none of them.
  EXPECT_THAT(request(R"("query_words","limit":2)"),
              AllOf(HasSubstr("昊天"), HasSubstr("奇石"), HasSubstr("\"total\":3")));
  EXPECT_TRUE(offers("haotian", "昊天"));
  const std::string word = R"({"language":"zh","text":"昊天","syllables":"hao tian"})";
  EXPECT_THAT(request(R"("set_reading","pinyin":"hao","word":)" + word), error(0x2000000B));
  EXPECT_THAT(request(R"("remove_words","words":[)" + word + "]"), error(0));
  EXPECT_THAT(request(R"("remove_words","words":[)" + word + "]"), error(96));
  EXPECT_FALSE(offers("haotian", "昊天"));
}

}  // namespace
}  // namespace kvb
