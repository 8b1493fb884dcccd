/*
 * Sets the speed of converting and reading archives against that of bare LZ4 calls on the same
 * data. One benchmark turns a stored archive into an LZ4 one in memory, the other reads an LZ4
 * archive from a folder; each has a twin that calls only the library, block by block. All rates
 * count the 32 MiB of unpacked data, so that a benchmark and its twin can be compared directly.
 */
#include "GameData/Archive.h"
#include "Runtime/Files/Archives/ArchiveStorage.h"
#include "Runtime/Files/Archives/ArchiveStorageConverter.h"
#include "Runtime/Files/VirtualFileSystem.h"
#include "Tests/Support/LoadingSystem.h"

#include <benchmark/benchmark.h>
#include <lz4.h>
#include <random>

constexpr size_t kSize = 32 << 20;
// Divides the data into exactly 256 blocks. The loops over the library rely on that, as they know
// no shorter last block.
constexpr size_t kBlockSize = 128 * 1024;

/// Half of it repeats what came shortly before.
static const std::string& GetData()
{
    // Made once, at the first call, from a fixed seed, and shared from then on.
    static const std::string data = []
    {
        std::mt19937 random(1);
        std::string bytes;
        // A repeat copies 20 to 59 bytes from 1000 to 4999 bytes back, the other choice adds 10
        // random ones. Past 5000 bytes the copy can't start before the beginning: with 5001 bytes
        // the earliest start is 2.
        while (bytes.size() < kSize)
            if (bytes.size() > 5000 && random() % 2)
                bytes += bytes.substr(bytes.size() - 1000 - random() % 4000, 20 + random() % 40);
            else
                for (int i = 0; i < 10; ++i)
                    bytes += char(random());
        // The last piece may overshoot the size.
        bytes.resize(kSize);
        return bytes;
    }();
    return data;
}

static std::string MakeArchive(GameData::BlockKind kind)
{
    GameData::Archive archive;
    archive.nodes = {{"data", GetData(), 4}};
    archive.blockKinds = {kind};
    return archive.Bytes();
}

namespace
{
// Answers the converter's calls: once the header is known it names the target and its compression,
// and it accepts any directory.
struct Conversion : ArchiveStorageConverter::Listener
{
    bool HeaderReady(ArchiveStorageConverter& converter) override
    {
        return converter.Begin("mem:/converted", kArchiveLZ4, kBlockSize, false);
    }
    bool DirectoryReady(const dynamic_array<ArchiveNode>&) override { return true; }
};
} // namespace

static void ConvertArchiveToLZ4(benchmark::State& state)
{
    const LoadingSystem system;
    // The target's path begins with "mem:", so the file system has to be acquired before the
    // conversion and held until the last one is done.
    GetFileSystem()->AcquireMemoryFileSystem();
    const std::string bytes = MakeArchive(GameData::BlockKind::Stored);
    for (auto _ : state)
    {
        // Both are new in each round. The listener comes first, so it outlives the converter that
        // refers to it.
        Conversion listener;
        ArchiveStorageConverter converter(listener);
        converter.AddInput(bytes.data(), bytes.size());
        if (!converter.Finish())
            state.SkipWithError("not converted");
    }
    GetFileSystem()->ReleaseMemoryFileSystem();
    state.SetBytesProcessed(state.iterations() * kSize);
}
BENCHMARK(ConvertArchiveToLZ4)->Unit(benchmark::kMillisecond);

static void ConvertArchiveToLZ4_LibraryAlone(benchmark::State& state)
{
    // No larger than a block: LZ4 gives 0 for a block that doesn't fit, and never writes past the
    // given capacity.
    std::string compressed(kBlockSize, '\0');
    for (auto _ : state)
        for (size_t position = 0; position < kSize; position += kBlockSize)
            benchmark::DoNotOptimize(
                LZ4_compress_default(&GetData()[position], compressed.data(), kBlockSize, kBlockSize));
    state.SetBytesProcessed(state.iterations() * kSize);
}
BENCHMARK(ConvertArchiveToLZ4_LibraryAlone)->Unit(benchmark::kMillisecond);

static void ReadWholeArchive(benchmark::State& state)
{
    const LoadingSystem system;
    system.folder.Write("archive", MakeArchive(GameData::BlockKind::LZ4));
    ArchiveStorage* storage = new ArchiveStorage;
    // Opened once, outside the loop, so the time is that of reading alone.
    storage->Open(FileSystemEntry(system.folder / "archive"));
    std::string bytes(kSize, '\0');
    uint64_t bytesRead;
    for (auto _ : state)
        if (!storage->Read(0, kSize, bytes.data(), bytesRead))
            state.SkipWithError("not read");
    storage->Close();
    storage->Release();
    state.SetBytesProcessed(state.iterations() * kSize);
}
BENCHMARK(ReadWholeArchive)->Unit(benchmark::kMillisecond);

static void ReadWholeArchive_LibraryAlone(benchmark::State& state)
{
    std::vector<std::string> blocks;
    for (size_t position = 0; position < kSize; position += kBlockSize)
    {
        // With this much room compression can't fail for lack of space. The string is then cut to
        // the real size, because LZ4_decompress_safe needs the exact length of the compressed
        // block.
        std::string& block = blocks.emplace_back(LZ4_compressBound(kBlockSize), '\0');
        block.resize(LZ4_compress_default(&GetData()[position], block.data(), kBlockSize, int(block.size())));
    }
    std::string bytes(kSize, '\0');
    for (auto _ : state)
        for (size_t i = 0; i < blocks.size(); ++i)
            benchmark::DoNotOptimize(
                LZ4_decompress_safe(blocks[i].data(), &bytes[i * kBlockSize], int(blocks[i].size()), kBlockSize));
    state.SetBytesProcessed(state.iterations() * kSize);
}
BENCHMARK(ReadWholeArchive_LibraryAlone)->Unit(benchmark::kMillisecond);
