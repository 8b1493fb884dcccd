/*
 * Two benchmarks bring the tiles of one picture from its file into memory: one through TileKit's
 * CPU cache, the other with plain pread calls for comparison. Both build a TilePicture, which
 * writes the file, starts TileKit and opens the file, and both number the tiles by GetTile. The
 * argument picks the picture: 0 stores noise as it is, 1 stores slopes compressed.
 */
#include "GameData/TileSet.h"
#include "Modules/VirtualTexturing/Kit/CpuCache.h"
#include "Modules/VirtualTexturing/Kit/VTKitCallbacks.h"
#include "Tests/Support/LoadingSystem.h"

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <random>
#include <unistd.h>

// All 1,024 tiles of a picture with 4,096 x 4,096 pixels, from a file that the system has in memory.

static constexpr uint32_t kEdge = 4096, kTilesInRow = 32, kTileCount = kTilesInRow * kTilesInRow;

/// Noise can't be packed, slopes can.
static std::string MakePicture(bool isNoise)
{
    std::string pixels(size_t(kEdge) * kEdge * 4, '\0');
    std::mt19937 random(3);
    // A slope's value lasts for 1,024 bytes, which are 256 pixels: byte 5,000 gets 5000 / 1024 =
    // 4, and after 255 the values start again at 0.
    for (size_t i = 0; i < pixels.size(); ++i)
        pixels[i] = char(isNoise ? random() : i / 1024 % 256);
    return pixels;
}

namespace
{
struct TilePicture
{
    explicit TilePicture(bool isPacked)
        : path(system.folder.Write("tiles.gts",
                                   GameData::TileSetFile({.stacks = {{"", kEdge, kEdge, {MakePicture(!isPacked)}}},
                                                          .isCompressed = isPacked})))
    {
        TileKit::Initialize(GetVTKitAllocator(), GetVTKitLogger());
        TileKit::FindTranscoder("quartzfast", transcoder);
        file.Open(path.c_str(), GetVTKitReadCallbacks());
        TileKit::FillCpuCacheParams(file, 100 << 20, params);
    }
    ~TilePicture()
    {
        file.Close();
        TileKit::Shutdown();
    }
    int64_t GetSize() const { return int64_t(kTileCount) * file.GetTileDataSize(); }
    // Tile 33 lies in column 33 % 32 = 1 and row 33 / 32 = 1.
    static uint32_t GetTile(uint32_t i) { return TileKit::PackEntry(0, 0, i % kTilesInRow, i / kTilesInRow); }

    // The order matters: path is written into the folder of system, so system has to be built
    // first, and it is destroyed last.
    const LoadingSystem system;
    const std::string path;
    TileKit::TileFile file;
    TileKit::CpuCacheParams params;
    const TileKit::Transcoder* transcoder = nullptr;
};
} // namespace

static void TilesIntoCache(benchmark::State& state)
{
    TilePicture picture(state.range(0) != 0);
    TileKit::CpuCache cache(picture.params, GetVTKitReadCallbacks());
    for (auto _ : state)
    {
        cache.ForgetAll(1);
        // A tile without a page is asked for again after an Update, so the loop moves on only once
        // Read has given a page.
        for (uint32_t i = 0; i < kTileCount; ++i)
            while (cache.Read(1, TilePicture::GetTile(i), picture.file, picture.transcoder) == TileKit::kNoPage)
                cache.Update();
        cache.FinishReading();
    }
    state.SetBytesProcessed(state.iterations() * picture.GetSize());
}
BENCHMARK(TilesIntoCache)->Arg(0)->Arg(1)->UseRealTime()->Unit(benchmark::kMillisecond);

/// One after the other.
static void TilesIntoCache_POSIX(benchmark::State& state)
{
    const TilePicture picture(state.range(0) != 0);
    const uint32_t tileSize = picture.file.GetTileDataSize();
    std::string pages(size_t(picture.params.pageSize) * kTileCount, '\0'), packed(tileSize, '\0');
    const int descriptor = open(picture.path.c_str(), O_RDONLY);
    for (auto _ : state)
        for (uint32_t i = 0; i < kTileCount; ++i)
        {
            char* const page = &pages[size_t(i) * picture.params.pageSize];
            const TileKit::TileFile::Place place = picture.file.FindTile(TilePicture::GetTile(i));
            // A stored size equal to the size of a tile means that its bytes are not packed, so
            // they go straight into the page. Others pass through the buffer and Decode.
            const bool isPacked = place.size != tileSize;
            if (pread(descriptor, isPacked ? packed.data() : page, place.size, off_t(place.offset)) != place.size ||
                (isPacked && !picture.transcoder->Decode(packed.data(), place.size, page, tileSize)))
                state.SkipWithError("not read");
        }
    close(descriptor);
    state.SetBytesProcessed(state.iterations() * picture.GetSize());
}
BENCHMARK(TilesIntoCache_POSIX)->Arg(0)->Arg(1)->UseRealTime()->Unit(benchmark::kMillisecond);
