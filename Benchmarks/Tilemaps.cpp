/*
 * Times the filling and drawing of tilemaps in a scene, then sets the engine's CellMap beside
 * Abseil's btree_map as plain containers. MapScene supplies the tiles and the map for the first
 * two benchmarks. The container pairs get the same cells from MakeCells, and the tree sorts with
 * the engine's own IsCellBefore, so both are walked in the same order.
 */
#include "Modules/Tilemap/Rendering/TilemapRenderer.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Sprites/Tests/SpriteScene.h"

#include <absl/container/btree_map.h>
#include <benchmark/benchmark.h>
#include <random>

namespace
{
struct MapScene : SpriteScene
{
    static constexpr float kCell = 0.01F;

    MapScene()
    {
        // At 2 / kCell = 200 pixels to the unit, a sprite of 2 pixels is 0.01 units wide, exactly
        // one cell. The sprites stand at (100, 100), far outside the largest map here, which ends
        // at 10.
        for (const char* name : {"tree", "rock"})
            Show(AddSprite({.texture = &AddTexture(2, *name == 't' ? "gggk" : "wkbw"),
                            .rect = {0, 0, 2, 2},
                            .pixelsToUnits = 2 / kCell}),
                 {100, 100})
                .GetGameObject()
                .SetName(name);
        RunScript("Game.TilemapCalls", "MakeScenery");
        // Must follow the script, so that the tiles it makes are found. The benchmarks use the
        // first two.
        tiles = FindAllObjectsInOrder<MonoBehaviour>();
        GameObject& grid = *CreateActiveGameObjectWithComponents("grid", {"Transform", "Grid"});
        grid.GetComponent<Grid>()->SetCellSize({kCell, kCell, 1});
        map.GetTransform()->SetParent(grid.GetTransform());
    }

    dynamic_array<MonoBehaviour*> tiles;
    // Declared before tilemap, which is initialized from it. Both are ready when the constructor's
    // body runs.
    GameObject& map = *CreateActiveGameObjectWithComponents("map", {"Transform", "Tilemap", "TilemapRenderer"});
    Tilemap& tilemap = *map.GetComponent<Tilemap>();
};
} // namespace

/// A script fills an empty map of 100 by 100 tiles.
static void FillTilemap(benchmark::State& state)
{
    MapScene scene;
    for (auto _ : state)
    {
        // The bounds are inclusive: 0 to 99 each way is 10,000 tiles.
        scene.tilemap.BoxFill({0, 0, 0}, scene.tiles[0], 0, 0, 99, 99);
        state.PauseTiming();
        // Each fill must begin with an empty map, but emptying it is not what is measured.
        scene.tilemap.ClearAllTiles();
        state.ResumeTiming();
    }
}
BENCHMARK(FillTilemap)->Unit(benchmark::kMillisecond);

/// A map of 1,000 by 1,000 tiles, of which a camera sees a quarter.
static void DrawTilemap(benchmark::State& state)
{
    constexpr int kSide = 1000;
    constexpr float kCell = MapScene::kCell;
    MapScene scene;
    scene.tilemap.BoxFill({0, 0, 0}, scene.tiles[0], 0, 0, kSide - 1, kSide - 1);
    // Every seventh cell gets the other tile, so both kinds are mixed all over the map. Index 1001
    // is the cell at x = 1, y = 1.
    for (int i = 0; i < kSide * kSide; i += 7)
        scene.tilemap.SetTileAsset({i % kSide, i / kSide, 0}, scene.tiles[1]);
    auto& renderer = *scene.map.GetComponent<TilemapRenderer>();
    TilemapRendererSettings settings = renderer.GetSettings();
    settings.chunkSize = {int32_t(state.range()), int32_t(state.range()), 1};
    renderer.SetSettings(settings);
    Camera& camera = *FindAllObjects<Camera>()[0];
    // The size is half the height of the view: 2.5 units, so 5 by 5 of the map's 10 by 10 are
    // seen.
    camera.SetOrthographicSize(kSide * kCell / 4);
    camera.SetAspect(1);
    camera.GetGameObject().GetTransform()->SetPosition({kSide * kCell / 2, kSide * kCell / 2, -5});
    double time = 0;
    const auto renderFrame = [&]
    {
        // Time moves on by 0.02 s a frame, so no two frames are drawn at the same time.
        GetTimeManager().Update(time += 0.02);
        SpriteScene::RenderFrame();
        scene.window.device.FinishRendering();
    };
    renderFrame(); // which makes the triangles
    for (auto _ : state)
        renderFrame();
    state.counters["chunks"] = double(renderer.GetBuiltChunkCount());
}
BENCHMARK(DrawTilemap)->Arg(8)->Arg(32)->ArgName("chunk")->Unit(benchmark::kMillisecond)->UseRealTime();

// 100,000 tiles: set in rows, or in any order, and read by rows.

namespace
{
struct IsBefore
{
    bool operator()(const int3_storage& a, const int3_storage& b) const { return IsCellBefore(a, b); }
};
using Tree = absl::btree_map<int3_storage, Tile, IsBefore>;

std::vector<int3_storage> MakeCells(bool isSorted)
{
    std::vector<int3_storage> cells;
    // 250 rows of 400 cells, row by row: index 401 is x = 1, y = 1.
    for (int i = 0; i < 100000; ++i)
        cells.push_back({i % 400, i / 400, 0});
    if (!isSorted)
        std::shuffle(cells.begin(), cells.end(), std::mt19937(1));
    return cells;
}

void SetTiles(benchmark::State& state)
{
    const std::vector<int3_storage> cells = MakeCells(state.range());
    for (auto _ : state)
    {
        // A new map each time, so the growth from empty and the final freeing are both timed.
        CellMap<Tile> tiles(kMemTilemap);
        for (const int3_storage& cell : cells)
            tiles[cell].flags = 1;
        benchmark::DoNotOptimize(tiles);
    }
}
BENCHMARK(SetTiles)->Arg(true)->Arg(false)->ArgName("sorted")->Unit(benchmark::kMillisecond);

void SetTiles_BTree(benchmark::State& state)
{
    const std::vector<int3_storage> cells = MakeCells(state.range());
    for (auto _ : state)
    {
        Tree tiles;
        for (const int3_storage& cell : cells)
            tiles[cell].flags = 1;
        benchmark::DoNotOptimize(tiles);
    }
}
BENCHMARK(SetTiles_BTree)->Arg(true)->Arg(false)->ArgName("sorted")->Unit(benchmark::kMillisecond);

void ReadTiles(benchmark::State& state)
{
    CellMap<Tile> tiles(kMemTilemap);
    for (const int3_storage& cell : MakeCells(false))
        tiles[cell].flags = 1;
    for (auto _ : state)
    {
        uint32_t sum = 0;
        // Takes 200 cells from each of 250 rows, 50,000 in all. There is no test for the end of
        // the map: the cell at x = 300, present in each row, stops the inner loop. With gaps
        // there, it could run on into the next row.
        for (int32_t y = 0; y < 250; ++y)
            for (auto tile = tiles.GetLowerBound({100, y, 0}); tile->cell.x < 300; ++tile)
                sum += tile->value.flags;
        benchmark::DoNotOptimize(sum);
    }
}
BENCHMARK(ReadTiles)->Unit(benchmark::kMicrosecond);

void ReadTiles_BTree(benchmark::State& state)
{
    Tree tiles;
    for (const int3_storage& cell : MakeCells(false))
        tiles[cell].flags = 1;
    for (auto _ : state)
    {
        uint32_t sum = 0;
        // The same walk, which depends on full rows in the same way.
        for (int32_t y = 0; y < 250; ++y)
            for (auto tile = tiles.lower_bound({100, y, 0}); tile->first.x < 300; ++tile)
                sum += tile->second.flags;
        benchmark::DoNotOptimize(sum);
    }
}
BENCHMARK(ReadTiles_BTree)->Unit(benchmark::kMicrosecond);
} // namespace
