/*
 * Times how a content file with 64 MiB of text is loaded through the engine's frontend, and how
 * long plain reads of as many bytes take. ContentFile writes the file into its folder and keeps
 * the path. One benchmark varies the size of the objects in the file, the other that of the pieces
 * read.
 */
#include "GameData/SerializedFile.h"
#include "GameData/Text.h"
#include "Modules/ContentLoad/ContentLoadFrontend.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/JobThreads.h"

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

// Content files from the disk's cache: read, turned into objects and integrated, against the system's calls alone.

namespace
{
constexpr size_t kFileSize = 64 << 20;

struct ContentFile : JobThreads, GameObjectSystem
{
    /// Texts of that length each.
    explicit ContentFile(size_t textLength)
    {
        GameData::SerializedFile file;
        // The total stays the same: texts of 1 MiB make 64 objects, those of 1 KiB make 65,536.
        for (size_t i = 0; i < kFileSize / textLength; ++i)
            file.Add(GameData::TextAsset("text", std::string(textLength, 'x')));
        path = folder.Write("file", file.Bytes());
    }

    std::string path;
};

void LoadContentFile(benchmark::State& state)
{
    ContentFile file(state.range(0));
    ContentLoadFrontend& frontend = GetContentLoadFrontend();
    ScriptingExceptionPtr exception = nullptr;
    for (auto _ : state)
    {
        const uint64_t id = frontend.LoadContentFileAsync(0, "file", {}, JobFence(), &exception);
        frontend.WaitForLoadCompletion(id, 0);
        // Unloading is not timed, but it is waited for, so that the next round does not load while
        // it is still going on.
        state.PauseTiming();
        frontend.WaitForJobCompletion(frontend.UnloadContentFile(id, &exception), 0);
        state.ResumeTiming();
    }
    state.SetBytesProcessed(state.iterations() * kFileSize);
}
BENCHMARK(LoadContentFile)->Arg(1 << 20)->Arg(64 << 10)->Arg(1 << 10)->ArgName("object")->UseRealTime();

/// Into memory that nobody has used yet, as is that of the texts.
void ReadPieces(benchmark::State& state)
{
    ContentFile file(1 << 20);
    const size_t size = state.range(0);
    for (auto _ : state)
    {
        // Mapped anew in each round, so the page faults of first use are timed along with the
        // reads.
        void* memory = mmap(nullptr, kFileSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        const int descriptor = open(file.path.c_str(), O_RDONLY);
        // Each read moves the descriptor on by itself. The sizes divide 64 MiB, so the last piece
        // ends where the mapping does.
        for (size_t i = 0; i < kFileSize; i += size)
            benchmark::DoNotOptimize(read(descriptor, static_cast<char*>(memory) + i, size));
        close(descriptor);
        state.PauseTiming();
        munmap(memory, kFileSize);
        state.ResumeTiming();
    }
    state.SetBytesProcessed(state.iterations() * kFileSize);
}
BENCHMARK(ReadPieces)->Arg(1 << 20)->Arg(64 << 10)->Arg(1 << 10)->ArgName("piece")->UseRealTime();
} // namespace
