/*
 * Checks that constraints keep their stored layout, accept older and damaged data, and can be
 * driven by animation curves. The first test describes six classes by hand with StoredConstraint,
 * and compares layout and bytes with a newly produced object, both for its defaults and after a
 * read. The second reads a version 1 record through its type tree. The third binds attribute names
 * to curves on two constraints of one game object, then writes through those curves and looks at
 * the constraints.
 */
#include "GameData/SceneComponents.h"
#include "Modules/Animation/Binding/GenericAnimationBindings.h"
#include "Modules/Animation/Constraints/LookAtConstraint.h"
#include "Modules/Animation/Constraints/ParentConstraint.h"
#include "Modules/Animation/Constraints/PositionConstraint.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/AnimationSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

using GameData::Bool;
using GameData::Field;
using GameData::Float;
using GameData::StoredObject;

namespace
{
// The default is zero, which suits rest positions and offsets. Scales and the axes of the aim
// constraint pass their own values.
Field Vector(const char* name, std::array<float, 3> value = {})
{
    return GameData::Vector3(name, value, 0x200000);
}
Field TransformReference(const char* name)
{
    return GameData::Reference(name, "Transform", {});
}

/// Stores a constraint with the fields that all constraints have.
StoredObject StoredConstraint(int32_t classID, const char* className, std::vector<Field> fields)
{
    // The order of the fields is part of what is compared: m_Weight, then the class's own fields,
    // then m_Active and m_Sources. Callers pass just the ones in the middle.
    fields.insert(fields.begin(), Float("m_Weight", 1));
    fields.push_back(Bool("m_Active", false).Align());
    // The sequence has no elements, but the struct of an element is still described, because the
    // layout is compared as well as the bytes.
    fields.push_back(GameData::Sequence("m_Sources", "vector",
                                        GameData::Struct("data", "ConstraintSource",
                                                         {TransformReference("sourceTransform"), Float("weight", 0)}),
                                        {})
                         .Align());
    return GameData::AsBehaviour(
        {.classID = classID, .className = className, .fields = std::move(fields), .version = 2});
}

struct StoredConstraintTest : testing::Test, AnimationSystem
{
};
} // namespace

TEST_F(StoredConstraintTest, KeepTheirLayouts)
{
    // Makes an empty list of vectors. With no elements to convert, the function serves to describe
    // what an element looks like.
    const auto offsets = [](const char* name)
    { return GameData::Vector(name, std::vector<int>(), [](int) { return Vector("data"); }).Align(); };
    // The values are the ones that Reset has to leave, so a changed default fails the comparison
    // of bytes. m_UseUpObject is aligned by itself, while in the other classes the bools run on
    // into m_Active and are aligned once, after it.
    const StoredObject constraints[] = {
        StoredConstraint(1818360608, "PositionConstraint",
                         {Vector("m_TranslationAtRest"), Vector("m_TranslationOffset"),
                          Bool("m_AffectTranslationX", true), Bool("m_AffectTranslationY", true),
                          Bool("m_AffectTranslationZ", true)}),
        StoredConstraint(1818360609, "RotationConstraint",
                         {Vector("m_RotationAtRest"), Vector("m_RotationOffset"), Bool("m_AffectRotationX", true),
                          Bool("m_AffectRotationY", true), Bool("m_AffectRotationZ", true)}),
        StoredConstraint(1818360610, "ScaleConstraint",
                         {Vector("m_ScaleAtRest", {1, 1, 1}), Vector("m_ScaleOffset", {1, 1, 1}),
                          Bool("m_AffectScalingX", true), Bool("m_AffectScalingY", true),
                          Bool("m_AffectScalingZ", true)}),
        StoredConstraint(1773428102, "ParentConstraint",
                         {Vector("m_TranslationAtRest"), Vector("m_RotationAtRest"), offsets("m_TranslationOffsets"),
                          offsets("m_RotationOffsets"), Bool("m_AffectTranslationX", true),
                          Bool("m_AffectTranslationY", true), Bool("m_AffectTranslationZ", true),
                          Bool("m_AffectRotationX", true), Bool("m_AffectRotationY", true),
                          Bool("m_AffectRotationZ", true)}),
        StoredConstraint(895512359, "AimConstraint",
                         {Vector("m_RotationAtRest"), Vector("m_RotationOffset"), Vector("m_AimVector", {0, 0, 1}),
                          Vector("m_UpVector", {0, 1, 0}), Vector("m_WorldUpVector", {0, 1, 0}),
                          TransformReference("m_WorldUpObject"), GameData::Int("m_UpType", 0),
                          Bool("m_AffectRotationX", true), Bool("m_AffectRotationY", true),
                          Bool("m_AffectRotationZ", true)}),
        StoredConstraint(1183024399, "LookAtConstraint",
                         {Vector("m_RotationAtRest"), Vector("m_RotationOffset"), Float("m_Roll", 0),
                          TransformReference("m_WorldUpObject"), Bool("m_UseUpObject", false).Align()}),
    };
    // A copy, because the loop changes the values for its second comparison.
    for (StoredObject stored : constraints)
    {
        const NativeTypeRecord& type = *TypeRegistry::FindTypeByPersistentTypeID(stored.classID);
        Object& constraint = *Object::Produce(type, type, 0, kMemBaseObject, kCreateObjectDefault);
        constraint.Reset();
        EXPECT_EQ(DescribeLayout(constraint), DescribeLayout(stored));
        EXPECT_EQ(WriteStored(constraint), StoredBytes(stored)) << stored.className;
        // Bytes of default values can't show that two fields have changed places when both are
        // zero, such as m_RotationAtRest and m_RotationOffset. Different values can.
        FillWithDistinctValues(stored);
        // The constraint was produced without a game object, so whatever the filling put here is
        // taken out before it is read.
        stored["m_GameObject"] = GameData::ObjectRef();
        ReadStored(constraint, stored);
        EXPECT_EQ(WriteStored(constraint), StoredBytes(stored)) << stored.className;
    }
}

TEST_F(StoredConstraintTest, ReadsOldAndDamagedFiles)
{
    StoredObject stored = StoredConstraint(1183024399, "LookAtConstraint", {Float("m_Roll", 180)});
    stored["m_Active"] = true;
    // The spelling is the stored name that this test expects to be understood, so it must stay.
    // The value is set earlier, while the field can still be found as m_Active.
    stored["m_Active"].name = "m_IsContraintActive";
    stored["m_Weight"] = -0.5F;
    stored.version = 1;
    LookAtConstraint& look = Add<LookAtConstraint>(MakeGameObject("", Vector3f::kZero));
    // Read by its type tree, because this record lacks fields such as m_UseUpObject and has
    // another name for m_Active, so it doesn't match the current layout.
    ReadStoredWithTypeTree(look, stored);
    look.CheckConsistency();
    EXPECT_TRUE(look.GetActive());
    EXPECT_EQ(look.GetWeight(), 0);
    // A roll of 180 degrees turns the up vector from (0, 1, 0) to (0, -1, 0), but for rounding.
    EXPECT_NEAR(look.GetUpVector().y, -1, 1e-6F);
}

namespace
{
struct Attribute
{
    const char* text;
    bool isReference;
    int64_t word; // -1: there is none
};
} // namespace

TEST_F(StoredConstraintTest, ClipsDriveTheirFields)
{
    GameObject& gameObject = MakeGameObject("", Vector3f::kZero);
    auto& parent = Add<ParentConstraint>(gameObject);
    auto& position = Add<PositionConstraint>(gameObject);
    // A property index is 16 times the index of the source plus a number for the field: the weight
    // of source 3 is 3 * 16 + 12 = 60. Fields that belong to no source have all the upper 28 bits
    // set instead.
    constexpr int64_t kNoSource = 0xFFFFFFF0;

    GenericAnimationBindings& bindings = GenericAnimationBindings::Get();
    // Returns 64 bits so that a failure, -1, can't be mistaken for a high index such as
    // 0xFFFFFFF3. The curve stays bound for the caller to write through.
    const auto bind = [&](const IConstraint& constraint, const char* attribute, bool isReference, BoundCurve& curve)
    {
        const GenericBinding binding = bindings.Create("", constraint.GetType(), 0, attribute, isReference);
        return bindings.Bind(binding, *gameObject.GetTransform(), curve) ? int64_t(curve.propertyIndex) : -1;
    };
    // Source 12 binds although the constraint has no sources yet. A weight asked for as a
    // reference doesn't bind, nor does an unknown name.
    const Attribute positionAttributes[] = {
        {"m_Weight", false, kNoSource + 3},
        {"m_RestTranslation.y", false, kNoSource + 1},
        {"m_Sources.Array.data[3].weight", false, 3 * 16 + 12},
        {"m_Sources.Array.data[3].weight", true, -1},
        {"m_Sources.Array.data[12].sourceTransform", true, 12 * 16 + 11},
        {"m_Nothing", false, -1},
    };
    // The numbers of the fields differ between classes: m_Weight is 3 for the position constraint
    // and 0 here. Offsets count by source too, so y of offset 2 is 2 * 16 + 9 = 41.
    const Attribute parentAttributes[] = {
        {"m_Weight", false, kNoSource},
        {"m_TranslationOffsets.Array.data[2].x", false, 2 * 16 + 8},
        {"m_TranslationOffsets.Array.data[2].y", false, 2 * 16 + 9},
        {"m_RotationOffsets.Array.data[0].z", false, 13},
        {"m_Sources.Array.data[1].sourceTransform", true, 16 + 14},
        {"m_Sources.Array.data[1].sourceTransform", false, -1},
    };
    BoundCurve curve;
    for (const Attribute& a : positionAttributes)
        EXPECT_EQ(bind(position, a.text, a.isReference, curve), a.word) << a.text;
    for (const Attribute& a : parentAttributes)
        EXPECT_EQ(bind(parent, a.text, a.isReference, curve), a.word) << a.text;

    bind(position, "m_AffectTranslationY", false, curve);
    // The axes are bits, and y is 2. A value of 0.0005 is close enough to zero to mean off, which
    // leaves 5, while -0.5 means on despite its sign and gives 7.
    SetFloatValue(curve, 0.0005F);
    EXPECT_EQ(position.GetAxes(), 5u);
    EXPECT_EQ(GetFloatValue(curve), 0);
    SetFloatValue(curve, -0.5F);
    EXPECT_EQ(position.GetAxes(), 7u);

    // Sources that aren't there yet.
    bind(parent, "m_Sources.Array.data[1].weight", false, curve);
    // With an empty list the value is dropped: it reads back as 0, and no source is added.
    SetFloatValue(curve, 2);
    EXPECT_EQ(GetFloatValue(curve), 0);
    parent.SetSources(std::array<ConstraintSource, 2>());
    // The curve wasn't bound again, so the source is looked up on access and not when binding. The
    // weight of 2 isn't limited to 1.
    SetFloatValue(curve, 2);
    EXPECT_EQ(parent.GetSource(1).weight, 2);
    bind(parent, "m_RotationOffsets.Array.data[1].z", false, curve);
    SetFloatValue(curve, 30);
    EXPECT_EQ(parent.GetRotationOffset(1), Vector3f(0, 0, 30));
    bind(parent, "m_Sources.Array.data[1].sourceTransform", true, curve);
    SetObjectValue(curve, gameObject.GetTransform()->GetInstanceID());
    // The weight of 2 set earlier has to survive the change of the transform.
    EXPECT_EQ(parent.GetSource(1), (ConstraintSource{gameObject.GetTransform(), 2}));

    GenericBinding damaged = bindings.Create("", position.GetType(), 0, "m_Weight", false);
    damaged.typeID = Transform::kPersistentTypeID; // which has none
    EXPECT_FALSE(bindings.Bind(damaged, *gameObject.GetTransform(), curve));
}
