#include "Runtime/GameCode/Primitives.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Modules/PhysicsScenes.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

namespace
{
/// Stands in for that of the physics module.
class CapsuleCollider : public Component
{
    DECLARE_NATIVE_CLASS(CapsuleCollider, Component, 5901)
public:
    using Component::Component;
};
REGISTER_NATIVE_CLASS(CapsuleCollider, "Test")

struct FakePhysics final : PhysicsModuleInterface
{
    FakePhysics() { SetPhysicsModuleInterface(this); }
    ~FakePhysics() { SetPhysicsModuleInterface(nullptr); }

    uint32_t CreatePhysicsScene() override { return 0; }
    void ReleasePhysicsScene(uint32_t) override {}
    uint32_t GetDefaultPhysicsScene() const override { return 0; }
    CollisionMesh* CookCollisionMesh(const Mesh&, bool, uint32_t, const Matrix4x4f&, uint32_t) override
    {
        return nullptr;
    }
    void ReleaseConvexCollisionMesh(CollisionMesh*) override {}
    void ReleaseTriangleCollisionMesh(CollisionMesh*) override {}
    void SetCapsuleColliderHeight(Component& collider, float newHeight) override
    {
        tallCollider = &collider;
        height = newHeight;
    }

    const Component* tallCollider = nullptr;
    float height = 0;
};

struct PrimitivesTest : testing::Test, ScriptingSystem
{
    FakePhysics physics;
    CapturedLog log; // the modules of the other components are missing
};
} // namespace

TEST_F(PrimitivesTest, CylindersHaveTallColliders)
{
    const GameObject* cylinder = CreatePrimitive(kPrimitiveCylinder);
    ASSERT_NE(cylinder, nullptr);
    EXPECT_STREQ(cylinder->GetName(), "Cylinder");
    EXPECT_TRUE(cylinder->IsActive() && cylinder->GetTransform());
    EXPECT_EQ(physics.tallCollider, cylinder->GetComponent<CapsuleCollider>());
    EXPECT_EQ(physics.height, 2);
    EXPECT_EQ(CreatePrimitive(PrimitiveType(6)), nullptr);
}
