#pragma once

#include <atomic>
#include <cstdint>

class BatchAllocator;

/// How the participants of a parallel-for job share its iterations: each owns some blocks of neighbouring ones, and
/// when it has done them takes over half of what another has left.
///
///     JobRanges ranges;
///     ranges.Prepare(batch, count, minimumBlockSize);
///     batch.Commit(label);
///     ranges.InitPhases();
///
/// Scripts know the layout.
struct JobRanges
{
    struct alignas(64) Phase // a cache line each: participants do not disturb one another
    {
        std::atomic<uint64_t> blocks; ///< what is left: the first block in the low half, the end in the high half
    };

    int32_t blockSize; ///< iterations
    int32_t participantCount;
    int32_t iterationCount;
    int32_t reserved;
    Phase* phases;
    void* reservedPointer;

    /// Plans room for the phases in the batch, whose commit stores their address here. Without a participant count
    /// there is one for each worker of the job system and one for the waiting thread, but no more than blocks.
    void Prepare(BatchAllocator& batch, int32_t iterationCount, int32_t minimumBlockSize,
                 int32_t participantCount = kAutomatic);

    void InitPhases();

    static constexpr int32_t kAutomatic = -1;
    static constexpr int32_t kMaximumParticipants = 255;
};
static_assert(sizeof(JobRanges) == 32);

/// Takes the participant's next block: the iterations from `begin` to `end`, exclusive. Returns false when there is
/// nothing left for anybody. A participant must go on until then: others may be cancelled, since their share will be
/// taken over.
///
///     for (int32_t begin, end; GetWorkStealingRange(ranges, participant, begin, end);)
///         for (int32_t i = begin; i < end; ++i)
///             ...
bool GetWorkStealingRange(JobRanges& ranges, int32_t participant, int32_t& begin, int32_t& end);
