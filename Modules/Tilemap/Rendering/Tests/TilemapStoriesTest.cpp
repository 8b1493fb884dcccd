#include "GameData/Sprite.h"
#include "GameData/Texture.h"
#include "Modules/SpriteMask/SpriteMask.h"
#include "Modules/Tilemap/Rendering/TilemapRenderer.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Camera/SortDistance.h"
#include "Runtime/Camera/UpdateAllRenderers.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Sprites/Tests/PackedSprite.h"
#include "Tests/Support/PipelinePictures.h"
#include "Tests/Support/QuarterViews.h"
#include "Tests/Support/SeenFrame.h"
#include "Tests/Support/StoredAssets.h"
#include "Tests/Support/ToldStory.h"

namespace
{
constexpr int kSide = 6; // of the maps, in cells

/// Two maps change while a camera looks. In the end they look as if they had always been so: switched off and on, with
/// their tiles set one by one, and in their clones.
struct TilemapStoriesTest : testing::Test, SpriteScene
{
    TilemapStoriesTest()
    {
        constexpr Vector2f kOutside(100, 100);
        const std::string clear(4, '\0'), green = {"\0\xFF\0\xFF", 4}, red = {"\xFF\0\0\xFF", 4};
        const std::string trunk = clear + red + red + clear, twigs = green + green + red + green;
        GameData::SerializedFile file;
        const GameData::ObjectRef leaves = file.Add(GameData::Texture2D(
            {.name = "leaves", .width = 4, .height = 4, .pixels = trunk + twigs + twigs + twigs, .filterMode = 0}));
        file.Add(GameData::Sprite(
            {.name = "tree", .texture = leaves, .rect = {0, 0, 4, 4}, .pivot = {0.5F, 0.25F}, .pixelsToUnits = 10}));
        folder.Write("tree", file.Bytes());
        Show(*GetStoredAsset<Sprite>("tree", 2), kOutside).GetGameObject().SetName("tree");
        Show(PackedSprite::Make(), kOutside).GetGameObject().SetName("rock");
        Sprite& keyhole =
            AddSprite({.texture = GetStoredAsset<Texture2D>("tree"), .rect = {0, 0, 4, 4}, .pixelsToUnits = 2});
        CreateActiveGameObjectWithComponents("mask", {"Transform", "SpriteMask"})
            ->GetComponent<SpriteMask>()
            ->SetSprite(&keyhole);
        RunScript("Game.TilemapCalls", "MakeScenery");
        const dynamic_array<MonoBehaviour*> found = FindAllObjectsInOrder<MonoBehaviour>();
        tiles.assign(found.begin(), found.end());
        tiles.emplace_back();
        EXPECT_EQ(tiles.size(), 4u);
        AddSmallCamera();
        // No two are equally near, or their properties would say which is in front.
        for (Camera* each : FindAllObjects<Camera>())
        {
            each->SetTransparencySortMode(kSortCustomAxis);
            each->SetTransparencySortAxis({0.13F, 1, 0.37F});
        }
    }

    /// Tiles lose a sprite that is unloaded, though cells still have it. Their script gives it back before they are
    /// set.
    void PrepareTiles()
    {
        if (std::exchange(isTreeUnloaded, false))
            RunScript("Game.TilemapCalls", "GiveSprites");
    }

    void Begin()
    {
        PrepareTiles();
        rock.BringAtlas(0);
        grid = CreateActiveGameObjectWithComponents("grid", {"Transform", "Grid"});
        grid->GetComponent<Grid>()->SetCellSize({0.3F, 0.3F, 1});
        for (int i = 0; i < 2; ++i)
        {
            maps[i] = CreateActiveGameObjectWithComponents("map", {"Transform", "Tilemap", "TilemapRenderer"});
            maps[i]->GetTransform()->SetParent(grid->GetTransform());
            maps[i]->GetTransform()->SetPosition({float(i) * 0.5F - 1.5F, float(i) * 0.1F - 1, 0});
            auto& renderer = *maps[i]->GetComponent<TilemapRenderer>();
            renderer.SetSortingOrder(int16_t(i));
            TilemapRendererSettings settings = renderer.GetSettings();
            settings.chunkSize = {2, 3, 1};
            settings.detectChunkCullingBounds = 1; // tiles are raised, enlarged and turned
            settings.chunkCullingBounds = Vector3f::kOne * 9;
            renderer.SetSettings(settings);
            maps[i]->GetComponent<Tilemap>()->BoxFill({0, 0, 0}, tiles[size_t(i)], 0, i, 3, 4);
        }
    }
    void End() { DestroyObjectHighLevel(grid); }

    void Change(ToldStory& story);
    void ChangeMap(ToldStory& story, Tilemap& map);
    void ChangeLooks(ToldStory& story, GameObject& map);
    void ChangeScene(ToldStory& story);

    Picture Look()
    {
        UpdateAllRenderers(); // as the player does before its cameras
        RenderFrame();
        return window.GetPicture();
    }
    /// Sets the same tiles one by one, whatever was in the cells before.
    void SetTilesOneByOne(Tilemap& map)
    {
        PrepareTiles();
        struct Placed
        {
            int3_storage cell;
            PPtr<Object> asset;
            TileDataNative data;
        };
        std::vector<Placed> placed;
        for (const auto& [cell, tile] : map.GetTiles().tiles)
            placed.push_back({cell, map.GetTiles().GetAsset(&tile), map.GetTileData(cell)});
        const int3_storage origin = map.GetOrigin(), size = map.GetSize();
        map.ClearAllTiles();
        for (const Placed& each : placed)
        {
            map.SetTileAsset(each.cell, each.asset);
            map.RemoveTileFlags(each.cell, kTileLockColor | kTileLockTransform);
            map.SetTileColor(each.cell, each.data.color);
            map.SetTileMatrix(each.cell, each.data.transform);
        }
        map.SetOrigin(origin);
        map.SetSize(size);
    }
    std::string FindDifference()
    {
        LookAway(false);
        const auto isSame = [&](const Picture& seen) { return seen.CountDifferences(Look()) == 0; };
        Picture seen = Look();
        if (std::string fault = FindWhatVanishes(*camera, seen, [&] { return Look(); }); !fault.empty())
            return fault;
        if (std::string fault = FindPipelineDifference(seen, window); !fault.empty())
            return fault;
        const bool isActive = grid->IsSelfActive();
        grid->SetActive(!isActive);
        grid->SetActive(isActive);
        if (!isSame(seen))
            return "the maps look different after they were off and on";

        // Animations begin anew in what follows, and no block is stored.
        for (GameObject* map : maps)
        {
            map->GetComponent<Tilemap>()->SwapTileAsset(tiles[2], {});
            auto& renderer = *map->GetComponent<TilemapRenderer>();
            renderer.SetPropertyBlock(nullptr);
            renderer.SetSettings(renderer.GetSettings()); // has a property for masks again
        }
        seen = Look();
        DestroyObjectHighLevel(std::exchange(grid, CloneObject(*grid)));
        if (!isSame(seen))
            return "their clones look different";
        for (int i = 0; i < 2; ++i)
            SetTilesOneByOne(*grid->GetTransform()->GetChild(i).GetGameObject().GetComponent<Tilemap>());
        return isSame(seen) ? "" : "they look different when their tiles are set one by one";
    }

    std::vector<PPtr<Object>> tiles; // the third is animated, the last is none
    PackedSprite rock;
    GameObject* grid = nullptr;
    GameObject* maps[2];
    double time = 0;
    bool isTreeUnloaded = false;
};

void TilemapStoriesTest::ChangeMap(ToldStory& story, Tilemap& map)
{
    PrepareTiles();
    const int3_storage cell = {story.Pick(kSide), story.Pick(kSide), story.Pick(3)};
    const int tile = story.Pick(8) == 0 ? 3 : story.Pick(3); // seldom none
    const auto tell = [&](const char* what) { story.Tell("%s at %d, %d, %d: %d", what, cell.x, cell.y, cell.z, tile); };
    switch (story.Pick(18))
    {
    case 0:
    case 1:
        tell("box");
        return map.BoxFill(cell, tiles[size_t(tile)], 0, 0, kSide - 1, kSide - 1);
    case 2:
        tell("flood");
        return map.FloodFill(cell, tiles[size_t(tile)]);
    case 3:
    {
        tell("block");
        const std::vector<PPtr<Object>> block(6, tiles[size_t(tile)]);
        return map.SetTileAssetsBlock(cell, {3, 2, 1}, block);
    }
    case 4:
        tell("swapped for the next");
        if (tile < 3)
            map.SwapTileAsset(tiles[size_t(tile)], tiles[size_t(tile) + 1]);
        return;
    case 5:
        tell("inserted");
        return map.InsertCells(cell, {story.Pick(3) - 1, story.Pick(3) - 1, 0});
    case 6:
        tell("deleted");
        return map.DeleteCells(cell, {story.Pick(3) - 1, story.Pick(3) - 1, 0});
    case 7:
        tell("colour");
        map.RemoveTileFlags(cell, kTileLockColor);
        return map.SetTileColor(cell, {float(story.Pick(2)), 0.5F, 1, 1});
    case 8:
    {
        tell("matrix");
        Matrix4x4f matrix = Matrix4x4f::identity;
        matrix.Get(0, 0) = story.Pick(3) == 0 ? -1.0F : 2.0F;
        matrix.SetPosition({0, 0.1F * float(story.Pick(3)), 0});
        return map.SetTileMatrix(cell, matrix);
    }
    case 9:
    {
        tell("with colour and matrix");
        const TileChangeData change = {
            cell, tiles[size_t(tile)], {1, float(story.Pick(3)), 0, 1}, Matrix4x4f::identity};
        return map.SetTiles({&change, 1}, story.Toss());
    }
    case 10:
        tell("smaller bounds");
        map.SetSize({cell.x + 1, cell.y + 1, 1});
        return map.ResizeBounds();
    case 11:
        tell("compressed");
        return map.CompressBounds();
    case 12:
        tell("refreshed");
        return map.RefreshAllTiles();
    case 13:
        tell("frame");
        return map.SetAnimationFrame(cell, story.Pick(4));
    case 14:
        tell("flags");
        return map.SetTileFlags(cell, uint32_t(story.Pick(4)));
    default:
        tell("tile");
        return map.SetTileAsset(cell, tiles[size_t(tile)]);
    }
}

void TilemapStoriesTest::ChangeLooks(ToldStory& story, GameObject& object)
{
    Tilemap& map = *object.GetComponent<Tilemap>();
    auto& renderer = *object.GetComponent<TilemapRenderer>();
    TilemapRendererSettings settings = renderer.GetSettings();
    Grid& cells = *grid->GetComponent<Grid>();
    const int value = story.Pick(6);
    const auto tell = [&](const char* what) { story.Tell("%s of map %d: %d", what, &object == maps[1], value); };
    switch (story.Pick(21))
    {
    case 19:
        tell("width");
        return object.GetTransform()->SetLocalScale({float(value - 1) / 2, 1, 1});
    case 0:
        tell("colour");
        return map.SetColor({1, float(value) / 6, 1, 1});
    case 1:
        tell("anchor");
        return map.SetTileAnchor({float(value) / 4, 0.5F, 0});
    case 2:
        tell("orientation");
        return map.SetOrientation(story.Toss() ? 0 : value);
    case 3:
        tell("own orientation");
        map.SetCustomOrientation(value > 3 ? Matrix4x4f::identity : [&]
                                 {
                                     Matrix4x4f turned = Matrix4x4f::identity;
                                     turned.Get(0, 0) = turned.Get(1, 1) = 0;
                                     turned.Get(0, 1) = -1;
                                     turned.Get(1, 0) = 1;
                                     return turned;
                                 }());
        return map.SetOrientation(Tilemap::kCustomOrientation);
    case 4:
        tell("chunk size");
        settings.chunkSize = {value + 1, 6 - value, 1};
        return renderer.SetSettings(settings);
    case 5:
        tell("sort order");
        settings.sortOrder = TilemapSortOrder(value % 4);
        return renderer.SetSettings(settings);
    case 6:
        tell("mode");
        settings.mode = TilemapRendererMode(value % 2);
        return renderer.SetSettings(settings);
    case 7:
        tell("mask interaction");
        settings.maskInteraction = SpriteMaskInteraction(value % 3);
        return renderer.SetSettings(settings);
    case 8:
        tell("on");
        return renderer.SetEnabled(!renderer.GetEnabled());
    case 9:
        tell("active");
        return object.SetActive(!object.IsSelfActive());
    case 10:
        tell("place");
        return object.GetTransform()->SetLocalPosition({float(value) * 0.3F - 1.5F, -0.8F, 0});
    case 11:
        tell("turned");
        return object.GetTransform()->SetLocalRotation(EulerToQuaternion({0, 0, float(value) * 0.3F}));
    case 12:
        tell("cells");
        return cells.SetCellSize({0.2F + 0.1F * float(value), 0.3F, 1});
    case 13:
        tell("gaps");
        return cells.SetCellGap({0.05F * float(value), 0, 0});
    case 14:
        tell("layout");
        return cells.SetCellLayout(GridCellLayout(value % 4));
    case 15:
        tell("grid on");
        return cells.SetEnabled(!cells.GetEnabled());
    case 16:
        tell("swizzle");
        return cells.SetCellSwizzle(GridCellSwizzle(story.Toss() ? 0 : value));
    case 17:
        tell("culling bounds");
        settings.chunkCullingBounds = Vector3f::kOne * float(9 + value);
        return renderer.SetSettings(settings);
    case 18:
        tell("block");
        return renderer.SetPropertyBlock(value == 0 ? nullptr
                                                    : MakePropertyBlock({1, 0.5F, float(value) / 6, 1}).Get());
    default:
        tell("material");
        renderer.GetAndAssignInstantiatedMaterial(0, true);
    }
}

void TilemapStoriesTest::ChangeScene(ToldStory& story)
{
    const int value = story.Pick(4);
    switch (story.Pick(4))
    {
    case 0:
        story.Tell("the rock's atlas goes");
        return rock.DropAtlas();
    case 1:
        story.Tell("an atlas comes: %d", value);
        return rock.BringAtlas(value);
    case 2:
        story.Tell("the tree's %s is unloaded", value < 2 ? "sprite" : "texture");
        isTreeUnloaded = isTreeUnloaded || value < 2;
        return UnloadAsset(GetStoredAsset("tree", value < 2 ? 2 : 1));
    default:
        story.Tell("the camera looks %s", value < 2 ? "away" : "here");
        LookAway(value < 2);
    }
}

void TilemapStoriesTest::Change(ToldStory& story)
{
    GameObject& object = *maps[story.Pick(2)];
    const int kind = story.Pick(8);
    if (kind == 7)
        ChangeScene(story);
    else if (kind == 0)
    {
        const auto look = [this]
        {
            GetTimeManager().Update(time += 0.4);
            grid->GetTransform()->GetChild(0).GetGameObject().GetComponent<Tilemap>()->Update();
            Look();
        };
        SeeFrame(story, look, [&] { Change(story); });
    }
    else if (kind < 3)
        ChangeLooks(story, object);
    else
        ChangeMap(story, *object.GetComponent<Tilemap>());
}

TEST_F(TilemapStoriesTest, LookAsIfBuiltAnew)
{
    TellStoriesOf(*this, {.count = 80, .length = 50});
}

TEST_F(TilemapStoriesTest, AnimationsShowWhatAnAtlasBrings)
{
    Begin();
    Tilemap& map = *maps[0]->GetComponent<Tilemap>();
    map.ClearAllTiles();
    map.SetTileAsset({1, 1, 0}, tiles[2]);
    map.SetAnimationFrame({1, 1, 0}, 1);
    Look();
    rock.BringAtlas(0);
    EXPECT_EQ(FindDifference(), "");
    End();
}
} // namespace
