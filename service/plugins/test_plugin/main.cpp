// A plugin for tests. Its first argument says how it behaves:
//   good    ranks the last candidate first, and hears how many samples there were
//           translates "x" as "my x" and "a x", and "none" not at all
//   silent  starts and then says nothing more
//   crash   starts and ends with 1 at the first call
//   flood   starts and then writes without end
//   bad     answers the first call with a byte that is no text, the second well
//   fork    like good, with a process that has left it; its id is in the file "away"

#include <sys/types.h>
#include <unistd.h>

#include <cstdio>
#include <fstream>
#include <iostream>
#include <string>

namespace {

std::string between(const std::string& line, const std::string& start, char end) {
  const size_t found = line.find(start);
  if (found == std::string::npos) return "";
  const size_t from = found + start.size();
  return line.substr(from, line.find(end, from) - from);
}

void answer(const std::string& id, const std::string& result) {
  std::cout << "{\"id\":" << id << ",\"result\":" << result << "}" << std::endl;
}

std::string ranking(const std::string& line) {
  std::string scores;
  int score = 0;
  for (size_t at = line.find("\"kind\""); at != std::string::npos;
       at = line.find("\"kind\"", at + 1)) {
    scores += (score > 0 ? "," : "") + std::to_string(score);
    ++score;
  }
  return "{\"scores\":[" + scores + "]}";
}

std::string translations(const std::string& line) {
  std::string answers;
  const std::string start = "\"text\":\"";
  for (size_t at = line.find(start); at != std::string::npos; at = line.find(start, at + 1)) {
    const std::string text = between(line.substr(at), start, '"');
    if (!answers.empty()) answers += ',';
    answers += text == "none"
                   ? "null"
                   : R"({"text":"my )" + text +
                         R"(","pos":[{"tag":"NOUN","p":1}],"alternatives":["a )" + text + R"("]})";
  }
  return R"({"translations":[)" + answers + "]}";
}

void leave_a_process() {
  if (::fork() != 0) return;
  ::setsid();
  if (::fork() != 0) ::_exit(0);
  std::ofstream("away") << ::getpid() << std::endl;
  for (;;) ::pause();
}

}  // namespace

int main(int count, char** arguments) {
  const std::string mode = count > 1 ? arguments[1] : "good";
  if (mode == "fork") leave_a_process();
  int calls = 0;
  for (std::string line; std::getline(std::cin, line);) {
    const std::string id = between(line, "\"id\":", ',');
    const std::string method = between(line, "\"method\":\"", '"');
    if (method == "shutdown") return 0;
    if (method == "initialize") {
      answer(id, "{\"protocol\":0}");
      continue;
    }
    if (mode == "silent") continue;
    if (mode == "crash") return 1;
    while (mode == "flood") std::cout << std::string(1 << 16, 'x');
    if (mode == "bad" && ++calls == 1) {
      answer(id, "{\"scores\":\"\xFF\"}");
    } else if (method == "rank") {
      answer(id, ranking(line));
    } else if (method == "translate") {
      answer(id, translations(line));
    } else if (method == "next") {
      answer(id, R"({"words":["世界",{"text":"大家","p":0.5},{"text":"少见","p":0.0001}]})");
    } else if (method == "voice.begin") {
      answer(id, "null");
    } else if (method == "voice.end") {
      answer(id, "{\"text\":\"heard " + between(line, "\"total_samples\":", '}') + "\"}");
    }
  }
  return 0;
}
