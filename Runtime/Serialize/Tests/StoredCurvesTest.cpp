/*
 * Checks that curves and gradients keep their stored form, using a Ramp object and a hand-made
 * description of its stored fields. The fixture builds both; the tests read the description into
 * the Ramp, look at evaluated values and compare what is written back. The field order in
 * Ramp::Transfer has to match the description, as bytes and layouts are compared as a whole.
 */
#include "GameData/EngineValues.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/Math/AnimationCurve.h"
#include "Runtime/Math/Gradient.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

namespace
{
class Ramp : public NamedObject
{
    // The number has to equal classID in the fixture's description.
    DECLARE_NATIVE_CLASS(Ramp, NamedObject, 5171)
    DECLARE_OBJECT_TRANSFER()

public:
    Ramp(MemLabelId label, ObjectCreationMode mode) : Super(label, mode) {}

    AnimationCurve m_Height;
    Gradient m_Color;
};

template <class TransferFunction>
void Ramp::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Height, "m_Height");
    transfer.Transfer(m_Color, "m_Color");
}
IMPLEMENT_OBJECT_TRANSFER(Ramp)
REGISTER_NATIVE_CLASS(Ramp, "Test")

struct StoredCurvesTest : testing::Test, ObjectSystem
{
    StoredCurvesTest()
    {
        using namespace GameData;
        GradientKeys keys;
        keys.colors = {{0, {1, 0, 0}}, {0.5F, {0, 1, 0}}, {1, {0, 0, 1}}};
        keys.alphas = {{0, 0.25F}, {1, 0.75F}};
        // The second curve key spells out its weights as well; its last number, 0.25, has to
        // arrive in outWeight.
        stored = {.classID = 5171,
                  .className = "Ramp",
                  .fields = {String("m_Name", "", 0x80001),
                             GameData::AnimationCurve("m_Height", {{0, 1, 0, 0}, {2, 5, 0, 0, 3, 0.5F, 0.25F}}),
                             GameData::Gradient("m_Color", keys)}};
    }

    // The ObjectSystem base is constructed before this member, so it is in place when the object
    // is made.
    Ramp& ramp = *MakeObject<Ramp>();
    GameData::StoredObject stored;
};
} // namespace

TEST_F(StoredCurvesTest, AreReadAndWritten)
{
    // Gives the curve a key that reading has to remove. If it or a result based on it survived,
    // Evaluate(9) would still be 9 instead of 5, the value held after the last stored key at 2.
    ramp.m_Height.AddKey(Keyframe(9, 9));
    EXPECT_EQ(ramp.m_Height.Evaluate(9), 9);
    ReadStored(ramp, stored);
    EXPECT_EQ(ramp.m_Height.Evaluate(9), 5);
    EXPECT_EQ(ramp.m_Height.GetKey(1).outWeight, 0.25F);
    EXPECT_NEAR(ramp.m_Color.Evaluate(0.5F).g, 1, 1e-3);
    EXPECT_EQ(ramp.m_Color.GetAlphaKey(1).alpha, 0.75F);
    EXPECT_EQ(WriteStored(ramp), StoredBytes(stored));
    EXPECT_EQ(DescribeLayout(ramp), DescribeLayout(stored));
}

TEST_F(StoredCurvesTest, OldGradientsHaveBytesForColors)
{
    GameData::Field& gradient = stored["m_Color"];
    // Turns the description into the older form: version 1 with packed colors in the first eight
    // children. Key 1 alone has red and alpha at full, and its time is still 0.5.
    gradient.version = 1;
    for (int i = 0; i < 8; ++i)
        gradient.children[i] = GameData::Color32("key" + std::to_string(i), i == 1 ? 0xFF0000FF : 0);
    for (const auto order : {GameData::ByteOrder::Little, GameData::ByteOrder::Big})
    {
        // Clears the result of the previous byte order, which would otherwise pass for this one.
        ramp.m_Color = Gradient();
        ReadStoredWithTypeTree(ramp, stored, order);
        const ColorRGBAf color = ramp.m_Color.Evaluate(0.5F);
        EXPECT_NEAR(color.r, 1, 1e-3);
        EXPECT_NEAR(color.g, 0, 1e-3);
        // Comes from the packed color of key 1, no longer from the 0.75 of the fixture.
        EXPECT_EQ(ramp.m_Color.GetAlphaKey(1).alpha, 1);
    }
}
