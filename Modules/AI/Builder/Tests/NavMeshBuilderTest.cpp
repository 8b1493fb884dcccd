#include "GameData/Mesh.h"
#include "Modules/AI/Builder/NavMeshBuildQueue.h"
#include "Modules/AI/World/NavMeshPath.h"
#include "Modules/Physics/Colliders/BoxCollider.h"
#include "Modules/Physics/Colliders/MeshCollider.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Math/Angles.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/NavigationSystem.h"
#include "Tests/Support/SceneObjects.h"

#include <cmath>
#include <gtest/gtest.h>
#include <random>
#include <set>
#include <thread>

namespace
{
using Sources = std::vector<NavMeshBuildSource>;

NavMeshBuildSource Make(SourceShape shape, const Vector3f& position, const Vector3f& size, int32_t area = 0,
                        const Quaternionf& rotation = Quaternionf::kIdentity)
{
    NavMeshBuildSource source;
    source.transform.SetTR(position, rotation);
    source.size = size;
    source.shape = shape;
    source.area = area;
    return source;
}
NavMeshBuildSource Box(const Vector3f& position, const Vector3f& size, int32_t area = 0)
{
    return Make(kSourceShapeBox, position, size, area);
}

struct NavMeshBuilderTest : testing::Test, NavigationSystem
{
    void Build(NavMeshData& target, const Sources& sources)
    {
        manager.GetBuildQueue().UpdateNavMeshData(target, buildSettings, sources.data(), sources.size(), bounds);
    }
    NavMeshBuildOperation* BuildLater(const Sources& sources)
    {
        return manager.GetBuildQueue().UpdateNavMeshDataAsync(data, buildSettings, sources.data(), sources.size(),
                                                              bounds);
    }
    std::set<std::pair<uint64_t, const uint8_t*>> GetTiles()
    {
        std::set<std::pair<uint64_t, const uint8_t*>> tiles;
        for (const NavMeshTileData& tile : data.m_NavMeshTiles)
            tiles.insert({tile.m_Hash.words[0], tile.m_MeshData.data()});
        return tiles;
    }
    /// The area of the ground below or above; -1 for none.
    int32_t GetArea(const Vector3f& position, float reach = 0.3F)
    {
        NavMeshHit hit;
        return manager.SamplePosition(hit, position, QueryFilter(), reach) ? __builtin_ctz(hit.mask) : -1;
    }

    NavMeshData& data = MakeData({GameData::FloorTile(0, 0, 1)});
    NavMeshBuildSettings buildSettings;
    AABB bounds{Vector3f::kZero, {100, 2000, 100}};
};
} // namespace

TEST_F(NavMeshBuilderTest, LinksHoldOnToGroundThatIsBuiltAnew)
{
    buildSettings.agentRadius = 0.1F; // narrower than the project's, by which links look for ground
    buildSettings.manualTileSize = 1;
    buildSettings.tileSize = 32;
    manager.AddNavMeshData(data); // which is still another one
    const Vector3f start(10.2F, 0, 0), end(35, 0, 0);
    manager.AddLink({.startPosition = start, .endPosition = end, .costModifier = -1}, Vector3f::kZero,
                    Quaternionf::kIdentity);
    for (const float height : {0.0F, 0.1F, 0.2F})
    {
        Build(data, {Box({0, height - 0.5F, 0}, {20, 1, 20}), Box({40, height - 0.5F, 0}, {20, 1, 20})});
        NavMeshPath path;
        manager.CalculatePath(path, {5, height, 0}, {45, height, 0}, QueryFilter());
        EXPECT_EQ(path.m_Status, kPathComplete) << height;
    }
}

TEST_F(NavMeshBuilderTest, ShapesMakeTheirGround)
{
    const Quaternionf steep = EulerToQuaternion({0, 0, 1}), ramp = EulerToQuaternion({0, 0, 0.5F});
    NavMeshBuildSource mirrored = Make(kSourceShapeMesh, {60, -0.5F, 0}, {});
    mirrored.transform.Scale({-6, 1, 6});
    mirrored.object = MakeMesh(GameData::CubeMesh()).GetInstanceID();
    NavMeshBuildSource scaled = Make(kSourceShapeModifierBox, {-5, 0, 5}, {1, 1, 16}, 6);
    scaled.transform.Scale({4, 1, 0.25F});
    const Sources sources = {
        Box({0, -0.5F, 0}, {20, 1, 20}),
        scaled,
        Box({-5, 0.5F, -5}, {3, 1, 3}, 1), // nobody walks on it, or through it
        Make(kSourceShapeModifierBox, {5, 0, 5}, {4, 1, 4}, 5),
        Make(kSourceShapeModifierBox, {6, 0, 6}, {4, 1, 4}, 3),
        Make(kSourceShapeModifierBox, {5, 0, -5}, {3, 1, 3}, 1),
        Make(kSourceShapeSphere, {30, 0, 0}, {12, 12, 12}, 4),
        Make(kSourceShapeCapsule, {30, 0, 30}, {12, 20, 12}),
        Make(kSourceShapeBox, {-30, 0, 0}, {10, 1, 10}, 0, ramp),
        Make(kSourceShapeBox, {-30, 0, 30}, {10, 1, 10}, 0, steep),
        mirrored,
        Box({0, 900, 30}, {10, 1, 10}),
        Box({0, -700, 60}, {10, 1, 10}),
    };
    Build(data, sources);
    manager.AddNavMeshData(data);
    const struct
    {
        Vector3f position;
        int32_t area;
    } cases[] = {{{0, 0, 0}, 0},       {{-5, 0, -5}, -1},     {{-5, 1, -5}, -1},     {{5, 0, 5}, 5},
                 {{7.5F, 0, 7.5F}, 3}, {{4, 0, 4}, 5},        {{5, 0, -5}, -1},      {{9, 0, 0}, 0},
                 {{9.8F, 0, 0}, -1},   {{30, 6, 0}, 4},       {{30, -6, 0}, -1},     {{35, 3, 0}, -1},
                 {{30, 10, 30}, 0},    {{-30, 0.6F, 0}, 0},   {{-30, 0.7F, 30}, -1}, {{60, 0, 0}, 0},
                 {{0, 900.5F, 30}, 0}, {{0, -699.5F, 60}, 0}, {{-6.5F, 0, 6.5F}, 6}, {{-7.5F, 0, 5}, 0}};
    for (const auto& [position, area] : cases)
        EXPECT_EQ(GetArea(position), area) << position.x << ' ' << position.y << ' ' << position.z;

    CapturedLog log;
    NavMeshBuildSource unknown = Box({}, {1, 1, 1}), missing = Make(kSourceShapeMesh, {}, {});
    unknown.shape = SourceShape(9);
    Build(data, {unknown, missing});
    EXPECT_EQ(
        log.TakeText(),
        "RuntimeNavMeshBuilder. Unknown source type: 9\n\nRuntimeNavMeshBuilder. Source Mesh missing at index: 1\n");
    EXPECT_TRUE(data.m_NavMeshTiles.empty());
    EXPECT_EQ(GetArea({0, 0, 0}), -1);
}

TEST_F(NavMeshBuilderTest, RampsAreWalkedOnUpToTheLimit)
{
    for (const float limit : {30.0F, 45.0F})
        for (const float beyond : {0.0F, 0.1F})
        {
            const float turns[] = {0, 37, 90, 143, 180, 270};
            const auto getPlace = [](size_t i) { return Vector3f(float(i) * 20 - 50, 0, 0); };
            Sources sources;
            for (size_t i = 0; i < std::size(turns); ++i)
            {
                const Vector3f degrees(0, turns[i], limit + beyond);
                const Quaternionf rotation = EulerToQuaternion(degrees * kDegreesToRadians);
                const Vector3f normal = RotateVectorByQuat(rotation, Vector3f::kYAxis);
                sources.push_back(Make(kSourceShapeBox, getPlace(i) - normal * 0.5F, {12, 1, 12}, 0, rotation));
            }
            buildSettings.agentSlope = limit;
            Build(data, sources);
            manager.RemoveAllNavMeshData();
            manager.AddNavMeshData(data);
            for (size_t i = 0; i < std::size(turns); ++i)
                EXPECT_EQ(GetArea(getPlace(i)), beyond == 0 ? 0 : -1) << limit + beyond << ", " << turns[i];
        }
}

/// One large tile and many small ones must have the same ground and the same ways.
TEST_F(NavMeshBuilderTest, TilesMeetWithoutSeams)
{
    std::minstd_rand random;
    const auto place = [&] { return float(random() % 3600) / 100 - 18; };
    Sources sources = {Box({0, -0.5F, 0}, {40, 1, 40})};
    for (int i = 0; i < 12; ++i)
        sources.push_back(Make(kSourceShapeBox, {place(), 1, place()}, {float(random() % 5 + 1), 2, 0.7F}, 0,
                               EulerToQuaternion({0, place(), 0})));
    NavMeshData& small = MakeData({GameData::FloorTile(0, 0, 1)});
    buildSettings.manualTileSize = 1;
    buildSettings.tileSize = 512;
    Build(data, sources);
    buildSettings.tileSize = 64;
    Build(small, sources);
    EXPECT_LE(data.m_NavMeshTiles.size(), 4u);
    EXPECT_GE(small.m_NavMeshTiles.size(), 16u);
    manager.AddNavMeshData(data);
    manager.AddNavMeshData(small, {0, 100, 0}, Quaternionf::kIdentity);

    int ways = 0, differences = 0;
    for (int i = 0; i < 400; ++i)
    {
        const Vector3f from(place(), 0, place()), to(place(), 0, place());
        const bool isGround = GetArea(from, 0.15F) == 0;
        differences += isGround != (GetArea(from + Vector3f(0, 100, 0), 0.15F) == 0);
        if (!isGround || GetArea(to, 0.15F) != 0)
            continue;
        float lengths[2];
        for (const int storey : {0, 1})
        {
            NavMeshPath path;
            Vector3f corners[64];
            const Vector3f up(0, 100 * float(storey), 0);
            manager.CalculatePath(path, from + up, to + up, QueryFilter());
            const int32_t count = manager.CalculateCorners(path, corners, 64);
            lengths[storey] = path.m_Status == kPathComplete ? 0 : 1000;
            for (int32_t corner = 1; corner < count; ++corner)
                lengths[storey] += Magnitude(corners[corner] - corners[corner - 1]);
        }
        ++ways;
        EXPECT_NEAR(lengths[0], lengths[1], 1 + 0.2F * lengths[0]) << from.x << ' ' << from.z << " to " << to.x;
    }
    EXPECT_GT(ways, 100);
    EXPECT_LE(differences, 8) << "simplified edges differ a little";
}

/// The ground goes on even where a strip of it at the border is too narrow for a polygon.
TEST_F(NavMeshBuilderTest, OpenGroundGoesOnInTheNextTile)
{
    std::minstd_rand random;
    const auto place = [&] { return float(random() % 2600) / 100 - 13; };
    buildSettings.manualTileSize = 1;
    buildSettings.tileSize = 60;
    const float width = 60 * buildSettings.cellSize;
    for (int round = 0; round < 40; ++round)
    {
        Sources sources = {Box({0, -0.5F, 0}, {28, 1, 28})};
        for (int i = 0; i < 10; ++i)
            sources.push_back(Make(kSourceShapeBox, {place(), 1, place()}, {float(random() % 5 + 1), 4, 2}, 1,
                                   EulerToQuaternion({0, place(), 0})));
        Build(data, sources);
        const int32_t surface = manager.AddNavMeshData(data);
        int closed = 0;
        for (int i = 0; i < 200; ++i)
        {
            const float border = float(i % 3 - 1) * width, along = place();
            const Vector3f point = i % 2 ? Vector3f(border, 0.08F, along) : Vector3f(along, 0.08F, border);
            const Vector3f step = i % 2 ? Vector3f(0.3F, 0, 0) : Vector3f(0, 0, 0.3F);
            NavMeshHit hit;
            closed += GetArea(point - step, 0.02F) == 0 && GetArea(point + step, 0.02F) == 0 &&
                      manager.Raycast(hit, point - step, point + step, QueryFilter());
        }
        EXPECT_LE(closed, 4) << round; // some points lie beside an edge
        manager.RemoveNavMeshData(surface);
    }
}

TEST_F(NavMeshBuilderTest, OnlyWhatHasChangedIsBuiltAnew)
{
    buildSettings.manualTileSize = 1;
    buildSettings.tileSize = 60; // 10 m
    Sources sources = {Box({0, -0.5F, 0}, {39, 1, 39}), Box({-15, 1, -15}, {1, 2, 1})};
    Build(data, sources);
    const auto first = GetTiles();
    EXPECT_EQ(first.size(), 16u);
    const int32_t surface = manager.AddNavMeshData(data);

    buildSettings.maxJobWorkers = 3;
    sources[0].generateLinks = 1;
    Build(data, sources);
    EXPECT_EQ(GetTiles(), first);

    const auto getKept = [&](const auto& before)
    {
        std::vector<std::pair<uint64_t, const uint8_t*>> kept;
        const auto now = GetTiles();
        std::set_intersection(before.begin(), before.end(), now.begin(), now.end(), std::back_inserter(kept));
        return kept.size();
    };
    sources[1].transform.SetPosition({-15, 1, -14});
    Build(data, sources);
    EXPECT_EQ(getKept(first), 15u);
    EXPECT_TRUE(GetArea({-15, 0, -14}) == -1 && GetArea({-15, 0, -15.9F}) == 0);
    EXPECT_TRUE(manager.IsValidInstance(surface));

    // With the tiles outside kept, only those that lie wholly inside change.
    const auto moved = GetTiles();
    buildSettings.preserveTilesOutsideBounds = 1;
    bounds = AABB({5, 0, 5}, {6, 10, 6});
    sources.push_back(Box({5, 1, 5}, {1, 2, 1}));
    sources.push_back(Box({15, 1, 5}, {1, 2, 1}));
    Build(data, sources);
    EXPECT_EQ(getKept(moved), 15u);
    EXPECT_TRUE(GetArea({5, 0, 5}) == -1 && GetArea({15, 0, 5}) == 0);
    EXPECT_GT(data.m_SourceBounds.GetExtent().x, 90);
}

TEST_F(NavMeshBuilderTest, BuildsWhileTheGameGoesOn)
{
    const auto finish = [&](const NavMeshBuildOperation& operation)
    {
        while (!operation.IsDone())
        {
            RunFrames();
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        EXPECT_EQ(operation.GetProgress(), 1);
    };
    manager.AddNavMeshData(data);
    // Games may ask for the next one before one is finished, time after time.
    NavMeshBuildOperation* first = BuildLater({Box({0, -0.5F, 0}, {20, 1, 20})});
    NavMeshBuildOperation* skipped = BuildLater({Box({60, -0.5F, 0}, {20, 1, 20})});
    NavMeshBuildOperation* last = BuildLater({Box({30, -0.5F, 0}, {20, 1, 20})});
    finish(*first);
    EXPECT_EQ(GetArea({0, 0, 0}), 0);
    finish(*skipped);
    EXPECT_EQ(GetArea({60, 0, 0}), -1);
    finish(*last);
    EXPECT_TRUE(GetArea({0, 0, 0}) == -1 && GetArea({30, 0, 0}) == 0);

    NavMeshBuildOperation* cancelled = BuildLater({Box({0, -0.5F, 0}, {20, 1, 20})});
    NavMeshBuildOperation* waiting = BuildLater({Box({0, -0.5F, 0}, {20, 1, 20})});
    manager.GetBuildQueue().Cancel(data);
    finish(*cancelled);
    finish(*waiting);
    EXPECT_EQ(GetArea({30, 0, 0}), 0);
    for (NavMeshBuildOperation* operation : {first, skipped, last, cancelled, waiting})
        operation->Release();

    NavMeshBuildOperation* orphan = BuildLater({Box({0, -0.5F, 0}, {20, 1, 20})});
    DeleteObjectInternal(&data);
    finish(*orphan);
    orphan->Release();
}

TEST_F(NavMeshBuilderTest, MeshesAreGroundWhereTheirCollidersAre)
{
    Mesh& cube = MakeMesh(GameData::CubeMesh());
    for (const Vector3f& scale : {Vector3f(1, 1, 1), Vector3f(-1, 1, 1), Vector3f(5, 1, 0.5F)})
    {
        Transform& house = *MakeGameObject("House", {}).GetTransform();
        GameObject& wall = MakeGameObject("Wall", {});
        wall.GetTransform()->SetParent(&house);
        wall.GetTransform()->SetLocalRotation(EulerToQuaternion({0, 0.7F, 0}));
        house.SetLocalScale(scale);
        auto& collider = Add<MeshCollider>(wall);
        collider.SetSharedMesh(&cube);
        dynamic_array<NavMeshBuildSource> sources;
        CollectNavMeshSources(sources, {.root = &house, .geometry = kCollectColliders}, nullptr, 0);
        ASSERT_EQ(sources.size(), 1u);
        const AABB ground = TransformAABB(cube.GetLocalBounds(), sources[0].transform);
        EXPECT_LT(Magnitude(ground.GetExtent() - collider.GetBounds().GetExtent()), 0.001F) << scale.x;
    }
}

TEST_F(NavMeshBuilderTest, MarkupsTellWhatCounts)
{
    // Yard > Shed > Roof, and a tree beside the shed.
    const auto add = [&](const char* name, GameObject* parent)
    {
        GameObject& gameObject = MakeGameObject(name, {});
        Add<BoxCollider>(gameObject);
        if (parent)
            gameObject.GetTransform()->SetParent(parent->GetTransform());
        return &gameObject;
    };
    GameObject *yard = add("Yard", nullptr), *shed = add("Shed", yard), *roof = add("Roof", shed),
               *tree = add("Tree", yard);
    tree->SetLayer(5);
    const auto id = [](const GameObject* gameObject) { return gameObject->GetTransform()->GetInstanceID(); };
    const auto area = [&](const GameObject* root, int32_t area, bool excludesChildren = false)
    {
        return NavMeshBuildMarkup{
            .overrideArea = 1, .area = area, .keepIgnore = 1, .root = id(root), .excludesChildren = excludesChildren};
    };
    const auto ignore = [&](const GameObject* root, bool ignore, bool excludesChildren = false)
    { return NavMeshBuildMarkup{.ignore = ignore, .root = id(root), .excludesChildren = excludesChildren}; };

    const struct
    {
        std::vector<NavMeshBuildMarkup> markups;
        std::string areas; // by name
        bool defaultIgnore = false;
    } cases[] = {
        {{}, "Roof0 Shed0 Tree0 Yard0 "},
        {{area(yard, 3)}, "Roof3 Shed3 Tree3 Yard3 "},
        {{area(yard, 3), area(shed, 4, true)}, "Roof3 Shed4 Tree3 Yard3 "},
        {{area(yard, 3), area(shed, 4), area(shed, 5)}, "Roof5 Shed5 Tree3 Yard3 "},
        {{ignore(shed, true)}, "Tree0 Yard0 "},
        {{ignore(shed, true), ignore(roof, false)}, "Roof0 Tree0 Yard0 "},
        {{ignore(shed, false, true)}, "Shed0 ", true},
        {{NavMeshBuildMarkup{.root = id(shed)}}, "Roof0 Shed0 ", true},
    };
    const auto collect = [&](NavMeshSourceSearch search, const std::vector<NavMeshBuildMarkup>& markups)
    {
        search.geometry = kCollectColliders;
        dynamic_array<NavMeshBuildSource> sources;
        CollectNavMeshSources(sources, search, markups.data(), markups.size());
        std::set<std::string> found;
        for (const NavMeshBuildSource& source : sources)
            found.insert(std::string(Object::IDToPointer(source.component)->GetName()) + std::to_string(source.area));
        std::string all;
        for (const std::string& name : found)
            all += name + ' ';
        return all;
    };
    for (const auto& [markups, areas, defaultIgnore] : cases)
        EXPECT_EQ(collect({.defaultIgnore = defaultIgnore}, markups), areas);

    Add<BoxCollider>(MakeGameObject("Gate", {9, 0, 0})).SetIsTrigger(true);
    EXPECT_EQ(collect({.layerMask = ~32u}, {}), "Roof0 Shed0 Yard0 ") << "a trigger is no ground";
    EXPECT_EQ(collect({.root = shed->GetTransform()}, {}), "Roof0 Shed0 ");
    EXPECT_EQ(collect({.useBounds = true, .worldBounds = AABB({9, 0, 0}, Vector3f::kOne)}, {}), "");
}

TEST_F(NavMeshBuilderTest, GroundMayReachFarAway)
{
    bounds = {Vector3f::kZero, {10, 10, 10}};
    manager.AddNavMeshData(data);
    for (const float length : {1e6F, 1e9F, 3e38F, INFINITY, NAN}) // the others are too coarse to stand on
        for (int turn = 1; turn < 8; ++turn)
        {
            const Quaternionf rotation = EulerToQuaternion({0.1F, float(turn), 0});
            Sources sources = {Make(kSourceShapeBox, {1, 0, 2}, {length, 2, 5}, 0, rotation)};
            if (length > 1e6F || std::isnan(length))
                for (const SourceShape shape : {kSourceShapeSphere, kSourceShapeCapsule})
                {
                    sources.push_back(Make(shape, {1, 0, 2}, {length, 2, 5}, 0, rotation));
                    sources.push_back(Make(shape, {1, 0, length}, {9, 5, 9}, 0, rotation));
                    sources.push_back(Make(shape, {1, 0, 2}, {9, 5, 9}, 0, rotation));
                    sources.back().transform.Scale({1, 1, length});
                }
            Build(data, sources);
            EXPECT_TRUE(length != 1e6F || GetArea({1, 1, 2}) == 0) << turn;
        }
}
