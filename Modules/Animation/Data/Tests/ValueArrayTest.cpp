/*
 * Tests how sets of animated values are mixed, layered, subtracted and copied between layouts. The
 * fixture builds one small layout, and each test makes value sets with full masks from it and
 * compares the results with numbers worked out by hand. Two sets are there from the start:
 * defaults, and an output whose mask is empty. The fixture owns every set that Make returns, while
 * a test frees what it creates in other ways.
 */
#include "Modules/Animation/Data/ValueArray.h"

#include <gtest/gtest.h>

#include <iterator>
#include <numbers>

namespace
{
constexpr Float4 kQuarterAboutY = {0, 0.70710678F, 0, 0.70710678F};

Float4 Turn(float degrees)
{
    return QuatFromEuler(Float4{0, degrees * std::numbers::pi_v<float> / 180, 0, 0}, 0);
}

// Compares lane by lane, so a quaternion of the opposite sign fails although it is the same
// rotation.
void ExpectNear(Float4 value, Float4 expected)
{
    for (int i = 0; i < 4; ++i)
        EXPECT_NEAR(value[i], expected[i], 1e-5F) << i;
}

/// One value of each type, a second float and two bools; the last position has no value in most tests.
class ValueArrayTest : public testing::Test
{
protected:
    struct Values
    {
        // Lets a test write `a->` for the values, while `a.mask` reaches the flags beside them.
        ValueArray* operator->() const { return values; }
        ValueArray* values;
        ValueArrayMask* mask;
    };

    ValueArrayTest()
    {
        layout = CreateValueArrayConstant(kUnsetValue, 8, heap);
        const uint32_t types[] = {kPositionValue, kQuaternionValue, kScaleValue,   kFloatValue,
                                  kFloatValue,    kIntValue,        kTriggerValue, kBoolValue};
        uint32_t counts[10] = {};
        for (uint32_t i = 0; i < std::size(types); ++i)
        {
            // Indices count within an array, and triggers share one with the bools. So the two
            // floats get 0 and 1, the trigger 0 and the bool 1.
            uint32_t& count = counts[types[i] == kTriggerValue ? uint32_t(kBoolValue) : types[i]];
            layout->m_ValueArray[i] = {100 + i, types[i], count++};
        }
        // Weights and values are sized from the types in the layout, so it has to be complete by
        // now.
        weights = CreateValueArrayWeights(*layout, heap);
        defaults = Make(Float4{4, 4, 4, 0}, Turn(0), 4, 4, 4);
        output = Make(Float4{}, Turn(0), 0, 0, 0);
        // Make sets all flags, but an output starts without any value.
        ValueArrayMaskClear(*output.mask);
    }
    ~ValueArrayTest() override
    {
        // Holds defaults and output too, as both come from Make.
        for (const Values& made : all)
        {
            DestroyValueArray(made.values, heap);
            DestroyValueArrayMask(made.mask, heap);
        }
        DestroyValueArrayWeights(weights, heap);
        DestroyValueArrayConstant(layout, heap);
    }

    Values Make(Float4 position, Float4 rotation, float scale, float number, int32_t integer)
    {
        const Values made = {CreateValueArray(*layout, heap), CreateValueArrayMask(*layout, heap)};
        made->m_PositionValues[0] = position;
        made->m_QuaternionValues[0] = rotation;
        made->m_ScaleValues[0] = kUnitScale * scale;
        made->m_FloatValues[0] = made->m_FloatValues[1] = number;
        made->m_IntValues[0] = integer;
        ValueArrayMaskFill(*made.mask, true);
        all.push_back(made);
        return made;
    }

    HeapRuntimeAllocator heap{kMemAnimation};
    dynamic_array<Values> all;
    ValueArrayConstant* layout;
    ValueArrayWeights* weights;
    Values defaults, output;
};
} // namespace

TEST_F(ValueArrayTest, MixesSourcesAndFillsUpWithDefaults)
{
    // The second rotation is negated: still 80 degrees, but a plain sum with the first would
    // partly cancel out. Expecting 60 degrees below checks that signs are aligned.
    const Values a = Make(Float4{8, 0, 0, 0}, Turn(40), 2, 8, 1), b = Make(Float4{0, 8, 0, 0}, -Turn(80), 1, 0, 2);
    b.mask->m_FloatValues[1] = false;
    for (const bool withDefaults : {true, false})
    {
        SCOPED_TRACE(withDefaults);
        ValueArrayMaskClear(*output.mask);
        ValueArrayWeightsFill(*weights, 0);
        ValueArrayAccumulate(*a.values, *a.mask, *output.values, *output.mask, *weights, 0.25F);
        ValueArrayAccumulate(*b.values, *b.mask, *output.values, *output.mask, *weights, 0.25F);
        ValueArrayNormalizeAccumulated(withDefaults ? defaults.values : nullptr, *output.mask, *weights,
                                       *output.values);
        const float rest = withDefaults;
        // Two weights of 0.25 give 8 * 0.25 = 2 in x and y. The defaults fill the missing half
        // with 4 * 0.5 = 2 in each lane; without them, the sum stays as it is.
        ExpectNear(output->m_PositionValues[0], Float4{2 + 2 * rest, 2 + 2 * rest, 2 * rest, 0});
        ExpectNear(output->m_ScaleValues[0], kUnitScale * (0.75F + 2 * rest));
        EXPECT_EQ(output->m_FloatValues[0], 2 + 2 * rest);
        // Only the first source counts, so 0.75 is missing: 8 * 0.25 + 4 * 0.75 = 5.
        EXPECT_EQ(output->m_FloatValues[1], 2 + 3 * rest); // from one source alone
        EXPECT_EQ(output->m_IntValues[0], 1);              // the first of two that weigh the same
        EXPECT_NEAR(DotLanes(output->m_QuaternionValues[0], output->m_QuaternionValues[0])[0], 1, 1e-5F);
        if (!withDefaults)
            ExpectNear(output->m_QuaternionValues[0], Turn(60));
    }
}

TEST_F(ValueArrayTest, LaysLayersOverEachOther)
{
    const Values layer = Make(Float4{2, 0, 0, 0}, kQuarterAboutY, 3, 1, 9);
    const auto blend = [&](bool additive, float weight) {
        ValueArrayBlendLayer(*defaults.values, *layer.values, *layer.mask, additive, *output.values, *output.mask,
                             weight);
    };
    // The output has no flags yet, so the layer is laid over the defaults: x goes from 4 halfway
    // to 2, which is 3.
    blend(false, 0.5F);
    ExpectNear(output->m_PositionValues[0], Float4{3, 2, 2, 0});
    ExpectNear(output->m_QuaternionValues[0], Turn(45));
    EXPECT_EQ(output->m_FloatValues[1], 2.5F);
    // Integers can't be blended. At exactly half the weight the default's 4 stays and the flag
    // remains unset; at 0.51 the layer's 9 wins.
    EXPECT_EQ(output->m_IntValues[0], 4);
    EXPECT_FALSE(output.mask->m_IntValues[0]);

    blend(true, 0.51F);
    // Adds to the result of the first blend: 3 + 2 * 0.51 = 4.02.
    ExpectNear(output->m_PositionValues[0], Float4{4.02F, 2, 2, 0});
    EXPECT_EQ(output->m_IntValues[0], 9);
    EXPECT_TRUE(output.mask->m_IntValues[0]);

    // A length of 2 shows whether full weight copies the rotation or normalizes it.
    layer->m_QuaternionValues[0] = Float4{0, 0, 0, 2};
    blend(false, 1);
    ExpectNear(output->m_QuaternionValues[0], Float4{0, 0, 0, 2}); // as it is
    ExpectNear(output->m_ScaleValues[0], kUnitScale * 3);
}

TEST_F(ValueArrayTest, AddsDifferences)
{
    const Values a = Make(Float4{5, 0, 0, 0}, Turn(100), 3, 5, 1), b = Make(Float4{1, 0, 0, 0}, Turn(40), 1, 2, 1);
    const Values difference = Make(Float4{5, 0, 0, 0}, Turn(100), 3, 5, 1);
    // Leaves a minus b in the third set: 5 - 1 = 4 in x, and 100 - 40 = 60 degrees.
    ValueArraySub(*b.values, *b.mask, *difference.values);
    ExpectNear(difference->m_QuaternionValues[0], Turn(60));
    // Two ways have to lead to a: adding the difference to b, and adding a minus the defaults to
    // the defaults themselves.
    ValueArrayBlendLayer(*defaults.values, *difference.values, *difference.mask, true, *b.values, *b.mask, 1);
    ValueArrayAddWeightedDifference(*a.values, *defaults.values, *a.mask, *defaults.values, 1);
    for (const ValueArray* same : {b.values, defaults.values})
    {
        ExpectNear(same->m_PositionValues[0], Float4{5, 0, 0, 0});
        ExpectNear(same->m_QuaternionValues[0], Turn(100));
        ExpectNear(same->m_ScaleValues[0], kUnitScale * 3);
        EXPECT_EQ(same->m_FloatValues[0], 5);
    }
}

TEST_F(ValueArrayTest, CopiesBetweenLayouts)
{
    defaults->m_BoolValues[0] = true;
    ValueArrayConstant* other = CopyValueArrayConstant(*layout, 4, heap);
    // All four copied records are replaced, and before the values are created, whose array sizes
    // follow from these types.
    other->m_ValueArray[0] = {1, kTriggerValue, 0};
    other->m_ValueArray[1] = {2, kFloatValue, 0};
    other->m_ValueArray[2] = {3, kFloatValue, 1};
    other->m_ValueArray[3] = {4, kFloatValue, 2};
    ValueArray* values = CreateValueArray(*other, heap);
    // Gives the records 6, -1, 4 and 5 of the first layout. The last pairs an int with a float, so
    // that float is expected to keep its 0.
    const int32_t map[] = {FindValueIndex(layout, 106), FindValueIndex(layout, 7), FindValueIndex(layout, 104),
                           FindValueIndex(layout, 105)}; // a trigger, nobody, a float, an int
    ValueArrayGather(*layout, *defaults.values, *other, *values, map);
    EXPECT_TRUE(values->m_BoolValues[0]);
    EXPECT_EQ(values->m_FloatValues[0], 0);
    EXPECT_EQ(values->m_FloatValues[1], 4);
    EXPECT_EQ(values->m_FloatValues[2], 0);
    EXPECT_EQ(FindValueIndex(nullptr, 1), -1);
    DestroyValueArray(values, heap);
    DestroyValueArrayConstant(other, heap);
}
