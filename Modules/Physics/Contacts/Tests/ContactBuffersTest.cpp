#include "Modules/Physics/Contacts/ContactBuffers.h"

#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/Joints/FixedJoint.h"
#include "Modules/Physics/PhysX.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/PhysicsSystem.h"

#include <gtest/gtest.h>
#include <span>

struct ContactBuffersTest : testing::Test, JobThreads, PhysicsSystem
{
    static const dynamic_array<ContactPairHeader>& StepAndGetHeaders()
    {
        Step();
        return GetPhysicsSceneRecord(GetDefaultPhysicsScene())->contacts.GetHeaders();
    }
};

TEST_F(ContactBuffersTest, WhatLiesOnTheFloorStaysThereWhenAJointComesAndGoes)
{
    Add<BoxCollider>(MakeGameObject("Floor", {0, -0.5F, 0})).SetProvidesContacts(true);
    Rigidbody* crates[2];
    for (int i = 0; i < 2; ++i)
    {
        crates[i] = &Add<Rigidbody>(MakeGameObject("Crate", {float(i), 0.5F, 0}));
        Add<BoxCollider>(crates[i]->GetGameObject()).SetProvidesContacts(true);
        crates[i]->SetSleepThreshold(0);
    }
    Step(10);
    const auto countTouches = [](PxPairFlag::Enum event)
    {
        int count = 0;
        for (const ContactPairHeader& header : StepAndGetHeaders())
            for (const ContactPair& pair : std::span(header.pairs, header.pairCount))
                count += (pair.events & event) != 0;
        return count;
    };
    auto& joint = Add<FixedJoint>(crates[0]->GetGameObject());
    joint.SetConnectedBody(crates[1]);
    EXPECT_EQ(countTouches(PxPairFlag::eNOTIFY_TOUCH_LOST), 1) << "that of the crates";
    DestroyObjectImmediate(&joint);
    EXPECT_EQ(countTouches(PxPairFlag::eNOTIFY_TOUCH_FOUND), 1);
}

TEST_F(ContactBuffersTest, TellsAllAboutTheContactsOfAStep)
{
    auto& floor = Add<BoxCollider>(MakeGameObject("Floor", {0, -0.5F, 0}));
    GameObject& crate = MakeGameObject("Crate", {0, 0.5F, 0});
    auto& body = Add<Rigidbody>(crate);
    auto& box = Add<BoxCollider>(crate);
    body.SetMass(2);
    EXPECT_TRUE(StepAndGetHeaders().empty()); // nobody wants to hear of them
    floor.SetProvidesContacts(true);
    body.SetPosition({0, 2, 0}); // only what touches from now on
    Step(35);

    ASSERT_EQ(StepAndGetHeaders().size(), 1u);
    const ContactPairHeader header = StepAndGetHeaders()[0];
    EXPECT_EQ(header.bodyID + header.otherBodyID, body.GetInstanceID());
    ASSERT_EQ(header.pairCount, 1u);
    const ContactPair& pair = *header.pairs;
    EXPECT_EQ(pair.colliderID ^ pair.otherColliderID, box.GetInstanceID() ^ floor.GetInstanceID());
    EXPECT_EQ(pair.events & 0x1C, PxPairFlag::eNOTIFY_TOUCH_PERSISTS);
    ASSERT_EQ(pair.pointCount, 4u);
    EXPECT_NEAR(std::abs(pair.impulseSum.y), 2 * 9.81F * 0.02F, 0.01F);
    for (const ContactPoint& point : std::span(pair.points, pair.pointCount))
    {
        EXPECT_NEAR(std::abs(point.position.x), 0.5F, 0.01F);
        EXPECT_NEAR(std::abs(point.normal.y), 1, 0.01F);
    }

    // The actor and the shape are gone, but the touch has ended.
    DestroyObjectImmediate(&crate);
    const dynamic_array<ContactPairHeader>& headers = StepAndGetHeaders();
    ASSERT_EQ(headers.size(), 1u);
    EXPECT_EQ(headers[0].bodyID + headers[0].otherBodyID, 0);
    EXPECT_EQ(headers[0].relativeVelocity, Vector3f::kZero);
    EXPECT_EQ(headers[0].pairs->colliderID + headers[0].pairs->otherColliderID, floor.GetInstanceID());
    EXPECT_TRUE(StepAndGetHeaders().empty());
}

/// Several threads share such a heap.
TEST_F(ContactBuffersTest, TheGroundBearsAllCratesWithAnyKindOfFriction)
{
    GetPhysicsSceneRecord(GetDefaultPhysicsScene())->GetPxScene()->setFrictionType(PxFrictionType::eONE_DIRECTIONAL);
    Add<BoxCollider>(MakeGameObject("Floor", {0, -0.5F, 0})).SetSize({100, 1, 100});
    for (int i = 0; i < 400; ++i)
    {
        auto& crate = Add<Rigidbody>(MakeGameObject("Crate", {float(i % 20) * 2, 0.5F, float(i / 20) * 2}));
        Add<BoxCollider>(crate.GetGameObject()).SetProvidesContacts(true);
        crate.SetSleepThreshold(0);
        crate.SetSolverVelocityIterations(4);
    }
    Step(50);
    const dynamic_array<ContactPairHeader>& headers = StepAndGetHeaders();
    ASSERT_EQ(headers.size(), 400u);
    for (const ContactPairHeader& header : headers)
        ASSERT_NEAR(std::abs(header.pairs->impulseSum.y), 9.81F * 0.02F, 0.01F);
}
