/*
 * Runs the JSON codecs of lexicon, backup and word list control on tables of texts and on records
 * that go out and come back. A table pairs a text with the verdict its decoder should give, and
 * expect_decodes runs each pair. Many cases sit on either side of a limit, such as 128 and 129
 * entries, so a shifted limit fails one of them. Where a whole text is compared, its member names
 * stand in alphabetical order, whatever order the encoder sets them in.
 */
#include <gmock/gmock.h>

#include "protocols/control_frame.h"
#include "protocols/lexicon_control.h"
#include "protocols/user_backup_control.h"
#include "protocols/word_list_control.h"

namespace mivora {
namespace {

// Decodes into a fresh record each time, so no case sees what an earlier one left. The message is
// cut to 200 bytes because some cases run to more than 32,000.
template <typename Record, typename Decode>
void expect_decodes(const std::string& text, bool expected, Decode decode) {
  Record record;
  EXPECT_EQ(decode(text, &record), expected) << text.substr(0, 200);
}

// Puts `item` in as it stands, so it must be a whole JSON value: x with 2 gives [x,x], and a count
// of 0 gives [].
std::string repeated(const std::string& item, int count) {
  std::string list = "[";
  for (int i = 0; i < count; ++i) list += (i > 0 ? "," : "") + item;
  return list + "]";
}

TEST(LexiconControl, RefusesRequestsThatAreNotExact) {
  const std::string head = R"({"kind":"pinyin","resource":"user_lexicon","operation":)";
  const std::string query = head + R"("query","query":"",)";
  // Enough for a deletion, but not for a candidate order, where `place` has to bring syllables
  // even when they are empty.
  const std::string entry = R"({"text":"a","code":"b"})";
  const std::string place = R"({"text":"a","code":"b","syllables":""})";
  const std::string order = head + R"("set_candidate_order","code":"a","expected_version":1,)";
  // An empty list is refused for a deletion but taken for an order, which has only an upper limit.
  // The offset 1.0 is refused for its form, though its value is whole. Names must match exactly,
  // so "Pinyin" and "user-lexicon" fail.
  const std::pair<std::string, bool> cases[] = {
      {query + R"("offset":0,"limit":128})", true},
      {query + R"("offset":0,"limit":129})", false},
      {query + R"("offset":0,"limit":0})", false},
      {query + R"("offset":-1,"limit":1})", false},
      {query + R"("offset":1.0,"limit":1})", false},
      {query + R"("limit":1})", false},
      {query + R"("offset":0,"limit":1,"exact_text":"yes"})", false},
      {head + R"("delete","entries":)" + repeated(entry, 128) + "}", true},
      {head + R"("delete","entries":)" + repeated(entry, 129) + "}", false},
      {head + R"("delete","entries":[]})", false},
      {head + R"("delete","entries":[{"text":"a"}]})", false},
      {order + R"("entries":[]})", true},
      {order + R"("entries":)" + repeated(place, 128) + "}", true},
      {order + R"("entries":[)" + entry + "]}", false},
      {head + R"("import","source_path":""})", false},
      {head + R"("query_system_entry_status","texts":["a",""]})", false},
      {head + R"("save"})", true},
      {head + R"("none"})", false},
      {R"({"kind":"Pinyin","resource":"user_lexicon","operation":"save"})", false},
      {R"({"kind":"wubi","resource":"user-lexicon","operation":"save"})", false},
      {R"({"kind":"wubi","operation":"save"})", false},
      {"[]", false}};
  for (const auto& [text, expected] : cases) {
    expect_decodes<LexiconControlRequest>(text, expected, decode_lexicon_request);
  }
}

TEST(LexiconControl, CarriesWhatBothSidesMean) {
  LexiconControlRequest request;
  request.operation = LexiconControlOperation::set_candidate_order;
  request.kind = UserDictKind::wubi;
  request.code = "shi";
  // The largest 64-bit value comes back whole only if no step passes it through a double.
  request.expected_version = ~uint64_t{0};
  request.order_entries = {{"是", "shi", "shi"}};
  std::string text;
  ASSERT_TRUE(encode_lexicon_request(request, &text));
  LexiconControlRequest read;
  ASSERT_TRUE(decode_lexicon_request(text, &read));
  EXPECT_EQ(read.kind, request.kind);
  EXPECT_EQ(read.expected_version, request.expected_version);
  EXPECT_EQ(read.order_entries, request.order_entries);

  LexiconControlResult result;
  result.operation = LexiconControlOperation::add;
  result.succeeded = true;
  ASSERT_TRUE(encode_lexicon_result(result, &text));
  EXPECT_EQ(text, R"({"error_code":0,"operation":"add","succeeded":true})");

  result.operation = LexiconControlOperation::query;
  result.query.entries = {{"你好", "nihao", -3, 7, "ni:hao"}};
  result.query.has_more = true;
  ASSERT_TRUE(encode_lexicon_result(result, &text));
  LexiconControlResult heard;
  ASSERT_TRUE(decode_lexicon_result(text, &heard));
  ASSERT_EQ(heard.query.entries.size(), 1u);
  EXPECT_EQ(heard.query.entries[0].text, "你好");
  EXPECT_EQ(heard.query.entries[0].frequency, -3);
  EXPECT_TRUE(heard.query.has_more);

  // The byte 0xFF occurs in no valid UTF-8, so the encoder has to report failure.
  result.query.entries[0].text = "\xff";
  EXPECT_FALSE(encode_lexicon_result(result, &text));

  // The bad text is still in result.query, but for this operation the encoder writes result.order
  // instead, so encoding succeeds again.
  result.operation = LexiconControlOperation::query_candidate_order;
  result.order.entries = {{"是", "shi", "shi", CandidateOrderReason::learned, true}};
  ASSERT_TRUE(encode_lexicon_result(result, &text));
  ASSERT_TRUE(decode_lexicon_result(text, &heard));
  EXPECT_EQ(heard.order.entries[0].reason, CandidateOrderReason::learned);
  // The 9 counts the word with both its quotes. The text stays valid JSON, so the refusal comes
  // from the unknown reason.
  text.replace(text.find("\"learned\""), 9, "\"guessed\"");
  EXPECT_FALSE(decode_lexicon_result(text, &heard));
}

TEST(UserBackupControl, WantsComponentsButToInspect) {
  // 4294967297 is 2^32 + 1 and would turn into 1 if it were cut to 32 bits before the range check.
  // Inspecting may leave components out, but a value that is there is still checked, hence the
  // refused -1.
  const std::pair<std::string, bool> cases[] = {
      {R"({"operation":"inspect","path":"/a"})", true},
      {R"({"operation":"export","path":"/a"})", false},
      {R"({"operation":"export","path":"/a","components":255})", true},
      {R"({"operation":"import","path":"/a","components":256})", false},
      {R"({"operation":"import","path":"/a","components":4294967297})", false},
      {R"({"operation":"import","path":"/a","components":"1"})", false},
      {R"({"operation":"inspect","path":"/a","components":-1})", false},
      {R"({"operation":"inspect","path":""})", false},
      {R"({"operation":"inspect","path":")" + std::string(32768, 'a') + "\"}", true},
      {R"({"operation":"inspect","path":")" + std::string(32769, 'a') + "\"}", false}};
  for (const auto& [text, expected] : cases) {
    expect_decodes<UserBackupControlRequest>(text, expected, decode_user_backup_request);
  }

  UserBackupControlResult failed;
  failed.operation = UserBackupOperation::import;
  failed.error_code = 28;
  failed.skipped_count = 2;
  std::string text;
  ASSERT_TRUE(encode_user_backup_result(failed, &text));
  EXPECT_EQ(text, R"({"error_code":28,"imported_count":0,"operation":"import",)"
                  R"("skipped_count":2,"succeeded":false})");
  // Keeps the error code 28 from `failed`: the encoder takes it together with succeeded.
  UserBackupControlResult good = failed;
  good.succeeded = true;
  good.summary.app_version = "1.2";
  ASSERT_TRUE(encode_user_backup_result(good, &text));
  UserBackupControlResult read;
  ASSERT_TRUE(decode_user_backup_result(text, &read));
  EXPECT_EQ(read.summary.app_version, "1.2");
  EXPECT_FALSE(decode_user_backup_result(
      R"({"error_code":0,"operation":"export","succeeded":true})", &read));
}

TEST(WordListControl, ReadsLenientlyAndThenChecks) {
  // Left without its closing brace, so that a case can add members such as syllables to the word
  // first.
  const std::string word = R"({"language":"zh","text":"词")";
  const std::string remove = R"({"operation":"remove_words","words":)";
  const std::string reading = R"(,"syllables":")";
  // For a listing, a word that is no object is let through, while a path that is a number is
  // refused. The offset 1e300 is beyond any 64-bit integer, so it has to be refused and not
  // converted.
  const std::pair<std::string, bool> cases[] = {
      {R"({"operation":"list"})", true},
      {R"({"operation":"list","path":1})", false},
      {R"({"operation":"list","word":"x"})", true},
      {R"({"operation":"list","id":")" + std::string(65, 'a') + "\"}", false},
      {R"({"operation":"set_enabled"})", false},
      {R"({"operation":"query_words"})", false},
      {R"({"operation":"query_words","limit":200})", true},
      {R"({"operation":"query_words","limit":201})", false},
      {R"({"operation":"query_words","limit":1,"offset":-1})", false},
      {R"({"operation":"query_words","limit":1,"offset":1e300})", false},
      {R"({"operation":"set_reading","pinyin":"ci","word":)" + word + "}}", true},
      {R"({"operation":"set_reading","pinyin":"","word":)" + word + "}}", false},
      {R"({"operation":"set_reading","pinyin":"a","word":{"language":"en","text":"a"}})", false},
      {remove + repeated(word + "}", 200) + "}", true},
      {remove + repeated(word + "}", 201) + "}", false},
      {remove + "[]}", false},
      {remove + "[" + word + reading + std::string(1024, 'a') + "\"}]}", true},
      {remove + "[" + word + reading + std::string(1025, 'a') + "\"}]}", false},
      {remove + "[" + word + R"(,"wubi":")" + std::string(17, 'a') + "\"}]}", false}};
  for (const auto& [text, expected] : cases) {
    expect_decodes<WordListControlRequest>(text, expected, decode_word_list_request);
  }
  WordListControlRequest request;
  // Without an "enabled" member the request reads as enabled.
  ASSERT_TRUE(decode_word_list_request(R"({"operation":"set_enabled","id":"a"})", &request));
  EXPECT_TRUE(request.enabled);
}

TEST(WordListControl, EndsAPageOfOwnWordsThatNoFrameHolds) {
  WordListControlResult result;
  result.operation = WordListOperation::query_words;
  result.total = 1000;
  // The two long strings alone come to 200 * 1,280 = 256,000 bytes, far over one payload, so the
  // encoder has to leave words out and still succeed.
  result.my_words.assign(200, {"zh", std::string(256, 'x'), std::string(1024, 'y'), "", false});
  std::string text;
  ASSERT_TRUE(encode_word_list_result(result, &text));
  EXPECT_LE(text.size(), kControlMaxPayload);
  WordListControlResult read;
  ASSERT_TRUE(decode_word_list_result(text, &read));
  // The total stays at 1,000 though fewer words are sent, so a reader can tell that more exist.
  EXPECT_EQ(read.total, 1000u);
  // At most 51 such words fit into 65,536 bytes (65,536 / 1,280); asking for more than 30 leaves
  // space for the JSON around them.
  EXPECT_GT(read.my_words.size(), 30u);

  result = {};
  result.operation = WordListOperation::list;
  ASSERT_TRUE(encode_word_list_result(result, &text));
  EXPECT_EQ(text, R"({"error_code":0,"lists":[],"operation":"list","succeeded":false})");
  // The 1 among the lists is skipped without an error, and of the two rows of words, which differ
  // in length, one is kept.
  ASSERT_TRUE(decode_word_list_result(
      R"({"operation":"import","succeeded":true,"error_code":0,"lists":[1,{"id":"a"}],)"
      R"("words":[["a","b"],["a","b","c"]],"list":{"file_name":"k.txt","read":3}})",
      &read));
  ASSERT_EQ(read.lists.size(), 1u);
  EXPECT_TRUE(read.lists[0].enabled);
  EXPECT_EQ(read.sample_words.size(), 1u);
  EXPECT_EQ(read.list.read, 3u);
}

}  // namespace
}  // namespace mivora
