#pragma once

#include <algorithm>
#include <cstdint>
#include <type_traits>

/// What a particle setting may be. Files, scripts and animations all keep to it:
///
///     static constexpr SettingRange<float> kStrengthRange = {-100000, 100000};
template <class T>
struct SettingRange
{
    T min;
    T max;

    /// Limits a value. It only writes values that lie outside the range, since jobs may be reading them. NaN stays.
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
inline constexpr SettingRange<float> kPositive = {0.0001F, __builtin_inff()};
inline constexpr SettingRange<int32_t> kAnyCount = {0, INT32_MAX};

/// The range of settings without one.
struct AnyValue
{
};

/// Brings a setting into its range: each part of a vector, and both values of a curve. For an enumeration, the range is
/// its last value.
template <auto kRange, class T>
void LimitSetting(T& value)
{
    if constexpr (std::is_base_of_v<AnyValue, std::remove_const_t<decltype(kRange)>>)
        return;
    else if constexpr (std::is_enum_v<T>)
    {
        const auto limited = T(std::clamp(int32_t(value), 0, int32_t(kRange)));
        if (value != limited)
            value = limited;
    }
    else if constexpr (requires { value.Limit(kRange); })
        value.Limit(kRange);
    else if constexpr (std::is_class_v<T>)
        for (size_t i = 0; i < sizeof(T) / sizeof(float); ++i)
            kRange.Limit(value[int(i)]);
    else
        kRange.Limit(value);
}
