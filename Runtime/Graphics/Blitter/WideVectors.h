#pragma once

#include "Runtime/Graphics/Blitter/BlitScanline.h"

// Routines that the compiler vectorises are compiled twice: once for every processor, and once for those whose vectors
// are twice as wide, and which can exchange bytes in them. Both give the same results.

/// Put it before routines, which must become part of both versions.
#define BLIT_ROUTINE [[gnu::always_inline]] inline

#ifdef __x86_64__
template <BlitRoutine routine>
[[gnu::target("avx2")]] void RunWithWideVectors(const BlitScanline& row)
{
    routine(row);
}

inline bool HasWideVectors()
{
    static const bool s_HasThem = __builtin_cpu_supports("avx2");
    return s_HasThem;
}
#else
template <BlitRoutine routine>
void RunWithWideVectors(const BlitScanline& row)
{
    routine(row);
}

constexpr bool HasWideVectors()
{
    return false;
}
#endif
