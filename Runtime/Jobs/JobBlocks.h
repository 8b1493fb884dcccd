#pragma once

#include "Runtime/Jobs/JobFence.h"

#include <cstddef>
#include <cstdint>

// Divides work into blocks, for jobs that each take one:
//
//     JobBlock blocks[kMaximumJobBlocks];
//     const size_t count = SplitIntoJobBlocks(blocks, renderers.size(), 64);
//     ScheduleJobForEach(fence, &CullBlock, &data, count);
//
// or, to wait for the end:
//
//     ForEachJobBlock(renderers.size(), 64, [&](size_t first, size_t end) { ... });
//
// Counts and sizes are at least 1.

/// Some neighbouring iterations.
struct JobBlock
{
    uint64_t first;
    uint64_t count;
    uint64_t blockCount; ///< how many blocks there are
};

constexpr size_t kMaximumJobBlocks = 16;

/// How many blocks to make: a few for each worker, of at least the given size, except that the last may be smaller. 1
/// without workers.
size_t CalculateJobBlockCount(uint64_t iterationCount, uint64_t minimumBlockSize);

/// The same, but no more than workers.
size_t CalculateJobBlockCountForWorkers(uint64_t iterationCount, uint64_t minimumBlockSize);

/// The same, with the main thread as one more worker.
size_t CalculateJobBlockCountWithMainThread(uint64_t iterationCount, uint64_t minimumBlockSize);

/// Returns how many blocks were filled in, at most kMaximumJobBlocks.
size_t SplitIntoJobBlocks(JobBlock* blocks, uint64_t iterationCount, uint64_t minimumBlockSize);

/// Does the same for a wanted number of blocks. There may be fewer.
size_t SplitIntoJobBlocksByCount(JobBlock* blocks, uint64_t iterationCount, size_t blockCount);

/// For jobs that filter. Each has set its block's count to the number of items that it has left, at the block's
/// beginning. Moves the items together, and returns how many there are.
template <class T>
size_t CompactJobBlocks(T* items, const JobBlock* blocks)
{
    size_t count = blocks[0].count;
    for (uint64_t i = 1; i < blocks[0].blockCount; ++i)
    {
        __builtin_memmove(items + count, items + blocks[i].first, blocks[i].count * sizeof(T));
        count += blocks[i].count;
    }
    return count;
}

/// Calls `function(first, end)` for blocks of the indices below `count`, on several threads, and waits for them. The
/// calling thread alone takes a single block.
template <class Function>
void ForEachJobBlock(size_t count, size_t minimumBlockSize, Function function)
{
    if (count <= minimumBlockSize)
        return function(size_t(0), count);
    struct Work
    {
        JobBlock blocks[kMaximumJobBlocks];
        Function* function;
    } work;
    work.function = &function;
    const auto run = [](void* userData, uint32_t index)
    {
        const Work& work = *static_cast<Work*>(userData);
        const JobBlock& block = work.blocks[index];
        (*work.function)(block.first, block.first + block.count);
    };
    JobFence fence;
    ScheduleJobForEach(fence, run, &work, uint32_t(SplitIntoJobBlocks(work.blocks, count, minimumBlockSize)));
    SyncFence(fence);
}
