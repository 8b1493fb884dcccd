/*
 * Moves evaluated clip values into the value arrays of an animator, through a map that names the
 * first curve of each value or a negative number for none. Driven values come from the clip; when
 * copying, the others come from the defaults, and a mask records which ones count as set. The same
 * readers work on evaluated values, on stored start and stop values and on the reference pose,
 * because they get each number through a small function object. There are variants for whole
 * arrays, for chosen floats and for a single transform.
 */
#include "Modules/Animation/ClipEvaluation/ClipTransform.h"

#include "Runtime/Math/Angles.h"

#include <bit>

namespace
{
/// The curves of one transform.
struct TransformCurves
{
    // Euler curves are filed under the index of the quaternion value, so both lookups use the same
    // number. The rotation order is read only when there is an Euler curve, since the index may be
    // negative otherwise.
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

template <class Get>
Float4 ReadEulerAngles(int32_t curve, uint32_t rotationOrder, Get get)
{
    return QuatFromEuler(ReadVector(curve, get) * kDegreesToRadians, rotationOrder);
}

/// Reads a rotation as the curves have it, so that it may have any length.
template <class Get>
Float4 ReadRotation(const TransformCurves& curves, Get get)
{
    // Quaternion curves win over Euler curves. Check HasRotation first: with neither, this would
    // go on to read curve -1.
    if (curves.quaternion < 0)
        return ReadEulerAngles(curves.euler, curves.rotationOrder, get);
    Float4 rotation = ReadVector(curves.quaternion, get);
    rotation[3] = get(curves.quaternion + 3);
    return rotation;
}

// The function object holds just the pointer, so the values must outlive it.
auto GetValue(const float* values)
{
    return [values](int32_t curve) { return values[curve]; };
}
// The member is chosen at compile time, so one reader can take either the start or the stop of
// each curve.
template <float ValueDelta::*kEnd>
auto GetEnd(const ClipMuscleConstant& constant)
{
    return [deltas = constant.m_ValueArrayDelta.data()](int32_t curve) { return deltas[curve].*kEnd; };
}
} // namespace

void CopyClipToValueArray(const ValueArray& defaults, const float* clipValues, const ClipCurveIndexMap& map,
                          const dynamic_array<PPtr<Object>>* objects, ValueArray& values, ValueArrayMask& mask,
                          bool defaultFlag)
{
    // Handles one kind of value. `read` writes straight into the target and tells whether a curve
    // drives it; if not, the default is copied. The flag is true for a driven value and otherwise
    // equals defaultFlag, so with defaultFlag false an undriven value still gets its default but
    // is marked as not set.
    const auto write = [&](auto& target, auto& flags, const auto& fallback, auto read)
    {
        auto* const to = target.data();
        const auto* const from = fallback.data();
        bool* const isSet = flags.data();
        for (uint32_t i = 0; i < target.size(); ++i)
        {
            const bool isDriven = read(i, to[i]);
            if (!isDriven)
                to[i] = from[i];
            isSet[i] = isDriven || defaultFlag;
        }
    };
    const auto readVectors = [&](const dynamic_array<int16_t>& curves)
    {
        return [clipValues, curves = curves.data()](uint32_t i, Float4& value)
        {
            if (curves[i] < 0)
                return false;
            // The map holds the first of three neighbouring curves: 12 stands for values 12, 13
            // and 14.
            value = LoadFloat3(clipValues + curves[i]);
            return true;
        };
    };
    write(values.m_PositionValues, mask.m_PositionValues, defaults.m_PositionValues, readVectors(map.positions));
    write(values.m_QuaternionValues, mask.m_QuaternionValues, defaults.m_QuaternionValues,
          [&, quaternions = map.quaternions.data()](uint32_t i, Float4& value)
          {
              if (quaternions[i] >= 0)
                  value = LoadFloat4(clipValues + quaternions[i]);
              else if (map.eulers[i] >= 0)
                  value = ReadEulerAngles(map.eulers[i], uint32_t(map.rotationOrders[i]), GetValue(clipValues));
              else
                  return false;
              // Components that are interpolated one by one don't keep unit length, so the
              // rotation is normalized here, whichever kind of curve it came from.
              value = QuatNormalizeSafe(value);
              return true;
          });
    write(values.m_ScaleValues, mask.m_ScaleValues, defaults.m_ScaleValues, readVectors(map.scales));
    write(values.m_FloatValues, mask.m_FloatValues, defaults.m_FloatValues,
          [&](uint32_t i, float& value)
          {
              if (map.floats[i] < 0)
                  return false;
              value = clipValues[map.floats[i]];
              return true;
          });
    write(values.m_IntValues, mask.m_IntValues, defaults.m_IntValues,
          [&](uint32_t i, int32_t& value)
          {
              if (map.ints[i] < 0)
                  return false;
              // Integers travel through float curves in two ways. Plain ones are stored as raw
              // bits, so a sample of 1.0F gives 1065353216, not 1. For objects the sample is a
              // position in the list, cut to a whole number: 2.7 picks entry 2. A negative sample,
              // one past the end or one that is not a number gives instance ID 0. `objects` may be
              // null only if the map marks no value as an object.
              const float sample = clipValues[map.ints[i]];
              if (!map.isObject[i])
                  value = std::bit_cast<int32_t>(sample);
              else
                  value =
                      sample >= 0 && sample < float(objects->size()) ? (*objects)[size_t(sample)].GetInstanceID() : 0;
              return true;
          });
}

void CopyClipFloatsToValueArray(const ValueArray& defaults, const float* clipValues, const ClipCurveIndexMap& map,
                                const ValueArrayMask& wanted, ValueArray& values, ValueArrayMask& mask,
                                bool defaultFlag)
{
    for (uint32_t i = 0; i < values.m_FloatValues.size(); ++i)
    {
        // Unwanted entries keep both their value and their flag, so a caller can build on what an
        // earlier copy left there.
        if (!wanted.m_FloatValues[i])
            continue;
        const bool isDriven = map.floats[i] >= 0;
        values.m_FloatValues[i] = isDriven ? clipValues[map.floats[i]] : defaults.m_FloatValues[i];
        mask.m_FloatValues[i] = isDriven || defaultFlag;
    }
}

// There are no defaults here: entries without a curve keep what the caller put into the three
// arrays. Rotations are stored as the curves have them, without being normalized, and integers are
// left out.
void GetClipStartStopReference(const ClipMuscleConstant& constant, const ClipCurveIndexMap& map, ValueArray& start,
                               ValueArray& stop, ValueArray& reference)
{
    const auto read = [&](ValueArray& values, auto get)
    {
        for (uint32_t i = 0; i < values.m_PositionValues.size(); ++i)
            if (map.positions[i] >= 0)
                values.m_PositionValues[i] = ReadVector(map.positions[i], get);
        // Only the quaternion index is given, as it is enough to find either kind of rotation
        // curve.
        for (uint32_t i = 0; i < values.m_QuaternionValues.size(); ++i)
            if (const TransformCurves curves({.quaternion = int32_t(i)}, map); curves.HasRotation())
                values.m_QuaternionValues[i] = ReadRotation(curves, get);
        for (uint32_t i = 0; i < values.m_ScaleValues.size(); ++i)
            if (map.scales[i] >= 0)
                values.m_ScaleValues[i] = ReadVector(map.scales[i], get);
        for (uint32_t i = 0; i < values.m_FloatValues.size(); ++i)
            if (map.floats[i] >= 0)
                values.m_FloatValues[i] = get(map.floats[i]);
    };
    read(start, GetEnd<&ValueDelta::m_Start>(constant));
    read(stop, GetEnd<&ValueDelta::m_Stop>(constant));
    const BlobArray<float>& pose = constant.m_ValueArrayReferencePose;
    // Without a reference pose, the clip is measured against its own start.
    if (pose.empty())
        read(reference, GetEnd<&ValueDelta::m_Start>(constant));
    else
        read(reference, GetValue(pose.data()));
}

// --- One transform ---

bool ClipDrivesTransform(const ValueTQS& tqs, const ClipCurveIndexMap& map)
{
    // An index of -1 means that the transform has no such value, and must not reach the array.
    // Scale is not asked about, so a transform with nothing but scale curves yields false.
    const auto drives = [](const dynamic_array<int16_t>& curves, int32_t value)
    { return value != -1 && curves[value] >= 0; };
    return drives(map.positions, tqs.position) || drives(map.quaternions, tqs.quaternion) ||
           drives(map.eulers, tqs.quaternion);
}

void CopyClipTransformToValueArray(const ValueTQS& tqs, const ValueArray& defaults, const float* clipValues,
                                   const ClipCurveIndexMap& map, ValueArray& values, ValueArrayMask& mask,
                                   bool defaultFlag)
{
    const TransformCurves curves(tqs, map);
    const auto get = GetValue(clipValues);
    // The index is checked first, because a transform may lack a value. `read` is called only for
    // a driven value, so a curve number of -1 is not used to look anything up.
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
        // A curve is found only if the transform's index is not negative, so testing the curve
        // first also guards the access to the mask. Parts that are masked out or have no curve
        // keep what a new xform holds.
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
    // An empty reference pose falls back to the start that was just read, with the same mask
    // applied.
    reference = referencePose.empty() ? start : read(GetValue(referencePose.data()));
}

// Gathers what root motion needs from one transform: where it was, where it is, and both ends of
// the clip. Scale is not read and no mask is applied. A part without curves stays as in a new
// xform, and the two active flags tell the caller which parts came from the clip.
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
    // The previous and current rotations are normalized, while those of the start and stop are
    // passed on with the length that the curves give them.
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
