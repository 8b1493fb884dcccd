#pragma once

#include <cstdint>

namespace Enlighten
{
/// Red, green, blue and a lane to spare: linear light.
using Color = float __attribute__((vector_size(16)));

/// Keeps light within a range in which no sum becomes infinite. NaN becomes black.
inline Color Limit(Color color)
{
    constexpr float kMost = 1e6F;
    color = color < kMost ? color : (color >= kMost ? Color{kMost, kMost, kMost, kMost} : Color{});
    return color > 0 ? color : Color{};
}

inline float GetBrightest(Color color)
{
    const float larger = color[0] > color[1] ? color[0] : color[1];
    return larger > color[2] ? larger : color[2];
}

inline float GetLuminance(Color color)
{
    return 0.2126F * color[0] + 0.7152F * color[1] + 0.0722F * color[2];
}
} // namespace Enlighten
