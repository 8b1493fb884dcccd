#include "Runtime/Files/File.h"
#include "Tests/Support/GameObjectSystem.h"

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

// Small files: opened, read and closed, by their absolute paths.

static constexpr size_t kFileSize = 500;

static void ReadSmallFile(benchmark::State& state)
{
    GameObjectSystem system;
    const std::string path = system.folder.Write("file", std::string(kFileSize, 'x'));
    char buffer[kFileSize];
    for (auto _ : state)
    {
        File file;
        uint64_t bytesRead;
        file.Open(path.c_str(), kFileModeRead);
        file.Read(kFileSize, buffer, bytesRead);
        benchmark::DoNotOptimize(buffer);
    }
}
BENCHMARK(ReadSmallFile);

static void ReadSmallFile_POSIX(benchmark::State& state)
{
    GameObjectSystem system;
    const std::string path = system.folder.Write("file", std::string(kFileSize, 'x'));
    char buffer[kFileSize];
    for (auto _ : state)
    {
        const int descriptor = open(path.c_str(), O_RDONLY);
        benchmark::DoNotOptimize(read(descriptor, buffer, kFileSize));
        close(descriptor);
    }
}
BENCHMARK(ReadSmallFile_POSIX);
