#pragma once

#include "Runtime/Math/Keyframe.h"

#include <initializer_list>

// The part of a curve between two keys. Without weights it is a cubic polynomial of the time; with them, a Bezier curve
// whose handles also lie at times of their own.

template <class T>
bool IsWeightedSegment(const KeyframeTpl<T>& left, const KeyframeTpl<T>& right)
{
    return (left.weightedMode & kOutWeighted) || (right.weightedMode & kInWeighted);
}

template <class T>
T SegmentValue(const KeyframeTpl<T>& left, const KeyframeTpl<T>& right, float time);

/// Makes a key on the segment that leaves the curve as it is. The time lies between the two.
template <class T>
KeyframeTpl<T> SplitHermiteSegment(const KeyframeTpl<T>& left, const KeyframeTpl<T>& right, float time);
/// The same with weights, which also changes those of the two keys.
template <class T>
KeyframeTpl<T> SplitWeightedSegment(KeyframeTpl<T>& left, KeyframeTpl<T>& right, float time);

/// Solves for the parameter at which the curve reaches the time `u`. The time handles lie at `a1` and `a2`; all go from
/// 0 to 1.
float SolveBezierParameter(float u, float a1, float a2);

/// How an infinite slope turns a segment into a step.
enum CurveStep
{
    kNoStep,
    kHoldLeft,
    kJumpRight
};
/// Components step by themselves, but a quaternion does so as a whole.
template <class T>
CurveStep GetCurveStep(const KeyframeTpl<T>& left, const KeyframeTpl<T>& right, int component)
{
    constexpr bool isWhole = kComponentCount<T> == 4;
    const int first = isWhole ? 0 : component;
    const int last = isWhole ? 3 : component;
    CurveStep step = kNoStep;
    for (int i = first; i <= last; ++i)
    {
        for (const float slope : {GetComponent(left.outSlope, i), GetComponent(right.inSlope, i)})
        {
            if (slope == __builtin_inff())
                return kHoldLeft;
            if (slope == -__builtin_inff())
                step = kJumpRight;
        }
    }
    return step;
}
