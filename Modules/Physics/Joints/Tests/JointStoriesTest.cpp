#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Joints/CharacterJoint.h"
#include "Modules/Physics/Joints/ConfigurableJoint.h"
#include "Modules/Physics/Joints/FixedJoint.h"
#include "Modules/Physics/Joints/HingeJoint.h"
#include "Modules/Physics/Joints/SpringJoint.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/PhysicsStories.h"

#include <gtest/gtest.h>

namespace
{
using S = ConfigurableJointSettings;

/// Hangs from the thing before: its top from that one's bottom.
template <class T>
T& Hang(PhysicsStage& stage, const char* name, const Vector3f& position)
{
    GameObject& above = stage.Get(stage.GetCount() - 1);
    auto& body = PhysicsSystem::Add<Rigidbody>(stage.Add(name, position));
    body.SetDrag(3);
    body.SetAngularDrag(3);
    auto& joint = PhysicsSystem::Add<T>(body.GetGameObject());
    if (std::is_same_v<T, FixedJoint>) // holds them as they are
    {
        joint.SetConnectedBody(above.GetComponent<Rigidbody>());
        return joint;
    }
    joint.SetAutoConfigureConnectedAnchor(false);
    joint.SetAnchor({0, 0.5F, 0});
    joint.SetConnectedAnchor({0, -0.5F, 0});
    joint.SetConnectedBody(above.GetComponent<Rigidbody>());
    return joint;
}

/// Builds a chain with a joint of each kind, which hangs from a hook.
void BuildChain(PhysicsStage& stage)
{
    PhysicsSystem::Add<Rigidbody>(stage.Add("Hook", {0, 5, 0})).SetIsKinematic(true);
    auto& rope = Hang<ConfigurableJoint>(stage, "Rope", {0, 4, 0});
    for (const auto motion : {&S::xMotion, &S::yMotion, &S::zMotion})
        rope.SetMotion(motion, kMotionLocked);
    Hang<HingeJoint>(stage, "Lamp", {0, 3, 0});
    Hang<CharacterJoint>(stage, "Doll", {0, 2, 0});
    Hang<FixedJoint>(stage, "Sword", {0, 1, 0});
    Hang<SpringJoint>(stage, "Weight", {0, 0, 0}).SetSpring(100);
}

/// Connects the joint with a body that comes before it, so that the chain has no rings.
void HangOnAnother(PhysicsStage& stage, GameObject& gameObject, const Vector3f& amount)
{
    size_t place = 0;
    while (&stage.Get(place) != &gameObject)
        ++place;
    if (place != 0)
        gameObject.GetComponent<Joint>()->SetConnectedBody(
            stage.Get(size_t((amount.x + 1) / 2.01F * float(place))).GetComponent<Rigidbody>());
}

using V = const Vector3f&;
/// The fixed joint holds what it finds whenever it is made, or moved.
const PhysicsChange kChanges[] = {
    {"is off for a moment", &SwitchOffForAMoment, kChangedByMotion},
    {"feels another gravity", &ChangeGravity},
    {"hangs on another", &HangOnAnother, kChangedByMotion},
    {"moves",
     [](PhysicsStage&, GameObject& o, V v) { o.GetTransform()->SetPosition(o.GetTransform()->GetPosition() + v); }},
    {"is thrown", Change<Rigidbody>([](Rigidbody& b, V v) { b.GetIsKinematic() ? void() : b.SetVelocity(v * 3); })},
    {"spins", Change<Rigidbody>([](Rigidbody& b, V v) { b.GetIsKinematic() ? void() : b.SetAngularVelocity(v * 3); })},
    {"sleeps", Change<Rigidbody>([](Rigidbody& b, V) { b.Sleep(); }), kChangedByWaking},
    {"turns kinematic for a moment", Change<Rigidbody>(
                                         [](Rigidbody& b, V)
                                         {
                                             const bool before = b.GetIsKinematic();
                                             b.SetIsKinematic(true);
                                             PhysicsSystem::Step(3);
                                             b.SetIsKinematic(before);
                                         })},
    {"changes its size",
     [](PhysicsStage&, GameObject& o, V v) {
         o.GetTransform()->SetLocalScale({1, 1 + v.y * 0.2F, 1});
     }},
    {"changes its mass", Change<Rigidbody>([](Rigidbody& b, V v) { b.SetMass(1.5F + v.x); })},
    {"hangs elsewhere",
     Change<Joint>(
         [](Joint& j, V v) {
             j.SetAnchor({0, 0.5F + v.y * 0.2F, 0});
         }),
     kChangedByMotion},
    {"hangs lower",
     Change<Joint>(
         [](Joint& j, V v) {
             j.SetConnectedAnchor({0, -0.5F + v.y * 0.2F, 0});
         }),
     kChangedByMotion},
    {"may collide, or not", Change<Joint>([](Joint& j, V) { j.SetEnableCollision(!j.GetEnableCollision()); })},
    {"gives way more", Change<Joint>([](Joint& j, V v) { j.SetMassScale(1.5F + v.x); })},

    {"weighs nothing, or does", Change<Rigidbody>([](Rigidbody& b, V) { b.SetUseGravity(!b.GetUseGravity()); })},
    {"has its mass elsewhere", Change<Rigidbody>([](Rigidbody& b, V v) { b.SetCenterOfMass(v * 0.2F); })},
    {"has its mass where it was", Change<Rigidbody>([](Rigidbody& b, V) { b.SetAutomaticCenterOfMass(true); })},
    {"is slowed down", Change<Rigidbody>([](Rigidbody& b, V v) { b.SetDrag(3 + v.x); })},
    {"may not move sideways, or may",
     Change<Rigidbody>([](Rigidbody& b, V) { b.SetConstraints(b.GetConstraints() ^ kFreezePositionX); }),
     kChangedByMotion},

    {"springs elsewhere", Change<HingeJoint>(
                              [](HingeJoint& h, V v)
                              {
                                  h.SetSpring({.spring = 100, .damper = 10, .targetPosition = v.x * 60});
                                  h.SetUseSpring(v.y > -0.5F);
                              })},
    {"turns less far", Change<HingeJoint>(
                           [](HingeJoint& h, V v)
                           {
                               h.SetLimits({.min = v.x * 30 - 30, .max = v.y * 30 + 30});
                               h.SetUseLimits(v.z > -0.5F);
                           })},
    {"twists less far", Change<CharacterJoint>(
                            [](CharacterJoint& c, V v)
                            {
                                c.SetLowTwistLimit({.limit = v.x * 30 - 35});
                                c.SetHighTwistLimit({.limit = v.y * 30 + 35});
                            })},
    {"swings less far",
     Change<CharacterJoint>([](CharacterJoint& c, V v) { c.SetSwing1Limit({.limit = 40 + v.x * 30}); })},
    {"has a harder spring", Change<SpringJoint>([](SpringJoint& s, V v) { s.SetSpring(100 + v.x * 60); })},
    {"has a longer spring", Change<SpringJoint>([](SpringJoint& s, V v) { s.SetMaxDistance(0.5F + v.x * 0.5F); })},
    {"is kept away", Change<SpringJoint>([](SpringJoint& s, V v) { s.SetMinDistance(0.5F + v.x * 0.5F); })},
    {"is driven elsewhere", Change<ConfigurableJoint>(
                                [](ConfigurableJoint& c, V v)
                                {
                                    c.SetMotion(&S::yMotion, kMotionFree);
                                    c.SetDrive(&S::yDrive, {.positionSpring = 1000 + v.x * 500, .positionDamper = 100});
                                    c.SetTargetPosition(v * 0.5F);
                                })},
    {"may sink so far", Change<ConfigurableJoint>(
                            [](ConfigurableJoint& c, V v)
                            {
                                c.SetMotion(&S::yMotion, v.x > 0 ? kMotionLimited : kMotionLocked);
                                c.SetLinearLimit({.limit = 0.5F + v.y * 0.4F});
                            })},
    {"is turned", Change<ConfigurableJoint>(
                      [](ConfigurableJoint& c, V v)
                      {
                          c.SetRotationDriveMode(1);
                          c.SetDrive(&S::slerpDrive, {.positionSpring = 1000, .positionDamper = 100});
                          c.SetTargetRotation(EulerToQuaternion(v * 0.5F));
                      })},
};
} // namespace

struct JointStoriesTest : testing::Test, PhysicsSystem
{
};

TEST_F(JointStoriesTest, WhatHangsComesToRestInItsPlace)
{
    TellPhysicsStories({.build = &BuildChain,
                        .changes = kChanges,
                        .exceptions = kChangedByPauses,
                        .stepsUntilRest = 300,
                        .tolerance = 0.15F},
                       6);
}
