#include "Modules/AI/Builder/MeshSimplifier.h"
#include "Modules/AI/Builder/NavMeshBuildQueue.h"
#include "Modules/AI/World/NavMeshPath.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Tests/Support/NavigationSystem.h"

#include <cmath>
#include <functional>
#include <gtest/gtest.h>

// What a build brings besides its tiles: the exact ground, and links.

namespace
{
NavMeshBuildSource Box(const Vector3f& position, const Vector3f& size, const Quaternionf& rotation = {0, 0, 0, 1})
{
    NavMeshBuildSource source;
    source.transform.SetTR(position, rotation);
    source.size = size;
    source.shape = kSourceShapeBox;
    source.generateLinks = 1;
    return source;
}

struct ExactGroundTest : testing::Test, NavigationSystem
{
    void Build(const std::vector<NavMeshBuildSource>& sources)
    {
        manager.GetBuildQueue().UpdateNavMeshData(data, buildSettings, sources.data(), sources.size(),
                                                  {Vector3f::kZero, {50, 50, 50}});
        manager.RemoveAllNavMeshData();
        manager.AddNavMeshData(data);
    }
    float GetHeight(const Vector3f& point)
    {
        NavMeshHit hit;
        manager.SamplePosition(hit, point, QueryFilter(), 1);
        return hit.position.y;
    }
    bool HasWay(const Vector3f& from, const Vector3f& to)
    {
        NavMeshPath path;
        manager.CalculatePath(path, from, to, QueryFilter());
        return path.m_Status == kPathComplete;
    }

    NavMeshData& data = MakeData({GameData::FloorTile(0, 0, 1)});
    NavMeshBuildSettings buildSettings;
};

/// A grid of squares, without those that `isThere` leaves out.
struct Grid
{
    Grid(
        int size, float width, const std::function<bool(int, int)>& isThere,
        const std::function<float(float, float)>& getHeight = [](float, float) { return 0; })
    {
        for (int z = 0; z <= size; ++z)
            for (int x = 0; x <= size; ++x)
                vertices.push_back({float(x) * width, getHeight(float(x) * width, float(z) * width), float(z) * width});
        for (int z = 0; z < size; ++z)
            for (int x = 0; x < size; ++x)
            {
                const int corner = z * (size + 1) + x;
                if (isThere(x, z))
                    for (const int i : {0, size + 1, size + 2, 0, size + 2, 1})
                        triangles.push_back(corner + i);
            }
    }
    float GetArea() const
    {
        float area = 0;
        for (size_t i = 0; i < triangles.size(); i += 3)
            area += Magnitude(Cross(vertices[triangles[i + 1]] - vertices[triangles[i]],
                                    vertices[triangles[i + 2]] - vertices[triangles[i]])) /
                    2;
        return area;
    }

    dynamic_array<Vector3f> vertices;
    dynamic_array<int32_t> triangles;
};
} // namespace

TEST_F(ExactGroundTest, FlatSurfacesNeedFewTriangles)
{
    const auto all = [](int, int) { return true; };
    const struct
    {
        const char* name;
        Grid grid;
        size_t triangles; // at most
    } cases[] = {
        {"square", Grid(2, 1, all), 2},
        {"slope", Grid(20, 0.1F, all, [](float x, float) { return x / 2; }), 2},
        {"small L", Grid(9, 0.1F, [](int x, int z) { return x < 4 || z < 4; }), 4},
        {"comb", Grid(9, 0.1F, [](int x, int z) { return z < 2 || x % 2 == 0; }), 60},
        {"hole", Grid(9, 1, [](int x, int z) { return x < 3 || x > 5 || z < 3 || z > 5; }), 100},
        {"roof", Grid(20, 1, all, [](float x, float) { return 10 - std::abs(x - 10); }), 120},
    };
    for (const auto& [name, grid, triangles] : cases)
    {
        Grid simple = grid;
        SimplifyWalkableSurface(simple.vertices, simple.triangles);
        EXPECT_NEAR(simple.GetArea(), grid.GetArea(), 0.001F * grid.GetArea()) << name;
        EXPECT_LE(simple.triangles.size(), 3 * triangles) << name;
    }
    Grid below = cases[0].grid;
    for (size_t i = 0; i < below.triangles.size(); i += 3)
        std::swap(below.triangles[i], below.triangles[i + 1]);
    SimplifyWalkableSurface(below.vertices, below.triangles);
    EXPECT_TRUE(below.triangles.empty()) << "it looks down";
}

TEST_F(ExactGroundTest, AgentsStandOnWhatWasBuilt)
{
    const Quaternionf ramp = EulerToQuaternion({0, 0, 0.3F});
    std::vector<NavMeshBuildSource> sources = {Box({0, -0.5F, 0}, {40, 1, 40}), Box({0, 0, 0}, {10, 1, 10}, ramp),
                                               Box({15, 0.5F, 15}, {1, 1, 1})};
    buildSettings.manualTileSize = 1;
    buildSettings.tileSize = 60;
    Build(sources);
    EXPECT_GT(GetHeight({10, 0, 10}), 0.02F) << "in voxels";

    buildSettings.buildHeightMesh = 1;
    const auto check = [&]
    {
        for (const float x : {-1.0F, 0.3F, 1.7F})
            EXPECT_NEAR(GetHeight({x, 0.5F, 1}), x * std::tan(0.3F) + 0.5F / std::cos(0.3F), 0.07F) << x;
        EXPECT_NEAR(GetHeight({10, 0, 10}), 0, 0.001F);
        EXPECT_NEAR(GetHeight({-15, 0, -15}), 0, 0.001F);
    };
    Build(sources);
    EXPECT_TRUE(data.HasHeightMeshData());
    check();
    sources[2].transform.SetPosition({14, 0.5F, 15}); // one tile changes
    Build(sources);
    check();
    sources.pop_back();
    Build(sources);
    check();
}

TEST_F(ExactGroundTest, LinksLeadDownLedgesAndOverGaps)
{
    const Vector3f floor(0, 10, 0), ledge(-7.5F, 11.5F, 0), beyond(12, 10, 0);
    std::vector<NavMeshBuildSource> sources = {
        Box({0, 9.5F, 0}, {20, 1, 20}),    // 10 m high
        Box({-7.5F, 11, 0}, {5, 1, 10}),   // a ledge, 1.5 m above it
        Box({14.5F, 9.5F, 0}, {6, 1, 20}), // beyond a gap of 1.5 m
        Box({0, 10.5F, 8}, {1, 1, 1}),
    };
    buildSettings.manualTileSize = 1;
    buildSettings.tileSize = 60;
    Build(sources);
    EXPECT_TRUE(data.m_OffMeshLinks.empty());

    buildSettings.ledgeDropHeight = 1;
    Build(sources);
    EXPECT_FALSE(HasWay(ledge, floor));
    for (const float height : {INFINITY, 1e30F, 2.0F})
    {
        buildSettings.ledgeDropHeight = height;
        Build(sources);
        EXPECT_TRUE(HasWay(ledge, floor) && !HasWay(floor, ledge) && !HasWay(floor, beyond)) << height;
        for (const AutoOffMeshLinkData& link : data.m_OffMeshLinks)
            EXPECT_NEAR(link.m_Start.y - link.m_End.y, 1.5F, 0.2F);
    }
    buildSettings.maxJumpAcrossDistance = 4;
    Build(sources);
    EXPECT_TRUE(HasWay(ledge, floor) && HasWay(floor, beyond) && HasWay(beyond, floor));

    const size_t count = data.m_OffMeshLinks.size();
    sources[3].transform.SetPosition({0, 10.5F, 7});
    Build(sources);
    EXPECT_TRUE(HasWay(ledge, beyond));
    EXPECT_NEAR(float(data.m_OffMeshLinks.size()), float(count), 4);
    sources.push_back(Box({-4.5F, 12, 0}, {0.5F, 4, 20})); // a wall before the ledge
    Build(sources);
    EXPECT_FALSE(HasWay(ledge, floor));
    for (NavMeshBuildSource& source : sources)
        source.generateLinks = 0;
    sources.pop_back();
    Build(sources);
    EXPECT_TRUE(data.m_OffMeshLinks.empty());
}

TEST_F(ExactGroundTest, LinksFollowGroundThatIsBuiltAnew)
{
    const Vector3f floor(0, 10, 0), ledge(-7.5F, 11.5F, 0), other(7.5F, 11.5F, 0);
    std::vector<NavMeshBuildSource> sources = {Box({0, 9.5F, 0}, {20, 1, 20}), Box({-7.5F, 11, 0}, {5, 1, 10})};
    buildSettings.ledgeDropHeight = 2;
    const auto build = [&]
    {
        manager.GetBuildQueue().UpdateNavMeshData(data, buildSettings, sources.data(), sources.size(),
                                                  {Vector3f::kZero, {50, 50, 50}});
    };
    manager.AddNavMeshData(data);
    build();
    EXPECT_TRUE(HasWay(ledge, floor));
    const OffMeshConnection* const first = manager.GetNavMesh()->GetFirstOffMeshConnection();
    build();
    EXPECT_EQ(manager.GetNavMesh()->GetFirstOffMeshConnection(), first);
    sources.push_back(Box({7.5F, 11, 0}, {5, 1, 10}));
    build();
    EXPECT_TRUE(HasWay(ledge, floor) && HasWay(other, floor));
    sources.push_back(Box({-4.5F, 12, 0}, {0.5F, 4, 20})); // a wall before the ledge
    build();
    EXPECT_TRUE(!HasWay(ledge, floor) && HasWay(other, floor));
    for (NavMeshBuildSource& source : sources)
        source.generateLinks = 0;
    sources[0].size.x = 21;
    build();
    EXPECT_EQ(manager.GetNavMesh()->GetFirstOffMeshConnection(), nullptr);
}
