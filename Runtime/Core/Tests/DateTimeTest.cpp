/*
 * Splits tick counts into calendar fields and compares them with known dates, among them both ends
 * of the tick scale's seconds and the days around a leap day.
 */
#include "Runtime/Core/DateTime.h"

#include <gtest/gtest.h>

TEST(DateTime, SplitsIntoCalendarFields)
{
    constexpr int64_t kDay = 86400 * DateTime::kTicksPerSecond;
    // One tick before 1 March 2000 is still 29 February, as 2000 divides by 400. One day before 1
    // March 1900 is 28 February, since 1900 has no leap day. The first case shows that tick 0 is
    // the first day of year 1.
    const struct
    {
        int64_t ticks;
        int32_t year, month, day, hour, minute, second, fraction;
    } cases[] = {
        {0, 1, 1, 1, 0, 0, 0, 0},
        {DateTime::kUnixEpoch, 1970, 1, 1, 0, 0, 0, 0},
        {DateTime::FromUnixSeconds(951868800).ticks - 1, 2000, 2, 29, 23, 59, 59, 9999999},
        {DateTime::FromUnixSeconds(-2203891200).ticks, 1900, 3, 1, 0, 0, 0, 0},
        {DateTime::FromUnixSeconds(-2203891200).ticks - kDay, 1900, 2, 28, 0, 0, 0, 0},
        {DateTime::FromUnixSeconds(978307199).ticks, 2000, 12, 31, 23, 59, 59, 0},
    };
    for (const auto& expected : cases)
    {
        SCOPED_TRACE(expected.ticks);
        int32_t year, month, day, hour, minute, second, fraction;
        DateTime{expected.ticks}.Split(year, month, day, hour, minute, second, fraction);
        EXPECT_EQ(year, expected.year);
        EXPECT_EQ(month, expected.month);
        EXPECT_EQ(day, expected.day);
        EXPECT_EQ(hour, expected.hour);
        EXPECT_EQ(minute, expected.minute);
        EXPECT_EQ(second, expected.second);
        EXPECT_EQ(fraction, expected.fraction);
    }
}
