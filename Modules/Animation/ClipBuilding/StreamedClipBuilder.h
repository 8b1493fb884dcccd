#pragma once

#include "Modules/Animation/ClipEvaluation/ClipConstant.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/AnimationCurve.h"

/// Puts keyed curves in the order in which players read them:
///
///     StreamedClipBuilder builder;
///     builder.AddCurve(0, height);
///     builder.AddCurve(1, rotation);       // 1 to 4
///     builder.Build(clip.m_StreamedClip, 5, allocator);
class StreamedClipBuilder
{
public:
    /// Adds a curve. A vector takes three curves in a row, and a quaternion four. There must be keys, without weights.
    template <class T>
    void AddCurve(uint32_t curve, const AnimationCurveTpl<T>& source);
    /// Adds a curve that holds each value until the time of the next one. There must be at least one value.
    void AddSteps(uint32_t curve, const float* times, const float* values, size_t count);

    void Build(StreamedClip& clip, uint32_t curveCount, RuntimeAllocator& allocator);

private:
    struct Key
    {
        float time;
        uint32_t curve;
        float coefficients[4];
    };
    template <class T>
    void AddConstant(float time, uint32_t curve, const T& value);

    dynamic_array<Key> m_Keys{kMemTempAlloc};
};
