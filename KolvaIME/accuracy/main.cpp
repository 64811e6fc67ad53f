// Types sentences as a person does, letters without spaces and the space bar for
// the first candidate, and tells how much of the text came out right.
//
//   accuracy [--model] [--words] FILE...
//
// With --model the neural model helps. With --words each sentence is cut into words,
// each is typed behind the right text, and those that stand first are counted.
//
// A file has lines "what is typed TAB the text". Of a file whose name holds
// ".held_out." only the figures are printed: nobody may mend the words by its
// sentences.

#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <memory>
#include <numeric>
#include <string>
#include <string_view>
#include <thread>
#include <unordered_map>
#include <utility>
#include <vector>

#include "KolvaIME/accuracy/sentences.h"
#include "KolvaIME/adapter/key_map.h"
#include "bridge/kvb_service.h"
#include "bridge/kvb_session.h"
#include "platform/characters.h"
#include "platform/directories.h"
#include "platform/encodings.h"
#include "platform/files.h"
#include "platform/main_queue.h"
#include "platform/test_folder.h"
#include "platform/text_lines.h"
#include "vexa/front/vexa_rerank.h"

namespace {

namespace files = kolva::platform;
using kolva::readSentences;
using kolva::Sentence;
using kolva::platform::next_line;

// 16 << 20 is 16,777,216 bytes. The same bound holds for the dictionary and for the answers of one
// share.
constexpr uint64_t kMaxFileBytes = 16 << 20;
// More than any stretch between two marks has words.
constexpr int kMaxSpaces = 64;

// Handed by value to every worker. With both flags off, whole sentences are typed without the
// model.
struct Task {
  bool model = false;
  bool words = false;
};

// A text field that keeps nothing but its text.
class Typist {
 public:
  // The first candidate for some letters, behind a text.
  std::string firstAfter(const std::string& before, std::string_view letters) {
    // Nothing is committed on purpose here: the letters are only pressed, and the candidates shown
    // after the last of them are looked at.
    session_->focusIn();
    session_->setContext(kolva::platform::utf8_to_utf16(before), true, true);
    for (const char key : letters) press(key);
    // Copied before clearComposition() overwrites last_ and the page with it. With no candidates
    // the answer is empty, which counts as wrong against any word.
    std::string first = last_.page.items.empty() ? "" : last_.page.items[0].text;
    last_ = session_->clearComposition();
    return first;
  }

  explicit Typist(kvb::KVBService& service) : session_(service.createSessionWithCapabilities(0)) {}

  // Letters pile up in the composition until some other key or the end of the input comes. For
  // "nihao,hao" the comma first has "nihao" taken with spaces and is then pressed itself; the last
  // takeAll() does the same for "hao". The text gathers in text_, which is never emptied, so a
  // Typist serves for one sentence only.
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
  // One space may commit only the first part of the letters, so it is pressed until nothing is
  // being composed. When nothing is, no space is pressed at all, and none strays into the text.
  // The bound ends the loop should the engine go on composing.
  void takeAll() {
    for (int i = 0; last_.composing && i < kMaxSpaces; ++i) press(' ');
  }

  // Turns a character into the key that a keyboard would send: 'n' becomes the code of 'N', '!'
  // becomes shift and '1'. A character outside the list goes out with code 0. What the engine
  // commits is added before the key itself, which follows only if the engine did not eat it.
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

    // The engine is told what the previous key left on the page: whether candidates are visible,
    // how many, and whether a composition is open. All of it comes from last_ before the new
    // result replaces it.
    const size_t shown = last_.page.items.size();
    last_ = session_->processKeyCode(code, modifiers, false, shown > 0,
                                     static_cast<uint32_t>(shown), last_.composing);
    text_ += last_.commitText;
    if (!last_.eaten) text_ += key;
  }

  std::shared_ptr<kvb::KVBSession> session_;
  kvb::KVBKeyResult last_;
  // Everything committed so far, with the keys that the engine let through.
  std::string text_;
};

// The most that loading the model may take.
constexpr auto kMaxLoading = std::chrono::seconds(60);

// Looks every 5 ms until the model is loaded, has failed or the minute is over. Failure and
// timeout both give false. The steady clock keeps the wait right when the system time is changed.
bool waitForModel() {
  const auto deadline = std::chrono::steady_clock::now() + kMaxLoading;
  mivora::VexaRerank& models = mivora::VexaRerank::instance();
  while (!models.stats().loaded && !models.stats().failed &&
         std::chrono::steady_clock::now() < deadline) {
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  return models.stats().loaded;
}

// Types every `step`-th sentence, in a home folder of its own, and writes the
// answers there. One service runs in a process, hence one process a share.
int typeShare(const std::vector<Sentence>& sentences, Task task, size_t first, size_t step,
              const std::string& home) {
  ::setenv("KOLVA_HOME", home.c_str(), 1);
  kolva::platform::main_queue();  // belongs to the thread that first asks for it
  kvb::KVBServiceConfiguration configuration;
  configuration.dataDirectory = KOLVA_DATA;
  // home has to end in a slash, since names are simply appended to it.
  configuration.userDataDirectory = home + "user";
  configuration.runsBackgroundWorkers = false;
  configuration.queryDeadlineMilliseconds = 0;  // the same on a slow machine
  files::create_directories(configuration.userDataDirectory);
  // With the model on, the file reads {"engine": {"candidate_learning": false}, "vexa": {"enable":
  // true}}. It is written before the service starts.
  files::write_file_atomically(configuration.userDataDirectory + "/default.json",
                               std::string(R"({"engine": {"candidate_learning": false}, )") +
                                   R"("vexa": {"enable": )" + (task.model ? "true" : "false") +
                                   "}}");

  const auto service = std::make_shared<kvb::KVBService>();
  kvb::KVBError error;
  if (!service->startWithConfiguration(configuration, &error)) {
    std::fprintf(stderr, "accuracy: the engine did not start: %s\n", error.message.c_str());
    return 1;
  }
  const Typist first_session(*service);  // has the model loaded
  if (task.model && !waitForModel()) {
    std::fputs("accuracy: the model did not load\n", stderr);
    return 1;
  }
  std::string answers;
  // With 8 shares, share 2 types the sentences 2, 10, 18 and so on. readShare() walks the same
  // indices, so the answers need no numbers of their own.
  for (size_t i = first; i < sentences.size(); i += step) {
    // A new one for each sentence, so that text_ and last_ start empty.
    Typist typist(*service);
    // An empty answer still gets its line, or all later answers of the share would move up by one
    // sentence.
    answers += (task.words ? typist.firstAfter(sentences[i].before, sentences[i].typed)
                           : typist.type(sentences[i].typed)) +
               "\n";
  }
  service->stop();
  // The result becomes the exit status of the worker, and typeAll() reads the answers only when it
  // is 0.
  return files::write_file_atomically(home + "answers", answers) ? 0 : 1;
}

// Puts the answers of one share back at the indices that typeShare() took them from. Fewer lines
// than sentences mean failure. Each line is copied into its sentence, so it outlives the buffer.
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

bool typeAll(std::vector<Sentence>* sentences, Task task) {
  const kolva::platform::TestFolder scratch;
  // hardware_concurrency() may be 0 when the number is unknown, and the clamp then gives one
  // share. 12 threads give 6 shares, 32 give 8.
  const size_t shares = std::clamp(std::thread::hardware_concurrency() / 2, 1U, 8U);
  const auto home = [&](size_t share) { return scratch / std::to_string(share) + "/"; };
  std::vector<pid_t> workers;
  for (size_t share = 0; share < shares; ++share) {
    if (!files::create_directory(home(share))) return false;
    // The child works on a copy of the sentences, and nothing it changes in memory reaches the
    // parent. That is why the answers travel through a file.
    const pid_t worker = ::fork();
    // _exit keeps the child from returning into this loop and forking workers of its own. It also
    // skips the exit handlers and the buffered output inherited from the parent.
    if (worker == 0) ::_exit(typeShare(*sentences, task, share, shares, home(share)));
    workers.push_back(worker);
  }
  bool good = true;
  for (size_t share = 0; share < shares; ++share) {
    int status = 0;
    // `good` stands last so that every worker is waited for and read even after an earlier one has
    // failed. A status of 0 means that the worker ended normally and returned 0.
    good = ::waitpid(workers[share], &status, 0) > 0 && status == 0 &&
           readShare(sentences, share, shares, home(share)) && good;
  }
  return good;
}

// Marks are left out: they always come out right and would flatter the figure.
std::u32string characters(std::string_view text) {
  std::u32string out;
  for (size_t pos = 0; pos < text.size();) {
    // Moves pos past the character; the loop has no other step. Counting code points makes a
    // Chinese character one, not three bytes.
    const char32_t character = mivora::utf8_code_point_at(text, &pos);
    if (std::u32string_view(U"，。？！,.?!").find(character) == std::u32string_view::npos) {
      out += character;
    }
  }
  return out;
}

// The length of the text less the fewest changes that mend the answer.
size_t rightCharacters(const std::u32string& text, const std::u32string& answer) {
  // One row of the edit distance table is enough. After round i, row[j] is the number of changes
  // between the first i characters of the text and the first j of the answer. Row 0 is 0, 1, 2 and
  // so on, as everything in the answer is then too much.
  std::vector<size_t> row(answer.size() + 1);
  std::iota(row.begin(), row.end(), 0);
  for (size_t i = 1; i <= text.size(); ++i) {
    // Keeps the value up and to the left, which the next store would overwrite.
    size_t diagonal = std::exchange(row[0], i);
    for (size_t j = 1; j <= answer.size(); ++j) {
      const size_t replaced = diagonal + (text[i - 1] == answer[j - 1] ? 0 : 1);
      diagonal = row[j];
      // Until this store row[j] still belongs to the round before, so row[j] + 1 stands for a
      // character missing from the answer and row[j - 1] + 1 for one too many.
      row[j] = std::min({replaced, row[j] + 1, row[j - 1] + 1});
    }
  }
  // ABCD answered by ABXD needs one change and gives 3. A long wrong answer can need more changes
  // than the text has characters; the minimum then gives 0 where the unsigned subtraction would
  // wrap.
  return text.size() - std::min(text.size(), row.back());
}

// One way to spell a word. A word with several lines in the dictionary has several of these.
struct Reading {
  std::string letters;
  double weight;
};
using Dictionary = std::unordered_map<std::string, std::vector<Reading>>;

// Takes lines "word TAB spelling TAB weight" and adds up all weights in `total`, by which WordCut
// divides.
bool readDictionary(const std::string& path, Dictionary* dictionary, double* total) {
  std::string content;
  if (!files::read_file(path, kMaxFileBytes, &content)) return false;
  std::string_view rest = content;
  for (std::string_view line; next_line(&rest, &line);) {
    const size_t first = line.find('\t');
    // In a line without any tab first + 1 wraps to 0, this search finds nothing either, and the
    // line is skipped.
    const size_t second = line.find('\t', first + 1);
    if (second == std::string_view::npos) continue;
    std::string letters(line.substr(first + 1, second - first - 1));
    // Spaces and other separators go, since the typed text has none: "ni hao" becomes "nihao".
    std::erase_if(letters, [](char c) { return c < 'a' || c > 'z'; });
    // The added 1 keeps a word of weight 0 usable, as its logarithm would otherwise be minus
    // infinity.
    const double weight = std::stod(std::string(line.substr(second + 1))) + 1;
    (*dictionary)[std::string(line.substr(0, first))].push_back({std::move(letters), weight});
    *total += weight;
  }
  return true;
}

// The cut into words with the highest product of weights that spells what was typed.
class WordCut {
 public:
  // Only a reference to the dictionary is kept, so the dictionary must outlive this object.
  WordCut(const Dictionary& dictionary, double total) : dictionary_(dictionary), total_(total) {}

  // Appends the words of the best cut, each with all the text before it, marks included. A
  // sentence that cannot be cut adds nothing.
  void add(const Sentence& sentence, std::vector<Sentence>* out) {
    sentence_ = &sentence;
    // The keys are places in one sentence and mean nothing in the next.
    known_.clear();
    if (best(0, 0).score == kNone) return;
    // Follows the stored steps from the start. Each moves on by at least one character of text,
    // and a cut with a score also ends exactly at the end of the letters.
    for (size_t text = 0, typed = 0; text < sentence.text.size();) {
      const Step& step = best(text, typed);
      // A mark moves both places on but is no word to be typed.
      if (step.word) {
        out->push_back({.typed = sentence.typed.substr(typed, step.typed - typed),
                        .text = sentence.text.substr(text, step.text - text),
                        .before = sentence.text.substr(0, text)});
      }
      text = step.text;
      typed = step.typed;
    }
  }

 private:
  // So large that adding a logarithm leaves it as it is: -1e300 - 10 is still -1e300. A dead end
  // therefore never beats the starting score in `offer`, and add() can test for equality.
  static constexpr double kNone = -1e300;
  // Eight characters of three bytes each.
  static constexpr size_t kMaxWordBytes = 3 * 8;
  // The best way on from one place: the score up to the end of the sentence, and where in the text
  // and the letters the next step begins.
  struct Step {
    double score = kNone;
    size_t text = 0;
    size_t typed = 0;
    bool word = false;
  };

  // Solves the rest of the sentence from one pair of places and remembers it, so each pair is
  // worked out once. The references it returns stay good while the map grows, as an unordered_map
  // does not move its elements.
  const Step& best(size_t text, size_t typed) {
    // `typed` runs from 0 to the size itself, hence the + 1. With 5 letters the places 2 and 3
    // give 2 * 6 + 3 = 15, which no other pair gives.
    const size_t key = text * (sentence_->typed.size() + 1) + typed;
    if (const auto known = known_.find(key); known != known_.end()) return known->second;
    Step found;
    const auto offer = [&](double score, Step step) {
      const double total = score + best(step.text, step.typed).score;
      // Of equal scores the one offered first stays.
      if (total > found.score) found = {total, step.text, step.typed, step.word};
    };
    const std::string_view rest = std::string_view(sentence_->text).substr(text);
    const std::string_view letters = std::string_view(sentence_->typed).substr(typed);
    if (rest.empty()) {
      // Text and letters must run out together; letters left over make this a dead end.
      found.score = letters.empty() ? 0 : kNone;
    } else if (!letters.empty() && (letters[0] < 'a' || letters[0] > 'z')) {
      // One typed byte stands for one character of text, which may be longer: "," against "，"
      // moves on by 1 and 3 bytes. The score of 0 leaves the product unchanged.
      size_t end = 0;  // a mark
      mivora::utf8_code_point_at(rest, &end);
      offer(0, {0, text + end, typed + 1, false});
    } else {
      for (size_t end = 0; end < std::min(rest.size(), kMaxWordBytes);) {
        mivora::utf8_code_point_at(rest, &end);
        const auto word = dictionary_.find(std::string(rest.substr(0, end)));
        // A longer beginning may still be a word, so the search goes on.
        if (word == dictionary_.end()) continue;
        for (const Reading& reading : word->second) {
          if (!letters.starts_with(reading.letters)) continue;
          // Sums of logarithms take the place of the product, which would shrink towards 0 in a
          // long sentence. Shares of 0.01 and 0.001 add up to about -4.6 - 6.9 = -11.5.
          offer(std::log(reading.weight / total_),
                {0, text + end, typed + reading.letters.size(), true});
        }
      }
    }
    return known_[key] = found;
  }

  const Dictionary& dictionary_;
  double total_;
  const Sentence* sentence_ = nullptr;
  std::unordered_map<size_t, Step> known_;
};

void reportWords(const std::string& path, const std::vector<Sentence>& words) {
  const auto first = std::count_if(words.begin(), words.end(),
                                   [](const Sentence& word) { return word.answer == word.text; });
  // Without a slash rfind gives npos, and npos + 1 is 0, so the whole path is the name.
  const std::string name = path.substr(path.rfind('/') + 1);
  // A file may have given no words at all; the divisor 1 then makes the figure 0.
  std::printf("%-24s words %.4f  (%td of %zu)\n", name.c_str(),
              static_cast<double>(first) / static_cast<double>(std::max<size_t>(words.size(), 1)),
              first, words.size());
  if (name.find(".held_out.") != std::string::npos) return;
  for (const Sentence& word : words) {
    if (word.answer != word.text) {
      std::printf("  %s|%s  typed %s\n", word.before.c_str(), word.text.c_str(),
                  word.answer.c_str());
    }
  }
}

// The characters are compared without marks but the sentences with them, so a sentence with only a
// wrong mark fails while all its characters count as right.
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
  // `all` is 0 when the texts hold nothing but marks, hence the guard. The number of sentences
  // needs none, as readSentences() refuses a file without any.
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
  Task task;
  std::vector<std::string> paths;
  for (int i = 1; i < argc; ++i) {
    const std::string_view argument = argv[i];
    if (argument == "--model") {
      task.model = true;
    } else if (argument == "--words") {
      task.words = true;
    } else {
      paths.emplace_back(argument);
    }
  }
  Dictionary dictionary;
  double total = 0;
  if (task.words && !readDictionary(KOLVA_WORDS, &dictionary, &total)) {
    std::fputs("accuracy: cannot read the dictionary\n", stderr);
    return 1;
  }
  // The model lies beside the data.
  kolva::platform::set_directory_override(kolva::platform::Directory::Resource, KOLVA_DATA "/..");

  // The sentences or words of all files stand in one list, so the workers start only once. ends[i]
  // is where file i stops: files with 3 and 5 entries give 3 and 8.
  std::vector<Sentence> all;
  std::vector<size_t> ends;
  for (const std::string& path : paths) {
    std::vector<Sentence> sentences;
    if (!readSentences(path, &sentences)) {
      std::fprintf(stderr, "accuracy: cannot read the sentences of %s\n", path.c_str());
      return 1;
    }
    WordCut cut(dictionary, total);
    for (Sentence& sentence : sentences) {
      if (task.words) {
        cut.add(sentence, &all);
      } else {
        all.push_back(std::move(sentence));
      }
    }
    // Noted even when a file added nothing, to keep `ends` in step with `paths`.
    ends.push_back(all.size());
  }
  // Also reached when --words could cut none of the sentences.
  if (all.empty()) {
    std::fputs("usage: accuracy [--model] [--words] FILE...\n", stderr);
    return 1;
  }
  if (!typeAll(&all, task)) return 1;
  size_t begin = 0;
  for (size_t i = 0; i < ends.size(); ++i) {
    const std::vector<Sentence> part(all.begin() + static_cast<std::ptrdiff_t>(begin),
                                     all.begin() + static_cast<std::ptrdiff_t>(ends[i]));
    task.words ? reportWords(paths[i], part) : report(paths[i], part);
    begin = ends[i];
  }
  return 0;
}
