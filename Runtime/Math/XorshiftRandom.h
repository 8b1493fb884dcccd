#pragma once

#include "Runtime/Math/Float4.h"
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
    static constexpr uint32_t kSeedMultiplier = 1812433253;

    // The state of seed 0. Each step drops x and makes a new w.
    uint32_t x = 0;
    uint32_t y = 1;
    uint32_t z = 0x6C078966;
    uint32_t w = 0x714ACB3F;

    void SetSeed(uint32_t seed)
    {
        x = seed;
        y = x * kSeedMultiplier + 1;
        z = y * kSeedMultiplier + 1;
        w = z * kSeedMultiplier + 1;
    }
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

    /// A number from 0 to 1, both included.
    float GetFloat() { return (Next() & 0x7FFFFF) * (1.0F / 0x7FFFFF); }
    /// Includes both ends, which may come in either order.
    float RangeFloat(float min, float max)
    {
        const float t = GetFloat();
        return t * min + (1.0F - t) * max;
    }
    /// A number from `min` towards `max`, which is not included. Equal ends draw no number.
    int32_t RangeInt(int32_t min, int32_t max);

    Vector2f InsideUnitCircle();
    Vector3f OnUnitSphere();
    Vector3f InsideUnitSphere();
    /// Rotations are not evenly spread: see RotationUniform.
    Quaternionf Rotation();
    Quaternionf RotationUniform();
};
static_assert(sizeof(XorshiftRandom) == 16);

using UInt4 = uint32_t __attribute__((vector_size(16)));

/// Four generators side by side, for numbers drawn four at a time.
struct XorshiftRandom4
{
    // The state of seed 0.
    UInt4 x = {};
    UInt4 y = x + 1;
    UInt4 z = x + 0x6C078966;
    UInt4 w = x + 0x714ACB3F;

    /// Each gets the seed of a XorshiftRandom.
    void SetSeeds(UInt4 seeds)
    {
        x = seeds;
        y = x * XorshiftRandom::kSeedMultiplier + 1;
        z = y * XorshiftRandom::kSeedMultiplier + 1;
        w = z * XorshiftRandom::kSeedMultiplier + 1;
    }
    /// Each of the four gets other numbers.
    void SetSeed(uint32_t seed) { SetSeeds(seed + UInt4{0, 367, 734, 1101}); }

    UInt4 Next()
    {
        const UInt4 t = x ^ (x << 11);
        x = y;
        y = z;
        z = w;
        return w = w ^ (w >> 19) ^ t ^ (t >> 8);
    }

    /// Numbers from 0 to 1, both included.
    Float4 GetFloats() { return __builtin_convertvector(Int4(Next() & 0x7FFFFF), Float4) * (1.0F / 0x7FFFFF); }
};

/// The generator behind the scripts' random numbers. Starts differently in each run. On another thread than the main
/// one, make sure that nobody else uses it.
XorshiftRandom& GetGlobalRandom();

/// Fills 16 bytes, enough for the state of a generator, with new random bits. Any thread may call it.
void GenerateRandomSeed128(void* seed);
