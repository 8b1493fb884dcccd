#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/AnimationCurve.h"

#include <tuple>

/// A curve of a clip, as one state plays it.
template <class T>
struct PlayedCurve
{
    /// The components as the first lanes.
    Float4 Evaluate(float time) { return curve->EvaluateFrom(key, time); }

    const AnimationCurveTpl<T>* curve = nullptr;
    int32_t key = 0; ///< where the state was last
};

/// The curves of a state: one for each value that its component animates, or none.
using StateCurves = std::tuple<dynamic_array<PlayedCurve<Quaternionf>>, dynamic_array<PlayedCurve<Vector3f>>,
                               dynamic_array<PlayedCurve<float>>>;
