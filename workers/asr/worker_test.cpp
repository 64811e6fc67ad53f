// The worker as a program: what it does with the bytes that it is sent.

#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <thread>

#include "formats/test_voice_model.h"
#include "platform/test_folder.h"
#include "protocols/speech_worker.h"

namespace kolva::asr {
namespace {

using mivora::voice::VoiceModel;
using platform::ChildOptions;
using platform::ChildProcess;
using platform::Pipe;

// A relative path, so the tests must run from the directory that holds the bundle.
constexpr char kWorker[] = "KolvaIME.app/Contents/Helpers/kolva-asr-worker";

// What the worker says to the bytes before it ends, and how it ends.
std::string answer_to(const std::string& bytes, std::optional<int>* status) {
  Pipe requests;
  Pipe answers;
  ChildProcess worker;
  ChildOptions options;
  options.program = kWorker;
  options.input = requests.read_fd();
  options.output = answers.write_fd();
  EXPECT_EQ(worker.start(options), 0);
  // The worker has its own copies of these ends. If this process kept the writing end of the
  // answers, reading would never come to an end after the worker is gone.
  requests.close_read();
  answers.close_write();
  EXPECT_EQ(::write(requests.write_fd(), bytes.data(), bytes.size()),
            static_cast<ssize_t>(bytes.size()));
  // Room for exactly the one answer expected: 25 bytes before the message and the 16 of "model not
  // loaded". The loop must stop when it is full, because the worker keeps its output open while it
  // waits for more input.
  std::string answer(41, '\0');
  size_t got = 0;
  for (ssize_t more = 1; more > 0 && got < answer.size(); got += static_cast<size_t>(more)) {
    more = ::read(answers.read_fd(), &answer[got], answer.size() - got);
    if (more < 0) break;
  }
  answer.resize(got);
  // Closed only after the answer has been read. Earlier, the worker's reader could see the end of
  // the input and leave before the answer was written.
  requests.close_write();
  EXPECT_TRUE(worker.wait(60));
  *status = worker.exit_status();
  return answer;
}

std::string frame(uint16_t kind, const std::string& payload) {
  const auto head = header_bytes({kind, 2, static_cast<uint32_t>(payload.size())});
  return std::string(head.begin(), head.end()) + payload;
}

TEST(SpeechWorkerProgram, AnswersWithoutAModel) {
  std::optional<int> status;
  const std::string answer = answer_to(frame(2, transcribe_payload(0, true, {})), &status);
  // Must stop the test on a short answer, since substr throws when it starts beyond the end.
  ASSERT_EQ(answer.size(), 41u);
  EXPECT_EQ(answer.substr(25), "model not loaded");
  EXPECT_EQ(status, 0);  // its input was closed
}

TEST(SpeechWorkerProgram, EndsWhenItIsSentSomethingElse) {
  std::string next_version = frame(3, start_payload(1));
  next_version[4] = 2;
  std::string huge = frame(2, "");
  // No payload follows this header, so the worker has to refuse it on the header alone; otherwise
  // it would wait for bytes that never come.
  huge.replace(12, 4, std::string("\x01\x00\x00\x04", 4));
  // Each of these must end the worker without an answer: bytes that are no header, a changed
  // header, an unknown kind, or a payload that does not suit its kind.
  for (const std::string& bytes : {std::string("sixteen random b"), next_version, huge,
                                   frame(6, ""), frame(0x8002, ""), frame(3, "abc")}) {
    std::optional<int> status;
    EXPECT_EQ(answer_to(bytes, &status), "");
    EXPECT_EQ(status, 2) << bytes;
  }
}

TEST(SpeechWorkerProgram, EndsWithTheProgramThatStartedIt) {
  Pipe input;  // stays open: not what ends it
  Pipe output;
  ChildProcess parent;
  ChildOptions options;
  options.program = "/bin/sh";
  // A shell may give a background command an empty input, so the real one is kept as descriptor 3
  // and handed over from there. The shell prints the worker's process number and then waits, which
  // keeps it alive as the parent.
  options.arguments = {"-c", std::string("exec 3<&0; ") + kWorker + " <&3 & echo $!; wait"};
  options.input = input.read_fd();
  options.output = output.write_fd();
  ASSERT_EQ(parent.start(options), 0);
  const int shell = parent.pid();
  // Its answer says that it has noticed who started it.
  const std::string request = frame(3, start_payload(0));
  ASSERT_GT(::write(input.write_fd(), request.data(), request.size()), 0);
  std::string heard;
  // The shell's line and the worker's answer arrive through the same pipe. Reading stops at the
  // end of the message, as the pipe stays open and a further read would block.
  for (char letter = 0; !heard.ends_with("with this model"); heard += letter) {
    ASSERT_EQ(::read(output.read_fd(), &letter, 1), 1);
  }
  const int worker = std::atoi(heard.c_str());
  // The number is used with kill below, where 0 would mean this process's own group and 1 the
  // first process of the system.
  ASSERT_GT(worker, 1) << heard;
  ::kill(shell, SIGKILL);
  // Signal 0 only asks whether the process exists. One that has ended but was not reaped still
  // does, so its state, the third field of the stat file, is read too.
  while (::kill(worker, 0) == 0) {
    std::ifstream state("/proc/" + std::to_string(worker) + "/stat");
    std::string pid, name, letter;
    if (state >> pid >> name >> letter && letter == "Z") break;  // nobody reaps it here
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
}

TEST(SpeechWorkerProgram, HearsALongRecording) {
  if (!mivora::voice::models_can_run()) GTEST_SKIP() << mivora::voice::kNoModels;
  const platform::TestFolder folder;
  const auto model = install_stand_in(folder.path(), VoiceModel::SenseVoice);
  SpeechWorker worker;
  ASSERT_EQ(worker.start(kWorker), 0);
  Result result;
  constexpr int64_t kPatience = 300'000;
  ASSERT_EQ(worker.call(Kind::load, load_payload({0, 1, -1, {model.model_file, model.tokens}}),
                        kPatience, &result),
            SpeechWorker::Outcome::answered);
  ASSERT_EQ(result.error, "");
  // Five minutes make 4,800,000 samples, or 19,200,000 bytes as floats, far more than a pipe holds
  // at once. The worker has to put the payload together from many reads.
  const std::vector<float> silence(size_t{300} * 16'000);
  ASSERT_EQ(
      worker.call(Kind::transcribe, transcribe_payload(3, false, silence), kPatience, &result),
      SpeechWorker::Outcome::answered);
  // Language 3 comes back as "yue", so the number survived the way through the frame.
  EXPECT_EQ(result.text, "yue plain 你好。");
  worker.kill_now();
  // A call to a worker that is gone has to report that it is broken instead of waiting.
  EXPECT_EQ(worker.call(Kind::start, start_payload(0), kPatience, &result),
            SpeechWorker::Outcome::broken);
}

}  // namespace
}  // namespace kolva::asr
