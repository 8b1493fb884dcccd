/*
 * Runs the per-frame arithmetic on the values that a mask flags. Each public function only chooses
 * Ranges and passes them to one static kernel, which walks the flags of each type and changes the
 * output in place. For a weighted mean, the output, its mask and the weights carry the state from
 * one Accumulate call to the next, until NormalizeAccumulated reads them. Subtraction and layering
 * fit together: Sub makes the differences that BlendLayer adds back when additive, so their order
 * of quaternion products must agree. Bools take no part in any of this.
 */
#include "Modules/Animation/Data/ValueArray.h"

#include <algorithm>

// What is done to the values that a mask names. Each operation is written once, and works on ranges of them: on all, on
// the floats alone, or on those of one transform.

namespace
{
/// The values of one type that a kernel works on.
struct Range
{
    // An index of 5 gives {5, 6}. For -1 the range is empty, so the kernels skip the part without
    // a test of their own.
    static Range One(int32_t index) { return index == -1 ? Range{0, 0} : Range{uint32_t(index), uint32_t(index) + 1}; }

    // Half-open: `end` is one past the last value.
    uint32_t begin, end;
};

// One range for each type that has flags. A type left out stays {0, 0} and its loop runs zero
// times, which lets a single kernel serve all three forms of an operation.
struct Ranges
{
    // The bounds come from this array alone. The masks, weights and other arrays used with it must
    // be at least as long for each type, since the kernels don't compare sizes.
    static Ranges All(const ValueArray& values)
    {
        return {{0, values.m_PositionValues.size()},
                {0, values.m_QuaternionValues.size()},
                {0, values.m_ScaleValues.size()},
                {0, values.m_FloatValues.size()},
                {0, values.m_IntValues.size()}};
    }
    // Ints are left out along with the vectors, so the forms for floats leave them as they are.
    static Ranges Floats(const ValueArray& values) { return {.floats = {0, values.m_FloatValues.size()}}; }
    // Floats and ints stay empty, as a transform has neither.
    static Ranges TQS(const ValueTQS& tqs)
    {
        return {.positions = Range::One(tqs.position),
                .quaternions = Range::One(tqs.quaternion),
                .scales = Range::One(tqs.scale)};
    }

    Range positions{}, quaternions{}, scales{}, floats{}, ints{};
};

/// Calls `function` with the place of every value in the range that has its flag.
template <class Function>
void ForEachMasked(Range range, const BlobArray<bool>& mask, Function function)
{
    const bool* const flags = mask.data();
    // The flag is read before `function` runs, so `function` may change the flag of the value it
    // is called for.
    for (uint32_t i = range.begin; i < range.end; ++i)
        if (flags[i])
            function(i);
}

// A weight for positions and scales, which use three lanes of their Float4. The zero keeps
// whatever lies in the fourth lane of a source out of the sum.
Float4 XYZ(float weight)
{
    return Float4{weight, weight, weight, 0};
}
} // namespace

// --- Copying ---

static void CopyMasked(const Ranges& ranges, const ValueArray& source, ValueArray& destination,
                       const ValueArrayMask& mask)
{
    const auto copy = [](Range range, const auto& from, auto& to, const BlobArray<bool>& flags)
    { ForEachMasked(range, flags, [&](uint32_t i) { to[i] = from[i]; }); };
    copy(ranges.positions, source.m_PositionValues, destination.m_PositionValues, mask.m_PositionValues);
    copy(ranges.quaternions, source.m_QuaternionValues, destination.m_QuaternionValues, mask.m_QuaternionValues);
    copy(ranges.scales, source.m_ScaleValues, destination.m_ScaleValues, mask.m_ScaleValues);
    copy(ranges.floats, source.m_FloatValues, destination.m_FloatValues, mask.m_FloatValues);
    copy(ranges.ints, source.m_IntValues, destination.m_IntValues, mask.m_IntValues);
}

// Values without a flag keep what the destination held.
void ValueArrayCopyMasked(const ValueArray& source, ValueArray& destination, const ValueArrayMask& mask)
{
    CopyMasked(Ranges::All(destination), source, destination, mask);
}

void ValueArrayCopyMaskedFloats(const ValueArray& source, ValueArray& destination, const ValueArrayMask& mask)
{
    CopyMasked(Ranges::Floats(destination), source, destination, mask);
}

// --- A weighted mean ---

void ValueArrayWeightsFill(ValueArrayWeights& weights, float value)
{
    // Accumulate restarts the sum of any value whose output flag is clear, so what is filled in
    // here counts for the values whose flag is already set.
    for (BlobArray<float>* array : {&weights.m_PositionWeights, &weights.m_QuaternionWeights, &weights.m_ScaleWeights,
                                    &weights.m_FloatWeights, &weights.m_IntWeights})
        std::fill(array->begin(), array->end(), value);
}

// Adds one source to the running sums. Floats of 10 at weight 0.25 and 20 at 0.5 leave 2.5 + 10 =
// 12.5 in the output and 0.75 in the weights. That is not yet the mean: NormalizeAccumulated fills
// in the last 0.25.
static void Accumulate(const Ranges& ranges, const ValueArray& source, const ValueArrayMask& sourceMask,
                       ValueArray& output, ValueArrayMask& outputMask, ValueArrayWeights& weights, float weight)
{
    const auto add = [&](Range range, const BlobArray<bool>& sourceFlags, BlobArray<bool>& outputFlags,
                         BlobArray<float>& sums, auto& outputs, auto combine)
    {
        bool* const isSet = outputFlags.data();
        float* const sum = sums.data();
        auto* const values = outputs.data();
        ForEachMasked(range, sourceFlags,
                      [&](uint32_t i)
                      {
                          // The output flag doubles as the sign that a sum has begun. The first
                          // source to reach a value throws away what the output held, so the
                          // output needs no clearing beforehand, but its mask does.
                          if (!isSet[i])
                          {
                              isSet[i] = true;
                              sum[i] = 0;
                              values[i] = std::remove_pointer_t<decltype(values)>{};
                          }
                          // A source without the flag for this value never gets here, so its
                          // weight is missing from the sum and the defaults make up for it later.
                          sum[i] += weight;
                          combine(i, values[i]);
                      });
    };
    const Float4* const positions = source.m_PositionValues.data();
    add(ranges.positions, sourceMask.m_PositionValues, outputMask.m_PositionValues, weights.m_PositionWeights,
        output.m_PositionValues, [&](uint32_t i, Float4& value) { value += positions[i] * XYZ(weight); });
    const Float4* const quaternions = source.m_QuaternionValues.data();
    // A quaternion and its negative are the same rotation, but would cancel out when added. So
    // each one is aligned with the sum so far before it goes in. The sum isn't of unit length
    // until NormalizeAccumulated has run.
    add(ranges.quaternions, sourceMask.m_QuaternionValues, outputMask.m_QuaternionValues, weights.m_QuaternionWeights,
        output.m_QuaternionValues,
        [&](uint32_t i, Float4& value) { value += QuatAlign(value, quaternions[i]) * weight; });
    const Float4* const scales = source.m_ScaleValues.data();
    add(ranges.scales, sourceMask.m_ScaleValues, outputMask.m_ScaleValues, weights.m_ScaleWeights, output.m_ScaleValues,
        [&](uint32_t i, Float4& value) { value += scales[i] * XYZ(weight); });
    const float* const floats = source.m_FloatValues.data();
    add(ranges.floats, sourceMask.m_FloatValues, outputMask.m_FloatValues, weights.m_FloatWeights, output.m_FloatValues,
        [&](uint32_t i, float& value) { value += floats[i] * weight; });

    ForEachMasked(ranges.ints, sourceMask.m_IntValues,
                  [&](uint32_t i)
                  {
                      if (!outputMask.m_IntValues[i])
                      {
                          outputMask.m_IntValues[i] = true;
                          // Below any weight from 0 up, so that even a source of weight 0 gives
                          // its int when no other has.
                          weights.m_IntWeights[i] = -1;
                          output.m_IntValues[i] = 0;
                      }
                      // Strictly greater, so the earlier source wins a tie: with weights 0.3, 0.5
                      // and 0.5 the second one's int stays.
                      if (weight > weights.m_IntWeights[i])
                      {
                          weights.m_IntWeights[i] = weight;
                          output.m_IntValues[i] = source.m_IntValues[i];
                      }
                  });
}

void ValueArrayAccumulate(const ValueArray& source, const ValueArrayMask& sourceMask, ValueArray& output,
                          ValueArrayMask& outputMask, ValueArrayWeights& weights, float weight)
{
    Accumulate(Ranges::All(output), source, sourceMask, output, outputMask, weights, weight);
}

void ValueArrayAccumulateFloats(const ValueArray& source, const ValueArrayMask& sourceMask, ValueArray& output,
                                ValueArrayMask& outputMask, ValueArrayWeights& weights, float weight)
{
    Accumulate(Ranges::Floats(output), source, sourceMask, output, outputMask, weights, weight);
}

void ValueArrayAccumulateTQS(const ValueTQS& tqs, const ValueArray& source, const ValueArrayMask& sourceMask,
                             ValueArray& output, ValueArrayMask& outputMask, ValueArrayWeights& weights, float weight)
{
    Accumulate(Ranges::TQS(tqs), source, sourceMask, output, outputMask, weights, weight);
}

// Completes sums whose weights fall short of 1. Sums above 1 are not scaled back, so for a true
// mean the weights of a value must total at most 1. Values without a flag are left alone and don't
// get their default here. Ints need no step, since Accumulate has already put the winner in place.
static void NormalizeAccumulated(const Ranges& ranges, const ValueArray* defaults, const ValueArrayMask& mask,
                                 const ValueArrayWeights& weights, ValueArray& output)
{
    // Quaternions come before the test for null defaults, because they must be normalized either
    // way.
    ForEachMasked(ranges.quaternions, mask.m_QuaternionValues,
                  [&](uint32_t i)
                  {
                      Float4& value = output.m_QuaternionValues[i];
                      const float missing = 1 - weights.m_QuaternionWeights[i];
                      // The default is aligned with the sum for the same reason as the sources
                      // are.
                      if (defaults && missing > 0)
                          value += QuatAlign(value, defaults->m_QuaternionValues[i] * missing);
                      // Without defaults this also stretches a partial sum to full length: at a
                      // total weight of 0.5 the rotation comes out whole, while a position stays
                      // at half its value.
                      value = QuatNormalizeFast(value);
                  });
    if (!defaults)
        return;
    const auto complete = [](Range range, const BlobArray<bool>& flags, const BlobArray<float>& sums,
                             const auto& defaultValues, auto& values, auto spread)
    {
        ForEachMasked(range, flags,
                      [&](uint32_t i)
                      {
                          // Continuing the example at Accumulate, a sum of 12.5 with weight 0.75
                          // and a default of 4 gives 12.5 + 4 * 0.25 = 13.5.
                          if (sums[i] < 1)
                              values[i] += defaultValues[i] * spread(1 - sums[i]);
                      });
    };
    // Floats take the missing weight as it is, whereas vectors need it spread over their lanes by
    // XYZ.
    const auto justSo = [](float missing) { return missing; };
    complete(ranges.positions, mask.m_PositionValues, weights.m_PositionWeights, defaults->m_PositionValues,
             output.m_PositionValues, &XYZ);
    complete(ranges.scales, mask.m_ScaleValues, weights.m_ScaleWeights, defaults->m_ScaleValues, output.m_ScaleValues,
             &XYZ);
    complete(ranges.floats, mask.m_FloatValues, weights.m_FloatWeights, defaults->m_FloatValues, output.m_FloatValues,
             justSo);
}

void ValueArrayNormalizeAccumulated(const ValueArray* defaults, const ValueArrayMask& mask,
                                    const ValueArrayWeights& weights, ValueArray& output)
{
    NormalizeAccumulated(Ranges::All(output), defaults, mask, weights, output);
}

void ValueArrayNormalizeAccumulatedFloats(const ValueArray* defaults, const ValueArrayMask& mask,
                                          const ValueArrayWeights& weights, ValueArray& output)
{
    NormalizeAccumulated(Ranges::Floats(output), defaults, mask, weights, output);
}

void ValueArrayNormalizeAccumulatedTQS(const ValueTQS& tqs, const ValueArray* defaults, const ValueArrayMask& mask,
                                       const ValueArrayWeights& weights, ValueArray& output)
{
    NormalizeAccumulated(Ranges::TQS(tqs), defaults, mask, weights, output);
}

// --- Layers ---

static void BlendLayer(const Ranges& ranges, const ValueArray& defaults, const ValueArray& layer,
                       const ValueArrayMask& layerMask, bool additive, ValueArray& output, ValueArrayMask& outputMask,
                       float weight)
{
    const auto blend = [](Range range, const BlobArray<bool>& layerFlags, BlobArray<bool>& outputFlags,
                          const auto& defaultValues, const auto& layerValues, auto& values, auto combine)
    {
        ForEachMasked(range, layerFlags,
                      [&](uint32_t i)
                      {
                          // An unset output may hold anything, so the default stands in for it.
                          // The flag must be read here, before it is set below.
                          const auto base = outputFlags[i] ? values[i] : defaultValues[i];
                          values[i] = combine(base, layerValues[i]);
                          // Set whatever the weight is, so the next layer builds on this result
                          // and not on the default.
                          outputFlags[i] = true;
                      });
    };
    // With base 10, value 20 and weight 0.25, an additive layer gives 15 and an overriding one
    // 12.5. From a weight of 1 on, an overriding layer returns its value exactly and never
    // overshoots. An additive one has no such limit.
    const auto blendVector = [&](Float4 base, Float4 value)
    {
        if (additive)
            return value * XYZ(weight) + base;
        return weight < 1 ? (value - base) * weight + base : value;
    };
    const auto blendQuaternion = [&](Float4 base, Float4 value)
    {
        // The difference goes on the right of the base, to match SubtractRotation: the reference
        // times its difference gives the original rotation back.
        if (additive)
            return QuatMul(base, QuatWeight(value, weight));
        return weight < 1 ? QuatLerp(base, value, weight) : value;
    };
    const auto blendFloat = [&](float base, float value)
    {
        if (additive)
            return value * weight + base;
        return weight < 1 ? value * weight + base * (1 - weight) : value;
    };
    blend(ranges.positions, layerMask.m_PositionValues, outputMask.m_PositionValues, defaults.m_PositionValues,
          layer.m_PositionValues, output.m_PositionValues, blendVector);
    blend(ranges.quaternions, layerMask.m_QuaternionValues, outputMask.m_QuaternionValues, defaults.m_QuaternionValues,
          layer.m_QuaternionValues, output.m_QuaternionValues, blendQuaternion);
    // Additive scales are summed, not multiplied, as Sub makes them by subtraction.
    blend(ranges.scales, layerMask.m_ScaleValues, outputMask.m_ScaleValues, defaults.m_ScaleValues, layer.m_ScaleValues,
          output.m_ScaleValues, blendVector);
    blend(ranges.floats, layerMask.m_FloatValues, outputMask.m_FloatValues, defaults.m_FloatValues, layer.m_FloatValues,
          output.m_FloatValues, blendFloat);

    // `additive` has no effect on ints: a layer replaces them or leaves them.
    ForEachMasked(ranges.ints, layerMask.m_IntValues,
                  [&](uint32_t i)
                  {
                      const bool takesLayer = weight > 0.5F;
                      if (takesLayer)
                          output.m_IntValues[i] = layer.m_IntValues[i];
                      else if (!outputMask.m_IntValues[i])
                          output.m_IntValues[i] = defaults.m_IntValues[i];
                      // This can clear a flag that was set. Say one layer sets an int to 7 and a
                      // second, at weight 0.3, leaves the 7 but clears its flag. A third at 0.3
                      // would then find it unset and write the default over it, unless the caller
                      // has restored the flag.
                      outputMask.m_IntValues[i] = takesLayer;
                  });
}

// The ranges are taken from the layer, so the defaults and the output must have at least as many
// values of each type.
void ValueArrayBlendLayer(const ValueArray& defaults, const ValueArray& layer, const ValueArrayMask& layerMask,
                          bool additive, ValueArray& output, ValueArrayMask& outputMask, float weight)
{
    BlendLayer(Ranges::All(layer), defaults, layer, layerMask, additive, output, outputMask, weight);
}

void ValueArrayBlendLayerFloats(const ValueArray& defaults, const ValueArray& layer, const ValueArrayMask& layerMask,
                                bool additive, ValueArray& output, ValueArrayMask& outputMask, float weight)
{
    BlendLayer(Ranges::Floats(layer), defaults, layer, layerMask, additive, output, outputMask, weight);
}

void ValueArrayBlendLayerTQS(const ValueTQS& tqs, const ValueArray& defaults, const ValueArray& layer,
                             const ValueArrayMask& layerMask, bool additive, ValueArray& output,
                             ValueArrayMask& outputMask, float weight)
{
    BlendLayer(Ranges::TQS(tqs), defaults, layer, layerMask, additive, output, outputMask, weight);
}

// --- Differences ---

static Float4 SubtractRotation(Float4 reference, Float4 q)
{
    // The conjugate of a unit quaternion is its inverse, so this is the turn that leads from the
    // reference to `q`. Normalizing keeps rounding errors from building up in its length.
    return QuatNormalizeFast(QuatMul(QuatConjugate(reference), q));
}

// Works in place: a float of 12 with reference 10 becomes 2, of which an additive layer at weight
// 0.5 later adds 1. Ints keep their full values, since BlendLayer takes them whole.
static void Sub(const Ranges& ranges, const ValueArray& reference, const ValueArrayMask& mask, ValueArray& values)
{
    const auto subtract = [](Range range, const BlobArray<bool>& flags, const auto& from, auto& to)
    { ForEachMasked(range, flags, [&](uint32_t i) { to[i] -= from[i]; }); };
    subtract(ranges.positions, mask.m_PositionValues, reference.m_PositionValues, values.m_PositionValues);
    subtract(ranges.scales, mask.m_ScaleValues, reference.m_ScaleValues, values.m_ScaleValues);
    subtract(ranges.floats, mask.m_FloatValues, reference.m_FloatValues, values.m_FloatValues);
    ForEachMasked(ranges.quaternions, mask.m_QuaternionValues,
                  [&](uint32_t i)
                  {
                      Float4& value = values.m_QuaternionValues[i];
                      value = SubtractRotation(reference.m_QuaternionValues[i], value);
                  });
}

void ValueArraySub(const ValueArray& reference, const ValueArrayMask& mask, ValueArray& values)
{
    Sub(Ranges::All(values), reference, mask, values);
}

void ValueArraySubFloats(const ValueArray& reference, const ValueArrayMask& mask, ValueArray& values)
{
    Sub(Ranges::Floats(values), reference, mask, values);
}

// There is no mask here: each part that the transform has is changed.
void ValueArraySubXform(const ValueTQS& tqs, const xform& reference, ValueArray& values)
{
    if (tqs.position != -1)
        values.m_PositionValues[tqs.position] -= reference.t;
    if (tqs.quaternion != -1)
        values.m_QuaternionValues[tqs.quaternion] =
            SubtractRotation(reference.q, values.m_QuaternionValues[tqs.quaternion]);
    if (tqs.scale != -1)
        values.m_ScaleValues[tqs.scale] -= reference.s;
}

/// The rotation `q`, and then a part of the way from `b` to `a`.
static Float4 AddWeightedRotation(Float4 q, Float4 a, Float4 b, float weight)
{
    // From the inside out: the turn from `b` to `a`, then the weighted part of it, applied on the
    // right of `q`. If `q` equals `b` and the weight is 1, the result is `a`.
    return QuatNormalizeFast(QuatMul(q, QuatWeight(QuatMul(QuatConjugate(b), a), weight)));
}

static void AddWeightedDifference(const Ranges& ranges, const ValueArray& a, const ValueArray& b,
                                  const ValueArrayMask& mask, ValueArray& output, float weight)
{
    // Adds to what the output holds, so repeated calls pile up. With 10 in the output, `a` 8, `b`
    // 5 and weight 0.5, the result is 10 + 3 * 0.5 = 11.5.
    const auto add =
        [](Range range, const BlobArray<bool>& flags, const auto& to, const auto& from, auto& values, auto factor)
    { ForEachMasked(range, flags, [&](uint32_t i) { values[i] += (to[i] - from[i]) * factor; }); };
    add(ranges.positions, mask.m_PositionValues, a.m_PositionValues, b.m_PositionValues, output.m_PositionValues,
        XYZ(weight));
    add(ranges.scales, mask.m_ScaleValues, a.m_ScaleValues, b.m_ScaleValues, output.m_ScaleValues, XYZ(weight));
    add(ranges.floats, mask.m_FloatValues, a.m_FloatValues, b.m_FloatValues, output.m_FloatValues, weight);
    ForEachMasked(ranges.quaternions, mask.m_QuaternionValues,
                  [&](uint32_t i)
                  {
                      Float4& value = output.m_QuaternionValues[i];
                      value = AddWeightedRotation(value, a.m_QuaternionValues[i], b.m_QuaternionValues[i], weight);
                  });
}

// The output must already hold valid values wherever the mask has a flag, as no defaults step in.
// Ints are left alone, and the weight is not clamped.
void ValueArrayAddWeightedDifference(const ValueArray& a, const ValueArray& b, const ValueArrayMask& mask,
                                     ValueArray& output, float weight)
{
    AddWeightedDifference(Ranges::All(output), a, b, mask, output, weight);
}

void ValueArrayAddWeightedDifferenceFloats(const ValueArray& a, const ValueArray& b, const ValueArrayMask& mask,
                                           ValueArray& output, float weight)
{
    AddWeightedDifference(Ranges::Floats(output), a, b, mask, output, weight);
}

// Does for one transform what AddWeightedDifference does for arrays, with both ends taken from
// xforms and no mask to consult.
void ValueArrayAddWeightedXformDifference(const ValueTQS& tqs, const xform& a, const xform& b, ValueArray& values,
                                          float weight)
{
    if (tqs.position != -1)
        values.m_PositionValues[tqs.position] += (a.t - b.t) * weight;
    if (tqs.quaternion != -1)
    {
        Float4& value = values.m_QuaternionValues[tqs.quaternion];
        value = AddWeightedRotation(value, a.q, b.q, weight);
    }
    if (tqs.scale != -1)
        values.m_ScaleValues[tqs.scale] += (a.s - b.s) * weight;
}
