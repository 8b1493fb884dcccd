#pragma once

#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector3f.h"

#include <cstdint>

/// The engine's random numbers: small, quick, and the same for the same seed, on which games rely.
///
///     XorshiftRandom random;
///     random.SetSeed(m_Seed);
///     const float angle = random.RangeFloat(0, 360);
///
/// One thread at a time. Scripts save and restore the four words.
struct XorshiftRandom
{
    // The state of seed 0. Each step drops x and makes a new w.
    uint32_t x = 0;
    uint32_t y = 1;
    uint32_t z = 0x6C078966;
    uint32_t w = 0x714ACB3F;

    void SetSeed(uint32_t seed);
    /// The seed, until the first number is drawn.
    uint32_t GetSeed() const { return x; }

    uint32_t Next()
    {
        const uint32_t t = x ^ (x << 11);
        x = y;
        y = z;
        z = w;
        return w = w ^ (w >> 19) ^ t ^ (t >> 8);
    }

    /// From 0 to 1, both included.
    float GetFloat() { return (Next() & 0x7FFFFF) * (1.0F / 0x7FFFFF); }
    /// Both ends included, in either order.
    float RangeFloat(float min, float max)
    {
        const float t = GetFloat();
        return t * min + (1.0F - t) * max;
    }
    /// From `min` towards `max`, which is not included. Equal ends draw no number.
    int32_t RangeInt(int32_t min, int32_t max);

    Vector2f InsideUnitCircle();
    Vector3f OnUnitSphere();
    Vector3f InsideUnitSphere();
    /// Not evenly spread: see RotationUniform.
    Quaternionf Rotation();
    Quaternionf RotationUniform();
};
static_assert(sizeof(XorshiftRandom) == 16);

/// Four generators side by side, each with a lane of the four words, for numbers drawn four at a time.
struct XorshiftRandom4
{
    uint32_t x[4], y[4], z[4], w[4];
};
void InitRandom4Lanes(XorshiftRandom4& out, uint32_t seed);

/// The generator behind the scripts' random numbers. Starts differently in each run. Whoever draws on another thread
/// than the main one must see to it that nobody else does.
XorshiftRandom& GetGlobalRandom();

/// Fills 16 bytes, enough for the state of a generator, with new random bits. Any thread may call it.
void GenerateRandomSeed128(void* seed);
