/*
 * Tests avatars from storage to the posed character: the stored layout and its validation,
 * building from game objects and a description, the root motion bone, foot placement, and masks.
 * Stored avatars come from GameData and are edited field by field before they are read, while
 * people are made as real hierarchies by MakePerson and passed to BuildAvatar. The foot tests then
 * run an AvatarInstance by hand, so the order of their calls stands for the steps of a frame, and
 * what one call leaves in the instance's memory is what the next one starts from.
 */
#include "Modules/Animation/Avatar/Avatar.h"
#include "GameData/AnimatorController.h"
#include "GameData/Avatar.h"
#include "Modules/Animation/Avatar/AvatarBuilder.h"
#include "Modules/Animation/Avatar/AvatarInstance.h"
#include "Modules/Animation/Avatar/AvatarMask.h"
#include "Modules/Animation/Avatar/SkeletonValues.h"
#include "Modules/Animation/Avatar/Tests/People.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Tests/Support/AnimationSystem.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/StoredObjects.h"

#include <functional>
#include <gmock/gmock.h>

using GameData::StoredObject;

struct AvatarTest : testing::Test, AnimationSystem, People
{
};

TEST_F(AvatarTest, IsStoredAsGamesExpectIt)
{
    // A node is given by its path, the index of its parent and a position. The 2 passed below ends
    // up as the index of the root motion bone, here the hand, so HasRootMotion must hold after
    // reading.
    const std::vector<GameData::AvatarNode> nodes = {{""}, {"Arm", 0, {1, 2, 3}}, {"Arm/Hand", 1}};
    StoredObject stored = GameData::Avatar("Crane", nodes, 2);
    auto* avatar = CreateEngineObject<Avatar>();
    EXPECT_FALSE(avatar->IsValid());
    // Compared while the avatar is still empty, so the layout must not depend on any data having
    // been read.
    EXPECT_EQ(DescribeLayout(*avatar), DescribeLayout(stored));
    ReadStored(*avatar, stored);
    ASSERT_TRUE(avatar->IsValid());
    EXPECT_FALSE(avatar->IsHuman());
    EXPECT_TRUE(avatar->HasRootMotion());
    EXPECT_EQ(avatar->GetTOS().find(GameData::NameID("Arm/Hand"))->second, "Arm/Hand");

    // Entries could come back in another sequence than they were read in, and the comparison of
    // bytes would fail for no good reason. With the table emptied, all the rest must match byte
    // for byte.
    stored["m_TOS"].children[0].elements.clear(); // has no order
    ReadStored(*avatar, stored);
    EXPECT_EQ(WriteStored(*avatar), StoredBytes(stored));

    // The expected fields are spelled out by hand in the order of storage, so a field that is
    // renamed, moved or given another type fails here.
    EXPECT_EQ(DescribeLayout(*CreateEngineObject<AvatarMask>()),
              DescribeLayout({.classID = 319,
                              .className = "AvatarMask",
                              .fields = {GameData::String("m_Name", "", 0x80001),
                                         GameData::Vector("m_Mask", std::vector<uint32_t>(),
                                                          [](uint32_t part) { return GameData::UInt("data", part); }),
                                         GameData::Sequence("m_Elements", "vector",
                                                            GameData::Struct("data", "TransformMaskElement",
                                                                             {GameData::String("m_Path", ""),
                                                                              GameData::Float("m_Weight", 0)}),
                                                            {})}}));
}

TEST_F(AvatarTest, RefusesNumbersThatLeadNowhere)
{
    using GameData::Field;
    // The avatar has two nodes, 0 and 1. In turn, node 1 becomes its own parent, becomes a second
    // root, and refers to axes; then there is one ID more than there are nodes, a default pose
    // without transforms, and a motion bone 2, one past the last node.
    const std::function<void(Field&)> faults[] = {
        [](Field& avatar) { avatar["m_AvatarSkeleton"]["data"]["m_Node"][1]["m_ParentId"] = 1; },
        [](Field& avatar) { avatar["m_AvatarSkeleton"]["data"]["m_Node"][1]["m_ParentId"] = -1; },
        [](Field& avatar) { avatar["m_AvatarSkeleton"]["data"]["m_Node"][1]["m_AxesId"] = 0; },
        [](Field& avatar) { avatar["m_AvatarSkeleton"]["data"]["m_ID"].Append(); },
        [](Field& avatar) { avatar["m_DefaultPose"]["data"]["m_X"].Clear(); },
        [](Field& avatar) { avatar["m_RootMotionBoneIndex"] = 2; },
    };
    for (size_t i = 0; i < std::size(faults); ++i)
    {
        // Built anew for each fault, so that an avatar is refused for that fault alone and not for
        // one left by an earlier turn.
        StoredObject stored = GameData::Avatar("", {{""}, {"Arm", 0}});
        faults[i](stored["m_Avatar"]);
        auto* avatar = CreateEngineObject<Avatar>();
        ReadStored(*avatar, stored);
        EXPECT_FALSE(avatar->IsValid()) << "fault " << i;
    }
}

TEST_F(AvatarTest, PeopleAreBuiltFromTransforms)
{
    HumanDescription description;
    description.m_ArmStretch = 0.25F;
    GameObject& person = MakePerson(description);
    MakeChild(person, "Hat"); // stands for nothing
    // Wherever they are, and however large
    person.GetTransform()->SetLocalPosition(Vector3f(3, 4, 5));
    person.GetTransform()->SetLocalRotation(EulerToQuaternion(Vector3f(0.2F, 1, 0)));
    person.GetTransform()->SetLocalScale(Vector3f(2, 2, 2));
    // Must come after MakePerson, which fills m_Human in the order of the bones; that is why a
    // bone's number can be used as an index here. Without m_Modified the limit would not count.
    description.m_Human[kLeftFoot].m_Limit = {.m_Min = {0, -10, 0}, .m_Max = {0, 20, 0}, .m_Modified = true};
    auto* avatar = CreateEngineObject<Avatar>();
    ASSERT_EQ(BuildAvatar(*avatar, person, description, true), "");
    ASSERT_TRUE(avatar->IsHuman());

    // The same as one that was made by hand.
    const Figure figure;
    const Human& human = *avatar->GetAvatarConstant()->m_Human;
    // The person was moved, turned and doubled in size above, yet the scale must equal that of the
    // plain figure: the root's own transform must not leak into the human.
    EXPECT_FLOAT_EQ(human.m_Scale, figure.human->m_Scale);
    EXPECT_EQ(human.m_ArmStretch, 0.25F);
    for (int32_t bone = 0; bone < kHumanBoneCount; ++bone)
    {
        const Axes &axes = human.GetAxes(bone), &expected = figure.human->GetAxes(bone);
        // A quaternion and its negative are the same rotation, so the dot product may be 1 or -1;
        // its absolute value accepts both.
        EXPECT_NEAR(std::fabs(DotLanes(axes.m_PreQ, expected.m_PreQ)[0]), 1, 1e-5F) << BodyBoneName(bone);
        EXPECT_NEAR(axes.m_Length, expected.m_Length, 1e-5F) << BodyBoneName(bone);
    }
    // Descriptions and SetMuscleMinMax take degrees, while the axes hold radians: 20 degrees are
    // about 0.349, and the 90 set below about 1.571.
    EXPECT_FLOAT_EQ(avatar->FindAxes(kLeftFoot)->m_Limit.m_Max[1], 20 * 0.017453292F);
    avatar->SetMuscleMinMax(BodyMuscleFromBone(kLeftFoot, 1), -90, 90);
    EXPECT_FLOAT_EQ(avatar->FindAxes(kLeftFoot)->m_Limit.m_Max[1], 90 * 0.017453292F);
    EXPECT_FALSE(avatar->FindAxes(kFirstLeftFingerBone));

    // The root is found both when the search starts at the person and, once the person hangs below
    // the stage, when it starts one level higher.
    EXPECT_EQ(FindAvatarRoot(*avatar->GetAvatarConstant(), *person.GetTransform(), true), person.GetTransform());
    GameObject& stage = MakeGameObject("Stage", Vector3f::kZero);
    person.GetTransform()->SetParent(stage.GetTransform());
    EXPECT_EQ(FindAvatarRoot(*avatar->GetAvatarConstant(), *stage.GetTransform(), true), person.GetTransform());
}

TEST_F(AvatarTest, PeopleStayThemselvesWhenTheyPutOnAHat)
{
    HumanDescription description;
    GameObject& person = MakePerson(description);
    auto* avatar = CreateEngineObject<Avatar>();
    ASSERT_EQ(BuildAvatar(*avatar, person, description, true), "");
    const int32_t muscle = BodyMuscleFromBone(kLeftFoot, 1);
    // Changed on the finished avatar and not in the description, so the last expectation shows
    // that the limits are taken from the avatar as it is now.
    avatar->SetMuscleMinMax(muscle, -10, 10);
    Transform& rig = person.GetTransform()->GetChild(0);
    rig.GetChild(0).SetLocalPosition(Vector3f(0, 0.1F, 0)); // the hips, as they sit down
    MakeChild(rig.GetGameObject(), "Hat");

    AnimationBlobAllocator allocator(30720, kMemAnimation);
    const AvatarConstant& before = *avatar->GetAvatarConstant();
    const AvatarConstant* whole = BuildAvatarConstantForHierarchy(avatar, person, allocator);
    ASSERT_TRUE(whole);
    EXPECT_EQ(whole->GetNodeCount(), before.GetNodeCount() + 1);
    // Person is node 0, Rig node 1 and the hips node 2. The hat comes after the hips among the
    // rig's children, so the number is the same in both skeletons.
    constexpr int32_t kHipsNode = 2;
    // The hips were lowered to 0.1 in the scene, but both poses must keep the height from when the
    // avatar was built; otherwise sitting down would change the rest pose.
    for (const auto pose : {&AvatarConstant::m_AvatarSkeletonPose, &AvatarConstant::m_DefaultPose})
        EXPECT_EQ((*(whole->*pose))[kHipsNode].t[1], (*(before.*pose))[kHipsNode].t[1]);
    EXPECT_EQ(whole->m_Human->m_Scale, before.m_Human->m_Scale);
    EXPECT_EQ(whole->m_Human->GetAxes(kLeftFoot).m_Limit.m_Max[1], avatar->FindAxes(kLeftFoot)->m_Limit.m_Max[1]);
}

TEST_F(AvatarTest, WhatHangsOnUnknownTransformsIsLeftOut)
{
    HumanDescription description;
    GameObject& person = MakePerson(description);
    MakeChild(MakeChild(person, "Hat"), "Feather");
    // The hat is missing from this list on purpose. The feather is named, but its parent isn't, so
    // both must go, which leaves Person, Rig and the human bones: 2 + kHumanBoneCount nodes.
    for (const char* name : {"Person", "Rig", "Feather"})
        description.m_Skeleton.push_back({.m_Name = name});
    for (const HumanBone& bone : description.m_Human)
        description.m_Skeleton.push_back({.m_Name = bone.m_BoneName});
    auto* avatar = CreateEngineObject<Avatar>();
    EXPECT_EQ(BuildAvatar(*avatar, person, description, true), "");
    ASSERT_TRUE(avatar->IsHuman());
    EXPECT_EQ(avatar->GetAvatarConstant()->GetNodeCount(), 2u + kHumanBoneCount);
}

TEST_F(AvatarTest, WhatIsWrongWithADescriptionIsTold)
{
    const struct
    {
        std::function<void(HumanDescription&, GameObject&)> change;
        const char* error;
    } cases[] = {
        {[](HumanDescription& d, GameObject&) { d.m_Human[kHead].m_HumanName = "head"; },
         "Required human bone 'Head' not found"},
        {[](HumanDescription& d, GameObject&) { d.m_Human[kJaw].m_HumanName = "Head"; },
         "Found duplicate human bone 'Head' with transform 'bone Jaw' and 'bone Head'"},
        {[](HumanDescription& d, GameObject&) { d.m_Human[kJaw].m_BoneName = "bone Head"; },
         "Found duplicate transform 'bone Head' for human bone 'Jaw' and 'Head'"},
        {[](HumanDescription& d, GameObject&) { d.m_Human[kJaw].m_BoneName = "chin"; },
         "Transform 'chin' for human bone 'Jaw' not found"},
        {[](HumanDescription&, GameObject& person) { MakeChild(person, "bone Jaw"); }, "Ambiguous Transform"},
        {[](HumanDescription& d, GameObject&)
         { std::swap(d.m_Human[kLeftFoot].m_BoneName, d.m_Human[kHead].m_BoneName); },
         "is not an ancestor of"},
        {[](HumanDescription& d, GameObject&) { d.m_Skeleton.push_back({.m_Name = "Person"}); },
         "for human bone 'Hips' not found"},
    };
    for (const auto& c : cases)
    {
        // A change may touch the description, the objects or both, so each case starts with a new
        // pair.
        HumanDescription description;
        GameObject& person = MakePerson(description);
        c.change(description, person);
        auto* avatar = CreateEngineObject<Avatar>();
        EXPECT_THAT(BuildAvatar(*avatar, person, description, true).c_str(),
                    testing::AllOf(testing::StartsWith("AvatarBuilder 'Person': "), testing::HasSubstr(c.error)));
        EXPECT_FALSE(avatar->IsValid());
    }
    HumanDescription description;
    description.m_RootMotionBoneName = "Wheel";
    GameObject& cart = MakeGameObject("Cart", Vector3f::kZero);
    auto* avatar = CreateEngineObject<Avatar>();
    // The same avatar and cart are used twice: the first build fails for want of the wheel, and
    // the second must succeed once the wheel is there. The cart is node 0, so the wheel is node 1.
    EXPECT_EQ(BuildAvatar(*avatar, cart, description, false),
              "AvatarBuilder 'Cart': Cannot find root motion transform 'Wheel'.");
    MakeChild(cart, "Wheel");
    EXPECT_EQ(BuildAvatar(*avatar, cart, description, false), "");
    EXPECT_EQ(avatar->GetAvatarConstant()->m_RootMotionBoneIndex, 1);
}

TEST_F(AvatarTest, TheBoneThatLedTheMotionStaysWhereItIs)
{
    auto* avatar = CreateEngineObject<Avatar>();
    ReadStored(*avatar, GameData::Avatar("", {{""}, {"Body", 0, {0, 1, 0}}, {"Body/Hips", 1, {0, 0, 1}}}, 2));
    const AvatarConstant& constant = *avatar->GetAvatarConstant();
    HeapRuntimeAllocator allocator(kMemAnimation);
    ValueArrayConstant* layout = CreateValueArrayConstant(kPositionValue, 2, allocator);
    ValueArray* values = CreateValueArray(*layout, allocator);
    values->m_PositionValues[0] = Float4{0, 5, 0}; // Body
    values->m_PositionValues[1] = Float4{2, 0, 0};
    // Node 0 is the root and has no values here; Body and Hips, nodes 1 and 2, use the positions 0
    // and 1.
    const ValueTQS map[] = {{}, {.position = 0}, {.position = 1}};
    const xform root = {Float4{1, 0, 0}};
    ReparentRootMotionBone(constant, map, root, *values);
    const Float4 body = values->m_PositionValues[0], hips = values->m_PositionValues[1];
    EXPECT_EQ(body[1], 1) << "back to its default";
    // Seen from outside, the hips were at (0, 5, 0) + (2, 0, 0) = (2, 5, 0). Afterwards the root
    // gives (1, 0, 0), the body (0, 1, 0) and the hips must make up the rest, (1, 4, 0).
    EXPECT_NEAR(Length3(root.t + body + hips - Float4{2, 5, 0}), 0, 1e-5F);
    DestroyValueArray(values, allocator);
    DestroyValueArrayConstant(layout, allocator);
}

TEST_F(AvatarTest, FeetStandOnTheGround)
{
    HumanDescription description;
    GameObject& person = MakePerson(description);
    auto* avatar = CreateEngineObject<Avatar>();
    ASSERT_EQ(BuildAvatar(*avatar, person, description, true), "");
    HeapRuntimeAllocator allocator(kMemAnimation);
    ValueArrayConstant* layout = CreateValueArrayConstant(kFloatValue, 0, allocator);
    AvatarInstance instance(*avatar->GetAvatarConstant());
    instance.SetLayout(*layout);
    AnimationNodeOutput& output = *instance.output;
    output.footIK = true;

    // The right foot stands still in the world while the body moves over it, and slips a little.
    MotionOutput& motion = output.motion;
    motion.deltaTime = instance.input.deltaTime = 0.1F;
    motion.planarWeight = 1;
    motion.deltaPosition = Float4{0, 0, 0.1F};
    // Only the left foot is given a movement, so the pivot must go wholly to the right one, which
    // is a pivotWeight of 1.
    motion.feet[0].deltaX.t = Float4{0, 0, 0.2F};
    instance.ApplyFeetPivot();
    EXPECT_FLOAT_EQ(instance.memory.pivotWeight, 1);
    EXPECT_FLOAT_EQ(motion.deltaPosition[2], 0.1F) << "has nothing to go by yet";
    // From here on there is an earlier place of the foot to compare with. The flag is cleared by
    // hand, because ApplyFeetPivot leaves that to its caller.
    instance.memory.isFirstEvaluation = false;
    motion.feet[1].x.t = Float4{0, 0, -0.05F};
    instance.ApplyFeetPivot();
    // Against the body the right foot went back by 0.05, from 0 to -0.05. To keep it still in the
    // world the body may advance by 0.05 only, not by the 0.1 that the animation asked for.
    EXPECT_FLOAT_EQ(motion.deltaPosition[2], 0.05F);
    const float scale = avatar->GetHumanScale();
    instance.ApplyMotion();
    // Motion is given in units of a human of scale 1, so it is multiplied by this avatar's scale
    // on its way into the world.
    EXPECT_FLOAT_EQ(instance.memory.avatarX.t[2], 0.05F * scale);

    // A foot that is to stand still stays, however the pose moves it, until the body moves.
    instance.input.stabilizeFeet = true;
    const auto getFoot = [&]
    {
        instance.EvaluateHumanPose(true);
        return instance.placedPose.m_GoalArray[kLeftFootGoal].m_X.t;
    };
    // Puts the remembered foot at the origin and ties it to where the body is now, so the lengths
    // below are simply the foot's distance from that place.
    instance.memory.footX[0].t = Float4{};
    instance.memory.rootOfFeet = instance.memory.avatarX;
    motion = {};
    instance.ApplyFeetPivot(); // the body stays
    EXPECT_EQ(Length3(getFoot()), 0);
    motion.deltaPosition = Float4{0, 0, 0.01F};
    instance.ApplyFeetPivot();
    EXPECT_NEAR(Length3(getFoot()), 0.01F * scale, 1e-5F);
    instance.input.deltaTime = 0; // no time passes, and somebody moves the body
    instance.memory.footX[0].t = Float4{};
    EXPECT_NEAR(Length3(getFoot()), 0.02F * scale, 1e-5F);
    // Nothing is expected of these two but that they run to the end with stabilized feet and no
    // time passing.
    instance.EvaluateIK(false);
    instance.ApplyHumanPose();
    DestroyValueArrayConstant(layout, allocator);
}

/// Feet that stay where they stand begin each step where the animation left them.
TEST_F(AvatarTest, FeetForgetWhatIsAddedToTheirPlace)
{
    HumanDescription description;
    // With a spacing other than zero there is an offset that would pile up from step to step if it
    // got into the remembered place of the foot.
    description.m_FeetSpacing = 0.1F;
    GameObject& person = MakePerson(description);
    auto* avatar = CreateEngineObject<Avatar>();
    ASSERT_EQ(BuildAvatar(*avatar, person, description, true), "");
    HeapRuntimeAllocator allocator(kMemAnimation);
    ValueArrayConstant* layout = CreateValueArrayConstant(kFloatValue, 0, allocator);
    AvatarInstance instance(*avatar->GetAvatarConstant());
    instance.SetLayout(*layout);
    instance.input.deltaTime = 0.1F;
    instance.input.stabilizeFeet = instance.output->footIK = true;
    Float4 first{};
    for (int step = 0; step < 5; ++step)
    {
        instance.ApplyFeetPivot();
        instance.EvaluateHumanPose(true);
        HumanGoal& foot = instance.placedPose.m_GoalArray[kLeftFootGoal];
        // The exchange is true in the first step only, which records the place and so compares it
        // with itself. The four steps after it do the real checking.
        if (std::exchange(instance.memory.isFirstEvaluation, false))
            first = foot.m_X.t;
        EXPECT_LT(Length3(foot.m_X.t - first), 1e-5F) << step;
        instance.EvaluateIK(true);
        // `foot` refers to the goal inside placedPose, so EvaluateIK(false) below sees the change.
        // If the lift of 0.2 were remembered, the next step would miss `first` by far more than
        // the tolerance.
        foot.m_X.t += Float4{0, 0.2F, 0}; // a script lifts it
        foot.m_WeightT = 0.5F;
        instance.EvaluateIK(false);
    }
    DestroyValueArrayConstant(layout, allocator);
}

TEST_F(AvatarTest, MasksSelectPartsAndTransforms)
{
    GameObject& root = MakeGameObject("Root", Vector3f::kZero);
    GameObject& a = MakeChild(root, "A");
    MakeChild(MakeChild(a, "B"), "C");
    MakeChild(a, "B2");
    auto* mask = CreateEngineObject<AvatarMask>();
    EXPECT_EQ(mask->GetHumanPoseMask(), FullHumanPoseMask());
    EXPECT_TRUE(mask->GetSkeletonMask().empty());
    // One foot is enough: HasFeetIK asks for both, while the pose mask loses just the left foot.
    mask->SetHumanoidBodyPartActive(kMaskLeftFootIK, false);
    EXPECT_FALSE(mask->HasFeetIK());
    EXPECT_FALSE(mask->GetHumanPoseMask().Test(HumanPoseMask::kLeftFoot));

    const auto getPaths = [&]
    {
        std::string paths;
        for (int32_t i = 0; i < mask->GetTransformCount(); ++i)
            paths += std::string(mask->GetTransformPath(i).c_str()) + ";";
        return paths;
    };
    // Paths start below the root, so the root's own path is empty and the text begins with a
    // semicolon. A transform comes before its children, and B with its child before B2.
    mask->AddTransformPath(*root.GetTransform(), true);
    EXPECT_EQ(getPaths(), ";A;A/B;A/B/C;A/B2;");
    mask->RemoveTransformPath(a.GetTransform()->GetChild(0), true);
    EXPECT_EQ(getPaths(), ";A;");

    CapturedLog log;
    // Two paths are left, so index 2 is just past the end, as is 13 among the body parts, which
    // run from 0 to 12. Both calls must log one line each; the capture has to exist before them.
    mask->SetTransformWeight(2, 1);
    mask->SetHumanoidBodyPartActive(13, true);
    EXPECT_EQ(log.GetText(), "Invalid Transform Index\nInvalid BodyPart Index\n");
}
