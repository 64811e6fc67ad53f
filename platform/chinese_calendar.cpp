/*
 * Converts a Gregorian date to the Chinese lunar calendar through ICU. The date becomes a day
 * count, then an instant at noon GMT, and ICU's fields for that instant fill the result. On
 * failure the function returns false and leaves `out` untouched.
 */
#include <unicode/calendar.h>
#include <unicode/locid.h>
#include <unicode/timezone.h>

#include <memory>

#include "platform/system_facts.h"

namespace kolva::platform {
namespace {

constexpr int kYearsBeforeOurEra = 2697;  // to the first lunar cycle's first year

// Counts years from March, so a leap day falls at the end of its year. 1970-01-01 becomes month 10
// of 1969 and sums to 719468, which gives 0.
int64_t days_since_epoch(int64_t year, int month, int day) {
  if (month <= 2) --year;
  const int64_t era = (year >= 0 ? year : year - 399) / 400;
  const int64_t year_of_era = year - era * 400;
  const int64_t day_of_year = (153 * (month <= 2 ? month + 9 : month - 3) + 2) / 5 + day - 1;
  return era * 146097 + year_of_era * 365 + year_of_era / 4 - year_of_era / 100 + day_of_year -
         719468;
}

}  // namespace

bool chinese_calendar_date(int year, int month, int day, ChineseDate* out) {
  UErrorCode status = U_ZERO_ERROR;
  const std::unique_ptr<icu::Calendar> calendar(icu::Calendar::createInstance(
      *icu::TimeZone::getGMT(), icu::Locale("zh@calendar=chinese"), status));
  if (U_FAILURE(status)) return false;

  // Noon lies twelve hours from either edge of the GMT day.
  const double noon = (static_cast<double>(days_since_epoch(year, month, day)) + 0.5) * 86400;
  calendar->setTime(noon * 1000, status);
  const int era = calendar->get(UCAL_ERA, status);
  const int year_of_cycle = calendar->get(UCAL_YEAR, status);
  const int lunar_month = calendar->get(UCAL_MONTH, status) + 1;
  const int lunar_day = calendar->get(UCAL_DATE, status);
  const bool leap = calendar->get(UCAL_IS_LEAP_MONTH, status) != 0;
  // ICU calls do nothing once `status` holds a failure, so one check covers the calls above.
  if (U_FAILURE(status)) return false;
  if (lunar_month < 1 || lunar_month > 12 || lunar_day < 1 || lunar_day > 30) return false;

  *out = {era * 60 + year_of_cycle - kYearsBeforeOurEra, lunar_month, lunar_day, leap};
  return true;
}

}  // namespace kolva::platform
