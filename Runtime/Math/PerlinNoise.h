#pragma once

/// Smooth noise by Ken Perlin, from about -1 to 1, with a feature of its own in each unit of length. It is 0 where all
/// coordinates are whole, repeats after 256, and is mirrored at 0.
float PerlinNoise2D(float x, float y);
/// The same along the line y = 0.
float PerlinNoise1D(float x);

/// The order in which the noise draws its gradients: for other forms of it.
extern const unsigned char kNoisePermutation[256];
