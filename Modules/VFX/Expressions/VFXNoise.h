#pragma once

#include "Runtime/Math/Vector4f.h"

class Vector2f;

/// The layers of a noise that are added, each with a frequency and a strength of its own.
struct VFXNoiseOctaves
{
    float frequency;  ///< of the first
    float roughness;  ///< strength of each, compared with the one before
    float lacunarity; ///< the same for the frequency
    int32_t count;    ///< less than 1: the result is NaN
};

// Noise for the expressions of visual effects: the same place has the same value on every machine. Any thread.
//
// A value comes with its derivatives by x, y and z, as they are at the frequency of each octave: they don't grow with
// it.

/// Noise that goes smoothly between random numbers from 0 to 1.
Vector2f ValueNoise1D(float x, const VFXNoiseOctaves& octaves);
Vector3f ValueNoise2D(const Vector2f& place, const VFXNoiseOctaves& octaves);
Vector4f ValueNoise3D(const Vector3f& place, const VFXNoiseOctaves& octaves);
/// Noise of random slopes, from -1 to 1. It is 0 where all coordinates are whole.
Vector2f PerlinNoise1D(float x, const VFXNoiseOctaves& octaves);
Vector3f PerlinNoise2D(const Vector2f& place, const VFXNoiseOctaves& octaves);
Vector4f PerlinNoise3D(const Vector3f& place, const VFXNoiseOctaves& octaves);
/// Noise that is the squared distance to the nearest of many points.
Vector2f CellularNoise1D(float x, const VFXNoiseOctaves& octaves);
Vector3f CellularNoise2D(const Vector2f& place, const VFXNoiseOctaves& octaves);
Vector4f CellularNoise3D(const Vector3f& place, const VFXNoiseOctaves& octaves);

// Flows without sources, which are made of the noises of two dimensions

Vector2f ValueCurlNoise2D(const Vector2f& place, const VFXNoiseOctaves& octaves);
Vector3f ValueCurlNoise3D(const Vector3f& place, const VFXNoiseOctaves& octaves);
Vector2f PerlinCurlNoise2D(const Vector2f& place, const VFXNoiseOctaves& octaves);
Vector3f PerlinCurlNoise3D(const Vector3f& place, const VFXNoiseOctaves& octaves);
Vector2f CellularCurlNoise2D(const Vector2f& place, const VFXNoiseOctaves& octaves);
Vector3f CellularCurlNoise3D(const Vector3f& place, const VFXNoiseOctaves& octaves);

/// A noise between cells that have one value each and smooth noise: `jitter` moves the cells out of their grid,
/// `smoothness` blends them. Both go from 0 to 1, the result from -1 to 1.
float VoroNoise2D(const Vector2f& place, float frequency, float jitter, float smoothness);
