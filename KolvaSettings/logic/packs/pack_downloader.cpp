/*
 * Fetches small signed lists into memory and builds the requests that every transfer uses. A list
 * and its signature come from the same source and are verified before anything parses them. With a
 * mirror, two threads ask both sources, and the first verified list ends the race; without one,
 * the caller's thread does the work. The check functions differ only in path and parser, and note
 * in their result which source won.
 */
#include "KolvaSettings/logic/packs/pack_downloader.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <utility>

#include "platform/system_facts.h"

namespace kolva::settings {
namespace {

// Collects one reply in memory up to a limit. The transport fills it, then take() is called once,
// as it moves the data out.
class MemorySink : public PackSink {
 public:
  explicit MemorySink(size_t limit) : limit_(limit) {}

  bool receiveHead(const PackResponse& response) override {
    status_ = response.status;
    // It would be packed, and nobody asked for that.
    const bool isPlain = response.header("content-encoding").value_or("identity") == "identity";
    if (status_ == 404) error_ = PackError::notFound();
    if (status_ == 200 && !isPlain) error_ = PackError::network();
    // Any status but 200 refuses the body. Only 404 gets an error of its own; the others become
    // `network` in take().
    return status_ == 200 && !error_;
  }
  bool receiveBody(std::string_view bytes) override {
    // The data never exceeds the limit, so the subtraction can't wrap. Exactly `limit_` bytes are
    // accepted, one more is `invalid`.
    if (bytes.size() > limit_ - data_.size()) {
      error_ = PackError::invalid();
      return false;
    }
    data_ += bytes;
    return true;
  }

  PackResult<std::string> take(bool isWhole) {
    // The stored error comes first: a refused body also ends the transfer early, and would
    // otherwise be reported as `network`.
    if (error_) return *error_;
    if (!isWhole || status_ != 200) return PackError::network();
    return std::move(data_);
  }

 private:
  const size_t limit_;
  int status_ = 0;
  std::string data_;
  std::optional<PackError> error_;
};

PackResult<std::string> fetch(const PackDownloader& downloader, const std::string& url,
                              size_t limit, double timeout, const std::stop_token& stop) {
  if (!downloader.trust.allows(url)) return PackError::invalid();
  if (stop.stop_requested()) return PackError::cancelled();
  MemorySink sink(limit);
  const bool isWhole = downloader.transport->transfer(downloader.request(url, timeout), sink, stop);
  // Asked again after the transfer, because a stopped one looks like a broken connection.
  if (stop.stop_requested()) return PackError::cancelled();
  return sink.take(isWhole);
}

template <typename T>
using Parse = std::function<std::optional<T>(std::string_view)>;

// From one source: the list, then its signature.
template <typename T>
PackResult<T> fetchSigned(const PackDownloader& downloader, const std::string& url,
                          const Parse<T>& parse, double timeout, const std::stop_token& stop) {
  const auto data = fetch(downloader, url, PackDownloader::manifestLimit, timeout, stop);
  if (!data) return data.error();
  const auto signature =
      fetch(downloader, url + ".sig", PackDownloader::signatureLimit, timeout, stop);
  if (!signature) return signature.error();
  // The signature covers the bytes as they came, so this must precede parse(), which then sees
  // only verified input.
  if (!downloader.trust.verify(*data, *signature)) return PackError::invalid();
  auto value = parse(*data);
  if (!value) return PackError::invalid();
  return std::move(*value);
}

template <typename T>
struct Found {
  // `source` below stays empty when there was no mirror and so no race.
  T value;
  std::optional<PackSource> source;
};

// What the sources have said so far.
template <typename T>
struct Race {
  std::mutex mutex;
  std::condition_variable_any said;
  std::optional<Found<T>> winner;
  std::vector<PackError> errors;
};

template <typename T>
PackResult<Found<T>> race(const PackDownloader& downloader, const std::string& path,
                          const Parse<T>& parse, const std::stop_token& stop) {
  const PackTrust& trust = downloader.trust;
  if (!trust.hasSource()) return PackError::noSource();
  const auto url = trust.url(path);
  if (!url) return PackError::invalid();
  const auto mirror = trust.mirrorURL(path);
  if (!mirror) {
    // With nobody to fall back on, the source gets the full idle timeout and no deadline.
    auto value = fetchSigned<T>(downloader, *url, parse, downloader.idleTimeout, stop);
    if (!value) return value.error();
    return Found<T>{*value, {}};
  }

  const double timeout = std::min(downloader.idleTimeout, downloader.tuning.probeIdleTimeout);
  Race<T> all;
  const auto ask = [&](PackSource source, const std::string& address) {
    // `source` and `address` are copied, because the parameters of `ask` are gone once it returns.
    // The rest is held by reference and outlives the threads, which are joined in the block below.
    return std::jthread([&, source, address](const std::stop_token& own) {
      // The thread obeys its own token. A stop by the caller ends the wait below, which then stops
      // both threads.
      const auto value = fetchSigned<T>(downloader, address, parse, timeout, own);
      // Locked only after the fetch, so a slow source doesn't keep the other from reporting.
      const std::lock_guard lock(all.mutex);
      if (!value) {
        all.errors.push_back(value.error());
      } else if (!all.winner) {
        all.winner = Found<T>{*value, source};
      }
      all.said.notify_all();
    });
  };
  {
    std::vector<std::jthread> sources;
    sources.push_back(ask(PackSource::gitHub, *url));
    sources.push_back(ask(PackSource::modelScope, *mirror));
    std::unique_lock lock(all.mutex);
    // Ends with a winner, with two errors, at the deadline or on a stop, whichever comes first.
    all.said.wait_for(lock, stop, std::chrono::duration<double>(downloader.tuning.probeDeadline),
                      [&] { return all.winner || all.errors.size() == sources.size(); });
    // Copied before the threads are stopped, since a stopped one adds `cancelled`. The lock must
    // be released before the join, or a thread waiting for it could never finish. A list that is
    // verified in that short time still wins.
    const std::vector<PackError> errors = all.errors;
    lock.unlock();
    for (std::jthread& source : sources) source.request_stop();
    sources.clear();      // waits for both
    all.errors = errors;  // not those of the stop
  }
  if (stop.stop_requested()) return PackError::cancelled();
  if (all.winner) return std::move(*all.winner);
  // A reason is passed on only if both sources gave the same one. `invalid` with `notFound`, or a
  // source silent until the deadline, gives `network`.
  const bool agree = all.errors.size() == 2 && all.errors[0] == all.errors[1];
  return agree ? all.errors[0] : PackError::network();
}

}  // namespace

PackDownloader::PackDownloader(PackTrust trust, const std::string& appVersion,
                               std::shared_ptr<PackTransport> transport)
    : trust(std::move(trust)),
      userAgent("KolvaIME-Update/" + appVersion),
      transport(std::move(transport)),
      now([] { return static_cast<double>(platform::monotonic_us()) / 1e6; }),
      wait([](double seconds, const std::stop_token& stop) {
        // The condition never becomes true, so only the time or a stop ends the wait; a spurious
        // wake-up doesn't shorten it.
        std::mutex mutex;
        std::condition_variable_any never;
        std::unique_lock lock(mutex);
        never.wait_for(lock, stop, std::chrono::duration<double>(seconds), [] { return false; });
        return !stop.stop_requested();
      }) {}

PackRequest PackDownloader::request(const std::string& url, double timeout, uint64_t range) const {
  PackRequest request;
  request.url = url;
  request.idleTimeout = timeout;
  request.isLoopback = trust.loopbackPort.has_value();
  // Holds its own copy of the trust, so the request doesn't depend on the downloader staying
  // alive.
  request.allows = [trust = trust](const std::string& address) { return trust.allows(address); };
  // Ranges, sizes and signatures all refer to the plain bytes, hence no compression.
  request.headers = {{"User-Agent", userAgent}, {"Accept-Encoding", "identity"}};
  if (!acceptLanguage.empty()) request.headers["Accept-Language"] = acceptLanguage;
  // Open-ended: 400000 gives "bytes=400000-", which asks for everything from the byte with that
  // index. Zero sends no header and asks for the whole file.
  if (range > 0) request.headers["Range"] = "bytes=" + std::to_string(range) + "-";
  return request;
}

PackResult<std::string> PackDownloader::signedManifest(const std::string& path,
                                                       std::stop_token stop) const {
  // Copies the bytes, because the view points into a string local to fetchSigned.
  const auto found = race<std::string>(
      *this, path, [](std::string_view bytes) { return std::string(bytes); }, stop);
  if (!found) return found.error();
  return found->value;
}

PackResult<std::vector<GlossaryPackInfo>> PackDownloader::checkGlossaries(
    std::stop_token stop) const {
  const auto found = race<std::vector<GlossaryPackInfo>>(*this, "glossary/glossary.json",
                                                         PackManifests::glossary, stop);
  if (!found) return found.error();
  auto packs = found->value;
  // Every pack carries the source of its list, which can be handed on as File::checkedFrom and
  // then bears on the order of the candidates.
  for (GlossaryPackInfo& pack : packs) pack.checkedFrom = found->source;
  return packs;
}

PackResult<TranslatorManifest> PackDownloader::checkTranslator(std::stop_token stop) const {
  const auto found = race<TranslatorManifest>(*this, "translator/translator.json",
                                              PackManifests::translator, stop);
  if (!found) return found.error();
  auto manifest = found->value;
  manifest.checkedFrom = found->source;
  return manifest;
}

PackResult<VoiceManifest> PackDownloader::checkVoice(VoiceModelKind kind,
                                                     std::stop_token stop) const {
  // `kind` picks the path and also goes to the parser, so both must come from the same value.
  const auto found = race<VoiceManifest>(
      *this, "voice/" + manifestName(kind),
      [kind](std::string_view bytes) { return PackManifests::voice(bytes, kind); }, stop);
  if (!found) return found.error();
  auto manifest = found->value;
  manifest.checkedFrom = found->source;
  return manifest;
}

}  // namespace kolva::settings
