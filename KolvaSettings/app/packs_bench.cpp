// Installs a model of 1 GiB from a server on this machine.

#include <benchmark/benchmark.h>

#include <QtCore/QCoreApplication>
#include <QtCore/QEventLoop>
#include <fstream>

#include "KolvaSettings/app/pack_https.h"
#include "KolvaSettings/app/test_server.h"
#include "KolvaSettings/app/turn_watch.h"
#include "KolvaSettings/logic/packs/model_store.h"
#include "KolvaSettings/logic/packs/pack_workers.h"
#include "KolvaSettings/logic/packs/test_release.h"
#include "desktop/event_loop.h"
#include "platform/child_process.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

// 1,073,741,824 bytes, which is 1024 of the 1 MiB pieces written below. The shift still fits an
// int.
constexpr uint64_t modelSize = 1 << 30;

// Serves the given folder over TLS. Port 0 lets the system pick a free one, and the script prints
// its number for the benchmark to read. The flush is needed because Python buffers output to a
// pipe, and serve_forever doesn't return to write it out.
constexpr const char* serverScript = R"(
import functools, http.server, ssl, sys
class Handler(http.server.SimpleHTTPRequestHandler):
    def log_message(self, *a): pass
    def copyfile(self, source, out):
        while piece := source.read(1 << 20): out.write(piece)
server = http.server.ThreadingHTTPServer(("127.0.0.1", 0), functools.partial(Handler, directory=sys.argv[1]))
context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
context.load_cert_chain(sys.argv[1] + "/server.pem")
server.socket = context.wrap_socket(server.socket, server_side=True)
print(server.server_address[1], flush=True)
server.serve_forever()
)";

// The highest resident memory so far, which the kernel gives in kB: 2048 becomes 2. It never
// falls, so the difference of two calls tells how far the peak rose, and is 0 if it didn't.
double megabytesInUse() {
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);) {
    if (line.starts_with("VmHWM:")) return std::stod(line.substr(6)) / 1024;
  }
  return 0;
}

void installFromHttps(benchmark::State& state) {
  // Static, since QCoreApplication keeps referring to argc and argv for as long as it lives.
  static int argc = 1;
  static char name[] = "bench";
  static char* argv[] = {name, nullptr};
  QCoreApplication application(argc, argv);
  desktop::serveMainQueue();
  const platform::TestFolder folder;
  platform::create_directory(folder / "data");
  const Certificate certificate = makeCertificate();
  // The script loads key and certificate from a single file, so both go into it.
  platform::write_file_atomically(folder / "server.pem", certificate.key + certificate.pem);
  std::string piece(1 << 20, '\0');
  // i * 31 alone would repeat every 256 bytes. The second term shifts it: byte 256 is 1, where
  // byte 0 is 0.
  for (size_t i = 0; i < piece.size(); ++i) piece[i] = static_cast<char>(i * 31 + i / 251);
  {
    std::ofstream model(folder / "m.gguf", std::ios::binary);
    for (uint64_t i = 0; i < modelSize / piece.size(); ++i) model << piece;
  }
  PackFile file{"m.gguf", modelSize, ""};
  platform::sha256_file_hex(folder / "m.gguf", &file.sha256, nullptr);

  platform::Pipe port;
  platform::ChildProcess server;
  server.start(
      {"/usr/bin/python3", {"-c", serverScript, folder.path()}, false, {}, -1, port.write_fd()});
  char text[16] = {};
  // Waits until the script has printed its port. One byte of the zeroed array stays free, so the
  // text is terminated for stoi.
  if (::read(port.read_fd(), text, sizeof text - 1) <= 0) return state.SkipWithError("no server");

  // Taken after the file was made and hashed, so memory used for that is already in the peak and
  // isn't counted.
  const double before = megabytesInUse();
  PackWorkers workers;
  TurnWatch turns;
  for (auto unused : state) {
    const PackDownloader downloader(
        PackTrust{"-", "https://127.0.0.1:" + std::to_string(std::stoi(text)) + "/", {}, {}, {}},
        "1.0", makePackTransport(certificate.pem));
    const ModelStore store{folder / "data", {}};
    // The work uses locals of this iteration by reference, so the iteration mustn't end before the
    // task has finished.
    const auto task = workers.run([&](const std::stop_token& stop) {
      ModelStore::Installation wanted;
      wanted.version = 1;
      wanted.files = {file};
      wanted.extra = {{"model", file.file}};
      wanted.fetch = [&](const PackFile& one, const std::string& to, const PackProgress& progress) {
        return downloader.download({one.file, one, to, {}, {}}, progress, stop);
      };
      return store.install(wanted, stop);
    });
    // This thread keeps handling events while the worker installs, which gives `turns` something
    // to measure.
    QEventLoop loop;
    while (!task.finished()) loop.processEvents(QEventLoop::WaitForMoreEvents);
    if (!task.result()) state.SkipWithError("not installed");
  }
  state.counters["MB more"] = megabytesInUse() - before;
  state.counters["longest turn ms"] = turns.longest();
}
// Real time, because the work is done on another thread and in the server's process, which this
// thread's processor time would miss.
BENCHMARK(installFromHttps)->Unit(benchmark::kSecond)->Iterations(1)->UseRealTime();

}  // namespace
}  // namespace kolva::settings
