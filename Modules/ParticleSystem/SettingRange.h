#pragma once

#include <cstdint>

/// What a particle setting may be. Files, scripts and animations all keep to it:
///
///     static constexpr SettingRange<float> kStrengthRange = {-100000, 100000};
template <class T>
struct SettingRange
{
    T min;
    T max;

    /// Writes only what lies outside, since jobs may be reading it. NaN stays.
    void Limit(T& value) const
    {
        if (value < min)
            value = min;
        else if (value > max)
            value = max;
    }
};

inline constexpr SettingRange<float> kFactorRange = {0, 1};
inline constexpr SettingRange<float> kNotNegative = {0, __builtin_inff()};
inline constexpr SettingRange<float> kPositive = {0.0001f, __builtin_inff()};
inline constexpr SettingRange<int32_t> kAnyCount = {0, INT32_MAX};
