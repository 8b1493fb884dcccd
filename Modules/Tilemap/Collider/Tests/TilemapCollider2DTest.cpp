#include "Modules/Tilemap/Collider/TilemapCollider2D.h"
#include "Modules/Physics2D/Colliders/CircleCollider2D.h"
#include "Modules/Physics2D/Colliders/CompositeCollider2D.h"
#include "Modules/Physics2D/Physics2DManager.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Sprites/Sprite.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/Physics2DSystem.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <map>
#include <random>
#include <set>

struct TilemapCollider2DTest : testing::Test, Physics2DSystem
{
    TilemapCollider2DTest()
    {
        RunScript("Game.TilemapCalls", "MakeBricks");
        map = FindAllObjectsInOrder<Tilemap>()[0];
        for (MonoBehaviour* tile : FindAllObjects<MonoBehaviour>())
            tiles[tile->GetName()] = tile;
        collider = &Add<TilemapCollider2D>(map->GetGameObject());
    }

    void SetTile(int x, int y, const char* tile) { map->SetTileAsset({x, y, 0}, tiles[tile]); }
    /// The places of the shapes, in any order.
    using Shapes = std::multiset<std::array<float, 4>>;
    Shapes GetShapes() const
    {
        Shapes shapes;
        for (const PhysicsFixture2D* shape : collider->GetShapes())
        {
            const AABB2D box = shape->shape->ComputeAABB(shape->body->transform, 0, true);
            shapes.insert({box.lowerBound.x, box.lowerBound.y, box.upperBound.x, box.upperBound.y});
        }
        return shapes;
    }

    /// The shapes of the first set that the second one lacks. It doesn't mind rounding.
    static Shapes FindOthers(const Shapes& first, const Shapes& second)
    {
        constexpr float kTolerance = 1e-3F;
        Shapes others;
        for (const auto& shape : first)
        {
            const auto isSame = [&](const auto& other)
            {
                return std::equal(shape.begin(), shape.end(), other.begin(),
                                  [](float a, float b) { return std::abs(a - b) < kTolerance; });
            };
            if (std::none_of(second.lower_bound({shape[0] - kTolerance}), second.upper_bound({shape[0] + kTolerance}),
                             isSame))
                others.insert(shape);
        }
        return others;
    }

    Tilemap* map;
    TilemapCollider2D* collider;
    std::map<std::string, PPtr<Object>> tiles;
};

TEST_F(TilemapCollider2DTest, TilesAreDugAway)
{
    for (int x = -3; x < 3; ++x)
        SetTile(x, 0, "brick");
    collider->ProcessTilemapChanges();
    EXPECT_EQ(collider->GetShapes().size(), 6u);
    auto& ball = Add<Rigidbody2D>(MakeGameObject("Ball", {0.5F, 2, 0}));
    Add<CircleCollider2D>(ball.GetGameObject());
    Step(100);
    EXPECT_NEAR(ball.GetPosition().y, 1.5F, 0.01F);
    EXPECT_TRUE(ball.IsSleeping());

    SetTile(2, 0, "slope");
    SetTile(2, 0, "brick");
    EXPECT_FALSE(collider->HasTilemapChanges());
    for (int x = -1; x < 2; ++x)
        SetTile(x, 0, "");
    collider->ProcessTilemapChanges();
    Step(50);
    EXPECT_LT(ball.GetPosition().y, -1);
}

/// Whatever has changed, and in whatever portions, the shapes are those of a map that is built at once.
TEST_F(TilemapCollider2DTest, ChangesLeadToTheSameShapes)
{
    const char* const seed = std::getenv("FIRST_STORY");
    const char* const stories = std::getenv("STORIES");
    std::mt19937 random(seed ? std::atoi(seed) : 5);
    constexpr const char* kTiles[] = {"brick", "slope", "flag", "grass", ""};
    Add<Rigidbody2D>(map->GetGameObject()).SetBodyType(kStaticRigidbody);
    auto& composite = Add<CompositeCollider2D>(map->GetGameObject());
    composite.SetGeometryType(kCompositePolygons);
    const auto getArea = [&]
    {
        float area = 0;
        for (const PhysicsFixture2D* shape : composite.GetShapes())
            area += shape->shape->ComputeMass(1).area;
        return area;
    };
    const auto change = [&](const int3_storage& cell)
    {
        Transform& transform = map->GetTransform();
        Object* const tile = tiles[kTiles[random() % std::size(kTiles)]];
        const int3_storage counts = {int(random() % 4), int(random() % 4), 0};
        Grid& grid = *const_cast<Grid*>(map->GetGrid());
        switch (random() % 46)
        {
        case 0:
            return transform.SetPosition({float(random() % 9), 2, 0});
        case 1:
            return transform.SetLocalRotation(WithAngle2D(Quaternionf::kIdentity, float(random() % 7)));
        case 2:
            return transform.SetLocalScale(Vector3f::kOne * float(1 + random() % 2));
        case 3:
            return grid.SetCellSize({1, float(1 + random() % 2), 1});
        case 4:
            return collider->SetOffset({float(random() % 3), 0});
        case 5:
            return collider->SetExtrusionFactor(float(random() % 2) * 0.1F);
        case 6:
            return collider->SetUseDelaunayMesh(random() % 2);
        case 7:
            map->GetGameObject().SetActive(false);
            return map->GetGameObject().SetActive(true);
        case 8:
            collider->SetEnabled(false);
            return collider->SetEnabled(true);
        case 9:
            return map->SetTileColliderType(cell, TileColliderType(random() % 3));
        case 10:
            return map->SetAnimationFlags(cell, kTileAnimationCollides);
        case 11:
            return map->SetAnimationFrame(cell, 1);
        case 12:
            return map->SetTileFlags(cell, 0);
        case 13:
        {
            Matrix4x4f turned;
            turned.SetTR(Vector3f::kZero, WithAngle2D(Quaternionf::kIdentity, 1.5707964F * float(random() % 4)));
            map->SetTileFlags(cell, 0);
            return map->SetTileMatrix(cell, turned);
        }
        case 14:
            return map->SwapTileAsset(tile, tiles[kTiles[random() % std::size(kTiles)]]);
        case 15:
        case 16:
            return map->BoxFill(cell, tile, cell.x, cell.y, cell.x + counts.x, cell.y + counts.y);
        case 17:
            return map->InsertCells(cell, counts);
        case 18:
        case 19:
            return map->DeleteCells(cell, counts);
        case 20:
            return map->CompressBounds();
        case 21:
            return map->RefreshAllTiles();
        case 22:
            return collider->SetMaximumTileChangeCount(random() % 5);
        case 23:
            if (random() % 8 == 0)
                map->ClearAllTiles();
            return;
        case 24:
            return grid.SetCellGap({0.25F * float(random() % 3), 0, 0});
        case 25:
            return grid.SetCellLayout(GridCellLayout(random() % 3)); // in the fourth, z counts
        case 26:
            return map->SetOrientation(int32_t(random() % 2));
        case 27:
            return transform.SetLocalScale({random() % 2 ? -1.0F : 1.0F, 1, 1});
        default:
            return SetTile(cell.x, cell.y, kTiles[random() % std::size(kTiles)]);
        }
    };
    for (int round = 0; round < (stories ? std::atoi(stories) : 60); ++round)
    {
        collider->SetUsedByComposite(round % 20 >= 10);
        for (int i = int(random() % 30); i > 0; --i)
            change({int(random() % 40) - 20, int(random() % 40) - 20, 0});
        for (const char* tile : {"", "brick"})
            SetTile(0, 0, tile); // there is always one
        collider->ProcessTilemapChanges();
        GetPhysics2DManager()->SyncTransforms();
        const auto shapes = GetShapes();
        const float area = getArea();
        map->SetTileAnchor({0.5F, 0.5F, float(round + 1)}); // concerns the whole map
        collider->ProcessTilemapChanges();
        ASSERT_EQ(FindOthers(shapes, GetShapes()).size() + FindOthers(GetShapes(), shapes).size(), 0u) << round;
        EXPECT_EQ(shapes.empty(), collider->GetUsedByComposite());
        EXPECT_NEAR(getArea(), area, 1e-3F);
        EXPECT_EQ(area > 0, collider->GetUsedByComposite()) << round;
    }
}

/// Places such as 0.16 * 70 are rounded, so the corners of neighbours differ a little.
TEST_F(TilemapCollider2DTest, MergedTilesOfOddSizesLeaveNoGaps)
{
    Add<Rigidbody2D>(map->GetGameObject()).SetBodyType(kStaticRigidbody);
    auto& composite = Add<CompositeCollider2D>(map->GetGameObject());
    composite.SetOffsetDistance(0); // closes no gaps by itself
    collider->SetUsedByComposite(true);
    for (int x = -40; x < 40; ++x)
        for (int y = 60; y < 80; ++y)
            SetTile(x, y, "brick");
    for (const float size : {0.16F, 0.24F, 0.7F, 1.28F})
    {
        const_cast<Grid*>(map->GetGrid())->SetCellSize({size, size, 1});
        collider->ProcessTilemapChanges();
        ASSERT_EQ(composite.GetPaths().size(), 1u) << size;
        EXPECT_EQ(composite.GetPaths()[0].size(), 4u) << size;
    }
}

TEST_F(TilemapCollider2DTest, ShapesFollowTheGrid)
{
    SetTile(0, 0, "brick");
    SetTile(0, 1, "slope");
    const_cast<Grid*>(map->GetGrid())->SetCellSize({2, 3, 1});
    const_cast<Grid*>(map->GetGrid())->SetCellGap({1, 0, 0});
    collider->SetExtrusionFactor(0.25F);
    collider->ProcessTilemapChanges();
    const std::multiset<std::array<float, 4>> expected = {{-0.25F, -0.25F, 2.25F, 3.25F}, {0.25F, 3.75F, 1.75F, 5.25F}};
    const auto shapes = GetShapes();
    ASSERT_EQ(shapes.size(), expected.size());
    for (auto each = expected.begin(), shape = shapes.begin(); each != expected.end(); ++each, ++shape)
        for (int i = 0; i < 4; ++i)
            EXPECT_NEAR((*shape)[i], (*each)[i], 0.06F);
}

/// Patching the sprites' bundle replaces them.
TEST_F(TilemapCollider2DTest, ShapesFollowReplacedSprites)
{
    SetTile(0, 0, "slope");
    collider->ProcessTilemapChanges();
    const Shapes before = GetShapes();
    constexpr Vector2f kLow[] = {{0, 0}, {8, 0}, {8, 2}};
    for (Sprite* sprite : FindAllObjects<Sprite>())
        sprite->SetPhysicsShape(kLow, std::size(kLow), 0);
    collider->AwakeFromLoad(kAwakeDefault);
    EXPECT_EQ(FindOthers(before, GetShapes()).size(), 1u);
}

TEST_F(TilemapCollider2DTest, EmptyMapsMayMove)
{
    collider->ProcessTilemapChanges();
    Step(1);
    map->GetTransform().SetPosition({5, 0, 0});
    Step(1);
    SetTile(0, 0, "brick");
    collider->ProcessTilemapChanges();
    const auto shapes = GetShapes();
    ASSERT_EQ(shapes.size(), 1u);
    EXPECT_NEAR((*shapes.begin())[0], 5, 0.06F);
}

/// Unless an animation is to change what collides, it doesn't matter which of its sprites is seen at which moment.
TEST_F(TilemapCollider2DTest, AnimationsLeaveTheShapesAlone)
{
    SetTile(0, 0, "flag");
    collider->ProcessTilemapChanges();
    const auto shapes = GetShapes();
    EXPECT_EQ(shapes.size(), 1u);
    map->SetAnimationFrame({0, 0, 0}, 1);
    map->SetTileAnchor({0.5F, 0.5F, 1}); // concerns the whole map
    collider->ProcessTilemapChanges();
    EXPECT_EQ(GetShapes(), shapes);
}

TEST_F(TilemapCollider2DTest, AnimationsThatCollideEndWithTheirFrame)
{
    SetTile(0, 0, "flag");
    collider->ProcessTilemapChanges();
    const auto own = GetShapes();
    map->SetAnimationFlags({0, 0, 0}, kTileAnimationCollides);
    map->SetAnimationFrame({0, 0, 0}, 1);
    collider->ProcessTilemapChanges();
    EXPECT_NE(GetShapes(), own);
    map->SetTileFlags({0, 0, 0}, 0);
    collider->ProcessTilemapChanges();
    EXPECT_EQ(GetShapes(), own);
}
