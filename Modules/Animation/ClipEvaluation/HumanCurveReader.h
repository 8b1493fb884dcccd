#pragma once

#include "Modules/Animation/ClipEvaluation/ClipMuscleConstant.h"

/// Reads human curves of a clip: those it doesn't have are 0, rotations the identity. `GetValue` gives the value of any
/// of the clip's curves:
///
///     HumanCurveReader start(constant, [&](int32_t curve) { return constant.m_ValueArrayDelta[curve].m_Start; });
///     xform root = start.GetTransform(kRootCurveStart);
template <class GetValue>
class HumanCurveReader
{
public:
    HumanCurveReader(const ClipMuscleConstant& constant, GetValue getValue)
        : m_Indices(constant.m_IndexArray), m_GetValue(getValue)
    {
    }

    float Get(int32_t curve, float missing = 0) const
    {
        return m_Indices[curve] >= 0 ? m_GetValue(m_Indices[curve]) : missing;
    }
    Float4 GetVector(int32_t curve) const { return Float4{Get(curve), Get(curve + 1), Get(curve + 2), 0}; }
    Float4 GetRotation(int32_t curve) const
    {
        return QuatNormalizeFast(Float4{Get(curve), Get(curve + 1), Get(curve + 2), Get(curve + 3, 1)});
    }
    /// Reads a transform from seven curves in a row.
    xform GetTransform(int32_t curve) const { return {GetVector(curve), GetRotation(curve + 3)}; }

private:
    const int32_t* m_Indices;
    GetValue m_GetValue;
};

/// Reads the curves that have been evaluated.
inline auto ReadHumanCurves(const ClipMuscleConstant& constant, const float* values)
{
    return HumanCurveReader(constant, [values](int32_t curve) { return values[curve]; });
}
/// Reads the curves where the clip starts, or where it stops.
template <float ValueDelta::*kEnd>
auto ReadHumanCurvesAt(const ClipMuscleConstant& constant)
{
    const ValueDelta* deltas = constant.m_ValueArrayDelta.data();
    return HumanCurveReader(constant, [deltas](int32_t curve) { return deltas[curve].*kEnd; });
}
