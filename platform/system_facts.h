#pragma once

// Clocks, identities and facts of the system. Any thread.

#include <cstddef>
#include <cstdint>
#include <ctime>
#include <string>

namespace kolva::platform {

void random_bytes(void* out, size_t size);  // cryptographic

uint32_t process_id();
uint64_t thread_id();
bool process_running(uint32_t pid);

uint64_t monotonic_us();
uint64_t monotonic_ms();
uint64_t unix_time_ns();
std::tm local_time(int64_t seconds);
std::tm utc_time(int64_t seconds);

std::string os_version();
uint64_t physical_memory_bytes();
bool user_interface_is_chinese();

// `year` is the Gregorian year in which the lunar year begins.
struct ChineseDate {
  int32_t year = 0;
  int32_t month = 0;
  int32_t day = 0;
  bool is_leap_month = false;
};

bool chinese_calendar_date(int year, int month, int day, ChineseDate* out);

}  // namespace kolva::platform
