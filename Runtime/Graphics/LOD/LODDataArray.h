#pragma once

#include "Runtime/Core/DynamicArray.h"

/// The levels of detail of each LOD group that a camera sees: bit i of a mask stands for level i. While one level fades
/// into the next, both bits are set, and the fade is the weight of the more detailed one.
///
/// A copy of the manager's own, which may change while the cull still needs it. Groups made since then don't fade.
struct LODDataArray
{
    uint8_t GetMask(uint32_t group) const { return group < masks.size() ? masks[group] : 0xFF; }
    float GetFade(uint32_t group) const { return group < fades.size() ? fades[group] : 0; }

    dynamic_array<uint8_t> masks{kMemCulling}; ///< entry 0 belongs to no group
    dynamic_array<float> fades{kMemCulling};
};

/// How a renderer fades that belongs to the levels of `rendererMask`: the value in the low 16 bits, then the mode.
enum LODFadeMode : uint32_t
{
    kLODFadeNone,
    kLODFadeSingle,   ///< how far it has come through its own level
    kLODFadeDetailed, ///< of two levels, it is the more detailed one
    kLODFadeCoarse
};
uint32_t EncodeLODFade(uint8_t rendererMask, uint8_t groupMask, float groupFade);
