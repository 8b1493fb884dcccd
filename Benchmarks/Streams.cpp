/*
 * Sends a million 32-byte commands from one thread to another, through the engine's stream and
 * through Boost's lock-free queue. Both buffers are far smaller than the data, so writer and
 * reader must keep pace. Starting and joining the reader is part of each iteration.
 */
#include "Runtime/Threads/ThreadedStreamBuffer.h"

#include <array>
#include <benchmark/benchmark.h>
#include <boost/lockfree/spsc_queue.hpp>
#include <thread>

using Command = std::array<uint32_t, 8>;
constexpr int kCommands = 1'000'000;

/// From one thread to another.
static void SendCommands(benchmark::State& state)
{
    for (auto _ : state)
    {
        ThreadedStreamBuffer stream(ThreadedStreamBuffer::kThreaded, 1 << 20, kMemThread);
        std::thread reader(
            [&]
            {
                for (int i = 0; i < kCommands; ++i)
                {
                    benchmark::DoNotOptimize(stream.ReadValue<Command>());
                    if (i % 64 == 63)
                        stream.ReleaseRead();
                }
            });
        for (int i = 0; i < kCommands; ++i)
        {
            stream.WriteValue(Command{uint32_t(i)});
            // A million is exactly 15,625 batches of 64, so the last command is submitted too.
            // Another count could leave a rest that the reader never gets.
            if (i % 64 == 63)
                stream.SubmitWrite();
        }
        reader.join();
    }
    state.SetItemsProcessed(state.iterations() * kCommands);
}
BENCHMARK(SendCommands)->UseRealTime();

static void SendCommands_Boost(benchmark::State& state)
{
    for (auto _ : state)
    {
        boost::lockfree::spsc_queue<Command, boost::lockfree::capacity<(1 << 20) / sizeof(Command)>> queue;
        std::thread reader(
            [&]
            {
                Command command;
                for (int i = 0; i < kCommands; ++i)
                {
                    // pop fails while the queue is empty and push while it is full, so both sides
                    // spin.
                    while (!queue.pop(command))
                        ;
                    benchmark::DoNotOptimize(command);
                }
            });
        for (int i = 0; i < kCommands; ++i)
            while (!queue.push(Command{uint32_t(i)}))
                ;
        reader.join();
    }
    state.SetItemsProcessed(state.iterations() * kCommands);
}
BENCHMARK(SendCommands_Boost)->UseRealTime();
