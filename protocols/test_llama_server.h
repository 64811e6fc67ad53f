#pragma once

// For tests: a program that takes the place of `llama-server`.
//
// What is in the "model" tells how it behaves: "exits", "sick" (never healthy), "deaf"
// (never answers a prompt), "short" (leaves out an answer), "odd" (answers in another
// shape), "dies" (at the first prompt after the first), "elsewhere" (another program has the
// port). Otherwise 你好 becomes "<你好>", a noun. Each request is a line in the file `log`.

#include <sys/stat.h>

#include <fstream>
#include <string>
#include <vector>

#include "platform/test_folder.h"

namespace mivora::mt {

class TestLlamaServer {
 public:
  TestLlamaServer() {
    std::ofstream(program()) << kScript;
    ::chmod(program().c_str(), 0700);
    behave("");
  }

  const std::string& folder() const { return folder_.path(); }
  std::string program() const { return folder_ / "llama-server"; }
  std::string model() const { return folder_ / "model.gguf"; }
  std::string log() const { return folder_ / "model.gguf.log"; }
  void behave(const std::string& how) const { std::ofstream(model()) << how; }

  // What was asked since the last call, without "/health": path, a blank and the body.
  std::vector<std::string> take_requests() {
    std::vector<std::string> requests;
    std::ifstream file(log());
    size_t count = 0;
    for (std::string line; std::getline(file, line);) {
      if (count++ >= taken_) requests.push_back(line);
    }
    taken_ = count;
    return requests;
  }

 private:
  static constexpr const char* kScript = R"(#!/usr/bin/python3
import http.server, json, os, sys, threading, time
given = dict(zip(sys.argv[1:], sys.argv[2:]))
model = given["-m"]
how = open(model).read()
lock = threading.Lock()
prompts = 0
if how == "exits": sys.exit(1)

class Handler(http.server.BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"
    def log_message(self, *_): pass
    def answer(self, status, value):
        body = json.dumps(value).encode()
        self.send_response(status)
        self.send_header("Content-Length", str(len(body)))
        self.end_headers()
        self.wfile.write(body)
    def do_GET(self):
        if how == "elsewhere": open(model + ".log", "a").write("asked\n")
        self.answer(503 if how == "sick" else 200, {})
    def do_POST(self):
        global prompts
        body = self.rfile.read(int(self.headers["Content-Length"]))
        if self.headers["Authorization"] != "Bearer " + os.environ["LLAMA_API_KEY"]:
            return self.answer(401, {})
        with lock:
            prompts += 1
            with open(model + ".log", "a") as log: log.write(self.path + " " + body.decode() + "\n")
        if how == "deaf": time.sleep(3600)
        if how == "dies" and prompts > 1: os._exit(1)
        if how == "odd": return self.answer(200, {"choices": [], "pos_top": 3})
        asked = json.loads(body)
        if "messages" in asked:
            text = asked["messages"][0]["content"].split("\n")[-1]
            return self.answer(200, {"choices": [{"message": {"content": "<" + text + ">"}}]})
        def translate(prompt):
            text = prompt.split("<|im_end|>")[1].split(": ")[-1]
            return {"content": "<" + text + ">", "pos_top": [{"tag": "NOUN", "prob": 1}, {"tag": 5}]}
        if isinstance(asked["prompt"], str): return self.answer(200, translate(asked["prompt"]))
        answers = [translate(prompt) for prompt in asked["prompt"]]
        self.answer(200, answers[1:] if how == "short" else answers)

class Server(http.server.ThreadingHTTPServer):
    request_queue_size = 64
if how == "elsewhere":
    started = os.getpid()
    if os.fork(): time.sleep(3600)
    def leave():
        while os.getppid() == started: time.sleep(0.05)
        os._exit(0)
    threading.Thread(target=leave).start()
Server((given["--host"], int(given["--port"])), Handler).serve_forever()
)";

  kolva::platform::TestFolder folder_;
  size_t taken_ = 0;
};

}  // namespace mivora::mt
