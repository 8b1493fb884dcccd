#pragma once

#include "Host/Sound/SoundKit.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstring>

// Samples as they lie in memory, and as floats from -1 to 1:
//
//     WithSampleFormat(format, [&](auto converter) { *output++ = converter.Get(bytes); });

/// Samples that are whole numbers: signed, little-endian.
template <size_t kSize>
struct PackedSample
{
    static constexpr size_t kBytes = kSize;
    static constexpr double kScale = double(uint64_t(1) << (8 * kSize - 1));

    static float Get(const uint8_t* bytes)
    {
        int32_t value = 0;
        std::memcpy(reinterpret_cast<uint8_t*>(&value) + 4 - kSize, bytes, kSize);
        return float(value >> (8 * (4 - kSize))) / float(kScale);
    }
    /// Writes a sample. Cuts off what is too loud.
    static void Set(uint8_t* bytes, float sample)
    {
        const auto value = int32_t(std::clamp(std::isnan(sample) ? 0 : sample * kScale, -kScale, kScale - 1));
        std::memcpy(bytes, &value, kSize);
    }
};

struct PackedFloat
{
    static constexpr size_t kBytes = 4;

    static float Get(const uint8_t* bytes)
    {
        float value;
        std::memcpy(&value, bytes, sizeof value);
        return value;
    }
    static void Set(uint8_t* bytes, float sample) { std::memcpy(bytes, &sample, sizeof sample); }
};

/// Calls `convert` with the converter for the format.
template <class Function>
void WithSampleFormat(SoundKit::SampleFormat format, Function convert)
{
    switch (format)
    {
    case SoundKit::kPCM8:
        return convert(PackedSample<1>());
    case SoundKit::kPCM16:
        return convert(PackedSample<2>());
    case SoundKit::kPCM24:
        return convert(PackedSample<3>());
    case SoundKit::kPCM32:
        return convert(PackedSample<4>());
    default:
        return convert(PackedFloat());
    }
}
