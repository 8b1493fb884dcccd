/*
 * Compares reading through the engine's File and AsyncReadManager with the bare POSIX calls. The
 * small file is opened anew in each round. The large one is read in pieces, either by commands
 * that are all queued before the wait or by pread in a loop. Each benchmark writes its own file
 * before the timed loop.
 */
#include "Runtime/Files/AsyncReadManager.h"
#include "Runtime/Files/File.h"
#include "Runtime/Threads/Semaphore.h"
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
        // Declared inside the loop, so that its destruction is timed too, as close is in the POSIX
        // version.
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

// A large file, read from its beginning to its end in pieces of one size.

static constexpr size_t kLargeFileSize = 64 << 20;

static void ReadQueued(benchmark::State& state)
{
    const LoadingSystem system;
    system.folder.Write("file", std::string(kLargeFileSize, 'x'));
    const size_t size = state.range(0);
    // All commands read into this one piece of memory, as nobody looks at the bytes.
    std::string buffer(size, '\0');
    std::vector<AsyncReadCommand> commands(kLargeFileSize / size);
    Semaphore isRead;
    // Only the last command wakes the waiting thread, so the benchmark relies on the manager
    // finishing commands in the order of their requests.
    commands.back().userData = &isRead;
    commands.back().callback = [](AsyncReadCommand& command, ReadStatus)
    { static_cast<Semaphore*>(command.userData)->Signal(); };
    for (auto _ : state)
    {
        // That is 16,384 commands of 4096 bytes, or 64 of 1 MiB. The status is read back from the
        // command itself, so the vector must stay as it is while requests are under way.
        for (size_t i = 0; i < commands.size(); ++i)
        {
            commands[i].path = "file";
            commands[i].buffer = buffer.data();
            commands[i].size = size;
            commands[i].offset = i * size;
            GetAsyncReadManager().Request(commands[i]);
        }
        isRead.WaitForSignal();
        if (commands.front().status != kReadComplete)
            state.SkipWithError("not read");
    }
    state.SetBytesProcessed(state.iterations() * kLargeFileSize);
    state.SetItemsProcessed(state.iterations() * commands.size());
}
// Counts the CPU time of the whole process, not just that of the thread that queues and waits.
BENCHMARK(ReadQueued)->Arg(4096)->Arg(1 << 20)->MeasureProcessCPUTime()->UseRealTime()->Unit(benchmark::kMillisecond);

static void ReadQueued_POSIX(benchmark::State& state)
{
    const TemporaryFolder folder;
    const std::string path = folder.Write("file", std::string(kLargeFileSize, 'x'));
    const size_t size = state.range(0);
    std::string buffer(size, '\0');
    // Opened once, outside the time. As pread is told its position, each round starts at 0 again
    // without a seek.
    const int descriptor = open(path.c_str(), O_RDONLY);
    for (auto _ : state)
        for (size_t position = 0; position < kLargeFileSize; position += size)
            benchmark::DoNotOptimize(pread(descriptor, buffer.data(), size, off_t(position)));
    close(descriptor);
    state.SetBytesProcessed(state.iterations() * kLargeFileSize);
    state.SetItemsProcessed(state.iterations() * (kLargeFileSize / size));
}
BENCHMARK(ReadQueued_POSIX)
    ->Arg(4096)
    ->Arg(1 << 20)
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
