#include "Runtime/Graphics/CollisionMeshData.h"
#include "Tests/Support/FakeModules.h"

#include <gtest/gtest.h>

#include <string>
#include <utility>

namespace
{
/// Gives out the addresses of its own bytes, and writes down what it is asked.
struct CookingPhysics final : FakePhysics
{
    CollisionMesh* CookCollisionMesh(const Mesh&, bool convex, uint32_t options, const Matrix4x4f&, uint32_t) override
    {
        log += (convex ? " convex" : " triangles") + std::to_string(options);
        return canCook ? reinterpret_cast<CollisionMesh*>(&places[made++]) : nullptr;
    }
    void ReleaseConvexCollisionMesh(CollisionMesh* mesh) override { log += " -convex"; }
    void ReleaseTriangleCollisionMesh(CollisionMesh* mesh) override { log += " -triangles"; }

    std::string TakeLog() { return std::exchange(log, ""); }

    std::string log;
    char places[16];
    int made = 0;
    bool canCook = true;
};
} // namespace

TEST(CollisionMeshDataTest, SharesOneMeshOfEachKind)
{
    alignas(8) static char s_Mesh[8];
    const Mesh& mesh = reinterpret_cast<const Mesh&>(s_Mesh); // only handed on
    {
        CollisionMeshData data;
        EXPECT_EQ(data.GetSharedCollisionMesh(mesh, 30, true), nullptr); // no physics module
    }
    CookingPhysics physics;
    {
        CollisionMeshData data;
        data.MarkDirty();
        EXPECT_FALSE(data.IsDirty(true));
        EXPECT_TRUE(data.CanShare(28, true)) << "there is none yet";

        physics.canCook = false;
        EXPECT_EQ(data.GetSharedCollisionMesh(mesh, 30, true), nullptr);
        physics.canCook = true;
        CollisionMesh* convex = data.GetSharedCollisionMesh(mesh, 30, true);
        EXPECT_NE(convex, nullptr);
        EXPECT_EQ(data.GetSharedCollisionMesh(mesh, 62, true), convex);
        EXPECT_NE(data.GetSharedCollisionMesh(mesh, 28, false), nullptr);
        EXPECT_EQ(data.GetSharedCollisionMesh(mesh, 28, true), nullptr) << "there is one with other options";
        EXPECT_EQ(physics.TakeLog(), " convex30 convex30 triangles28");

        data.MarkDirty();
        EXPECT_FALSE(data.CanShare(30, true));
        EXPECT_NE(data.BakeCollisionMesh(mesh, true, 30), convex);
        EXPECT_FALSE(data.IsDirty(true));
        EXPECT_TRUE(data.IsDirty(false)) << "nobody has made the triangles anew";
        data.BakeFromUsageFlags(mesh, CollisionMeshData::kNeedsConvexMesh | CollisionMeshData::kNeedsTriangleMesh);
        EXPECT_EQ(physics.TakeLog(), " -convex convex30");
    }
    EXPECT_EQ(physics.TakeLog(), " -triangles -convex");

    CollisionMeshData loaded;
    loaded.BakeFromUsageFlags(mesh, CollisionMeshData::kNeedsConvexMesh | CollisionMeshData::kNeedsTriangleMesh);
    EXPECT_EQ(physics.TakeLog(), " triangles30 convex30");
    loaded.SetStored(14, CollisionMeshData::kNeedsConvexMesh);
    physics.TakeLog();
    loaded.BakeFromUsageFlags(mesh, CollisionMeshData::kNeedsTriangleMesh);
    EXPECT_EQ(physics.TakeLog(), " triangles30 convex14");
    loaded.Cleanup();
}
