#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/AnimationCurve.h"

#include <tuple>

/// A curve of a clip, as one state plays it.
template <class T>
struct PlayedCurve
{
    T Evaluate(float time) { return curve->Evaluate(time, &cache); }

    const AnimationCurveTpl<T>* curve = nullptr;
    typename AnimationCurveTpl<T>::EvalCache cache;
};

/// What a state drives: at the place of each value that its component animates, the curve for it, or none.
using StateCurves = std::tuple<dynamic_array<PlayedCurve<Quaternionf>>, dynamic_array<PlayedCurve<Vector3f>>,
                               dynamic_array<PlayedCurve<float>>>;
