#pragma once

#include "Runtime/Math/Float4.h"

/// The slopes of gradient noise at four places, along the first and the second axis.
struct NoiseSlopes4
{
    NoiseSlopes4 operator+(const NoiseSlopes4& other) const { return {x + other.x, y + other.y}; }
    NoiseSlopes4 operator*(Float4 factor) const { return {x * factor, y * factor}; }

    Float4 x, y;
};

// These find the slopes at a place. The finer the noise, the steeper they are. It repeats after 256 features.

/// The slopes of noise along a single axis.
NoiseSlopes4 SampleNoiseGradient1D(Float4 x, float frequency);
NoiseSlopes4 SampleNoiseGradient2D(Float4 x, Float4 y, float frequency);
NoiseSlopes4 SampleNoiseGradient3D(Float4 x, Float4 y, Float4 z, float frequency);
