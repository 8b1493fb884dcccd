#include "Modules/Physics/Articulations/ArticulationBody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/PhysicsStories.h"

#include <gtest/gtest.h>

namespace
{
using S = ArticulationJointSettings;
using B = ArticulationBody;

constexpr float kStiffness = 8000, kDamping = 1500;

/// Each part hangs from the one before.
B& AddPart(PhysicsStage& stage, const char* name, const Vector3f& position)
{
    Transform* above = stage.GetCount() ? stage.Get(stage.GetCount() - 1).GetTransform() : nullptr;
    GameObject& part = stage.Add(name, position);
    if (above)
        part.GetTransform()->SetParent(above);
    PhysicsSystem::Add<BoxCollider>(part).SetSize({0.8F, 0.3F, 0.3F});
    auto& body = PhysicsSystem::Add<B>(part);
    body.SetAnchorPosition({-0.5F, 0, 0});
    return body;
}

/// Builds an arm on a lift. Motors hold all of it.
void BuildRobot(PhysicsStage& stage)
{
    AddPart(stage, "Base", {0, 0, 0}).SetImmovable(true);
    B& lift = AddPart(stage, "Lift", {1, 0, 0});
    lift.SetJointType(kPrismaticArticulation);
    lift.SetLock(&S::linearX, kDofLocked);
    lift.SetLock(&S::linearY, kDofFree);
    lift.SetDrive(&S::yDrive, {.stiffness = kStiffness, .damping = kDamping});
    B& arm = AddPart(stage, "Arm", {2, 0, 0});
    arm.SetJointType(kRevoluteArticulation);
    arm.SetAnchorRotation(EulerToQuaternion({0, -1.5707963F, 0}));
    arm.SetDrive(&S::xDrive, {.stiffness = kStiffness, .damping = kDamping});
    B& hand = AddPart(stage, "Hand", {3, 0, 0});
    hand.SetJointType(kSphericalArticulation);
    for (const auto drive : {&S::xDrive, &S::yDrive, &S::zDrive})
        hand.SetDrive(drive, {.stiffness = kStiffness, .damping = kDamping});
    AddPart(stage, "Thumb", {4, 0, 0});
}

using V = const Vector3f&;
const PhysicsChange kChanges[] = {
    {"feels another gravity", &ChangeGravity},
    {"moves",
     [](PhysicsStage& stage, GameObject&, V v)
     {
         auto& base = *stage.Get(0).GetComponent<B>();
         base.TeleportRoot(base.GetTransform().GetPosition() + v, EulerToQuaternion({0, v.x, 0}));
     }},
    {"is off for a moment", &SwitchOffForAMoment, kChangedByMotion},
    {"sleeps", Change<B>([](B& b, V) { b.Sleep(); }), kChangedByWaking},
    {"is pushed", Change<B>([](B& b, V v) { b.AddForce(v * 30, kImpulse); })},
    {"has another target", Change<B>([](B& b, V v) { b.SetDriveValue(0, &ArticulationDrive::target, v.x * 40); })},
    {"goes up or down", Change<B>(
                            [](B& b, V v)
                            {
                                ArticulationDrive drive = b.GetJointSettings().yDrive;
                                drive.target = v.x;
                                b.SetDrive(&S::yDrive, drive);
                            })},
    {"is held harder", Change<B>(
                           [](B& b, V v)
                           {
                               ArticulationDrive drive = b.GetJointSettings().xDrive;
                               drive.stiffness = kStiffness * (1 + v.x * 0.5F);
                               b.SetDrive(&S::xDrive, drive);
                           })},
    {"has another mass", Change<B>([](B& b, V v) { b.SetMass(3 + v.x * 2); })},
    {"has its mass elsewhere", Change<B>([](B& b, V v) { b.SetCenterOfMass(v * 0.3F); })},
    {"has its mass where it was", Change<B>([](B& b, V) { b.SetAutomaticCenterOfMass(true); })},
    {"weighs nothing, or does", Change<B>([](B& b, V) { b.SetUseGravity(!b.GetUseGravity()); })},
    {"hangs elsewhere",
     Change<B>(
         [](B& b, V v) {
             b.SetAnchorPosition({-0.5F + v.x * 0.2F, v.y * 0.2F, 0});
         }),
     kChangedByMotion},
    {"is limited", Change<B>(
                       [](B& b, V v)
                       {
                           b.SetLock(&S::twist, v.z > 0 ? kDofLimited : kDofFree);
                           b.SetDriveLimits(0, v.x * 20 - 21, v.y * 20 + 21);
                       })},
    {"rubs more", Change<B>([](B& b, V v) { b.SetJointFriction(0.05F + v.x * 0.05F); })},
    {"is slowed down", Change<B>([](B& b, V v) { b.SetLinearDamping(0.05F + v.x * 0.05F); })},
    {"has another shape", Change<BoxCollider>(
                              [](BoxCollider& c, V v) {
                                  c.SetSize({0.8F + v.x * 0.2F, 0.3F, 0.3F});
                              })},
    {"ends there, or goes on",
     [](PhysicsStage&, GameObject& o, V) { o.GetComponent<B>()->SetEnabled(!o.GetComponent<B>()->GetEnabled()); },
     kChangedByMotion},
};
} // namespace

struct ArticulationStoriesTest : testing::Test, PhysicsSystem
{
};

TEST_F(ArticulationStoriesTest, ArmsComeToRestWhereTheyAreDriven)
{
    TellPhysicsStories({.build = &BuildRobot,
                        .changes = kChanges,
                        .exceptions = kChangedByPauses,
                        .stepsUntilRest = 300,
                        .tolerance = 0.1F},
                       6);
}
