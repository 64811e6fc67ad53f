// One file from two sources: PackDownloader::download.

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <filesystem>

#include "KolvaSettings/logic/packs/pack_downloader.h"
#include "platform/ascii.h"

namespace kolva::settings {
namespace {

using PackFiles::Fd;

// A fast transfer can call receiveBody far more often than this. The limit keeps `progress_` from
// being called for each chunk.
constexpr double reportInterval = 0.1;  // seconds

// Compares device and inode, so a name that now leads to another file, or to none, gives false. A
// lock on a file that was moved away says nothing about the name it had.
bool isSameFile(int file, const std::string& path) {
  struct stat opened {
  }, named{};
  return ::fstat(file, &opened) == 0 && ::stat(path.c_str(), &named) == 0 &&
         opened.st_dev == named.st_dev && opened.st_ino == named.st_ino;
}

// The file as far as it has come: a prefix of the whole. Locked while it is open.
class PartSink : public PackSink {
 public:
  // Keeps references to the downloader and the progress function, so both must outlive the sink.
  PartSink(const PackDownloader& downloader, uint64_t size, const PackProgress& progress)
      : downloader_(downloader), size_(size), progress_(progress) {}

  // Opens or creates the file, locks it, and takes its length as the point to go on from. There is
  // no O_TRUNC, because the lock isn't held yet and the bytes are still wanted.
  PackResult<void> open(const std::string& path) {
    file_.reset(::open(path.c_str(), O_RDWR | O_CREAT | O_NONBLOCK | O_CLOEXEC, 0600));
    if (!file_) return PackError::lastDisk();
    // LOCK_NB makes a second download of the same file end with `busy` at once instead of waiting.
    // The lock lasts as long as `file_` stays open.
    if (::flock(file_.get(), LOCK_EX | LOCK_NB) != 0) {
      return errno == EWOULDBLOCK ? PackError::busy() : PackError::lastDisk();
    }
    // Somebody may have finished it, and moved it away, between the two calls.
    if (!isSameFile(file_.get(), path)) return PackError::busy();
    struct stat info {};
    // O_NONBLOCK above keeps the open from hanging on something like a pipe, and here such a thing
    // is refused.
    if (::fstat(file_.get(), &info) != 0 || !S_ISREG(info.st_mode)) return PackError::disk(EINVAL);
    done_ = static_cast<uint64_t>(info.st_size);
    // More bytes than the whole has can't be a prefix. With a size of 1000, a part of 1200 is
    // emptied, and one of exactly 1000 is kept and only needs its checksum.
    return done_ > size_ ? clear() : PackResult<void>();
  }

  PackResult<void> clear() {
    // `done_` changes only once the file is empty, so the count and the length on disk stay in
    // step.
    if (::ftruncate(file_.get(), 0) != 0) return PackError::lastDisk();
    done_ = 0;
    return {};
  }

  // Before and after each request.
  void begin(PackCandidate& source, bool mayBeSlow) {
    source_ = &source;
    mayBeSlow_ = mayBeSlow;
    // Only what belongs to one request is reset. `done_`, `supplier_` and `lastReport_` go on
    // across requests and sources.
    reply_.reset();
    error_.reset();
    isSlow_ = overflows_ = false;
    started_ = downloader_.now();
    timeBefore_ = source.time;
  }
  // Computes from `timeBefore_` instead of adding to `time`, so it may run after every chunk. With
  // 4 s before and a start at 100, a call at 103 gives 7 and one at 105 gives 9, not 12.
  void account() {
    source_->time = timeBefore_ + downloader_.now() - started_;
    source_->sample(downloader_.tuning.slowWindow);
  }

  // Decides from the head whether the body is wanted. On false, `reply_` or `error_` holds the
  // reason, which Transfer::request reads afterwards.
  bool receiveHead(const PackResponse& response) override {
    PackAnswer answer;
    answer.status = response.status;
    if (const auto range = response.header("content-range")) {
      answer.range = PackContentRange::parse(*range);
    }
    // What is packed can't be continued, and doesn't have the size that we expect.
    const std::string encoding = response.header("content-encoding").value_or("identity");
    // Only for 2xx: a packed error page is still judged by its status below.
    if (platform::ascii_lower(encoding) != "identity" && response.status / 100 == 2) {
      reply_ = PackReply::badSource;
      return false;
    }
    if (const auto length = response.header("content-length")) {
      uint64_t value = 0;
      const char* end = length->data() + length->size();
      // The number must fill the whole header. With "12x", or a value too large for 64 bits, the
      // length stays unknown.
      if (const auto read = std::from_chars(length->data(), end, value);
          read.ec == std::errc() && read.ptr == end) {
        answer.length = value;
      }
    }
    const std::string type = platform::ascii_lower(response.header("content-type").value_or(""));
    // Only the nine characters after leading blanks are compared, so "text/html; charset=utf-8"
    // counts too. std::min matters for an empty type: compare throws when its start is npos.
    answer.html =
        type.compare(std::min(type.find_first_not_of(" \t"), type.size()), 9, "text/html") == 0;
    reply_ = classify(answer, done_, size_);
    if (!isUseful()) return false;
    // The body now begins at byte 0, so the old bytes must go before the first chunk is written at
    // `done_`.
    if (reply_ == PackReply::restart && done_ > 0) {
      if (const auto cleared = clear(); !cleared) {
        error_ = cleared.error();
        return false;
      }
    }
    // Set only after a useful head. Transfer waits for a source that broke off only if it has this
    // mark.
    source_->connected = true;
    report();
    return true;
  }

  // Appends one chunk and checks size, disk and speed. False ends the transfer, and the flag or
  // error set here tells request() why.
  bool receiveBody(std::string_view bytes) override {
    if (!isUseful() || error_ || overflows_ || isSlow_) return false;
    // The subtraction can't wrap, because `done_` never exceeds `size_`. With 990 of 1000 bytes
    // done, a chunk of 11 is refused whole, and the file is emptied, since a longer file isn't the
    // one wanted.
    if (bytes.size() > size_ - done_) {
      (void)clear();
      overflows_ = true;
      return false;
    }
    if (const auto written = PackFiles::writeAll(file_.get(), bytes, done_); !written) {
      error_ = written.error();
      return false;
    }
    done_ += bytes.size();
    source_->bytes += bytes.size();
    // `supplied` lets second() find a source that had no part in a bad file; `supplier_` is what
    // download() remembers after success.
    source_->supplied = true;
    supplier_ = source_->source;
    account();
    // A file that just became whole isn't judged any more: there is nothing left to fetch from
    // elsewhere.
    if (mayBeSlow_ && done_ < size_ && source_->tooSlow(size_ - done_, downloader_.tuning)) {
      isSlow_ = true;
      return false;
    }
    if (const double now = downloader_.now(); now - lastReport_ >= reportInterval) {
      lastReport_ = now;
      report();
    }
    return true;
  }

  void report() const {
    if (progress_) progress_(done_, size_);
  }

  int file() const { return file_.get(); }
  uint64_t done() const { return done_; }
  bool isWhole() const { return done_ == size_; }
  const std::optional<PackReply>& reply() const { return reply_; }
  const std::optional<PackError>& error() const { return error_; }
  bool isSlow() const { return isSlow_; }
  bool overflows() const { return overflows_; }
  // Without a head `reply_` is empty and equals neither value, so this is false.
  bool isUseful() const { return reply_ == PackReply::resume || reply_ == PackReply::restart; }
  std::optional<PackSource> supplier() const { return supplier_; }

 private:
  const PackDownloader& downloader_;
  const uint64_t size_;
  const PackProgress& progress_;
  Fd file_;
  // The length of the file, and the offset of both the next write and the next Range.
  uint64_t done_ = 0;
  std::optional<PackSource> supplier_;  // of the last bytes
  double lastReport_ = -1;

  // Of the request under way.
  PackCandidate* source_ = nullptr;
  bool mayBeSlow_ = false;
  std::optional<PackReply> reply_;
  std::optional<PackError> error_;
  bool isSlow_ = false;
  bool overflows_ = false;
  double started_ = 0;
  double timeBefore_ = 0;
};

// What one request came to. request() reduces reply, flags and errors to one of these, and act()
// turns it into the next step.
enum class Outcome { finished, stalled, slow, busy, againFromZero, wrongFile, unusable };

class Transfer {
 public:
  Transfer(const PackDownloader& downloader, PartSink& sink, uint64_t size,
           const std::stop_token& stop)
      : downloader_(downloader), sink_(sink), size_(size), stop_(stop) {}

  // Until the file has all its bytes, or no candidate is left.
  PackResult<void> run(std::vector<PackCandidate*> candidates, bool mayBeSlow) {
    // Only the list, the start and the speed allowance are set anew. Marks on the candidates, such
    // as `usable`, carry over from an earlier run.
    candidates_ = std::move(candidates);
    mayBeSlow_ = mayBeSlow;
    next_ = 0;
    while (!sink_.isWhole()) {
      if (stop_.stop_requested()) return PackError::cancelled();
      const auto at = usableFrom(next_);
      if (!at) {
        // `invalid` only if every candidate had the wrong file. One wrong file and one missing
        // file give `network`.
        const bool allWrong = std::all_of(candidates_.begin(), candidates_.end(),
                                          [](const auto* source) { return source->wrongFile; });
        return allWrong ? PackError::invalid() : PackError::network();
      }
      // The search wraps round and ends at `at` itself, so `other` always has a value here, and
      // equals `at` when no second source is usable.
      const auto other = usableFrom(*at + 1);
      const bool isAlone = other == at;
      PackCandidate& source = *candidates_[*at];
      const bool isJudged = mayBeSlow_ && !isAlone;
      // A source already known to be slow is left before another request is spent on it. This uses
      // up the one change, so two slow sources can't pass the file back and forth.
      if (isJudged && source.connected &&
          source.tooSlow(size_ - sink_.done(), downloader_.tuning)) {
        mayBeSlow_ = false;
        next_ = *other;
        continue;
      }
      // The pause after `busy` is made only when the same source is asked again. If another one
      // takes over, nobody waits.
      if (std::exchange(source.restsFirst, false)) {
        if (!rest(source)) return PackError::cancelled();
      }
      next_ = *at;
      const uint64_t before = sink_.done();
      const auto outcome = request(source, isJudged);
      if (!outcome) return outcome.error();
      const auto acted = act(*outcome, source, *other, isAlone, before);
      if (!acted) return acted;
    }
    return {};
  }

 private:
  // First usable candidate from `start` on, wrapping round. With two candidates and a start of 2
  // it looks at 0, then 1.
  std::optional<size_t> usableFrom(size_t start) const {
    for (size_t i = 0; i < candidates_.size(); ++i) {
      const size_t at = (start + i) % candidates_.size();
      if (candidates_[at]->usable) return at;
    }
    return {};
  }

  // False when stopped meanwhile.
  bool rest(PackCandidate& source) const {
    const double before = downloader_.now();
    // Grows with the failures in a row: at a delay of 1 s it is 1 s with no stalls and 6 s with
    // five. The pause is added to the source's time, so it counts in its speed.
    const bool whole = downloader_.wait(downloader_.retryDelay * (source.stalls + 1), stop_);
    source.time += downloader_.now() - before;
    source.sample(downloader_.tuning.slowWindow);
    return whole;
  }

  PackResult<Outcome> request(PackCandidate& source, bool isJudged) {
    // With more than one candidate a silent source is given up sooner, even if the others are no
    // longer usable.
    const double timeout = candidates_.size() > 1 ? std::min(downloader_.idleTimeout,
                                                             downloader_.tuning.switchIdleTimeout)
                                                  : downloader_.idleTimeout;
    sink_.begin(source, isJudged);
    const bool ended = downloader_.transport->transfer(
        downloader_.request(source.url, timeout, sink_.done()), sink_, stop_);
    sink_.account();
    // The order matters: a stop or a disk error also breaks the transfer off, and would pass for a
    // stalled source further down.
    if (stop_.stop_requested()) return PackError::cancelled();
    if (sink_.error()) return *sink_.error();
    if (sink_.isSlow()) return Outcome::slow;
    if (!sink_.reply()) return Outcome::stalled;
    switch (*sink_.reply()) {
      case PackReply::complete:
        return Outcome::finished;
      case PackReply::againFromZero:
        return Outcome::againFromZero;
      case PackReply::wrongFile:
        return Outcome::wrongFile;
      case PackReply::busy:
        return Outcome::busy;
      case PackReply::missing:
      case PackReply::badSource:
        return Outcome::unusable;
      case PackReply::resume:
      case PackReply::restart:
        break;
    }
    if (sink_.overflows()) return Outcome::wrongFile;
    // The last chunks may have fallen within the report interval, so the final count is given
    // here.
    sink_.report();
    return ended && sink_.isWhole() ? Outcome::finished : Outcome::stalled;
  }

  PackResult<void> act(Outcome outcome, PackCandidate& source, size_t other, bool isAlone,
                       uint64_t before) {
    switch (outcome) {
      case Outcome::finished:
        break;
      case Outcome::slow:
        mayBeSlow_ = false;
        next_ = other;
        break;
      case Outcome::wrongFile:
        source.wrongFile = true;
        source.usable = false;
        break;
      case Outcome::unusable:
        source.usable = false;
        break;
      case Outcome::busy:
      case Outcome::againFromZero:
        return retreat(outcome, source, other, isAlone);
      case Outcome::stalled:
        return resume(source, isAlone, before);
    }
    return {};
  }

  // The source can't go on with the file as it is, or not now.
  PackResult<void> retreat(Outcome outcome, PackCandidate& source, size_t other, bool isAlone) {
    const bool isBusy = outcome == Outcome::busy;
    source.restsFirst = isBusy;
    // After the sixth failure in a row the source is out, as `maxRetries` is 5.
    if (++source.stalls > PackDownloader::maxRetries) {
      source.usable = false;
    } else if (!isAlone) {
      next_ = other;
    } else if (!isBusy) {
      // The bytes are given up only when no other source could go on with them.
      return sink_.clear();
    } else if (candidates_.size() == 1 && !source.connected) {
      // A sole candidate that never connected isn't waited for. If there were two at the start,
      // the one left is still retried.
      source.usable = false;
    }
    return {};
  }

  // The request broke off.
  PackResult<void> resume(PackCandidate& source, bool isAlone, uint64_t before) {
    const uint64_t done = sink_.done();
    if (!source.connected) {
      source.usable = false;
      return {};
    }
    // Only bytes beyond the furthest point count as progress. If a source once reached 600,000 and
    // the file was emptied, breaking off at 500,000 is one more stall.
    source.stalls = done > before && done > source.furthest ? 0 : source.stalls + 1;
    source.furthest = std::max(source.furthest, done);
    // Progress doesn't reset this count, so a source that keeps breaking off gives way in the end
    // while there is another.
    if (!isAlone) ++source.reconnects;
    if (source.stalls > PackDownloader::maxRetries ||
        source.reconnects > downloader_.tuning.maxReconnects) {
      source.usable = false;
    } else if (!rest(source)) {
      return PackError::cancelled();
    }
    return {};
  }

  const PackDownloader& downloader_;
  PartSink& sink_;
  const uint64_t size_;
  const std::stop_token stop_;
  // Borrowed: they point into the vector in download(), which must not grow meanwhile.
  std::vector<PackCandidate*> candidates_;
  size_t next_ = 0;
  bool mayBeSlow_ = false;  // at most one change of source for its speed
};

// Who sends the file a second time when its bytes were wrong. If they may have come from
// two sources, the code host decides; else the one that hasn't sent any.
PackCandidate* second(std::vector<PackCandidate>& all, bool isMixed) {
  const auto find = [&](const auto& wanted) -> PackCandidate* {
    const auto found = std::find_if(all.begin(), all.end(), [&](const PackCandidate& source) {
      return source.usable && wanted(source);
    });
    return found == all.end() ? nullptr : &*found;
  };
  PackCandidate* best = find([&](const PackCandidate& source) {
    return isMixed ? source.source == PackSource::gitHub : !source.supplied;
  });
  // Failing that, any usable source gets another chance, even the one that sent the wrong bytes.
  // Null if none is left.
  return best ? best : find([](const PackCandidate&) { return true; });
}

}  // namespace

PackResult<void> PackDownloader::download(const File& wanted, const PackProgress& progress,
                                          std::stop_token stop) const {
  if (!trust.hasSource()) return PackError::noSource();
  const auto url = trust.url(wanted.path);
  if (!url || !trust.allows(*url)) return PackError::invalid();
  auto mirror = wanted.mirrorPath ? trust.mirrorURL(*wanted.mirrorPath) : std::nullopt;
  // A mirror that isn't allowed is dropped without an error; the code host alone will do.
  if (mirror && !trust.allows(*mirror)) mirror.reset();

  const uint64_t size = wanted.file.size;
  const auto isThere = PackFiles::matches(wanted.destination, wanted.file, stop);
  if (!isThere) return isThere.error();
  if (*isThere) {
    if (progress) progress(size, size);
    return {};
  }

  const std::string part = wanted.destination + ".part";
  PartSink sink(*this, size, progress);
  if (const auto opened = sink.open(part); !opened) return opened;
  // Noted before the transfer. Nobody knows which source sent the bytes of an earlier call, so
  // they count as mixed.
  const bool wasEmpty = sink.done() == 0;
  const auto room = freeBytes(std::filesystem::path(wanted.destination).parent_path());
  // Only the missing bytes need room: with 400 of 1000 there, 600 must be free. If the free space
  // is unknown, the download goes ahead.
  if (room && *room < size - sink.done()) return PackError::disk(ENOSPC);

  auto candidates = PackCandidate::order(*url, mirror, memory->last(), wanted.checkedFrom);
  std::vector<PackCandidate*> all;
  for (PackCandidate& source : candidates) all.push_back(&source);
  Transfer transfer(*this, sink, size, stop);
  if (const auto done = transfer.run(all, true); !done) return done;

  // Two rounds at most: a first wrong checksum leads to a fresh fetch from one source, a second
  // one ends in `invalid`.
  for (bool isSecond = false;; isSecond = true) {
    const auto digest = PackFiles::sha256(sink.file(), stop);
    if (!digest) return digest.error();
    if (*digest == wanted.file.sha256) break;
    const auto suppliers = std::count_if(candidates.begin(), candidates.end(),
                                         [](const auto& source) { return source.supplied; });
    PackCandidate* source = isSecond ? nullptr : second(candidates, suppliers > 1 || !wasEmpty);
    if (!source) {
      ::unlink(part.c_str());
      return PackError::invalid();
    }
    if (const auto cleared = sink.clear(); !cleared) return cleared;
    source->stalls = source->reconnects = 0;
    // Left at the old mark, it would make the new bytes count as stalls until they passed it.
    source->furthest = 0;
    if (const auto done = transfer.run({source}, false); !done) return done;
  }
  // Flushed before the rename, so that the final name doesn't appear ahead of the content on disk.
  if (const auto flushed = PackFiles::flush(sink.file()); !flushed) return flushed;
  if (const auto moved = PackFiles::rename(part, wanted.destination); !moved) return moved;
  // Only after the checksum matched. If the part was already whole and right, no source sent
  // anything and the memory stays as it is.
  if (const auto supplier = sink.supplier()) memory->remember(*supplier);
  return {};
}

}  // namespace kolva::settings
