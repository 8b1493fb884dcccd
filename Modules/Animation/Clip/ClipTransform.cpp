#include "Modules/Animation/Clip/ClipTransform.h"

namespace
{
/// The curves of one transform.
struct TransformCurves
{
    TransformCurves(const ValueTQS& tqs, const ClipCurveIndexMap& map)
        : position(Find(map.positions, tqs.position))
        , quaternion(Find(map.quaternions, tqs.quaternion))
        , euler(Find(map.eulers, tqs.quaternion))
        , scale(Find(map.scales, tqs.scale))
        , rotationOrder(euler >= 0 ? uint32_t(map.rotationOrders[tqs.quaternion]) : 0)
    {
    }

    bool HasRotation() const { return quaternion >= 0 || euler >= 0; }

    int32_t position, quaternion, euler, scale; // -1: none
    uint32_t rotationOrder;

private:
    static int32_t Find(const dynamic_array<int16_t>& curves, int32_t value) { return value >= 0 ? curves[value] : -1; }
};

// `get` gives the value of a curve.

template <class Get>
Float4 ReadVector(int32_t curve, Get get)
{
    return Float4{get(curve), get(curve + 1), get(curve + 2), 0};
}

/// As the curves have it: of any length.
template <class Get>
Float4 ReadRotation(const TransformCurves& curves, Get get)
{
    constexpr float kDegreesToRadians = 0.017453292F;
    if (curves.quaternion < 0)
        return QuatFromEuler(ReadVector(curves.euler, get) * kDegreesToRadians, curves.rotationOrder);
    Float4 rotation = ReadVector(curves.quaternion, get);
    rotation[3] = get(curves.quaternion + 3);
    return rotation;
}

auto GetValue(const float* values)
{
    return [values](int32_t curve) { return values[curve]; };
}
template <float ValueDelta::*kEnd>
auto GetEnd(const ClipMuscleConstant& constant)
{
    return [deltas = constant.m_ValueArrayDelta.data()](int32_t curve) { return deltas[curve].*kEnd; };
}
} // namespace

void CopyClipTransformToValueArray(const ValueTQS& tqs, const ValueArray& defaults, const float* clipValues,
                                   const ClipCurveIndexMap& map, ValueArray& values, ValueArrayMask& mask,
                                   bool defaultFlag)
{
    const TransformCurves curves(tqs, map);
    const auto get = GetValue(clipValues);
    const auto write =
        [&](int32_t index, const auto& target, const auto& flags, const auto& fallback, bool isDriven, auto read)
    {
        if (index < 0)
            return;
        target[index] = isDriven ? read() : fallback[index];
        flags[index] = isDriven || defaultFlag;
    };
    write(tqs.position, values.m_PositionValues, mask.m_PositionValues, defaults.m_PositionValues, curves.position >= 0,
          [&] { return ReadVector(curves.position, get); });
    write(tqs.quaternion, values.m_QuaternionValues, mask.m_QuaternionValues, defaults.m_QuaternionValues,
          curves.HasRotation(), [&] { return QuatNormalizeSafe(ReadRotation(curves, get)); });
    write(tqs.scale, values.m_ScaleValues, mask.m_ScaleValues, defaults.m_ScaleValues, curves.scale >= 0,
          [&] { return ReadVector(curves.scale, get); });
}

void GetClipTransformStartStopReference(const ValueTQS& tqs, const ClipMuscleConstant& constant,
                                        const ClipCurveIndexMap& map, const ValueArrayMask& mask, xform& start,
                                        xform& stop, xform& reference)
{
    const TransformCurves curves(tqs, map);
    const auto read = [&](auto get)
    {
        xform x;
        if (curves.position >= 0 && mask.m_PositionValues[tqs.position])
            x.t = ReadVector(curves.position, get);
        if (curves.HasRotation() && mask.m_QuaternionValues[tqs.quaternion])
            x.q = ReadRotation(curves, get);
        if (curves.scale >= 0 && mask.m_ScaleValues[tqs.scale])
            x.s = ReadVector(curves.scale, get);
        return x;
    };
    start = read(GetEnd<&ValueDelta::m_Start>(constant));
    stop = read(GetEnd<&ValueDelta::m_Stop>(constant));
    const BlobArray<float>& referencePose = constant.m_ValueArrayReferencePose;
    reference = referencePose.empty() ? start : read(GetValue(referencePose.data()));
}

RootMotionReference ComputeRootMotionReference(const ValueTQS& tqs, const ClipMuscleConstant& constant,
                                               const float* previousValues, const float* currentValues,
                                               const ClipCurveIndexMap& map)
{
    const TransformCurves curves(tqs, map);
    const auto read = [&](auto get)
    {
        xform x;
        if (curves.position >= 0)
            x.t = ReadVector(curves.position, get);
        if (curves.HasRotation())
            x.q = ReadRotation(curves, get);
        return x;
    };
    const auto readNormalized = [&](const float* values)
    {
        xform x = read(GetValue(values));
        x.q = QuatNormalizeSafe(x.q);
        return x;
    };
    return {.previousX = readNormalized(previousValues),
            .currentX = readNormalized(currentValues),
            .stopX = read(GetEnd<&ValueDelta::m_Stop>(constant)),
            .startX = read(GetEnd<&ValueDelta::m_Start>(constant)),
            .positionActive = curves.position >= 0,
            .rotationActive = curves.HasRotation()};
}
