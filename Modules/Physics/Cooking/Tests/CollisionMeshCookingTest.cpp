/*
 * Tests how mesh colliders get their PhysX meshes: which of them are shared, what happens when
 * many are baked or dropped at once, and what becomes of odd sizes and broken data. Load takes a
 * mesh from stored data through both halves of loading, while MakeTriangles fills one directly.
 * Collide puts a mesh on a new game object, and its shape then shows what was cooked. Two tests
 * also cast rays at the geometry, since a mesh can exist and still have holes.
 */
#include "Modules/Physics/Cooking/CollisionMeshCooking.h"

#include "GameData/Mesh.h"
#include "Modules/Physics/Colliders/MeshCollider.h"
#include "Modules/Physics/PhysX.h"
#include "Modules/Physics/PhysicsSDK.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/PhysicsSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>
#include <limits>
#include <thread>

struct CollisionMeshCookingTest : testing::Test, PhysicsSystem
{
    static Mesh& Load(GameData::StoredObject stored)
    {
        Mesh& mesh = *MakeObject<Mesh>();
        ReadStored(mesh, stored);
        // The threaded half goes first. ManyLargeMeshesComeAndGo runs the halves apart, to destroy
        // meshes between them.
        mesh.AwakeFromLoadThreaded();
        mesh.AwakeFromLoad(kAwakeFromFile);
        return mesh;
    }
    static Mesh& MakeTriangles(const std::vector<Vector3f>& vertices, const std::vector<uint16_t>& indices)
    {
        Mesh& mesh = *Mesh::Create();
        mesh.SetVertices(vertices.data(), vertices.size());
        // The indices are taken unchecked, so that a test can pass some that point past the last
        // vertex, such as 9 with four vertices.
        mesh.SetIndicesWithOptions(indices.data(), indices.size(), 0, kPrimitiveTriangles,
                                   kSetIndices16Bit | kSetIndicesUnchecked);
        return mesh;
    }
    static MeshCollider& Collide(Mesh& mesh, bool isConvex, const Vector3f& scale = Vector3f::kOne)
    {
        GameObject& gameObject = MakeGameObject("Stone", Vector3f::kZero);
        gameObject.GetTransform()->SetLocalScale(scale);
        auto& collider = Add<MeshCollider>(gameObject);
        // Scale and convexity are set before the mesh, so both are known when it arrives.
        collider.SetConvex(isConvex);
        collider.SetSharedMesh(&mesh);
        return collider;
    }
    // The address tells whether two colliders share a mesh. A shape has one kind of geometry, and
    // asking for another kind returns false, so both are tried. The collider must have a shape.
    static const void* GetPxMesh(const MeshCollider& collider)
    {
        PxConvexMeshGeometry convex;
        PxTriangleMeshGeometry triangles;
        if (collider.GetShape()->getConvexMeshGeometry(convex))
            return convex.convexMesh;
        return collider.GetShape()->getTriangleMeshGeometry(triangles) ? triangles.triangleMesh : nullptr;
    }
};

TEST_F(CollisionMeshCookingTest, CollidersShareWhatTheyCan)
{
    Mesh& cube = Load(GameData::Mesh(GameData::CubeMesh()));
    for (const bool isConvex : {false, true})
    {
        SCOPED_TRACE(isConvex);
        const void* shared = GetPxMesh(Collide(cube, isConvex));
        EXPECT_EQ(GetPxMesh(Collide(cube, isConvex, {1, 2, 3})), shared);
        // Mirrored triangles still share the mesh, a mirrored hull does not: the comparison must
        // be true for triangles and false for hulls.
        EXPECT_EQ(GetPxMesh(Collide(cube, isConvex, {1, -2, 3})) == shared, !isConvex);
        MeshCollider& other = Collide(cube, isConvex);
        other.SetCookingOptions(kCookForFasterSimulation);
        EXPECT_NE(GetPxMesh(other), shared);
    }
    PxConvexMeshGeometry hull;
    Collide(cube, true).GetShape()->getConvexMeshGeometry(hull);
    // Three sides meet at each corner of a cube, each with its own vertex there: 24 / 3 = 8.
    EXPECT_EQ(hull.convexMesh->getNbVertices(), 8u); // of 24
}

// Game objects that share a mesh, and jobs that bake it for each of them.
TEST_F(CollisionMeshCookingTest, JobsMayBakeAMeshTogether)
{
    Mesh& cube = Load(GameData::Mesh(GameData::CubeMesh()));
    // Meshes that exist already are counted too, so only the difference matters: 4 threads with
    // 200 bakes each may add a single mesh.
    const PxU32 others = GetPhysicsSDK()->getNbTriangleMeshes();
    std::thread threads[4];
    for (std::thread& thread : threads)
        thread = std::thread(
            [&]
            {
                for (int i = 0; i < 200; ++i)
                    cube.GetCollisionMeshData().BakeCollisionMesh(cube, false, 30);
            });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(GetPhysicsSDK()->getNbTriangleMeshes(), others + 1);
    EXPECT_TRUE(Collide(cube, false).GetShape());
}

/// Others make their collision meshes meanwhile.
TEST_F(CollisionMeshCookingTest, ManyLargeMeshesComeAndGo)
{
    const JobThreads threads;
    GameData::MeshDescription ground{.name = "ground", .subMeshes = {{}}, .isReadable = false};
    constexpr uint16_t kStones = 500;
    for (uint16_t i = 0; i < 3 * kStones; ++i)
    {
        // The last coordinate zigzags to give the triangles an area: 0, 1, 2 lie at (0, 0, 0), (1,
        // 1, 1), (2, 2, 0). Without it the three corners would be on one line.
        ground.vertices.push_back({{float(i), float(i % 3), float(i % 2)}});
        ground.subMeshes[0].push_back(i);
    }
    GameData::StoredObject stored = GameData::Mesh(ground);
    stored["m_MeshUsageFlags"] = int(CollisionMeshData::kNeedsTriangleMesh);
    std::vector<Mesh*> meshes;
    for (int i = 0; i < 20; ++i)
    {
        ReadStored(*meshes.emplace_back(MakeObject<Mesh>()), stored);
        meshes.back()->AwakeFromLoadThreaded();
    }
    for (size_t i = 0; i < meshes.size(); ++i)
    {
        // Meshes 0, 2, 4 and so on go away between the two halves of loading; the others finish
        // it.
        if (i % 2 == 0)
        {
            DestroyObjectHighLevel(meshes[i]);
            continue;
        }
        meshes[i]->AwakeFromLoad(kAwakeFromFile);
        // Asked before there is a collider, so the triangles must come from loading itself.
        EXPECT_FALSE(meshes[i]->GetCollisionMeshData().IsAnyMissing(CollisionMeshData::kNeedsTriangleMesh));
        PxTriangleMeshGeometry triangles;
        Collide(*meshes[i], false).GetShape()->getTriangleMeshGeometry(triangles);
        EXPECT_EQ(triangles.triangleMesh->getNbTriangles(), kStones);
    }
}

TEST_F(CollisionMeshCookingTest, CoinsKeepTheirShape)
{
    constexpr int kSides = 15;
    const Vector3f center(2, 1, 3); // many tools leave all pivots at the origin
    for (const float radius : {1.0F, 0.01F, 0.001F})
    {
        std::vector<Vector3f> vertices;
        std::vector<uint16_t> indices;
        for (int i = 0; i < 2 * kSides; ++i)
        {
            // Vertices come in pairs: i / 2 picks one of 15 directions and i % 2 the face, so 0
            // and 1 share an angle at heights of -0.1 and 0.1.
            const float angle = 2 * kPi * float(i / 2) / kSides;
            const Vector3f corner(std::cos(angle), i % 2 ? 0.1F : -0.1F, std::sin(angle));
            vertices.push_back(center + corner * radius);
            indices.push_back(uint16_t(i));
        }
        PxConvexMeshGeometry hull;
        Collide(MakeTriangles(vertices, indices), true).GetShape()->getConvexMeshGeometry(hull);
        // All 30 corners must survive. With a radius of 0.001, neighbours on the rim are only
        // about 0.0004 apart, while the pivot is about 3.7 away.
        EXPECT_EQ(hull.convexMesh->getNbVertices(), 2U * kSides) << radius;
    }
}

/// PhysX scales no mesh by more than a million.
TEST_F(CollisionMeshCookingTest, PlanetsCanBeClicked)
{
    Mesh& cube = Load(GameData::Mesh(GameData::CubeMesh()));
    constexpr float kSize = 1e7F;
    for (const bool isConvex : {false, true})
    {
        const MeshCollider& planet = Collide(cube, isConvex, Vector3f::kOne * kSize);
        ASSERT_TRUE(planet.GetShape()) << isConvex;
        // The geometry carries its scale, so it can be asked directly, without a scene or a step.
        PxGeometryHolder geometry(planet.GetShape()->getGeometry());
        PxRaycastHit hit;
        EXPECT_EQ(PxGeometryQuery::raycast(PxVec3(0, 0, 2 * kSize), PxVec3(0, 0, -1), geometry.any(),
                                           PxTransform(PxIdentity), 4 * kSize, PxHitFlag::eDEFAULT, 1, &hit),
                  1U);
        // From 2e7 down to the face at 0.5e7 it is 1.5e7. Floats of that size are 1 apart, so 10
        // allows for several roundings.
        EXPECT_NEAR(hit.distance, 1.5F * kSize, 10) << isConvex;
    }
}

TEST_F(CollisionMeshCookingTest, GlobesOfTheirOwnSizeHaveNoHoles)
{
    constexpr int kRings = 24;
    constexpr float kRadius = 6.4e6F;
    std::vector<Vector3f> vertices;
    std::vector<uint16_t> indices;
    for (int i = 0; i < (kRings + 1) * (kRings + 1); ++i)
    {
        // i / 25 counts the rings from pole to pole, i % 25 the steps around. The last step ends
        // where the first began, but has vertices of its own.
        const float a = kPi * float(i / (kRings + 1)) / kRings, b = 2 * kPi * float(i % (kRings + 1)) / kRings;
        vertices.push_back(Vector3f(std::sin(a) * std::cos(b), std::cos(a), std::sin(a) * std::sin(b)) * kRadius);
        // The last ring and the last step have no neighbours to form a square with. Any other
        // vertex starts two triangles: 0 gives 0, 1, 25 and 1, 26, 25.
        if (i / (kRings + 1) < kRings && i % (kRings + 1) < kRings)
            for (const int corner : {0, 1, kRings + 1, 1, kRings + 2, kRings + 1})
                indices.push_back(uint16_t(i + corner));
    }
    const MeshCollider& globe = Collide(MakeTriangles(vertices, indices), false);
    PxGeometryHolder geometry(globe.GetShape()->getGeometry());
    for (int i = 0; i < 100; ++i)
    {
        const PxVec3 start(float(i) * 1e6F, 2e7F, -3e7F);
        PxRaycastHit hit;
        PxGeometryQuery::raycast(start, -start.getNormalized(), geometry.any(), PxTransform(PxIdentity), 1e9F,
                                 PxHitFlag::eDEFAULT, 1, &hit);
        // Flat triangles lie below the true sphere, here by up to about a hundredth of the radius,
        // so a fiftieth is enough room. A ray through a hole would find nothing so near.
        EXPECT_NEAR(hit.distance, start.magnitude() - kRadius, kRadius / 50) << i;
    }
}

/// The mesh has forgotten its vertices by then, and what was stored is no longer looked at.
TEST_F(CollisionMeshCookingTest, StoredMeshesAreReadyForTheirColliders)
{
    GameData::MeshDescription description = GameData::CubeMesh();
    description.isReadable = false;
    GameData::StoredObject stored = GameData::Mesh(description);
    // Stands in the field for a baked mesh. The collider must get its shape all the same.
    stored["m_BakedTriangleCollisionMesh"] = "damaged";
    Mesh& cube = Load(std::move(stored));
    EXPECT_TRUE(Collide(cube, false, {2, 1, 1}).GetShape());
}

TEST_F(CollisionMeshCookingTest, BrokenMeshesDoNoHarm)
{
    constexpr float kNaN = std::numeric_limits<float>::quiet_NaN(), kInfinity = std::numeric_limits<float>::infinity();
    const std::vector<uint16_t> tetrahedron = {0, 1, 2, 0, 2, 3, 0, 3, 1, 1, 3, 2};
    const struct
    {
        std::vector<Vector3f> vertices;
        std::vector<uint16_t> indices;
        // In order: one triangle of three with indices out of range, no valid index, only two
        // different points, four points on a line, a corner that is not a number, an infinite
        // corner. Hulls do without indices, so the second case still makes one. In each of the
        // last two, one triangle has finite corners only: 0, 1, 2 and then 0, 3, 1.
        bool makesTriangles, makesHull;
    } cases[] = {{{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {0, 1, 2, 0, 7, 60000, 1, 2, 3}, true, true},
                 {{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {9, 9, 9}, false, true},
                 {{{0, 0, 0}, {1, 0, 0}, {0, 0, 0}, {0, 0, 0}}, tetrahedron, false, false},
                 {{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}}, tetrahedron, false, true},
                 {{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, kNaN}}, tetrahedron, true, true},
                 {{{0, 0, 0}, {1, 0, 0}, {0, kInfinity, 0}, {0, 0, 1}}, tetrahedron, true, true}};
    int number = 0;
    for (const auto& [vertices, indices, makesTriangles, makesHull] : cases)
    {
        Mesh& mesh = MakeTriangles(vertices, indices);
        mesh.SetName(std::to_string(number++).c_str());
        for (const bool isConvex : {false, true})
        {
            CapturedLog log;
            const bool hasShape = Collide(mesh, isConvex).GetShape();
            EXPECT_EQ(hasShape, isConvex ? makesHull : makesTriangles) << "case " << mesh.GetName() << isConvex;
            // A collider may end up without a shape, but not silently.
            EXPECT_TRUE(hasShape || !log.GetText().empty());
        }
        // The simulation must also bear whatever was made of the broken mesh.
        Step();
    }
}

TEST_F(CollisionMeshCookingTest, ImmenseMeshesAreCooked)
{
    std::vector<Vector3f> vertices;
    std::vector<uint16_t> indices;
    for (int i = 0; i < 36; ++i)
    {
        // The square of anything above about 1.8e19 no longer fits a float, and the last corner is
        // at 35e19. Cooking must still return a mesh.
        vertices.push_back(Vector3f(float(i % 3 == 1), float(i % 3 == 2), float(i)) * 1e19F);
        indices.push_back(uint16_t(i));
    }
    EXPECT_TRUE(
        CookCollisionMesh(MakeTriangles(vertices, indices), false, kCookForFasterSimulation, Matrix4x4f::identity, 0));
}
