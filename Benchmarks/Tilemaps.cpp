#include "Modules/Tilemap/CellMap.h"
#include "Modules/Tilemap/Tile.h"

#include <absl/container/btree_map.h>
#include <benchmark/benchmark.h>
#include <random>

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
        for (int32_t y = 0; y < 250; ++y)
            for (auto tile = tiles.lower_bound({100, y, 0}); tile->first.x < 300; ++tile)
                sum += tile->second.flags;
        benchmark::DoNotOptimize(sum);
    }
}
BENCHMARK(ReadTiles_BTree)->Unit(benchmark::kMicrosecond);
} // namespace
