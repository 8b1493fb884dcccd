#pragma once

#include <compare>
#include <cstdint>

/// A point in time: ticks of 100 nanoseconds since the start of the year 1, UTC. Scripts use the same scale, and files
/// store it. 0 stands for no time.
struct DateTime
{
    static constexpr int64_t kTicksPerSecond = 10000000;
    static constexpr int64_t kUnixEpoch = 621355968000000000;

    int64_t ticks = 0;

    static DateTime Now();
    static constexpr DateTime FromUnixSeconds(int64_t seconds) { return {kUnixEpoch + seconds * kTicksPerSecond}; }
    constexpr int64_t ToUnixSeconds() const { return (ticks - kUnixEpoch) / kTicksPerSecond; }

    /// Fields of the Gregorian calendar; the fraction counts ticks.
    void Split(int32_t& year, int32_t& month, int32_t& day, int32_t& hour, int32_t& minute, int32_t& second,
               int32_t& fraction) const;

    constexpr auto operator<=>(const DateTime&) const = default;
};
