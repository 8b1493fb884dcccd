#include "Modules/Animation/Data/ValueArray.h"

#include <algorithm>
#include <cstring>

namespace
{
struct ValueCounts
{
    explicit ValueCounts(const ValueArrayConstant& constant)
    {
        for (const ValueConstant& value : constant.m_ValueArray)
            switch (value.m_Type)
            {
            case kPositionValue:
                ++positions;
                break;
            case kQuaternionValue:
                ++quaternions;
                break;
            case kScaleValue:
                ++scales;
                break;
            case kFloatValue:
                ++floats;
                break;
            case kIntValue:
                ++ints;
                break;
            case kBoolValue:
            case kTriggerValue:
                ++bools;
                break;
            }
    }
    /// Without the bools.
    uint32_t GetMaskSize() const { return positions + quaternions + scales + floats + ints; }

    uint32_t positions = 0, quaternions = 0, scales = 0, floats = 0, ints = 0, bools = 0;
};

template <class T>
void SetNext(BlobArray<T>& array, T*& next, uint32_t size)
{
    array.Set(size ? next : nullptr, size);
    next += size;
}

/// The values of one type that a kernel works on.
struct Range
{
    static Range One(int32_t index) { return index == -1 ? Range{0, 0} : Range{uint32_t(index), uint32_t(index) + 1}; }

    uint32_t begin, end;
};

struct Ranges
{
    static Ranges All(const ValueArray& values)
    {
        return {{0, values.m_PositionValues.size()},
                {0, values.m_QuaternionValues.size()},
                {0, values.m_ScaleValues.size()},
                {0, values.m_FloatValues.size()},
                {0, values.m_IntValues.size()}};
    }
    static Ranges Floats(const ValueArray& values) { return {.floats = {0, values.m_FloatValues.size()}}; }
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
    for (uint32_t i = range.begin; i < range.end; ++i)
        if (flags[i])
            function(i);
}

Float4 XYZ(float weight)
{
    return Float4{weight, weight, weight, 0};
}

/// The flags of all types one after another: `function(source, destination)`.
template <class Function>
void CombineMasks(const ValueArrayMask& source, ValueArrayMask& destination, Function function)
{
    const auto combine = [&](const BlobArray<bool>& from, BlobArray<bool>& to)
    {
        const bool* const flags = from.data();
        for (uint32_t i = 0; i < to.size(); ++i)
            to[i] = function(flags[i], to[i]);
    };
    combine(source.m_PositionValues, destination.m_PositionValues);
    combine(source.m_QuaternionValues, destination.m_QuaternionValues);
    combine(source.m_ScaleValues, destination.m_ScaleValues);
    combine(source.m_FloatValues, destination.m_FloatValues);
    combine(source.m_IntValues, destination.m_IntValues);
}

template <class T>
void CopyValues(const BlobArray<T>& source, BlobArray<T>& destination)
{
    std::copy_n(source.begin(), std::min(source.size(), destination.size()), destination.begin());
}

void CopyValue(const ValueConstant& from, const ValueArray& source, const ValueConstant& to, ValueArray& destination)
{
    if (from.m_Type != to.m_Type)
        return;
    switch (to.m_Type)
    {
    case kPositionValue:
        destination.m_PositionValues[to.m_Index] = source.m_PositionValues[from.m_Index];
        break;
    case kQuaternionValue:
        destination.m_QuaternionValues[to.m_Index] = source.m_QuaternionValues[from.m_Index];
        break;
    case kScaleValue:
        destination.m_ScaleValues[to.m_Index] = source.m_ScaleValues[from.m_Index];
        break;
    case kFloatValue:
        destination.m_FloatValues[to.m_Index] = source.m_FloatValues[from.m_Index];
        break;
    case kIntValue:
        destination.m_IntValues[to.m_Index] = source.m_IntValues[from.m_Index];
        break;
    case kBoolValue:
    case kTriggerValue:
        destination.m_BoolValues[to.m_Index] = source.m_BoolValues[from.m_Index];
        break;
    }
}

void CopyMasked(const Ranges& ranges, const ValueArray& source, ValueArray& destination, const ValueArrayMask& mask)
{
    const auto copy = [](Range range, const auto& from, auto& to, const BlobArray<bool>& flags)
    { ForEachMasked(range, flags, [&](uint32_t i) { to[i] = from[i]; }); };
    copy(ranges.positions, source.m_PositionValues, destination.m_PositionValues, mask.m_PositionValues);
    copy(ranges.quaternions, source.m_QuaternionValues, destination.m_QuaternionValues, mask.m_QuaternionValues);
    copy(ranges.scales, source.m_ScaleValues, destination.m_ScaleValues, mask.m_ScaleValues);
    copy(ranges.floats, source.m_FloatValues, destination.m_FloatValues, mask.m_FloatValues);
    copy(ranges.ints, source.m_IntValues, destination.m_IntValues, mask.m_IntValues);
}

void Accumulate(const Ranges& ranges, const ValueArray& source, const ValueArrayMask& sourceMask, ValueArray& output,
                ValueArrayMask& outputMask, ValueArrayWeights& weights, float weight)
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
                          if (!isSet[i])
                          {
                              isSet[i] = true;
                              sum[i] = 0;
                              values[i] = std::remove_pointer_t<decltype(values)>{};
                          }
                          sum[i] += weight;
                          combine(i, values[i]);
                      });
    };
    const Float4* const positions = source.m_PositionValues.data();
    add(ranges.positions, sourceMask.m_PositionValues, outputMask.m_PositionValues, weights.m_PositionWeights,
        output.m_PositionValues, [&](uint32_t i, Float4& value) { value += positions[i] * XYZ(weight); });
    const Float4* const quaternions = source.m_QuaternionValues.data();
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
                          weights.m_IntWeights[i] = -1;
                          output.m_IntValues[i] = 0;
                      }
                      if (weight > weights.m_IntWeights[i])
                      {
                          weights.m_IntWeights[i] = weight;
                          output.m_IntValues[i] = source.m_IntValues[i];
                      }
                  });
}

void NormalizeAccumulated(const Ranges& ranges, const ValueArray* defaults, const ValueArrayMask& mask,
                          const ValueArrayWeights& weights, ValueArray& output)
{
    ForEachMasked(ranges.quaternions, mask.m_QuaternionValues,
                  [&](uint32_t i)
                  {
                      Float4& value = output.m_QuaternionValues[i];
                      const float missing = 1 - weights.m_QuaternionWeights[i];
                      if (defaults && missing > 0)
                          value += QuatAlign(value, defaults->m_QuaternionValues[i] * missing);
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
                          if (sums[i] < 1)
                              values[i] += defaultValues[i] * spread(1 - sums[i]);
                      });
    };
    const auto justSo = [](float missing) { return missing; };
    complete(ranges.positions, mask.m_PositionValues, weights.m_PositionWeights, defaults->m_PositionValues,
             output.m_PositionValues, &XYZ);
    complete(ranges.scales, mask.m_ScaleValues, weights.m_ScaleWeights, defaults->m_ScaleValues, output.m_ScaleValues,
             &XYZ);
    complete(ranges.floats, mask.m_FloatValues, weights.m_FloatWeights, defaults->m_FloatValues, output.m_FloatValues,
             justSo);
}

void BlendLayer(const Ranges& ranges, const ValueArray& defaults, const ValueArray& layer,
                const ValueArrayMask& layerMask, bool additive, ValueArray& output, ValueArrayMask& outputMask,
                float weight)
{
    const auto blend = [](Range range, const BlobArray<bool>& layerFlags, BlobArray<bool>& outputFlags,
                          const auto& defaultValues, const auto& layerValues, auto& values, auto combine)
    {
        ForEachMasked(range, layerFlags,
                      [&](uint32_t i)
                      {
                          const auto base = outputFlags[i] ? values[i] : defaultValues[i];
                          values[i] = combine(base, layerValues[i]);
                          outputFlags[i] = true;
                      });
    };
    const auto blendVector = [&](Float4 base, Float4 value)
    {
        if (additive)
            return value * XYZ(weight) + base;
        return weight < 1 ? (value - base) * weight + base : value;
    };
    const auto blendQuaternion = [&](Float4 base, Float4 value)
    {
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
    blend(ranges.scales, layerMask.m_ScaleValues, outputMask.m_ScaleValues, defaults.m_ScaleValues, layer.m_ScaleValues,
          output.m_ScaleValues, blendVector);
    blend(ranges.floats, layerMask.m_FloatValues, outputMask.m_FloatValues, defaults.m_FloatValues, layer.m_FloatValues,
          output.m_FloatValues, blendFloat);

    ForEachMasked(ranges.ints, layerMask.m_IntValues,
                  [&](uint32_t i)
                  {
                      const bool takesLayer = weight > 0.5F;
                      if (takesLayer)
                          output.m_IntValues[i] = layer.m_IntValues[i];
                      else if (!outputMask.m_IntValues[i])
                          output.m_IntValues[i] = defaults.m_IntValues[i];
                      outputMask.m_IntValues[i] = takesLayer;
                  });
}

Float4 SubtractRotation(Float4 reference, Float4 q)
{
    return QuatNormalizeFast(QuatMul(QuatConjugate(reference), q));
}

void Sub(const Ranges& ranges, const ValueArray& reference, const ValueArrayMask& mask, ValueArray& values)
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

/// The rotation `q`, and then a part of the way from `b` to `a`.
Float4 AddWeightedRotation(Float4 q, Float4 a, Float4 b, float weight)
{
    return QuatNormalizeFast(QuatMul(q, QuatWeight(QuatMul(QuatConjugate(b), a), weight)));
}

void AddWeightedDifference(const Ranges& ranges, const ValueArray& a, const ValueArray& b, const ValueArrayMask& mask,
                           ValueArray& output, float weight)
{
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
} // namespace

ValueArrayConstant* CreateValueArrayConstant(uint32_t type, uint32_t count, RuntimeAllocator& allocator)
{
    auto* constant = allocator.New<ValueArrayConstant>();
    constant->m_ValueArray.Allocate(count, allocator);
    for (uint32_t i = 0; i < count; ++i)
        constant->m_ValueArray[i] = {0, type, i};
    return constant;
}

ValueArrayConstant* CopyValueArrayConstant(const ValueArrayConstant& constant, uint32_t count,
                                           RuntimeAllocator& allocator)
{
    auto* copy = allocator.New<ValueArrayConstant>();
    copy->m_ValueArray.Assign(constant.m_ValueArray.data(), count, allocator);
    return copy;
}

/// One block for all: the record, then its arrays in their order.
static ValueArray* CreateValueArray(const ValueCounts& counts, RuntimeAllocator& allocator)
{
    constexpr size_t kCacheLine = 64;
    const size_t size = sizeof(ValueArray) + (counts.positions + counts.quaternions + counts.scales) * sizeof(Float4) +
                        (counts.floats + counts.ints) * sizeof(float) + counts.bools;
    BlockLinearAllocator block(allocator.Allocate(size, kCacheLine), size);
    auto* values = block.New<ValueArray>();
    values->m_PositionValues.Allocate(counts.positions, block);
    values->m_QuaternionValues.Allocate(counts.quaternions, block);
    values->m_ScaleValues.Allocate(counts.scales, block);
    values->m_FloatValues.Allocate(counts.floats, block);
    values->m_IntValues.Allocate(counts.ints, block);
    values->m_BoolValues.Allocate(counts.bools, block);
    std::fill(values->m_QuaternionValues.begin(), values->m_QuaternionValues.end(), kIdentityRotation);
    std::fill(values->m_ScaleValues.begin(), values->m_ScaleValues.end(), kUnitScale);
    return values;
}

ValueArray* CreateValueArray(const ValueArrayConstant& constant, RuntimeAllocator& allocator)
{
    return CreateValueArray(ValueCounts(constant), allocator);
}

ValueArray* CreateFloatValueArray(const ValueArrayConstant& constant, RuntimeAllocator& allocator)
{
    ValueCounts counts{ValueArrayConstant()};
    counts.floats = ValueCounts(constant).floats;
    return CreateValueArray(counts, allocator);
}

ValueArrayMask* CreateValueArrayMask(const ValueArrayConstant& constant, RuntimeAllocator& allocator)
{
    const ValueCounts counts(constant);
    auto* mask = allocator.New<ValueArrayMask>();
    BlobArray<bool> flags;
    flags.Allocate(counts.GetMaskSize(), allocator);
    bool* next = flags.data();
    SetNext(mask->m_PositionValues, next, counts.positions);
    SetNext(mask->m_QuaternionValues, next, counts.quaternions);
    SetNext(mask->m_ScaleValues, next, counts.scales);
    SetNext(mask->m_FloatValues, next, counts.floats);
    SetNext(mask->m_IntValues, next, counts.ints);
    return mask;
}

ValueArrayWeights* CreateValueArrayWeights(const ValueArrayConstant& constant, RuntimeAllocator& allocator)
{
    const ValueCounts counts(constant);
    auto* weights = allocator.New<ValueArrayWeights>();
    BlobArray<float> sums;
    sums.Allocate(counts.GetMaskSize(), allocator);
    float* next = sums.data();
    SetNext(weights->m_PositionWeights, next, counts.positions);
    SetNext(weights->m_QuaternionWeights, next, counts.quaternions);
    SetNext(weights->m_ScaleWeights, next, counts.scales);
    SetNext(weights->m_FloatWeights, next, counts.floats);
    SetNext(weights->m_IntWeights, next, counts.ints);
    return weights;
}

void DestroyValueArrayConstant(ValueArrayConstant* constant, RuntimeAllocator& allocator)
{
    if (!constant)
        return;
    constant->m_ValueArray.Free(allocator);
    allocator.Delete(constant);
}

void DestroyValueArray(ValueArray* values, RuntimeAllocator& allocator)
{
    allocator.Delete(values);
}

/// Masks and weights have one block for all their arrays: it begins with the first that isn't empty.
template <class T>
static const T* GetBlock(std::initializer_list<const BlobArray<T>*> arrays)
{
    for (const BlobArray<T>* array : arrays)
        if (!array->empty())
            return array->data();
    return nullptr;
}

void DestroyValueArrayMask(ValueArrayMask* mask, RuntimeAllocator& allocator)
{
    if (!mask)
        return;
    allocator.Delete(GetBlock<bool>({&mask->m_PositionValues, &mask->m_QuaternionValues, &mask->m_ScaleValues,
                                     &mask->m_FloatValues, &mask->m_IntValues}));
    allocator.Delete(mask);
}

void DestroyValueArrayWeights(ValueArrayWeights* weights, RuntimeAllocator& allocator)
{
    if (!weights)
        return;
    allocator.Delete(GetBlock<float>({&weights->m_PositionWeights, &weights->m_QuaternionWeights,
                                      &weights->m_ScaleWeights, &weights->m_FloatWeights, &weights->m_IntWeights}));
    allocator.Delete(weights);
}

int32_t FindValueIndex(const ValueArrayConstant* constant, uint32_t id)
{
    if (constant)
        for (uint32_t i = 0; i < constant->m_ValueArray.size(); ++i)
            if (constant->m_ValueArray[i].m_ID == id)
                return int32_t(i);
    return -1;
}

void ValueArrayMaskFill(ValueArrayMask& mask, bool value)
{
    CombineMasks(mask, mask, [value](bool, bool) { return value; });
}

void ValueArrayMaskFillFloats(ValueArrayMask& mask, bool value)
{
    std::fill(mask.m_FloatValues.begin(), mask.m_FloatValues.end(), value);
}

void ValueArrayMaskCopy(const ValueArrayMask& source, ValueArrayMask& destination)
{
    CombineMasks(source, destination, [](bool from, bool) { return from; });
}

void ValueArrayMaskCopyFloats(const ValueArrayMask& source, ValueArrayMask& destination)
{
    std::copy_n(source.m_FloatValues.begin(), destination.m_FloatValues.size(), destination.m_FloatValues.begin());
}

void ValueArrayMaskOr(const ValueArrayMask& source, ValueArrayMask& destination)
{
    CombineMasks(source, destination, [](bool from, bool to) { return from || to; });
}

void ValueArrayMaskOrFloats(const ValueArrayMask& source, ValueArrayMask& destination)
{
    for (uint32_t i = 0; i < destination.m_FloatValues.size(); ++i)
        destination.m_FloatValues[i] |= source.m_FloatValues[i];
}

void ValueArrayMaskAnd(const ValueArrayMask& source, ValueArrayMask& destination)
{
    CombineMasks(source, destination, [](bool from, bool to) { return from && to; });
}

void ValueArrayMaskInvert(ValueArrayMask& mask)
{
    CombineMasks(mask, mask, [](bool, bool flag) { return !flag; });
}

void ValueArrayMaskSetTQS(const ValueTQS& tqs, ValueArrayMask& mask, bool value)
{
    if (tqs.position != -1)
        mask.m_PositionValues[tqs.position] = value;
    if (tqs.quaternion != -1)
        mask.m_QuaternionValues[tqs.quaternion] = value;
    if (tqs.scale != -1)
        mask.m_ScaleValues[tqs.scale] = value;
}

void ValueArrayMaskCopyTQS(const ValueTQS& tqs, const ValueArrayMask& source, ValueArrayMask& destination)
{
    if (tqs.position != -1)
        destination.m_PositionValues[tqs.position] = source.m_PositionValues[tqs.position];
    if (tqs.quaternion != -1)
        destination.m_QuaternionValues[tqs.quaternion] = source.m_QuaternionValues[tqs.quaternion];
    if (tqs.scale != -1)
        destination.m_ScaleValues[tqs.scale] = source.m_ScaleValues[tqs.scale];
}

void ValueArrayCopy(const ValueArray& source, ValueArray& destination)
{
    CopyValues(source.m_PositionValues, destination.m_PositionValues);
    CopyValues(source.m_QuaternionValues, destination.m_QuaternionValues);
    CopyValues(source.m_ScaleValues, destination.m_ScaleValues);
    CopyValues(source.m_FloatValues, destination.m_FloatValues);
    CopyValues(source.m_IntValues, destination.m_IntValues);
    CopyValues(source.m_BoolValues, destination.m_BoolValues);
}

void ValueArrayCopyFloats(const ValueArray& source, ValueArray& destination)
{
    CopyValues(source.m_FloatValues, destination.m_FloatValues);
}

void ValueArrayCopyTQS(const ValueTQS& tqs, const ValueArray& source, ValueArray& destination)
{
    if (tqs.position != -1)
        destination.m_PositionValues[tqs.position] = source.m_PositionValues[tqs.position];
    if (tqs.quaternion != -1)
        destination.m_QuaternionValues[tqs.quaternion] = source.m_QuaternionValues[tqs.quaternion];
    if (tqs.scale != -1)
        destination.m_ScaleValues[tqs.scale] = source.m_ScaleValues[tqs.scale];
}

void ValueArrayCopyMasked(const ValueArray& source, ValueArray& destination, const ValueArrayMask& mask)
{
    CopyMasked(Ranges::All(destination), source, destination, mask);
}

void ValueArrayCopyMaskedFloats(const ValueArray& source, ValueArray& destination, const ValueArrayMask& mask)
{
    CopyMasked(Ranges::Floats(destination), source, destination, mask);
}

void ValueArrayGather(const ValueArrayConstant& sourceConstant, const ValueArray& source,
                      const ValueArrayConstant& destinationConstant, ValueArray& destination, const int32_t* map)
{
    for (uint32_t i = 0; i < destinationConstant.m_ValueArray.size(); ++i)
        if (map[i] != -1)
            CopyValue(sourceConstant.m_ValueArray[map[i]], source, destinationConstant.m_ValueArray[i], destination);
}

void ValueArrayScatter(const ValueArrayConstant& sourceConstant, const ValueArray& source,
                       const ValueArrayConstant& destinationConstant, ValueArray& destination, const int32_t* map)
{
    for (uint32_t i = 0; i < sourceConstant.m_ValueArray.size(); ++i)
        if (map[i] != -1)
            CopyValue(sourceConstant.m_ValueArray[i], source, destinationConstant.m_ValueArray[map[i]], destination);
}

void ValueArrayWeightsFill(ValueArrayWeights& weights, float value)
{
    for (BlobArray<float>* array : {&weights.m_PositionWeights, &weights.m_QuaternionWeights, &weights.m_ScaleWeights,
                                    &weights.m_FloatWeights, &weights.m_IntWeights})
        std::fill(array->begin(), array->end(), value);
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

void ValueArraySub(const ValueArray& reference, const ValueArrayMask& mask, ValueArray& values)
{
    Sub(Ranges::All(values), reference, mask, values);
}

void ValueArraySubFloats(const ValueArray& reference, const ValueArrayMask& mask, ValueArray& values)
{
    Sub(Ranges::Floats(values), reference, mask, values);
}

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
