/*
 * Judges download sources. A Content-Range header is parsed into a range, which classify() weighs
 * together with status and length against the bytes already there and the size expected. During
 * the transfer, sample() records progress, from which tooSlow() works out whether another source
 * is worth trying. order() decides who is asked first.
 */
#include "KolvaSettings/logic/packs/pack_sources.h"

#include <algorithm>
#include <charconv>

#include "platform/ascii.h"

namespace kolva::settings {
namespace {

std::string_view trimmed(std::string_view text) {
  const size_t first = text.find_first_not_of(" \t\r\n");
  if (first == text.npos) return {};
  return text.substr(first, text.find_last_not_of(" \t\r\n") - first + 1);
}

std::optional<uint64_t> position(std::string_view digits) {
  // from_chars refuses overflow by itself. The limit of 19 digits also leaves room above the
  // largest value, so last - first + 1 cannot wrap.
  constexpr size_t mostDigits = 19;
  uint64_t value = 0;
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value);
  // The digits must be used up entirely, which rules out signs, spaces and trailing text.
  if (error != std::errc() || end != digits.data() + digits.size() || digits.size() > mostDigits) {
    return {};
  }
  return value;
}

}  // namespace

std::optional<PackContentRange> PackContentRange::parse(std::string_view text) {
  const std::string lowered = platform::ascii_lower(std::string(trimmed(text)));
  std::string_view rest = lowered;
  if (!rest.starts_with("bytes ")) return {};
  rest.remove_prefix(std::min(rest.find_first_not_of(' ', 6), rest.size()));
  const size_t slash = rest.find('/');
  if (slash == rest.npos) return {};
  // A total of "*" is no number, so a range of unknown total is refused.
  const auto total = position(rest.substr(slash + 1));
  if (!total) return {};
  const std::string_view bytes = rest.substr(0, slash);
  if (bytes == "*") return PackContentRange{true, 0, 0, *total};
  const size_t dash = bytes.find('-');
  if (dash == bytes.npos) return {};
  const auto first = position(bytes.substr(0, dash)), last = position(bytes.substr(dash + 1));
  // The last position is inclusive: 0-9/10 is the whole file and 0-10/10 is impossible.
  if (!first || !last || *last < *first || *last >= *total) return {};
  return PackContentRange{false, *first, *last, *total};
}

PackReply classify(const PackAnswer& answer, uint64_t done, uint64_t size) {
  const int status = answer.status;
  // These statuses are judged before the HTML test, because error pages are often HTML: a 503 with
  // a page means busy, not a bad source.
  if (status == 404) return PackReply::missing;
  if (status == 429 || (status >= 500 && status <= 599)) return PackReply::busy;
  if (answer.html) return PackReply::badSource;
  const auto& range = answer.range;
  if (status == 200 && !range) {
    return !answer.length || *answer.length == size ? PackReply::restart : PackReply::wrongFile;
  }
  if (status == 416) {
    if (range && range->unsatisfied && range->total == size && done == size) {
      return PackReply::complete;
    }
    // With nothing there yet, starting from zero would only repeat the same request.
    return done > 0 ? PackReply::againFromZero : PackReply::badSource;
  }
  // A 200 that carries a range is treated like a 206.
  if ((status != 200 && status != 206) || !range || range->unsatisfied) return PackReply::badSource;
  if (range->total != size) return PackReply::wrongFile;
  if (answer.length && *answer.length != range->last - range->first + 1) {
    return PackReply::badSource;
  }
  if (range->first == done) return PackReply::resume;
  // With 400 bytes there, a piece from 500 leaves a gap, while one from 0 can replace them.
  return range->first > 0 ? PackReply::againFromZero : PackReply::restart;
}

void PackCandidate::sample(double window) {
  // Drops old samples while the next one still spans the window. With one sample a second and a
  // window of 10, the first is 10 seconds old from then on.
  samples.push_back({time, bytes});
  while (samples.size() >= 3 && time - samples[1].time >= window) samples.erase(samples.begin());
}

bool PackCandidate::tooSlow(uint64_t remaining, const PackTuning& tuning) const {
  if (time < tuning.warmup + tuning.slowWindow || samples.empty()) return false;
  const double elapsed = time - samples.front().time;
  if (elapsed <= 0) return false;
  // The subtraction is unsigned, so bytes must not fall below an earlier sample.
  const double rate = static_cast<double>(bytes - samples.front().bytes) / elapsed;
  if (rate >= static_cast<double>(tuning.slowBytesPerSecond)) return false;
  // A rate of 0 is settled before the division. At 200,000 bytes a second, 7,000,000 remaining
  // bytes take 35 seconds, over the default limit of 30; 5,000,000 take 25 and are not worth a
  // change.
  return rate <= 0 || static_cast<double>(remaining) / rate > tuning.slowMinRemaining;
}

std::vector<PackCandidate> PackCandidate::order(const std::string& gitHub,
                                                const std::optional<std::string>& mirror,
                                                std::optional<PackSource> last,
                                                std::optional<PackSource> checkedFrom) {
  std::vector<PackCandidate> all;
  all.push_back({PackSource::gitHub, gitHub});
  if (mirror) all.push_back({PackSource::modelScope, *mirror});
  // checkedFrom counts only when no source has delivered yet.
  if (mirror && (last ? last : checkedFrom) == PackSource::modelScope) std::swap(all[0], all[1]);
  return all;
}

}  // namespace kolva::settings
