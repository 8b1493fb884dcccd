#pragma once

#include "Modules/Animation/ClipEvaluation/ClipConstant.h"

/// How far a player of a clip has read the clip's stream, and the segment of each streamed curve there. Going on is
/// quick; going back starts from the beginning. For one thread.
///
///     ClipMemory* memory = CreateClipMemory(clip, allocator);
///     EvaluateClip(clip, *memory, time, values);    // as many as the clip has curves
struct ClipMemory
{
    static constexpr uint32_t kNoKey = 0; ///< before the curve's first key it is 0

    uint32_t* keys; ///< where in the stream the coefficients of each streamed curve begin
    float* starts;  ///< the time of each curve's key
    uint32_t curveCount;
    bool hasAllKeys;        ///< no curve is before its first one
    uint32_t constantCount; ///< how many constant curves are wanted
    float time;             ///< of the last call
    uint32_t cursor;        ///< the first frame of the stream that was not read yet
};

ClipMemory* CreateClipMemory(const Clip& clip, RuntimeAllocator& allocator);
/// Makes the memory for the first `curveCount` curves. The constant ones come last.
ClipMemory* CreateClipMemoryForCount(const Clip& clip, uint32_t curveCount, RuntimeAllocator& allocator);
void DestroyClipMemory(ClipMemory* memory, RuntimeAllocator& allocator); ///< null is fine

void EvaluateClip(const Clip& clip, ClipMemory& memory, float time, float* values);
