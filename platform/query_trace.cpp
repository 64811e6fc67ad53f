/*
 * Turns a filled query record into one line of JSON and decides whether it is worth writing. `log`
 * asks `should_log`, and `log_unchecked` formats into a buffer on the stack and hands the line to
 * the trace queue. The settings are fetched anew for each decision, so a change takes effect with
 * the next query. Sampling depends on the record's numbers alone and keeps no state.
 */
#include "platform/query_trace.h"

#include <array>
#include <cstdio>

#include "platform/diagnostics.h"

namespace mivora {
namespace {

constexpr int kLongestLine = 1024;  // with its final NUL
constexpr size_t kEscapedInput = 256;
constexpr size_t kLastPlace = 253;
// An escaped pair takes two places and so has to start earlier. Of 127 quotes, the 126th starts at
// 250 and brings the length to 252; the next is past 251 and is left out.
constexpr size_t kLastPlaceForPair = 251;

const char* text(bool value) { return value ? "true" : "false"; }

// Typed input is ASCII; anything else is dropped.
std::array<char, kEscapedInput> escaped(const char* input, size_t size) {
  // Filled with zeros, so the text ends in a NUL wherever the loop stops.
  std::array<char, kEscapedInput> out{};
  size_t length = 0;
  for (size_t i = 0; i < size && input[i] != '\0'; ++i) {
    // Plain char may be signed; as unsigned, bytes from 0x80 on compare above ASCII instead of
    // below zero.
    const auto c = static_cast<unsigned char>(input[i]);
    if (c < 0x20 || c >= 0x80) continue;
    const bool special = c == '"' || c == '\\';
    // Tested before either character is written. A backslash without its partner would escape the
    // closing quote of the JSON string.
    if (length > (special ? kLastPlaceForPair : kLastPlace)) break;
    if (special) out[length++] = '\\';
    out[length++] = static_cast<char>(c);
  }
  return out;
}

}  // namespace

int QueryTrace::to_json(char* buffer, int size) const {
  if (!buffer || size < 2) return 0;
  using Unsigned = unsigned long long;
  using Signed = long long;
  // The arguments must follow the format in order and type. The 64-bit fields are converted
  // because their underlying type differs between platforms while %llu and %lld do not. The
  // escaped input is a temporary that lives until the call has returned.
  const int length = std::snprintf(
      buffer, static_cast<size_t>(size),
      "{\"q\":%llu,\"sid\":%u,\"rev\":%llu,\"input\":\"%s\",\"page\":%d,\"page_size\":%d,"
      "\"paths\":%d,\"live\":%d,\"candidates\":%d,\"known_candidates\":%d,"
      "\"candidate_extent\":%u,\"candidate_extent_complete\":%u,\"navigation\":%u,"
      "\"continuation_effort\":%u,\"composition_paths\":%u,\"composition_repeat_paths\":%u,"
      "\"span_queries\":%u,\"span_scans\":%u,\"composition_states\":%u,"
      "\"composed_candidates\":%u,\"composition_truncated\":%s,\"exact_scan\":%u,"
      "\"prefix_scan\":%u,\"user_scan\":%u,\"mixed_scan\":%u,\"mixed_bucket\":%u,"
      "\"mixed_hit\":%s,\"cache\":%s,\"deadline\":%s,\"cancelled\":%s,\"truncated\":%s,"
      "\"scan_trunc\":%s,\"topk_trunc\":%s,\"page_trunc\":%s,\"proc_us\":%lld,\"trans_us\":%lld,"
      "\"lookup_us\":%lld,\"composition_us\":%lld,\"merge_us\":%lld,\"total_us\":%lld}",
      Unsigned{query}, session, Unsigned{revision}, escaped(input, sizeof input).data(), page,
      page_size, paths, live, candidates, known_candidates, candidate_extent,
      candidate_extent_complete, navigation, continuation_effort, composition_paths,
      composition_repeat_paths, span_queries, span_scans, composition_states, composed_candidates,
      text(composition_truncated), exact_scan, prefix_scan, user_scan, mixed_scan, mixed_bucket,
      text(mixed_hit), text(cache), text(deadline), text(cancelled), text(truncated),
      text(scan_trunc), text(topk_trunc), text(page_trunc), Signed{proc_us}, Signed{trans_us},
      Signed{lookup_us}, Signed{composition_us}, Signed{merge_us}, Signed{total_us});
  // `snprintf` returns the length the whole line would need. A result equal to `size` already
  // means that the last character gave way to the NUL, so a cut line is reported as 0.
  return length > 0 && length < size ? length : 0;
}

bool QueryTrace::should_log() const {
  const DiagnosticsConfig config = diagnostics_config();
  if (config.trace_mode == DiagnosticTraceMode::off) return false;
  // Comes before the test for `error` mode, so that late and cancelled queries are logged in every
  // mode but `off`.
  if (deadline || cancelled) return true;
  if (config.trace_mode == DiagnosticTraceMode::error) return false;
  // An answer from the cache is measured against the general limit only; one that missed it is
  // logged when it reaches either limit.
  if (config.trace_mode == DiagnosticTraceMode::verbose || total_us >= config.slow_query_us ||
      (!cache && total_us >= config.cache_miss_slow_us)) {
    return true;
  }
  // What is left is ordinary and is sampled, with a rate of its own for truncated queries.
  return should_sample(session, query, revision,
                       truncated ? config.truncated_sample_rate : config.normal_sample_rate);
}

void QueryTrace::log() const {
  if (should_log()) log_unchecked();
}

void QueryTrace::log_unchecked() const {
  std::array<char, kLongestLine> line;
  // Both arguments are evaluated before the call, so the line is complete when the queue gets it.
  enqueue_server_trace_json(line.data(), to_json(line.data(), kLongestLine));
}

bool QueryTrace::should_sample(uint32_t session, uint64_t query, uint64_t revision, int32_t rate) {
  if (rate <= 0) return false;
  // The session goes into the upper half, where it does not cancel against small query numbers.
  // The shifts and wrapping multiplications then spread neighbouring numbers, so the remainder
  // picks about one in `rate`. A rate of 1 takes every query, since any number modulo 1 is 0.
  uint64_t x = query ^ revision ^ (uint64_t{session} << 32);
  x ^= x >> 30;
  x *= 0xbf58476d1ce4e5b9;
  x ^= x >> 27;
  x *= 0x94d049bb133111eb;
  x ^= x >> 31;
  return x % static_cast<uint64_t>(rate) == 0;
}

}  // namespace mivora
