#pragma once

#include "Modules/Animation/Data/Xform.h"

enum AnimationValueType : uint32_t
{
    kFloatValue = 1,
    kIntValue = 3,
    kBoolValue = 4,
    kPositionValue = 6,
    kQuaternionValue = 7,
    kScaleValue = 8,
    kTriggerValue = 9, ///< a bool that the transition it opens sets back
    kUnsetValue = 10
};

/// One value of a layout: who it is, and where it lies.
struct ValueConstant
{
    static const char* GetTypeString() { return "ValueConstant"; }
    static constexpr bool kHasStoredLayout = true; // 4-byte values, as in files
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_ID, "m_ID");
        transfer.Transfer(m_Type, "m_Type");
        transfer.Transfer(m_Index, "m_Index");
    }

    bool operator==(const ValueConstant&) const = default;

    uint32_t m_ID = 0; ///< CRC-32 of its name
    uint32_t m_Type = kUnsetValue;
    uint32_t m_Index = 0; ///< among the values of its type. Triggers lie among the bools.
};

/// The layout of a ValueArray. All arrays of one layout share it.
struct ValueArrayConstant
{
    static const char* GetTypeString() { return "ValueArrayConstant"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_ValueArray, "m_ValueArray");
    }

    BlobArray<ValueConstant> m_ValueArray;
};

/// The values themselves, each type for itself: the parameters of a controller, or what a clip, a mixer or a layer
/// makes of the animated properties.
///
///     ValueArray* values = CreateValueArray(layout, allocator);
///     ValueArrayAccumulate(...);                                 // see below
///     DestroyValueArray(values, allocator);
struct ValueArray
{
    static const char* GetTypeString() { return "ValueArray"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        StoredBlobArray<float3, Float4> positions{m_PositionValues};
        StoredBlobArray<float4, Float4> quaternions{m_QuaternionValues};
        StoredBlobArray<float3, Float4> scales{m_ScaleValues};
        transfer.Transfer(positions, "m_PositionValues");
        transfer.Transfer(quaternions, "m_QuaternionValues");
        transfer.Transfer(scales, "m_ScaleValues");
        transfer.Transfer(m_FloatValues, "m_FloatValues");
        transfer.Transfer(m_IntValues, "m_IntValues");
        transfer.Transfer(m_BoolValues, "m_BoolValues");
        transfer.Align();
    }

    BlobArray<Float4> m_PositionValues;
    BlobArray<Float4> m_QuaternionValues;
    BlobArray<Float4> m_ScaleValues;
    BlobArray<float> m_FloatValues;
    BlobArray<int32_t> m_IntValues;
    BlobArray<bool> m_BoolValues;
};

/// A flag for each value but the bools: whether it is set, or meant.
struct ValueArrayMask
{
    BlobArray<bool> m_PositionValues;
    BlobArray<bool> m_QuaternionValues;
    BlobArray<bool> m_ScaleValues;
    BlobArray<bool> m_FloatValues;
    BlobArray<bool> m_IntValues;
};

/// While several arrays are being mixed: the sum of the weights that each value has got so far. An int has the largest
/// of them, since ints cannot be mixed.
struct ValueArrayWeights
{
    BlobArray<float> m_PositionWeights;
    BlobArray<float> m_QuaternionWeights;
    BlobArray<float> m_ScaleWeights;
    BlobArray<float> m_FloatWeights;
    BlobArray<float> m_IntWeights;
};

/// Tells where the position, rotation and scale of one transform lie. -1 stands for a part that it doesn't have.
struct ValueTQS
{
    int32_t position = -1;
    int32_t quaternion = -1;
    int32_t scale = -1;
};

/// `count` values of one type, without IDs.
ValueArrayConstant* CreateValueArrayConstant(uint32_t type, uint32_t count, RuntimeAllocator& allocator);
/// Copies the first `count` entries.
ValueArrayConstant* CopyValueArrayConstant(const ValueArrayConstant& constant, uint32_t count,
                                           RuntimeAllocator& allocator);
ValueArray* CreateValueArray(const ValueArrayConstant& constant, RuntimeAllocator& allocator);
/// Makes an array with room for the floats alone.
ValueArray* CreateFloatValueArray(const ValueArrayConstant& constant, RuntimeAllocator& allocator);
ValueArrayMask* CreateValueArrayMask(const ValueArrayConstant& constant, RuntimeAllocator& allocator);
ValueArrayWeights* CreateValueArrayWeights(const ValueArrayConstant& constant, RuntimeAllocator& allocator);

// Null is fine.
void DestroyValueArrayConstant(ValueArrayConstant* constant, RuntimeAllocator& allocator);
void DestroyValueArray(ValueArray* values, RuntimeAllocator& allocator);
void DestroyValueArrayMask(ValueArrayMask* mask, RuntimeAllocator& allocator);
void DestroyValueArrayWeights(ValueArrayWeights* weights, RuntimeAllocator& allocator);

/// The place of the first value with this ID in the layout, or -1. The constant may be null.
int32_t FindValueIndex(const ValueArrayConstant* constant, uint32_t id);

// Everything below runs each frame, allocates nothing, and trusts that all that it is given has one layout. The forms
// ending in Floats do the same to the floats alone, those ending in TQS to the three values of one transform.

void ValueArrayMaskFill(ValueArrayMask& mask, bool value);
void ValueArrayMaskFillFloats(ValueArrayMask& mask, bool value);
inline void ValueArrayMaskClear(ValueArrayMask& mask)
{
    ValueArrayMaskFill(mask, false);
}
inline void ValueArrayMaskClearFloats(ValueArrayMask& mask)
{
    ValueArrayMaskFillFloats(mask, false);
}
void ValueArrayMaskCopy(const ValueArrayMask& source, ValueArrayMask& destination);
void ValueArrayMaskCopyFloats(const ValueArrayMask& source, ValueArrayMask& destination);
void ValueArrayMaskOr(const ValueArrayMask& source, ValueArrayMask& destination);
void ValueArrayMaskOrFloats(const ValueArrayMask& source, ValueArrayMask& destination);
void ValueArrayMaskAnd(const ValueArrayMask& source, ValueArrayMask& destination);
void ValueArrayMaskInvert(ValueArrayMask& mask);
void ValueArrayMaskSetTQS(const ValueTQS& tqs, ValueArrayMask& mask, bool value);
inline void ValueArrayMaskClearTQS(const ValueTQS& tqs, ValueArrayMask& mask)
{
    ValueArrayMaskSetTQS(tqs, mask, false);
}
void ValueArrayMaskCopyTQS(const ValueTQS& tqs, const ValueArrayMask& source, ValueArrayMask& destination);

/// Copies as many values of each type as both arrays have.
void ValueArrayCopy(const ValueArray& source, ValueArray& destination);
void ValueArrayCopyFloats(const ValueArray& source, ValueArray& destination);
void ValueArrayCopyTQS(const ValueTQS& tqs, const ValueArray& source, ValueArray& destination);
/// Copies all but the bools.
void ValueArrayCopyMasked(const ValueArray& source, ValueArray& destination, const ValueArrayMask& mask);
void ValueArrayCopyMaskedFloats(const ValueArray& source, ValueArray& destination, const ValueArrayMask& mask);

// These copy values between two layouts. The map gives for each value of the destination (Gather) or of the source
// (Scatter) the place of its partner in the other layout, or -1. Partners of different types are left alone.
void ValueArrayGather(const ValueArrayConstant& sourceConstant, const ValueArray& source,
                      const ValueArrayConstant& destinationConstant, ValueArray& destination, const int32_t* map);
void ValueArrayScatter(const ValueArrayConstant& sourceConstant, const ValueArray& source,
                       const ValueArrayConstant& destinationConstant, ValueArray& destination, const int32_t* map);

// A weighted mean. Each source is added with its weight, then the defaults take whatever is missing to 1:
//
//     ValueArrayWeightsFill(weights, 0);
//     ValueArrayMaskClear(outputMask);
//     for (const Source& source : sources)
//         ValueArrayAccumulate(source.values, source.mask, output, outputMask, weights, source.weight);
//     ValueArrayNormalizeAccumulated(defaults, outputMask, weights, output);
//
// For ints, the value of the heaviest source wins. These functions and all below are in ValueArrayMixing.cpp.

void ValueArrayWeightsFill(ValueArrayWeights& weights, float value);
void ValueArrayAccumulate(const ValueArray& source, const ValueArrayMask& sourceMask, ValueArray& output,
                          ValueArrayMask& outputMask, ValueArrayWeights& weights, float weight);
void ValueArrayAccumulateFloats(const ValueArray& source, const ValueArrayMask& sourceMask, ValueArray& output,
                                ValueArrayMask& outputMask, ValueArrayWeights& weights, float weight);
void ValueArrayAccumulateTQS(const ValueTQS& tqs, const ValueArray& source, const ValueArrayMask& sourceMask,
                             ValueArray& output, ValueArrayMask& outputMask, ValueArrayWeights& weights, float weight);
/// The defaults may be null.
void ValueArrayNormalizeAccumulated(const ValueArray* defaults, const ValueArrayMask& mask,
                                    const ValueArrayWeights& weights, ValueArray& output);
void ValueArrayNormalizeAccumulatedFloats(const ValueArray* defaults, const ValueArrayMask& mask,
                                          const ValueArrayWeights& weights, ValueArray& output);
void ValueArrayNormalizeAccumulatedTQS(const ValueTQS& tqs, const ValueArray* defaults, const ValueArrayMask& mask,
                                       const ValueArrayWeights& weights, ValueArray& output);

/// Lays a layer over what is there, or adds it. Where the output isn't set yet, it starts from the defaults.
///
/// Up to a weight of 0.5, ints stay as they were, and count as not set: a caller that goes on with the mask must keep
/// the flags they had.
void ValueArrayBlendLayer(const ValueArray& defaults, const ValueArray& layer, const ValueArrayMask& layerMask,
                          bool additive, ValueArray& output, ValueArrayMask& outputMask, float weight);
void ValueArrayBlendLayerFloats(const ValueArray& defaults, const ValueArray& layer, const ValueArrayMask& layerMask,
                                bool additive, ValueArray& output, ValueArrayMask& outputMask, float weight);
void ValueArrayBlendLayerTQS(const ValueTQS& tqs, const ValueArray& defaults, const ValueArray& layer,
                             const ValueArrayMask& layerMask, bool additive, ValueArray& output,
                             ValueArrayMask& outputMask, float weight);

/// Turns values into their differences from a reference, of which additive layers are made.
void ValueArraySub(const ValueArray& reference, const ValueArrayMask& mask, ValueArray& values);
void ValueArraySubFloats(const ValueArray& reference, const ValueArrayMask& mask, ValueArray& values);
void ValueArraySubXform(const ValueTQS& tqs, const xform& reference, ValueArray& values);

/// Adds a part of the way from `b` to `a`.
void ValueArrayAddWeightedDifference(const ValueArray& a, const ValueArray& b, const ValueArrayMask& mask,
                                     ValueArray& output, float weight);
void ValueArrayAddWeightedDifferenceFloats(const ValueArray& a, const ValueArray& b, const ValueArrayMask& mask,
                                           ValueArray& output, float weight);
void ValueArrayAddWeightedXformDifference(const ValueTQS& tqs, const xform& a, const xform& b, ValueArray& values,
                                          float weight);
