/*
 * Splits the iterations of a parallel-for job into blocks and hands them out without locks.
 * Prepare fixes the block size and the number of participants, InitPhases deals out the blocks,
 * and GetWorkStealingRange takes one block per call, from the caller's own phase first and then
 * from the others. Both ends of a phase's range share one 64-bit word, so that owner and thief
 * change them in a single atomic step.
 */
#include "Runtime/Jobs/JobRanges.h"

#include "Runtime/Allocator/BatchAllocator.h"
#include "Runtime/Jobs/JobSystem.h"

#include <algorithm>

namespace
{
uint64_t Pack(uint32_t begin, uint32_t end)
{
    return uint64_t(end) << 32 | begin;
}

// Rounds up, so the last block may be short: 10 iterations in blocks of 4 make 3 blocks.
uint32_t GetBlockCount(const JobRanges& ranges)
{
    return (int64_t(ranges.iterationCount) + ranges.blockSize - 1) / ranges.blockSize;
}
} // namespace

void JobRanges::Prepare(BatchAllocator& batch, int32_t count, int32_t minimumBlockSize, int32_t participants)
{
    blockSize = std::max(std::min(count, minimumBlockSize), 1);
    iterationCount = count;
    reserved = 0;
    reservedPointer = nullptr;
    // GetBlockCount reads blockSize and iterationCount, which must be set by now. With 7 workers
    // and 3 blocks there are 3 participants.
    if (participants == kAutomatic)
        participants = std::min<int64_t>(GetJobQueueWorkerCount() + 1, std::max(GetBlockCount(*this), 1u));
    participantCount = std::clamp(participants, 1, kMaximumParticipants);
    batch.Add(&phases, participantCount);
}

void JobRanges::InitPhases()
{
    const uint32_t blocks = GetBlockCount(*this);
    const uint32_t share = blocks / participantCount;
    for (int32_t i = 0; i < participantCount; ++i)
    {
        // The last participant also gets the remainder: 10 blocks among 4 are shared as 2, 2, 2
        // and 4.
        const bool last = i == participantCount - 1;
        phases[i].blocks.store(Pack(i * share, last ? blocks : (i + 1) * share), std::memory_order_relaxed);
    }
}

bool GetWorkStealingRange(JobRanges& ranges, int32_t participant, int32_t& begin, int32_t& end)
{
    const auto answer = [&](uint32_t block)
    {
        begin = int32_t(block) * ranges.blockSize;
        end = begin + std::min(ranges.blockSize, ranges.iterationCount - begin);
        return true;
    };

    std::atomic<uint64_t>& own = ranges.phases[participant].blocks;
    // This adds even when nothing is left. The begin then passes the end, which still counts as
    // empty.
    const uint64_t old = own.fetch_add(1);
    if (uint32_t(old) < uint32_t(old >> 32))
        return answer(uint32_t(old));

    for (int32_t i = 1; i < ranges.participantCount; ++i)
    {
        std::atomic<uint64_t>& other = ranges.phases[(participant + i) % ranges.participantCount].blocks;
        uint64_t blocks = other.load();
        while (uint32_t(blocks) < uint32_t(blocks >> 32))
        {
            const uint32_t first = uint32_t(blocks), last = uint32_t(blocks >> 32);
            // With blocks 2 to 9 left, the victim keeps 2 to 5, the caller runs 6 now and 7 to 9
            // go to its own phase. A single block leaves both phases empty.
            const uint32_t middle = first + (last - first) / 2;
            if (!other.compare_exchange_weak(blocks, Pack(first, middle)))
                continue;
            // A plain store is enough: the own phase is empty here, and thieves change only phases
            // that have blocks left.
            own.store(Pack(middle + 1, last));
            return answer(middle);
        }
    }
    begin = end = 0;
    return false;
}
