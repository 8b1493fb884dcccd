/*
 * Turns the generator's raw 32-bit steps into ranges, points and rotations, and seeds the shared
 * generator. The shapes draw through RangeFloat and GetFloat, and each draw advances the four
 * state words. The number and order of draws are therefore part of the result: changing either
 * gives games other values for the same seed.
 */
#include "Runtime/Math/XorshiftRandom.h"

#include "Runtime/Core/DateTime.h"
#include "Runtime/Core/EngineVersion.h"
#include "Runtime/Core/Hash128.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Core/RandomBytes.h"
#include "Runtime/Math/Angles.h"

#include <chrono>
#include <cmath>
#include <unistd.h>

namespace
{

struct GlobalRandom : XorshiftRandom
{
    GlobalRandom() { GenerateRandomSeed128(static_cast<XorshiftRandom*>(this)); }
};

LazyStaticObject<GlobalRandom> s_GlobalRandom(kMemUtility, "Managers", "GlobalRandom");

uint64_t HashText(core::string_ref text)
{
    Hash128 hash;
    hash.Append(text.data(), text.size());
    return Hash128ToUInt64(hash);
}

/// Two quaternions stand for a rotation: this is the one that all of these return.
Quaternionf WithPositiveW(const Quaternionf& rotation)
{
    return rotation.w < 0 ? -rotation : rotation;
}
} // namespace

int32_t XorshiftRandom::RangeInt(int32_t min, int32_t max)
{
    // Unsigned, since the distance between the ends can exceed an int32_t. From -2 to 3 the span
    // is 5: a draw of 13 leaves 3, which gives 1.
    const uint32_t from = min, to = max;
    if (min < max)
        return from + Next() % (to - from);
    if (max < min)
        return from - Next() % (from - to);
    return min;
}

Vector2f XorshiftRandom::InsideUnitCircle()
{
    const float angle = RangeFloat(0, kFullTurn);
    // Area grows with the square of the radius, so the root spreads points evenly: 0.25 becomes
    // 0.5, and that inner circle holds a quarter of the area.
    const float radius = sqrtf(RangeFloat(0, 1));
    return Vector2f(radius * cosf(angle), radius * sinf(angle));
}

Vector3f XorshiftRandom::OnUnitSphere()
{
    // Slices of equal height have equal area on a sphere, so an even height gives even points.
    // Height 0.6 leaves radius 0.8.
    const float height = RangeFloat(-1, 1);
    const float angle = RangeFloat(0, kFullTurn);
    const float radius = sqrtf(1 - height * height);
    return Vector3f(radius * cosf(angle), radius * sinf(angle), height);
}

Vector3f XorshiftRandom::InsideUnitSphere()
{
    // A statement of its own fixes the order of draws: direction first, then distance.
    const Vector3f direction = OnUnitSphere();
    return direction * powf(GetFloat(), 1.0F / 3.0F);
}

Quaternionf XorshiftRandom::Rotation()
{
    Quaternionf rotation;
    rotation.x = RangeFloat(-1, 1);
    rotation.y = RangeFloat(-1, 1);
    rotation.z = RangeFloat(-1, 1);
    rotation.w = RangeFloat(-1, 1);
    return WithPositiveW(NormalizeSafe(rotation));
}

Quaternionf XorshiftRandom::RotationUniform()
{
    const float u = RangeFloat(0, 1);
    const float a = RangeFloat(0, kFullTurn);
    const float b = RangeFloat(0, kFullTurn);
    // The squares add up to (1 - u) + u = 1, so nothing needs normalizing.
    const float first = sqrtf(1 - u), second = sqrtf(u);
    return WithPositiveW(Quaternionf(first * sinf(a), first * cosf(a), second * sinf(b), second * cosf(b)));
}

XorshiftRandom& GetGlobalRandom()
{
    return *s_GlobalRandom;
}

void GenerateRandomSeed128(void* seed)
{
    if (GetRandomBytes(seed, 16))
        return;

    // Without the system's device: whatever differs between machines, runs and calls.
    static std::atomic<int32_t> s_Calls;
    // Zeroed, with the last byte held back, so that a name cut short still ends in a null.
    char machine[256] = {};
    gethostname(machine, sizeof(machine) - 1);
    const uint64_t sources[] = {
        static_cast<uint64_t>(DateTime::Now().ticks),
        static_cast<uint64_t>(std::chrono::steady_clock::now().time_since_epoch().count()),
        HashText(kEngineVersion),
        static_cast<uint64_t>(++s_Calls),
        static_cast<uint64_t>(getpid()),
        HashText(machine),
    };
    Hash128 hash;
    hash.Append(sources);
    memcpy(seed, hash.words, sizeof(hash.words));
}
