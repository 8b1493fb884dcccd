/*
 * Creates a cylinder and checks its name, state and collider, with a fake physics module that
 * notes which collider was given which height.
 */
#include "Runtime/GameCode/Primitives.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/FakeModules.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

namespace
{
struct ColliderPhysics final : FakePhysics
{
    void SetCapsuleColliderHeight(Component& collider, float newHeight) override
    {
        // Keeps the last call, so the test sees the final height if it is set more than once.
        tallCollider = &collider;
        height = newHeight;
    }

    const Component* tallCollider = nullptr;
    float height = 0;
};

struct PrimitivesTest : testing::Test, ScriptingSystem
{
    ColliderPhysics physics;
    CapturedLog log; // the modules of the other components are missing
};
} // namespace

TEST_F(PrimitivesTest, CylindersHaveTallColliders)
{
    const GameObject* cylinder = CreatePrimitive(kPrimitiveCylinder);
    ASSERT_NE(cylinder, nullptr);
    EXPECT_STREQ(cylinder->GetName(), "Cylinder");
    EXPECT_TRUE(cylinder->IsActive() && cylinder->GetTransform());
    // Compares addresses: the collider that was resized must be the one on this very cylinder.
    EXPECT_EQ(physics.tallCollider, cylinder->QueryComponentByType(*TypeRegistry::FindTypeByName("CapsuleCollider")));
    EXPECT_EQ(physics.height, 2);
    // A number that stands for no primitive must give null instead of an object.
    EXPECT_EQ(CreatePrimitive(PrimitiveType(6)), nullptr);
}
