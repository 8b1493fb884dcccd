#pragma once

#include <cstdint>

struct TexelGroupMap;

// Materials are drawn at twice the size that the solver wants. Here the picture gets that size: first, texels that no
// triangle has covered take the mean colour of covered ones around them; then each four become one. `width` and
// `height` are even, and those of the picture. Texels take colours only from those of their own group; groups of
// another size than the picture don't count.

/// Does this for 4 bytes a texel.
void DilateAndDownsampleAlbedo(const void* picture, uint32_t width, uint32_t height, void* destination,
                               const TexelGroupMap* groups);
/// Does this for 4 half-precision floats a texel.
void DilateAndDownsampleEmission(const void* picture, uint32_t width, uint32_t height, void* destination,
                                 const TexelGroupMap* groups);
