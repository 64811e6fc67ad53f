// Types sentences as a person does, letters without spaces and the space bar for
// the first candidate, and tells how much of the text came out right.
//
//   accuracy FILE...
//
// A file has lines "what is typed TAB the text". Of a file whose name holds
// ".held_out." only the figures are printed: nobody may mend the words by its
// sentences.

#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <memory>
#include <numeric>
#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "KolvaIME/accuracy/sentences.h"
#include "KolvaIME/adapter/key_map.h"
#include "bridge/kvb_service.h"
#include "bridge/kvb_session.h"
#include "platform/characters.h"
#include "platform/files.h"
#include "platform/main_queue.h"
#include "platform/test_folder.h"
#include "platform/text_lines.h"

namespace {

namespace files = kolva::platform;
using kolva::readSentences;
using kolva::Sentence;
using kolva::platform::next_line;

constexpr uint64_t kMaxFileBytes = 16 << 20;
// More than any stretch between two marks has words.
constexpr int kMaxSpaces = 64;

// A text field that keeps nothing but its text.
class Typist {
 public:
  explicit Typist(kvb::KVBService& service) : session_(service.createSessionWithCapabilities(0)) {}

  std::string type(std::string_view keys) {
    session_->focusIn();
    for (const char key : keys) {
      if (key < 'a' || key > 'z') takeAll();
      press(key);
    }
    takeAll();
    return text_;
  }

 private:
  void takeAll() {
    for (int i = 0; last_.composing && i < kMaxSpaces; ++i) press(' ');
  }

  void press(char key) {
    uint32_t code = 0;
    uint32_t modifiers = 0;
    if (key >= 'a' && key <= 'z') code = static_cast<uint32_t>(key - 'a' + 'A');
    if (key == ' ') code = kolva::VK::space;
    if (key == ',') code = kolva::VK::oemComma;
    if (key == '.') code = kolva::VK::oemPeriod;
    if (key == '?') code = kolva::VK::oem2;
    if (key == '!') code = '1';
    if (key == '?' || key == '!') modifiers = static_cast<uint32_t>(kolva::EngineModifiers::shift);

    const size_t shown = last_.page.items.size();
    last_ = session_->processKeyCode(code, modifiers, false, shown > 0,
                                     static_cast<uint32_t>(shown), last_.composing);
    text_ += last_.commitText;
    if (!last_.eaten) text_ += key;
  }

  std::shared_ptr<kvb::KVBSession> session_;
  kvb::KVBKeyResult last_;
  std::string text_;
};

// Types every `step`-th sentence, in a home folder of its own, and writes the
// answers there. One service runs in a process, hence one process a share.
int typeShare(const std::vector<Sentence>& sentences, size_t first, size_t step,
              const std::string& home) {
  ::setenv("KOLVA_HOME", home.c_str(), 1);
  kolva::platform::main_queue();  // belongs to the thread that first asks for it
  kvb::KVBServiceConfiguration configuration;
  configuration.dataDirectory = KOLVA_DATA;
  configuration.userDataDirectory = home + "user";
  configuration.runsBackgroundWorkers = false;
  configuration.queryDeadlineMilliseconds = 0;  // the same on a slow machine
  files::create_directories(configuration.userDataDirectory);
  files::write_file_atomically(configuration.userDataDirectory + "/default.json",
                               R"({"engine": {"candidate_learning": false}})");

  const auto service = std::make_shared<kvb::KVBService>();
  kvb::KVBError error;
  if (!service->startWithConfiguration(configuration, &error)) {
    std::fprintf(stderr, "accuracy: the engine did not start: %s\n", error.message.c_str());
    return 1;
  }
  std::string answers;
  for (size_t i = first; i < sentences.size(); i += step) {
    answers += Typist(*service).type(sentences[i].typed) + "\n";
  }
  service->stop();
  return files::write_file_atomically(home + "answers", answers) ? 0 : 1;
}

bool readShare(std::vector<Sentence>* sentences, size_t first, size_t step,
               const std::string& home) {
  std::string answers;
  if (!files::read_file(home + "answers", kMaxFileBytes, &answers)) return false;
  std::string_view rest = answers;
  std::string_view line;
  for (size_t i = first; i < sentences->size(); i += step) {
    if (!next_line(&rest, &line)) return false;
    (*sentences)[i].answer = line;
  }
  return true;
}

bool typeAll(std::vector<Sentence>* sentences) {
  const kolva::platform::TestFolder scratch;
  const size_t shares = std::clamp(std::thread::hardware_concurrency() / 2, 1U, 8U);
  const auto home = [&](size_t share) { return scratch / std::to_string(share) + "/"; };
  std::vector<pid_t> workers;
  for (size_t share = 0; share < shares; ++share) {
    if (!files::create_directory(home(share))) return false;
    const pid_t worker = ::fork();
    if (worker == 0) ::_exit(typeShare(*sentences, share, shares, home(share)));
    workers.push_back(worker);
  }
  bool good = true;
  for (size_t share = 0; share < shares; ++share) {
    int status = 0;
    good = ::waitpid(workers[share], &status, 0) > 0 && status == 0 &&
           readShare(sentences, share, shares, home(share)) && good;
  }
  return good;
}

// Marks are left out: they always come out right and would flatter the figure.
std::u32string characters(std::string_view text) {
  std::u32string out;
  for (size_t pos = 0; pos < text.size();) {
    const char32_t character = mivora::utf8_code_point_at(text, &pos);
    if (std::u32string_view(U"，。？！,.?!").find(character) == std::u32string_view::npos) {
      out += character;
    }
  }
  return out;
}

// The length of the text less the fewest changes that mend the answer.
size_t rightCharacters(const std::u32string& text, const std::u32string& answer) {
  std::vector<size_t> row(answer.size() + 1);
  std::iota(row.begin(), row.end(), 0);
  for (size_t i = 1; i <= text.size(); ++i) {
    size_t diagonal = std::exchange(row[0], i);
    for (size_t j = 1; j <= answer.size(); ++j) {
      const size_t replaced = diagonal + (text[i - 1] == answer[j - 1] ? 0 : 1);
      diagonal = row[j];
      row[j] = std::min({replaced, row[j] + 1, row[j - 1] + 1});
    }
  }
  return text.size() - std::min(text.size(), row.back());
}

void report(const std::string& path, const std::vector<Sentence>& sentences) {
  size_t all = 0;
  size_t right = 0;
  std::vector<const Sentence*> failed;
  for (const Sentence& sentence : sentences) {
    const std::u32string text = characters(sentence.text);
    all += text.size();
    right += rightCharacters(text, characters(sentence.answer));
    if (sentence.answer != sentence.text) failed.push_back(&sentence);
  }
  const std::string name = path.substr(path.rfind('/') + 1);
  std::printf(
      "%-24s characters %.4f  sentences %.4f  (%zu of %zu)\n", name.c_str(),
      static_cast<double>(right) / static_cast<double>(std::max<size_t>(all, 1)),
      static_cast<double>(sentences.size() - failed.size()) / static_cast<double>(sentences.size()),
      sentences.size() - failed.size(), sentences.size());
  if (name.find(".held_out.") != std::string::npos) return;
  for (const Sentence* sentence : failed) {
    std::printf("  %s\n    wanted %s\n    typed  %s\n", sentence->typed.c_str(),
                sentence->text.c_str(), sentence->answer.c_str());
  }
}

}  // namespace

int main(int argc, char** argv) {
  std::vector<Sentence> all;
  std::vector<size_t> ends;
  for (int i = 1; i < argc; ++i) {
    if (!readSentences(argv[i], &all)) {
      std::fprintf(stderr, "accuracy: cannot read the sentences of %s\n", argv[i]);
      return 1;
    }
    ends.push_back(all.size());
  }
  if (all.empty()) {
    std::fputs("usage: accuracy FILE...\n", stderr);
    return 1;
  }
  if (!typeAll(&all)) return 1;
  size_t begin = 0;
  for (size_t i = 0; i < ends.size(); ++i) {
    report(argv[i + 1], {all.begin() + static_cast<std::ptrdiff_t>(begin),
                         all.begin() + static_cast<std::ptrdiff_t>(ends[i])});
    begin = ends[i];
  }
  return 0;
}
