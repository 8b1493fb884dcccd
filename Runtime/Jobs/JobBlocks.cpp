/*
 * Picks a number of blocks from the workers, the iterations and the smallest useful size, then
 * cuts the iterations into equal blocks with a shorter rest at the end.
 */
#include "Runtime/Jobs/JobBlocks.h"

#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>

namespace
{
size_t CountBlocks(uint64_t workers, uint64_t iterationCount, uint64_t minimumBlockSize)
{
    // With 3 workers, 1000 iterations and a minimum of 64 this is the least of 8, 16 and 16: 8
    // blocks, of 125 each.
    return std::min<uint64_t>({2 * workers + 2, DivideUp(iterationCount, minimumBlockSize), kMaximumJobBlocks});
}
} // namespace

size_t CalculateJobBlockCount(uint64_t iterationCount, uint64_t minimumBlockSize)
{
    const size_t workers = GetJobQueueWorkerCount();
    return workers == 0 ? 1 : CountBlocks(workers, iterationCount, minimumBlockSize);
}

size_t CalculateJobBlockCountForWorkers(uint64_t iterationCount, uint64_t minimumBlockSize)
{
    const size_t workers = GetJobQueueWorkerCount();
    return workers == 0 ? 1 : std::min(CountBlocks(workers, iterationCount, minimumBlockSize), workers);
}

size_t CalculateJobBlockCountWithMainThread(uint64_t iterationCount, uint64_t minimumBlockSize)
{
    // At least 1 with the main thread, so no case for 0 is needed.
    const size_t workers = GetJobQueueWorkerCount() + 1;
    return std::min(CountBlocks(workers, iterationCount, minimumBlockSize), workers);
}

size_t SplitIntoJobBlocks(JobBlock* blocks, uint64_t iterationCount, uint64_t minimumBlockSize)
{
    return SplitIntoJobBlocksByCount(blocks, iterationCount, CalculateJobBlockCount(iterationCount, minimumBlockSize));
}

size_t SplitIntoJobBlocksByCount(JobBlock* blocks, uint64_t iterationCount, size_t wantedCount)
{
    // Rounding the size up can leave fewer blocks than wanted: 10 iterations in 6 blocks give a
    // size of 2, and so 5 blocks.
    const uint64_t size = DivideUp(iterationCount, wantedCount);
    const uint64_t count = DivideUp(iterationCount, size);
    for (uint64_t i = 0; i < count; ++i)
        blocks[i] = {i * size, std::min(size, iterationCount - i * size), count};
    return count;
}
