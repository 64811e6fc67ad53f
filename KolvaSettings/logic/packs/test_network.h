/*
 * Answers requests from a map of files and can fail in chosen ways: by status, by breaking off, by
 * being slow or by ignoring ranges. `transfer` notes the request, settles the status, then hands
 * head and body to the sink on the calling thread. `connect` ties a downloader to the same clock,
 * so waits and slow bodies pass without real time. The mutex covers the list of requests and the
 * lookup in `files`, where each answer uses up a status.
 */
#pragma once

// For tests: servers without a network, on a clock that moves only when bytes do.

#include <algorithm>
#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "KolvaSettings/logic/packs/pack_downloader.h"

namespace kolva::settings {

// What is at an address.
struct TestFile {
  std::string bytes;
  // A status of 0 stands for a server that cannot be reached: the transfer fails without a head.
  std::vector<int> statuses;               // of the coming answers; then 200
  size_t breaksAfter = std::string::npos;  // bytes of each answer
  double bytesPerSecond = 0;               // 0: at once
  bool takesRanges = true;
  std::string type = "application/octet-stream";
};

class TestNetwork : public PackTransport {
 public:
  std::map<std::string, TestFile> files;  // by address; set before the requests
  std::function<void(const PackRequest&)> asked;

  std::atomic<double> clock = 0;
  std::vector<double> pauses;

  std::vector<PackRequest> requests() const {
    const std::lock_guard lock(mutex_);
    return requests_;
  }
  std::vector<std::string> urls() const {
    std::vector<std::string> all;
    for (const PackRequest& request : requests()) all.push_back(request.url);
    return all;
  }

  // The downloader lives on our clock.
  void connect(PackDownloader& downloader) {
    // Both functions keep `this`, so the network must live as long as the downloader calls them.
    // Waiting moves the clock at once and notes the pause.
    downloader.now = [this] { return clock.load(); };
    downloader.wait = [this](double seconds, const std::stop_token& stop) {
      clock = clock + seconds;
      pauses.push_back(seconds);
      return !stop.stop_requested();
    };
  }

  bool transfer(const PackRequest& request, PackSink& sink, std::stop_token stop) override {
    {
      const std::lock_guard lock(mutex_);
      requests_.push_back(request);
    }
    // Called without the lock, so it may call `requests`, and before `stop` is looked at, so a
    // test can stop the transfer from here.
    if (asked) asked(request);
    if (stop.stop_requested()) return false;
    PackResponse head;
    TestFile file;
    {
      const std::lock_guard lock(mutex_);
      const auto found = files.find(request.url);
      head.status = found == files.end() ? 404 : 200;
      if (found != files.end()) {
        if (!found->second.statuses.empty()) {
          head.status = found->second.statuses.front();
          found->second.statuses.erase(found->second.statuses.begin());
        }
        // A copy, so the body can be sent without holding the lock.
        file = found->second;
      }
    }
    if (head.status == 0) return false;  // nobody there
    head.headers["content-type"] = file.type;
    size_t first = 0;
    const auto range = request.headers.find("Range");
    if (head.status == 200 && range != request.headers.end() && file.takesRanges) {
      // Skips the six characters of "bytes=" and reads up to the next non-digit: "bytes=500-"
      // gives 500. Of a file of 1000 bytes the answer then says "bytes 500-999/1000".
      first = std::stoull(range->second.substr(6));
      head.status = 206;
      head.headers["content-range"] = "bytes " + std::to_string(first) + "-" +
                                      std::to_string(file.bytes.size() - 1) + "/" +
                                      std::to_string(file.bytes.size());
    }
    if (head.status / 100 == 2) {
      // Announces all that is left, even when `breaksAfter` will cut the body short.
      head.headers["content-length"] = std::to_string(file.bytes.size() - first);
    }
    if (!sink.receiveHead(head)) return false;
    // `breaksAfter` counts from `first`: of 100 bytes, starting at 40 and breaking after 30, the
    // end is 70. The inner `min` keeps `npos` from overflowing the sum.
    const size_t end =
        std::min(file.bytes.size(), first + std::min(file.breaksAfter, file.bytes.size()));
    constexpr size_t piece = 50'000;
    for (size_t at = first; at < end; at += piece) {
      if (stop.stop_requested()) return false;
      const std::string bytes = file.bytes.substr(at, std::min(piece, end - at));
      // The clock moves before the piece arrives: 50,000 bytes at 10,000 a second take 5 seconds.
      if (file.bytesPerSecond > 0)
        clock = clock + static_cast<double>(bytes.size()) / file.bytesPerSecond;
      if (!sink.receiveBody(bytes)) return false;
    }
    // A body that was cut short counts as broken off; a 404 with its empty body has ended
    // properly.
    return end == file.bytes.size();
  }

 private:
  mutable std::mutex mutex_;
  std::vector<PackRequest> requests_;
};

}  // namespace kolva::settings
