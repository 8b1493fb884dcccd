#pragma once

#include <cstdint>

// The structs that tell scripts of animators. Their own structs have the same layout.

struct AnimatorStateInfo
{
    int32_t name; ///< CRC-32 of it, as are the paths and the tag
    int32_t path;
    int32_t fullPath;
    float normalizedTime; ///< 1 for each time through
    float length;
    float speed;
    float speedMultiplier;
    int32_t tag;
    int32_t loop;
};
static_assert(sizeof(AnimatorStateInfo) == 36);

struct AnimatorClipInfo
{
    int32_t clipInstanceID;
    float weight;
};
