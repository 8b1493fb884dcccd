/*
 * Creates, destroys, searches and copies sets of animated values, and combines the flags that say
 * which values are present. A ValueArrayConstant is the layout: each record has an ID, a type and
 * an index into the array for that type. ValueCounts tallies those records, and the tallies size
 * the arrays of values, masks and weights alike, so one index fits all three. Bools and triggers
 * share an array and have neither flag nor weight. Functions that take a map copy between
 * different layouts, while the others expect arrays laid out alike.
 */
#include "Modules/Animation/Data/ValueArray.h"

#include <algorithm>

namespace
{
// Sizes for the arrays of a layout, taken from the types alone. The indices in the records aren't
// looked at, so they have to stay below these counts.
struct ValueCounts
{
    explicit ValueCounts(const ValueArrayConstant& constant)
    {
        // A type without a case here adds to no array.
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
    /// The number of values that have a mask: all but the bools.
    uint32_t GetMaskSize() const { return positions + quaternions + scales + floats + ints; }

    uint32_t positions = 0, quaternions = 0, scales = 0, floats = 0, ints = 0, bools = 0;
};
} // namespace

// --- Making and destroying them ---

ValueArrayConstant* CreateValueArrayConstant(uint32_t type, uint32_t count, RuntimeAllocator& allocator)
{
    auto* constant = allocator.New<ValueArrayConstant>();
    constant->m_ValueArray.Allocate(count, allocator);
    // Numbers the records straight through, which is right as long as they share one type. Whoever
    // changes the types afterwards has to number each type from 0 again.
    for (uint32_t i = 0; i < count; ++i)
        constant->m_ValueArray[i] = {0, type, i};
    return constant;
}

ValueArrayConstant* CopyValueArrayConstant(const ValueArrayConstant& constant, uint32_t count,
                                           RuntimeAllocator& allocator)
{
    auto* copy = allocator.New<ValueArrayConstant>();
    // Reads `count` records from the source, so it must have at least that many. A smaller count
    // keeps just the first ones.
    copy->m_ValueArray.Assign(constant.m_ValueArray.data(), count, allocator);
    return copy;
}

/// Makes all values in one block of memory: the record first, and then its arrays in their order.
static ValueArray* CreateValueArray(const ValueCounts& counts, RuntimeAllocator& allocator)
{
    constexpr size_t kCacheLine = 64;
    // Must match the allocations below exactly. The arrays come in falling order of alignment, so
    // no gaps arise between them. One position, rotation and scale, two floats, an int and two
    // bools take 48 + 12 + 2 = 62 bytes after the record.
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
    // Zeros would be neither a valid rotation nor a neutral scale, so these two arrays get their
    // neutral values here.
    std::fill(values->m_QuaternionValues.begin(), values->m_QuaternionValues.end(), kIdentityRotation);
    std::fill(values->m_ScaleValues.begin(), values->m_ScaleValues.end(), kUnitScale);
    return values;
}

ValueArray* CreateValueArray(const ValueArrayConstant& constant, RuntimeAllocator& allocator)
{
    return CreateValueArray(ValueCounts(constant), allocator);
}

// Uses the same layout, but only its floats get room. Float indices stay valid, while the arrays
// of the other types are empty.
ValueArray* CreateFloatValueArray(const ValueArrayConstant& constant, RuntimeAllocator& allocator)
{
    // An empty layout sets all counts to 0.
    ValueCounts counts{ValueArrayConstant()};
    counts.floats = ValueCounts(constant).floats;
    return CreateValueArray(counts, allocator);
}

// One block holds the record and then a flag for each value except the bools. The arrays have the
// same lengths as those of a ValueArray from this layout, so a record's index also finds its flag.
ValueArrayMask* CreateValueArrayMask(const ValueArrayConstant& constant, RuntimeAllocator& allocator)
{
    const ValueCounts counts(constant);
    const size_t size = sizeof(ValueArrayMask) + counts.GetMaskSize() * sizeof(bool);
    BlockLinearAllocator block(allocator.Allocate(size, alignof(ValueArrayMask)), size);
    auto* mask = block.New<ValueArrayMask>();
    mask->m_PositionValues.Allocate(counts.positions, block);
    mask->m_QuaternionValues.Allocate(counts.quaternions, block);
    mask->m_ScaleValues.Allocate(counts.scales, block);
    mask->m_FloatValues.Allocate(counts.floats, block);
    mask->m_IntValues.Allocate(counts.ints, block);
    return mask;
}

ValueArrayWeights* CreateValueArrayWeights(const ValueArrayConstant& constant, RuntimeAllocator& allocator)
{
    const ValueCounts counts(constant);
    // Laid out like the mask, but with a float for each value in place of a flag.
    const size_t size = sizeof(ValueArrayWeights) + counts.GetMaskSize() * sizeof(float);
    BlockLinearAllocator block(allocator.Allocate(size, alignof(ValueArrayWeights)), size);
    auto* weights = block.New<ValueArrayWeights>();
    weights->m_PositionWeights.Allocate(counts.positions, block);
    weights->m_QuaternionWeights.Allocate(counts.quaternions, block);
    weights->m_ScaleWeights.Allocate(counts.scales, block);
    weights->m_FloatWeights.Allocate(counts.floats, block);
    weights->m_IntWeights.Allocate(counts.ints, block);
    return weights;
}

void DestroyValueArrayConstant(ValueArrayConstant* constant, RuntimeAllocator& allocator)
{
    if (!constant)
        return;
    // The layout's array was allocated apart from its record. It goes first, because the record
    // holds the pointer to it.
    constant->m_ValueArray.Free(allocator);
    allocator.Delete(constant);
}

void DestroyValueArray(ValueArray* values, RuntimeAllocator& allocator)
{
    // The record stands at the start of its block, so deleting it gives back the arrays too. They
    // must not be freed one by one. The same holds for masks and weights.
    allocator.Delete(values);
}

void DestroyValueArrayMask(ValueArrayMask* mask, RuntimeAllocator& allocator)
{
    allocator.Delete(mask);
}

void DestroyValueArrayWeights(ValueArrayWeights* weights, RuntimeAllocator& allocator)
{
    allocator.Delete(weights);
}

// --- Finding a value ---

int32_t FindValueIndex(const ValueArrayConstant* constant, uint32_t id)
{
    // Searches from the front, so the first of several equal IDs wins. A missing layout gives -1
    // just like an unknown ID, and the time grows with the number of records.
    if (constant)
        for (uint32_t i = 0; i < constant->m_ValueArray.size(); ++i)
            if (constant->m_ValueArray[i].m_ID == id)
                return int32_t(i);
    return -1;
}

// --- Masks ---

/// The flags of all types one after another: `function(source, destination)`.
template <class Function>
static void CombineMasks(const ValueArrayMask& source, ValueArrayMask& destination, Function function)
{
    // The destination's size sets the range, so the source needs at least as many flags of each
    // type. Both may be the same mask, since each flag is read before it is written.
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

void ValueArrayMaskFill(ValueArrayMask& mask, bool value)
{
    // The mask stands in as its own source, whose flags are ignored.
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
    // Takes the count from the destination without comparing sizes, unlike CopyValues.
    std::copy_n(source.m_FloatValues.begin(), destination.m_FloatValues.size(), destination.m_FloatValues.begin());
}

// Collects flags: afterwards a value is present if either mask had it.
void ValueArrayMaskOr(const ValueArrayMask& source, ValueArrayMask& destination)
{
    CombineMasks(source, destination, [](bool from, bool to) { return from || to; });
}

void ValueArrayMaskOrFloats(const ValueArrayMask& source, ValueArrayMask& destination)
{
    for (uint32_t i = 0; i < destination.m_FloatValues.size(); ++i)
        destination.m_FloatValues[i] |= source.m_FloatValues[i];
}

// Keeps a flag only where both masks have it: 1, 1, 0 and 1, 0, 0 leave 1, 0, 0.
void ValueArrayMaskAnd(const ValueArrayMask& source, ValueArrayMask& destination)
{
    CombineMasks(source, destination, [](bool from, bool to) { return from && to; });
}

void ValueArrayMaskInvert(ValueArrayMask& mask)
{
    CombineMasks(mask, mask, [](bool, bool flag) { return !flag; });
}

// Changes the flags of one transform. Each part has its own index, and -1 means that the layout
// has no such part, so it must not be used as an index.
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

// --- Copying ---

template <class T>
static void CopyValues(const BlobArray<T>& source, BlobArray<T>& destination)
{
    // Stops at the shorter array. With 3 values in the source and 5 in the destination, the last 2
    // keep what they had.
    std::copy_n(source.begin(), std::min(source.size(), destination.size()), destination.begin());
}

// Bools are copied as well, although no mask covers them. Onto a set made by
// CreateFloatValueArray, this copies the floats alone, as its other arrays are empty.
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

// Copies the parts of one transform by the same indices on both sides, so both sets need the same
// layout. Parts with index -1 are skipped.
void ValueArrayCopyTQS(const ValueTQS& tqs, const ValueArray& source, ValueArray& destination)
{
    if (tqs.position != -1)
        destination.m_PositionValues[tqs.position] = source.m_PositionValues[tqs.position];
    if (tqs.quaternion != -1)
        destination.m_QuaternionValues[tqs.quaternion] = source.m_QuaternionValues[tqs.quaternion];
    if (tqs.scale != -1)
        destination.m_ScaleValues[tqs.scale] = source.m_ScaleValues[tqs.scale];
}

// Moves one value between layouts. Each side uses the index from its own record, so the second
// float of one set can become the first of another.
static void CopyValue(const ValueConstant& from, const ValueArray& source, const ValueConstant& to,
                      ValueArray& destination)
{
    // Nothing is converted: an int doesn't reach a float, nor a trigger a bool, although those two
    // share an array. The destination keeps its old value.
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

// The map has an entry for each destination record, naming the source record to read, or -1 to
// leave the value alone. With {6, -1, 4}, record 0 takes from 6, record 1 stays and record 2 takes
// from 4. Several records may read the same source.
void ValueArrayGather(const ValueArrayConstant& sourceConstant, const ValueArray& source,
                      const ValueArrayConstant& destinationConstant, ValueArray& destination, const int32_t* map)
{
    for (uint32_t i = 0; i < destinationConstant.m_ValueArray.size(); ++i)
        if (map[i] != -1)
            CopyValue(sourceConstant.m_ValueArray[map[i]], source, destinationConstant.m_ValueArray[i], destination);
}

// The map runs the other way: an entry for each source record, naming the destination record to
// write. With {2, -1, 0}, record 0 goes to 2, record 1 nowhere and record 2 to 0. If two entries
// name the same place and both types fit, the later one stays.
void ValueArrayScatter(const ValueArrayConstant& sourceConstant, const ValueArray& source,
                       const ValueArrayConstant& destinationConstant, ValueArray& destination, const int32_t* map)
{
    for (uint32_t i = 0; i < sourceConstant.m_ValueArray.size(); ++i)
        if (map[i] != -1)
            CopyValue(sourceConstant.m_ValueArray[i], source, destinationConstant.m_ValueArray[map[i]], destination);
}
