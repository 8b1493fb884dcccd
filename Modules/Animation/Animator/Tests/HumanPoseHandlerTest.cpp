/*
 * Tests how a handler reads and writes a person's pose, once as muscles with a root and once as a
 * flat list of numbers for joints. The first test sends random muscles through the transforms from
 * one handler to another, then destroys the person and expects messages from later calls. The
 * second works from paths alone, without transforms.
 */
#include "Modules/Animation/Animator/HumanPoseHandler.h"
#include "Modules/Animation/Avatar/AvatarBuilder.h"
#include "Modules/Animation/Avatar/Tests/People.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Tests/Support/AnimationSystem.h"
#include "Tests/Support/CapturedLog.h"

#include <array>
#include <gtest/gtest.h>
#include <random>

struct HumanPoseHandlerTest : testing::Test, AnimationSystem, People
{
    HumanPoseHandlerTest()
    {
        // MakePerson fills in the description that the avatar is then built from, so the order
        // counts.
        HumanDescription description;
        person = &MakePerson(description);
        EXPECT_EQ(BuildAvatar(*avatar, *person, description, true), "");
    }

    GameObject* person;
    Avatar* avatar = CreateEngineObject<Avatar>();
    CapturedLog log;
};

TEST_F(HumanPoseHandlerTest, ReadsWhatItHasWritten)
{
    person->GetTransform()->SetLocalPosition(Vector3f(3, 1, -2));
    person->GetTransform()->SetLocalRotation(EulerToQuaternion(Vector3f(0, 1, 0)));
    person->GetTransform()->SetLocalScale(Vector3f(2, 2, 2));
    // Two handlers share one person, so what the second reads has come through the transforms and
    // not from what the first remembers.
    HumanPoseHandler handler(*avatar, person->GetTransform()), other(*avatar, person->GetTransform());
    DestroyObjectImmediate(avatar); // nobody needs it any more

    handler.ReadTransforms();
    HumanPose pose = handler.GetHumanPose();
    std::mt19937 random{9};
    for (float& muscle : pose.m_DoFArray)
        muscle = std::uniform_real_distribution<float>(-0.3F, 0.3F)(random);
    pose.m_RootX.t += Float4{0.1F, 0.2F, 0};
    handler.SetHumanPose(pose);
    handler.WriteTransforms();

    other.ReadTransforms();
    const HumanPose read = other.GetHumanPose();
    for (int i = 0; i < kHumanMuscleCount; ++i)
        EXPECT_NEAR(read.m_DoFArray[i], pose.m_DoFArray[i], 0.01F) << i;
    EXPECT_LT(Length3(read.m_RootX.t - pose.m_RootX.t), 1e-3F);

    DestroyObjectImmediate(person);
    // Nothing was logged so far, and taking the text empties the log, so each message below
    // belongs to the call before it.
    EXPECT_EQ(log.TakeText(), "");
    handler.SetHumanPose(pose);
    EXPECT_NE(log.TakeText(), "");
    handler.WriteTransforms();
    EXPECT_NE(log.TakeText(), "");
}

TEST_F(HumanPoseHandlerTest, GivesJointsAsNumbers)
{
    const core::string paths[] = {"Rig/bone Hips", "nobody", "Rig/bone Hips/bone Spine"};
    HumanPoseHandler handler(*avatar, paths);
    // Seven numbers for each of three paths, with the turn's last one at index 6: the joints start
    // at 0, 7 and 14. The filler 7 shows what wasn't written.
    std::array<float, 21> values;
    values.fill(7);
    handler.GetAvatarPose(std::span(values).first(20)); // not all of the last one
    EXPECT_EQ(values[6], 1) << "is not turned";
    EXPECT_EQ(values[7], 7);
    EXPECT_EQ(values[20], 7);
    values[0] = 5;
    handler.SetAvatarPose(values);
    // Wiped, so that the 5 can only come back from the handler.
    values[0] = 0;
    handler.GetAvatarPose(values);
    EXPECT_EQ(values[0], 5);
    EXPECT_EQ(values[14], 7) << "the last was set, too";
}
