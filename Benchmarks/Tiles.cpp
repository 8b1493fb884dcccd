#include "Modules/VirtualTexturing/Kit/CpuCache.h"
#include "Modules/VirtualTexturing/Kit/VTKitCallbacks.h"
#include "Tests/Support/GameData/TileSet.h"
#include "Tests/Support/LoadingSystem.h"

#include <benchmark/benchmark.h>
#include <cstring>
#include <random>

// All 1,024 tiles of a picture with 4,096 x 4,096 pixels, from a file that the system has in memory.

static constexpr uint32_t kEdge = 4096, kTilesInRow = 32;

/// Noise can't be packed, slopes can.
static std::string MakePicture(bool isNoise)
{
    std::string pixels(size_t(kEdge) * kEdge * 4, '\0');
    std::mt19937 random(3);
    for (size_t i = 0; i < pixels.size(); ++i)
        pixels[i] = char(isNoise ? random() : i / 1024 % 256);
    return pixels;
}

static void TilesIntoCache(benchmark::State& state)
{
    const LoadingSystem system;
    TileKit::Initialize(GetVTKitAllocator(), GetVTKitLogger());
    const TileKit::Transcoder* transcoder = nullptr;
    TileKit::FindTranscoder("quartzfast", transcoder);
    {
        const bool isPacked = state.range(0) != 0;
        const std::string path = system.folder.Write(
            "tiles.gts", GameData::TileSetFile(
                             {.stacks = {{"", kEdge, kEdge, {MakePicture(!isPacked)}}}, .isCompressed = isPacked}));
        TileKit::TileFile file;
        file.Open(path.c_str(), GetVTKitReadCallbacks());
        TileKit::CpuCacheParams params;
        TileKit::FillCpuCacheParams(file, 100 << 20, params);
        TileKit::CpuCache cache(params, GetVTKitReadCallbacks());
        for (auto _ : state)
        {
            cache.ForgetAll(1);
            for (uint32_t tile = 0; tile < kTilesInRow * kTilesInRow; ++tile)
                while (cache.Read(1, TileKit::PackEntry(0, 0, tile % kTilesInRow, tile / kTilesInRow), file,
                                  transcoder) == TileKit::kNoPage)
                    cache.Update();
            cache.FinishReading();
        }
        state.SetBytesProcessed(state.iterations() * kTilesInRow * kTilesInRow * file.GetTileDataSize());
    }
    TileKit::Shutdown();
}
BENCHMARK(TilesIntoCache)->Arg(0)->Arg(1)->UseRealTime()->Unit(benchmark::kMillisecond);

static void TilesIntoCache_memcpy(benchmark::State& state)
{
    constexpr size_t kTileSize = 136 * 136 * 4; // 128 pixels and a border of 4, in RGBA
    constexpr size_t kPageSize = 77824;         // in the cache, where pages begin on whole blocks of memory
    const std::string source(kTileSize * kTilesInRow * kTilesInRow, 'x');
    std::string pages(kPageSize * kTilesInRow * kTilesInRow, '\0');
    for (auto _ : state)
        for (size_t tile = 0; tile < kTilesInRow * kTilesInRow; ++tile)
            memcpy(&pages[tile * kPageSize], &source[tile * kTileSize], kTileSize);
    benchmark::DoNotOptimize(pages);
    state.SetBytesProcessed(state.iterations() * int64_t(source.size()));
}
BENCHMARK(TilesIntoCache_memcpy)->Arg(0)->Arg(1)->UseRealTime()->Unit(benchmark::kMillisecond);
