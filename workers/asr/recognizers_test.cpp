#include "workers/asr/recognizers.h"

#include <gtest/gtest.h>

#include <limits>

#include "formats/test_voice_model.h"
#include "platform/directories.h"
#include "platform/files.h"
#include "platform/test_folder.h"
#include "protocols/trial_sound.h"
#include "workers/asr/qwen_text.h"

namespace mivora::voice {
namespace {

using kolva::platform::TestFolder;

TEST(SenseTokens, ReadOddLines) {
  // Only three lines count. "a b 5" loses its carriage return and splits at the last space, "< 1"
  // fills entry 1, and "z 1x" then replaces it, because reading the number stops at the x. The
  // rest have no space, no text, or a number out of range. The highest number is 5, so there are
  // six entries, and those never named stay empty.
  const auto tokens = parse_sense_tokens("a b 5\r\nnone\n 3\nx 2000000\ny -1\n\n< 1\nz 1x\n");
  ASSERT_EQ(tokens.size(), 6u);
  EXPECT_EQ(tokens[5], "a b");
  EXPECT_EQ(tokens[1], "z");
  EXPECT_EQ(tokens[3], "");
}

TEST(BestPath, WritesWhatWasHeard) {
  const std::vector<std::string> tokens{"", "▁he", "llo", "<|zh|>", "<", "▁you"};
  // Builds rows of seven scores with a single 1 in the column that shall win. There are only six
  // tokens, so column 6 stands for an id beyond the list.
  const auto path = [&](const std::vector<size_t>& ids) {
    std::vector<float> scores(ids.size() * 7);
    for (size_t i = 0; i < ids.size(); ++i) scores[i * 7 + ids[i]] = 1;
    return best_path(scores, ids.size(), tokens);
  };
  // The tag 3 is left out, the second 1 is a repeat, 0 is a pause and 6 has no token. That leaves
  // "▁he", "llo" and "▁you", whose marks become spaces before the leading one is cut.
  EXPECT_EQ(path({3, 1, 1, 2, 0, 5, 6}), "hello you");
  // The second 4 is a repeat, but after the pause 4 counts again. A lone "<" is text; only "<|"
  // begins a tag.
  EXPECT_EQ(path({4, 4, 0, 4}), "<<");
  EXPECT_EQ(path({}), "");
  // Equal scores: the first counts.
  EXPECT_EQ(best_path(std::vector<float>(14), 2, tokens), "");
}

TEST(QwenText, LeavesTheLanguageAndLongRunsOut) {
  struct Case {
    std::string bytes;
    bool forced;
    std::string text;
  };
  // Among the expectations: a run of 25 equal letters shrinks to one while a run of 20 stays, and
  // half a character comes back unchanged.
  const Case cases[] = {
      {"language Chinese<asr_text> 你好 \n", false, "你好"},
      {" Language NONE <asr_text>你好", true, ""},
      {" language Chin", false, ""},
      {"language Chin", true, "language Chin"},
      {"a" + std::string(25, 'b') + "c", true, "abc"},
      {std::string(20, 'b'), true, std::string(20, 'b')},
      {"\xE4\xBD", true, "\xE4\xBD"},
  };
  for (const Case& c : cases) EXPECT_EQ(text_of(c.bytes, c.forced), c.text) << c.bytes;
}

TEST(QwenText, KeepsWholeCharactersOfTheLastPass) {
  QwenTokens tokens;
  // 你 in two tokens, a letter, and one that writes nothing.
  ASSERT_TRUE(parse_qwen_tokens("E4bd\t0\na0\t0\n61\tx\r\n62\t", &tokens));
  // Tokens 0 and 1 join into one character and 2 adds the letter. Token 3, with nothing after its
  // tab, adds nothing, and neither do -1 and 4, which name no token.
  EXPECT_EQ(bytes_of(tokens, std::vector<int64_t>{0, 1, 2, 3, -1, 4}), "你a");
  const auto kept = [&](const std::vector<int64_t>& last) { return tokens_to_keep(tokens, last); };
  // The last five tokens are always given up, so five leave none and six leave one.
  EXPECT_EQ(kept({2, 2, 2, 2, 2}), 0u);
  EXPECT_EQ(kept({2, 2, 2, 2, 2, 2}), 1u);
  // Seven tokens less five leave 2 and 0, but 0 is only the first part of a character, so the
  // count goes back to 1. In the next case the same step leads to 0.
  EXPECT_EQ(kept({2, 0, 1, 2, 2, 2, 2}), 1u);
  EXPECT_EQ(kept({0, 1, 2, 2, 2, 2}), 0u);
  // In turn: no tab, an odd number of digits, an empty line in the middle, and letters that are
  // not hexadecimal.
  for (const char* bad : {"61", "6\t0", "61\t0\n\n61\t0", "zz\t0"}) {
    EXPECT_FALSE(parse_qwen_tokens(bad, &tokens)) << bad;
  }
}

class Models : public testing::Test {
 protected:
  kolva::asr::Result load(VoiceModel model) {
    const InstalledModel files = install_stand_in(folder_.path(), model);
    if (model == VoiceModel::SenseVoice) {
      return recognizers_.load(0, 1, -1, {files.model_file, files.tokens});
    }
    // The recognizer takes these by position, so their order must match the one in which load
    // passes them on.
    return recognizers_.load(
        1, 1, -1, {files.model_file, files.decoder, files.tokens, files.mel, files.config});
  }
  void damage(const std::string& name, const std::string& bytes) {
    write_test_file(folder_ / name, bytes);
  }
  std::string file(const std::string& name) const { return folder_ / name; }

  void SetUp() override {
    if (!models_can_run()) GTEST_SKIP() << kNoModels;
    // The library for models lies beside the resources.
    using kolva::platform::Directory;
    kolva::platform::set_directory_override(Directory::Resource, KOLVA_TEST_DATA "/..");
  }

  TestFolder folder_;
  kolva::asr::Recognizers recognizers_;
  const std::vector<float> sound_ = trial_sound();
};

TEST_F(Models, SenseVoiceHearsTheLanguageItWasTold) {
  ASSERT_EQ(load(VoiceModel::SenseVoice).error, "");
  EXPECT_EQ(recognizers_.transcribe(1, true, sound_).text, "zh itn 你好。");
  EXPECT_EQ(recognizers_.transcribe(2, false, sound_).text, "en plain 你好。");
  // There is no language 9, so it is taken as Automatic.
  EXPECT_EQ(recognizers_.transcribe(9, false, sound_).text, "auto plain 你好。");
  // No samples make no frames, which counts as success with empty text.
  const kolva::asr::Result nothing = recognizers_.transcribe(1, true, {});
  EXPECT_TRUE(nothing.ok);
  EXPECT_EQ(nothing.text, "");
  const float nan = std::numeric_limits<float>::quiet_NaN();
  EXPECT_TRUE(recognizers_.transcribe(1, true, std::vector<float>(16'000, nan)).ok);
  EXPECT_EQ(recognizers_.start(1).error, "no text while speaking with this model");
}

// The stand-in notices when it is not given back what it remembered.
TEST_F(Models, QwenFollowsAGrowingRecording) {
  ASSERT_EQ(load(VoiceModel::Qwen3Asr).error, "");
  EXPECT_EQ(recognizers_.transcribe(1, true, sound_).text, "你好。");
  std::vector<float> recording;
  // The copies must reach beyond sample 300,000, which is changed below, and beyond the 17
  // seconds, or 272,000 samples, of the longest partial pass.
  for (int i = 0; i < 4; ++i) recording.insert(recording.end(), sound_.begin(), sound_.end());
  ASSERT_TRUE(recognizers_.start(1).ok);
  for (const size_t seconds : {1, 9, 10, 17}) {
    // Every pass gets the recording from its beginning, not just the new part.
    const std::vector<float> heard(recording.begin(),
                                   recording.begin() + static_cast<ptrdiff_t>(seconds * 16'000));
    const kolva::asr::Result result = recognizers_.partial(heard);
    // Joined, so that a failed pass shows its message in the comparison.
    EXPECT_EQ(result.error + result.text, "你好。") << seconds;
  }
  recording[300'000] = 1;  // louder than all before: what was kept no longer fits
  EXPECT_EQ(recognizers_.partial(recording).text, "你好。");
  EXPECT_EQ(recognizers_.finish(recording).text, "你好。");
  EXPECT_EQ(recognizers_.finish({}).text, "");
  const float nan = std::numeric_limits<float>::quiet_NaN();
  EXPECT_TRUE(recognizers_.finish(std::vector<float>(160'000, nan)).ok);
}

TEST_F(Models, RefuseWhatIsDamaged) {
  const InstalledModel sense = install_stand_in(folder_.path(), VoiceModel::SenseVoice);
  const InstalledModel qwen = install_stand_in(folder_.path(), VoiceModel::Qwen3Asr);
  std::string model;
  ASSERT_TRUE(kolva::platform::read_file(sense.model_file, 1 << 20, &model));
  damage("cut.onnx", model.substr(0, model.size() / 2));
  // A line without a tab, which the Qwen token reader refuses.
  damage("odd.txt", "61\n");
  // One good line for the Qwen reader. The SenseVoice reader finds no space in it and so no tokens
  // at all, which is why this file serves in two cases.
  damage("few.txt", "61\t0\n");
  damage("few.bin", std::string(102'911, 'x'));
  damage("no.json", "{");
  damage("odd.json", R"({"prefix":[1.5]})");
  struct Case {
    uint32_t model;
    std::vector<std::string> paths;
    std::string error;
  };
  const Case cases[] = {
      {0, {sense.model_file}, "unknown model kind"},
      {2, {sense.model_file, sense.tokens}, "unknown model kind"},
      {0, {sense.model_file, file("missing")}, "cannot read tokens.txt"},
      {0, {file("cut.onnx"), sense.tokens}, "onnxruntime: "},
      {0, {file("missing"), sense.tokens}, "onnxruntime: "},
      {0, {qwen.model_file, sense.tokens}, "not a SenseVoice model"},
      {0, {sense.model_file, file("few.txt")}, "not a SenseVoice model"},
      {1, {"", "", file("missing"), "", ""}, "cannot read the tokens"},
      {1, {"", "", file("odd.txt"), "", ""}, "bad tokens line"},
      {1, {"", "", file("few.txt"), "", ""}, "too few tokens"},
      {1, {"", "", qwen.tokens, file("few.bin"), ""}, "cannot read the mel filters"},
      {1, {"", "", qwen.tokens, qwen.mel, file("no.json")}, "[json.exception"},
      {1, {"", "", qwen.tokens, qwen.mel, file("odd.json")}, "bad qwen3-asr.json"},
      {1,
       {qwen.model_file, sense.model_file, qwen.tokens, qwen.mel, qwen.config},
       "not a Qwen3-ASR decoder"},
  };
  for (const Case& c : cases) {
    // A working model comes first, so that the last check of the loop proves that the failed load
    // has removed it.
    ASSERT_TRUE(load(VoiceModel::SenseVoice).ok);
    const kolva::asr::Result result = recognizers_.load(c.model, 1, -1, c.paths);
    EXPECT_FALSE(result.ok);
    // Only the start is compared, since the libraries add details of their own.
    EXPECT_TRUE(result.error.starts_with(c.error)) << result.error << " is not " << c.error;
    EXPECT_EQ(recognizers_.transcribe(0, true, sound_).error, "model not loaded");
  }
  // Both files are good here, so the device number alone causes the refusal.
  EXPECT_EQ(recognizers_.load(0, 1, 0, {sense.model_file, sense.tokens}).error,
            "no graphics card support on this system");
}

}  // namespace
}  // namespace mivora::voice
