/*
 * Runs PackDownloader against a simulated network with two sources, in a temporary folder. The
 * tests set what each source serves and how it fails, then check the result, the files left on
 * disk, the requests sent and the pauses made. Downloads come first: resuming, busy and slow
 * sources, wrong bytes, locks, room and stops. The last two tests cover signed lists, with and
 * without a race.
 */
#include "KolvaSettings/logic/packs/pack_downloader.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/file.h>

#include <cerrno>

#include "KolvaSettings/logic/packs/test_network.h"
#include "KolvaSettings/logic/packs/test_release.h"
#include "platform/test_folder.h"

namespace kolva::settings {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// `one` stands for the code host and `two` for the mirror, by their places in the trust below.
const std::string one = "https://one.org/", two = "https://two.org/";

class Downloader : public testing::Test {
 protected:
  Downloader() {
    network->connect(downloader);
    downloader.trust.publicKey = release.signer.publicKey();
  }

  // A file of random-looking bytes at both sources.
  void serve(size_t size) {
    // The second term shifts the pattern, so it doesn't repeat every 256 bytes: byte 0 is 0 and
    // byte 256 is 1. A chunk at the wrong offset therefore shows. Bytes are appended, so this is
    // meant to be called once per test.
    for (size_t i = 0; i < size; ++i) bytes += static_cast<char>(i * 31 + i / 251);
    for (const std::string& source : {one, two}) network->files[source + "f"].bytes = bytes;
  }
  PackResult<void> download(bool hasMirror = true) {
    // Size and checksum come from `bytes`, not from what the network holds, so a test can spoil a
    // source without changing what is expected.
    const PackFile file{"f", bytes.size(), platform::sha256_hex(bytes)};
    return downloader.download(
        {"f", file, target, hasMirror ? std::optional<std::string>("f") : std::nullopt, {}}, {},
        stop.get_token());
  }
  std::string read(const std::string& path) {
    std::string content;
    platform::read_file(path, 1 << 30, &content);
    return content;
  }
  static auto failsWith(PackError::Kind kind) {
    return testing::ResultOf(
        [](const auto& result) {
          // A success yields nullopt, which testing::Optional doesn't match, so an unexpected
          // success fails the test instead of reading a missing error.
          return result ? std::nullopt : std::optional(result.error().kind);
        },
        testing::Optional(kind));
  }

  TestRelease release;
  // Declared before the downloader, which takes it in its initializer; `folder` likewise comes
  // before `target`.
  std::shared_ptr<TestNetwork> network = std::make_shared<TestNetwork>();
  PackDownloader downloader{{"", one, two, {}, {}}, "1.0", network};
  platform::TestFolder folder;
  const std::string target = folder / "f";
  std::string bytes;
  std::stop_source stop;
};

using Kind = PackError::Kind;

TEST_F(Downloader, GoesOnWhereItStopped) {
  serve(1'000'000);
  platform::write_file_atomically(target + ".part", bytes.substr(0, 400'000));
  ASSERT_TRUE(download());
  EXPECT_EQ(read(target), bytes);
  EXPECT_FALSE(platform::file_exists(target + ".part"));
  ASSERT_EQ(network->requests().size(), 1u);
  // The range starts right behind the 400,000 bytes already there, and the comparison above shows
  // that both halves fit together.
  EXPECT_EQ(network->requests()[0].headers["Range"], "bytes=400000-");
  EXPECT_EQ(network->requests()[0].headers["Accept-Encoding"], "identity");
  // Nothing is asked for a file that is there.
  ASSERT_TRUE(download());
  EXPECT_EQ(network->requests().size(), 1u);
}

TEST_F(Downloader, ASourceWithoutRangesStartsAnew) {
  serve(1000);
  network->files[one + "f"].takesRanges = false;
  // None of these bytes belong to the file. If the full reply were written behind them, neither
  // the length nor the checksum would fit.
  platform::write_file_atomically(target + ".part", std::string(400, 'x'));
  ASSERT_TRUE(download());
  EXPECT_EQ(read(target), bytes);
}

TEST_F(Downloader, WaitsLongerForABusySourceAndKeepsWhatCame) {
  serve(1'000'000);
  TestFile& file = network->files[one + "f"];
  file.breaksAfter = 600'000;
  // The first request brings 600,000 bytes and breaks off, which counts as progress, so the pause
  // is 1. Each 503 then adds a stall and the pauses grow from 2 to 6. The sixth one exceeds
  // `maxRetries` and the source is dropped.
  file.statuses = {200, 503, 503, 503, 503, 503, 503};
  EXPECT_THAT(download(false), failsWith(Kind::network));
  EXPECT_THAT(network->pauses, ElementsAre(1, 2, 3, 4, 5, 6));
  EXPECT_EQ(read(target + ".part"), bytes.substr(0, 600'000));
  // One that was never of use isn't waited for.
  network->pauses.clear();
  // The mark for having connected doesn't outlast a call, so this sole source counts as never
  // reached, and one 503 is enough to give up.
  file.statuses = {503};
  EXPECT_THAT(download(false), failsWith(Kind::network));
  EXPECT_THAT(network->pauses, IsEmpty());
}

TEST_F(Downloader, TwoBusySourcesAreNotAskedWithoutAPause) {
  serve(1000);
  for (const std::string& source : {one, two}) {
    network->files[source + "f"].statuses = std::vector<int>(6, 503);
  }
  EXPECT_THAT(download(), failsWith(Kind::network));
  // Six requests to each source, until both have more than five stalls. The first two need no
  // pause, as each source is new; after that both wait 2, then both 3, up to 6.
  EXPECT_EQ(network->requests().size(), 12u);
  EXPECT_THAT(network->pauses, ElementsAre(2, 2, 3, 3, 4, 4, 5, 5, 6, 6));
  network->files[one + "f"].statuses = {503};
  network->pauses.clear();
  EXPECT_TRUE(download());
  // The other source takes over at once, and the pause owed by the first is never made.
  EXPECT_THAT(network->pauses, IsEmpty());
}

TEST_F(Downloader, ASlowSourceGivesWayOnce) {
  serve(10'000'000);
  for (const std::string& source : {one, two}) {
    network->files[source + "f"].bytesPerSecond = 100'000;
  }
  ASSERT_TRUE(download());
  EXPECT_EQ(read(target), bytes);
  ASSERT_THAT(network->urls(), ElementsAre(one + "f", two + "f"));
  // At 100,000 bytes a second this is 15 seconds' worth. The mirror is just as slow but is kept,
  // because the one change for speed is spent.
  EXPECT_EQ(network->requests()[1].headers["Range"], "bytes=1500000-");
  // It sent the last bytes, so it is the one remembered, though the file began at the other
  // source.
  EXPECT_EQ(downloader.memory->last(), PackSource::modelScope);
}

TEST_F(Downloader, FalseBytesAreFetchedAgainFromSomebodyElse) {
  serve(1000);
  // One flipped bit leaves the length right, so only the checksum can tell. The part began empty
  // and one source sent it all, so the second try goes to the one that sent nothing.
  network->files[one + "f"].bytes[500] ^= 1;
  ASSERT_TRUE(download());
  EXPECT_EQ(read(target), bytes);
  EXPECT_THAT(network->urls(), ElementsAre(one + "f", two + "f"));

  platform::remove_file(target);
  network->files[two + "f"].bytes = network->files[one + "f"].bytes;
  // Now both are wrong. The second mismatch ends the call and removes the part, since its bytes
  // are no use to a later try.
  EXPECT_THAT(download(), failsWith(Kind::invalid));
  EXPECT_FALSE(platform::file_exists(target));
  EXPECT_FALSE(platform::file_exists(target + ".part"));
}

TEST_F(Downloader, SaysWhyNoSourceWouldDo) {
  serve(1000);
  const std::string whole = bytes;
  // 1004 bytes where 1000 are expected: both sources have the wrong file, which is `invalid`.
  // Files that are merely absent give `network` below.
  for (const std::string& source : {one, two}) network->files[source + "f"].bytes += "more";
  EXPECT_THAT(download(), failsWith(Kind::invalid));
  network->files.clear();
  EXPECT_THAT(download(), failsWith(Kind::network));
  // A page to log in at.
  network->files[one + "f"] = {whole, {}, std::string::npos, 0, true, "text/html; charset=utf-8"};
  EXPECT_THAT(download(), failsWith(Kind::network));
  downloader.trust.downloadPrefix = "http://one.org/";
  EXPECT_THAT(download(), failsWith(Kind::invalid));
  downloader.trust.downloadPrefix.clear();
  EXPECT_THAT(download(), failsWith(Kind::noSource));
}

TEST_F(Downloader, OneAtATimeAndOnlyWithRoom) {
  serve(1000);
  platform::write_file_atomically(target + ".part", bytes.substr(0, 400));
  // 400 of 1000 bytes are there, so 600 are needed: 599 is one too few, and 600 is just enough.
  uint64_t room = 599;
  downloader.freeBytes = [&](const std::string&) { return std::optional(room); };
  const auto full = download();
  ASSERT_FALSE(full);
  EXPECT_EQ(full.error(), PackError::disk(ENOSPC));
  room = 600;
  {
    platform::FileLock other;
    ASSERT_TRUE(other.try_lock(target + ".part"));
    EXPECT_THAT(download(), failsWith(Kind::busy));
  }
  // Both failures came before any request was sent.
  EXPECT_THAT(network->urls(), IsEmpty());
  EXPECT_TRUE(download());
}

TEST_F(Downloader, AStopKeepsWhatCame) {
  serve(1'000'000);
  network->files[one + "f"].breaksAfter = 300'000;
  // The stop arrives during the pause after the connection broke, which shows that a wait cut
  // short ends in `cancelled` and leaves the part alone.
  downloader.wait = [&](double, const std::stop_token&) {
    stop.request_stop();
    return false;
  };
  EXPECT_THAT(download(), failsWith(Kind::cancelled));
  EXPECT_EQ(read(target + ".part"), bytes.substr(0, 300'000));
}

// Lists, from two sources at once.

TEST_F(Downloader, TheFirstGenuineListCounts) {
  release.addGlossaries({"zh-en", "zh-ja"}, 3);
  const auto serveList = [&](const std::string& source, std::string list) {
    network->files[source + "glossary/glossary.json"].bytes = std::move(list);
    // The signature is always that of the unchanged list, so a list with one flipped bit fails
    // verification.
    network->files[source + "glossary/glossary.json.sig"].bytes =
        release.primary["glossary/glossary.json.sig"];
  };
  const std::string list = release.primary["glossary/glossary.json"];
  std::string changed = list;
  changed[10] ^= 1;
  serveList(one, changed);
  serveList(two, list);
  const auto found = downloader.checkGlossaries({});
  ASSERT_TRUE(found);
  ASSERT_EQ(found->size(), 2u);
  // The code host's list was refused, so the winner, and the source noted in each pack, is the
  // mirror.
  EXPECT_EQ(found->at(0).checkedFrom, PackSource::modelScope);

  serveList(two, changed);
  EXPECT_THAT(downloader.checkGlossaries({}), failsWith(Kind::invalid));
  network->files.erase(two + "glossary/glossary.json.sig");
  // One source is now `invalid` and the other `notFound`. They disagree, so the answer is
  // `network`; below, both lack a file and agree on `notFound`.
  EXPECT_THAT(downloader.checkGlossaries({}), failsWith(Kind::network));
  network->files.erase(one + "glossary/glossary.json");
  EXPECT_THAT(downloader.checkGlossaries({}), failsWith(Kind::notFound));
}

TEST_F(Downloader, AListHasALimitAndATime) {
  std::string list(PackDownloader::manifestLimit, ' ');
  // Without a mirror there is no race, and the error of the one source comes through unchanged.
  downloader.trust.mirrorPrefix.reset();
  const auto serveList = [&] {
    network->files[one + "l"].bytes = list;
    network->files[one + "l.sig"].bytes = release.signer.sign(list);
    return downloader.signedManifest("l", {});
  };
  // Exactly 262,144 bytes still pass; the blank added next is one too many, although the signature
  // is right.
  ASSERT_TRUE(serveList());
  list += ' ';
  EXPECT_THAT(serveList(), failsWith(Kind::invalid));
  // Breaks off after one of two bytes, and half a list is a network error.
  network->files[one + "l"] = {"{}", {}, 1};
  EXPECT_THAT(downloader.signedManifest("l", {}), failsWith(Kind::network));

  // One source says no, the other nothing at all.
  downloader.trust.mirrorPrefix = two;
  downloader.tuning.probeDeadline = 0.01;
  network->files.clear();
  std::mutex mutex;
  std::condition_variable_any never;
  std::stop_source hanging;
  network->asked = [&](const PackRequest& request) {
    if (!request.url.starts_with(two)) return;
    std::unique_lock lock(mutex);
    // The mirror hangs for 50 ms, well past the deadline of 10 ms. The time is bounded because the
    // race joins its threads before it returns.
    never.wait_for(lock, hanging.get_token(), std::chrono::milliseconds(50), [] { return false; });
  };
  // Only one error is in by the deadline, so the 404 of one source isn't passed on as `notFound`.
  EXPECT_THAT(downloader.signedManifest("l", {}), failsWith(Kind::network));
}

}  // namespace
}  // namespace kolva::settings
