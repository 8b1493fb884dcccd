#include "Modules/Tilemap/Tilemap.h"
#include "GameData/SceneComponents.h"
#include "GameData/Tilemaps.h"
#include "Modules/Tilemap/Rendering/TilemapRenderer.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Sprites/Sprite.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

#include <random>

struct TilemapTest : testing::Test, ScriptingSystem
{
};

TEST_F(TilemapTest, ScriptsFillMaps)
{
    for (const char* check : {"CheckFences", "CheckObjects", "CheckSeeds", "CheckAnimations", "CheckPlaceholders",
                              "CheckFollowers", "CheckRooms"})
        RunScript("Game.TilemapCalls", check);
}

/// As by a script that divides by 0.
TEST_F(TilemapTest, EndlessFrameRatesEndNoAnimation)
{
    RunScript("Game.TilemapCalls", "CheckAnimations");
    for (Tilemap* map : FindAllObjectsInOrder<Tilemap>())
    {
        for (const auto& [cell, animation] : map->GetAnimations())
            for (const float rate : {INFINITY, 1e30F, 1.0F})
            {
                map->SetAnimationFrameRate(rate);
                map->SetAnimationTime(cell, 1);
                EXPECT_LT(uint32_t(animation.frame), animation.sprites.size()) << rate;
                EXPECT_TRUE(std::isfinite(animation.time)) << rate;
            }
    }
}

TEST_F(TilemapTest, AnimatedTilesKeepStepAfterDays)
{
    RunScript("Game.TilemapCalls", "CheckAnimations");
    Tilemap& map = *FindAllObjectsInOrder<Tilemap>()[0];
    const int3_storage left = {1, 0, 0}, right = {2, 0, 0};
    for (const int3_storage& cell : {left, right})
        map.SetTileAsset(cell, map.GetTileAssetsBlock({0, 0, 0}, {1, 1, 1})[0]);

    TimeManager& time = GetTimeManager();
    time.SetCaptureDeltaTime(1'000'000.01F);
    time.Update(0);
    time.SetCaptureDeltaTime(0.01F);
    for (int frame = 0; frame < 300; ++frame)
    {
        time.Update(0);
        const bool isInSight = frame >= 5;
        map.AnimateRegion({1, 0, isInSight ? 2 : 1, 0});
        map.Update();
        ASSERT_TRUE(!isInSight || map.FindAnimation(left)->frame == map.FindAnimation(right)->frame) << frame;
    }
}

TEST_F(TilemapTest, NewAnimatedTilesKeepStepWithThoseOfTheLevel)
{
    RunScript("Game.TilemapCalls", "CheckAnimations");
    Tilemap& original = *FindAllObjectsInOrder<Tilemap>()[0];
    const int3_storage river = {1, 0, 0}, canal = {2, 0, 0};
    const PPtr<Object> water = original.GetTileAssetsBlock({0, 0, 0}, {1, 1, 1})[0];
    original.SetTileAsset(river, water);
    TimeManager& time = GetTimeManager();
    time.SetCaptureDeltaTime(0.37F);
    time.Update(0);
    Tilemap& map = *CloneObject(original.GetGameObject())->GetComponent<Tilemap>(); // begins anew, as a level does
    time.Update(0);
    map.SetTileAsset(canal, water);
    for (int frame = 0; frame < 10; ++frame)
    {
        time.Update(0);
        map.AnimateRegion({1, 0, 2, 0});
        map.Update();
        EXPECT_EQ(map.FindAnimation(river)->frame, map.FindAnimation(canal)->frame) << frame;
    }
}

/// As rooms do that wait in a pool, and layers that are switched off.
TEST_F(TilemapTest, MapsFindTheirGridWhileTheyRest)
{
    auto& map = Add<Tilemap>(MakeGameObject("map", Vector3f::kZero));
    const auto moveToNewGrid = [&](bool isOn = true)
    {
        const auto& grid = Add<Grid>(MakeGameObject("grid", Vector3f::kZero));
        grid.GetGameObject().SetActive(isOn);
        map.GetTransform().SetParent(&grid.GetTransform());
        EXPECT_EQ(map.GetGrid(), &grid);
    };
    moveToNewGrid();
    map.SetEnabled(false);
    moveToNewGrid();
    map.SetEnabled(true);
    map.GetGameObject().SetActive(false);
    moveToNewGrid();
    moveToNewGrid(false);
}

/// Tiles that use each value, counted anew.
template <class T, class Index>
static void ExpectRightCounts(const TileStorage& tiles, const SharedTileValues<T, Index>& values, Index Tile::*index)
{
    dynamic_array<uint32_t> counts(values.entries.size(), 0u);
    for (const auto& [cell, tile] : tiles.tiles)
        if (tile.*index != values.kNone)
            ++counts[tile.*index];
    for (size_t i = 0; i < counts.size(); ++i)
        EXPECT_EQ(values.entries[i].m_RefCount, counts[i]);
}

/// Whatever happens to a map while its tiles' scripts throw, and change it themselves.
TEST_F(TilemapTest, CountsOfSharedValuesFit)
{
    CapturedLog log;
    RunScript("Game.TilemapCalls", "MakeTrouble");
    Tilemap& map = *FindAllObjectsInOrder<Tilemap>()[0];
    const dynamic_array<MonoBehaviour*> found = FindAllObjectsInOrder<MonoBehaviour>();
    std::mt19937 random(3);
    const auto pick = [&](int count) { return int(random() % count); };
    const auto pickCell = [&] { return int3_storage{pick(12), pick(12), pick(2)}; };
    const auto pickAsset = [&] { return PPtr<Object>(pick(4) == 0 ? nullptr : found[pick(int(found.size()))]); };
    for (int i = 0; i < 2000; ++i)
    {
        const int3_storage cell = pickCell();
        switch (pick(12))
        {
        case 0:
            map.BoxFill(cell, pickAsset(), 0, 0, 11, 11);
            break;
        case 1:
            map.SwapTileAsset(found[pick(int(found.size()))], pickAsset());
            break;
        case 2:
            map.InsertCells(cell, {pick(3) - 1, pick(3) - 1, 0});
            break;
        case 3:
            map.DeleteCells(cell, {pick(5) - 2, pick(5) - 2, 0});
            break;
        case 4:
            map.CompressBounds();
            break;
        case 5:
            map.SetTileColor(cell, {float(pick(3)), 0, 0, 1});
            break;
        case 6:
        {
            const TileChangeData change = {cell, pickAsset(), {1, float(pick(3)), 0, 1}, Matrix4x4f::identity};
            map.SetTiles({&change, 1}, pick(2));
            break;
        }
        case 7:
            map.SetSize({pick(12), pick(12), 2});
            map.ResizeBounds();
            break;
        case 8:
            map.RefreshAllTiles();
            break;
        default:
            map.SetTileAsset(cell, pickAsset());
        }
        const TileStorage& tiles = map.GetTiles();
        ExpectRightCounts(tiles, tiles.assets, &Tile::asset);
        ExpectRightCounts(tiles, tiles.sprites, &Tile::sprite);
        ExpectRightCounts(tiles, tiles.matrices, &Tile::matrix);
        ExpectRightCounts(tiles, tiles.colors, &Tile::color);
        if (HasFailure())
            break;
    }
}

TEST_F(TilemapTest, MapsAreStored)
{
    const auto expectStoredAs = [](Object& object, GameData::StoredObject stored)
    {
        object.Reset();
        object.CheckConsistency();
        EXPECT_EQ(DescribeLayout(object), DescribeLayout(stored));
        EXPECT_EQ(WriteStored(object), StoredBytes(stored));
    };
    expectStoredAs(*MakeObject<Grid>(), GameData::AsBehaviour(GameData::Grid()));
    expectStoredAs(*MakeObject<TilemapRenderer>(), GameData::AsComponent(GameData::TilemapRenderer()));
    GameData::StoredObject stored = GameData::AsBehaviour(GameData::Tilemap());
    Tilemap& map = *MakeObject<Tilemap>();
    expectStoredAs(map, stored);

    GameData::Field& entry = stored["m_Tiles"].Append();
    entry["first"]["y"] = 5;
    entry["second"]["m_TileColorIndex"] = 3;
    entry["second"]["m_AllTileFlags"] = 0xBFFFFFFF;
    stored["m_TileColorArray"].Append()["m_RefCount"] = 1;
    ReadStored(map, stored);
    entry["second"]["m_AllTileFlags"] = 0x8FFFFFFF; // nothing moves yet
    EXPECT_EQ(WriteStored(map), StoredBytes(stored));
    EXPECT_EQ(map.GetTileData({0, 5, 0}).color, ColorRGBAf(1, 1, 1, 1)); // there is no colour 3
}

TEST_F(TilemapTest, OldMapsKeepTheirFlags)
{
    GameData::StoredObject stored = GameData::AsBehaviour(GameData::Tilemap());
    GameData::Field& tile = stored["m_Tiles"].Append()["second"];
    GameData::Field& layout = stored["m_Tiles"].children[0].children[0]["second"];
    for (GameData::Field* each : {&tile, &layout})
    {
        each->version = 1;
        (*each)["m_AllTileFlags"] = GameData::Int("m_TileFlags", 0x3FFF1234);
        each->children.push_back(GameData::Int("m_ColliderType", 2));
    }
    Tilemap& map = *MakeObject<Tilemap>();
    ReadStoredWithTypeTree(map, stored);
    EXPECT_EQ(map.GetTileData({}).flags, 0x0FFF1234u);
    EXPECT_EQ(map.GetTileData({}).colliderType, kTileCellCollides);
}

TEST_F(TilemapTest, MapsAreNoTilesOfTheirOwn)
{
    GameObject& root = MakeGameObject("root", {});
    Tilemap& map = Add<Tilemap>(root);
    GameData::StoredObject stored = GameData::AsBehaviour(GameData::Tilemap(), {root.GetInstanceID(), 0});
    stored["m_Tiles"].Append();
    GameData::Field& object = stored["m_TileObjectToInstantiateArray"].Append();
    object["m_RefCount"] = 1;
    object["m_Data"]["m_FileID"] = root.GetInstanceID();
    ReadStored(map, stored);
    CapturedLog log;
    map.AwakeFromLoad(kAwakeInstantiated);
    EXPECT_EQ(log.GetText(), "The tilemap 'root' can't instantiate 'root', which would hold it for ever.\n");
    EXPECT_EQ(root.GetTransform()->GetChildCount(), 0);
}

struct TilemapShiftTest : TilemapTest
{
    TilemapShiftTest()
    {
        RunScript("Game.TilemapCalls", "MakeTrouble");
        map = FindAllObjectsInOrder<Tilemap>()[0];
        const dynamic_array<MonoBehaviour*> found = FindAllObjectsInOrder<MonoBehaviour>();
        for (int i = 0; i < 4; ++i)
            map->SetTileAsset({i, 0, 0}, tiles[i] = found[found.size() - 1 - i]);
    }
    /// "0123" for the tiles of the row as they were placed.
    std::string GetRow() const
    {
        std::string row;
        for (int x = map->GetOrigin().x; x < map->GetOrigin().x + map->GetSize().x; ++x)
        {
            const PPtr<Object> asset = map->GetTiles().GetAsset(map->GetTiles().Find({x, 0, 0}));
            const auto* tile = std::find(std::begin(tiles), std::end(tiles), asset);
            row += tile == std::end(tiles) ? '.' : char('0' + (tile - tiles));
        }
        return row + " from " + std::to_string(map->GetOrigin().x);
    }

    Tilemap* map;
    PPtr<Object> tiles[4];
};

TEST_F(TilemapShiftTest, CellsComeAndGo)
{
    struct Case
    {
        int inserted;
        int x;
        int count;
        const char* row;
    };
    for (const Case& each :
         {Case{true, 1, 2, "0..123 from 0"}, Case{false, 1, 2, "0123 from 0"}, Case{true, 1, -1, "0.123 from -1"},
          Case{false, 1, -1, "0123 from 0"}, Case{false, 3, 5, "012 from 0"}, Case{false, 1, -7, "12 from 1"},
          Case{true, 9, 1, "12 from 1"}})
    {
        if (each.inserted)
            map->InsertCells({each.x, 0, 0}, {each.count, 0, 0});
        else
            map->DeleteCells({each.x, 0, 0}, {each.count, 0, 0});
        EXPECT_EQ(GetRow(), each.row);
    }
}
