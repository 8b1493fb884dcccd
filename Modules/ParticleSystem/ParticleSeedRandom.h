#pragma once

#include "Runtime/Math/XorshiftRandom.h"

// Random values that belong to a particle: each use has an offset of its own, and finds the same value in each frame.

/// The first number of a generator that starts with the particle's seed and the offset, for four particles. From 0 to
/// 1, both included.
inline Float4 ParticleSeedRandom(UInt4 seeds, uint32_t offset)
{
    // Of the generator's four words, the first step needs only x and w, and w follows from x.
    const UInt4 x = seeds + offset;
    const UInt4 w = x * 0x6AB51B9D + 0x714ACB3F;
    const UInt4 t = x ^ (x << 11);
    const UInt4 next = w ^ (w >> 19) ^ t ^ (t >> 8);
    return __builtin_convertvector(Int4(next & 0x7FFFFF), Float4) * (1.0F / 0x7FFFFF);
}

inline float ParticleSeedRandom(uint32_t seed, uint32_t offset)
{
    return ParticleSeedRandom(UInt4{} + seed, offset)[0];
}
