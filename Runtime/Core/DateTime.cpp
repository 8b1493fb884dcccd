#include "Runtime/Core/DateTime.h"

#include <ctime>

DateTime DateTime::Now()
{
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    return {FromUnixSeconds(now.tv_sec).ticks + now.tv_nsec / 100};
}

void DateTime::Split(int32_t& year, int32_t& month, int32_t& day, int32_t& hour, int32_t& minute, int32_t& second,
                     int32_t& fraction) const
{
    const int64_t seconds = ticks / kTicksPerSecond;
    fraction = int32_t(ticks % kTicksPerSecond);
    second = int32_t(seconds % 60);
    minute = int32_t(seconds / 60 % 60);
    hour = int32_t(seconds / 3600 % 24);

    // Years are counted from a March before the year 1, so that a leap day is the last day of its year.
    constexpr int64_t kDaysFromMarchToEpoch = 306;
    constexpr int64_t kDaysIn400Years = 146097;
    const int64_t days = seconds / 86400 + kDaysFromMarchToEpoch;
    const int64_t era = days / kDaysIn400Years;
    const int64_t dayOfEra = days % kDaysIn400Years;
    const int64_t yearOfEra = (dayOfEra - dayOfEra / 1460 + dayOfEra / 36524 - dayOfEra / 146096) / 365;
    const int64_t dayOfYear = dayOfEra - (365 * yearOfEra + yearOfEra / 4 - yearOfEra / 100);
    const int64_t monthFromMarch = (5 * dayOfYear + 2) / 153;
    day = int32_t(dayOfYear - (153 * monthFromMarch + 2) / 5 + 1);
    month = int32_t(monthFromMarch < 10 ? monthFromMarch + 3 : monthFromMarch - 9);
    year = int32_t(era * 400 + yearOfEra + (month <= 2 ? 1 : 0));
}
