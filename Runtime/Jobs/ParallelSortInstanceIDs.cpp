/*
 * Sorts an array of IDs in place with a chain of jobs. Short arrays, or any array when there are
 * no workers, get one job with std::sort. Otherwise one job picks splitters from samples, parallel
 * jobs sort blocks of the input and note where each bucket's values end, and further parallel jobs
 * gather one bucket each into a second array, which is copied back at the end. All jobs share one
 * SampleSort; its fields are written in one step and only read in later ones, so the fences
 * between the steps are the only synchronisation.
 */
#include "Runtime/Jobs/ParallelSortInstanceIDs.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Allocator/BatchAllocator.h"
#include "Runtime/Jobs/JobBatchDispatcher.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>

namespace
{
constexpr size_t kBlockSize = 256;
constexpr size_t kMaximumBuckets = 16;
constexpr size_t kSamplesPerBucket = 16;

/// A sample sort. Each block is sorted by itself and so falls into runs, one for each bucket of values; then each
/// bucket is gathered from the blocks and sorted. The last job deletes it.
struct SampleSort
{
    int32_t* begin;
    size_t count;
    size_t blockCount;
    size_t bucketCount;
    int32_t splitters[kMaximumBuckets]; ///< the largest value of each bucket; the last one has no limit
    // Running totals, as positions in `sorted`: a bucket begins where the one before it ends.
    size_t bucketEnds[kMaximumBuckets];
    uint32_t* runEnds; ///< for each block and bucket, from the block's start
    int32_t* sorted;

    static SampleSort& Get(void* userData) { return *static_cast<SampleSort*>(userData); }

    uint32_t GetRunEnd(size_t block, size_t bucket) const { return runEnds[block * bucketCount + bucket]; }
    uint32_t GetRunBegin(size_t block, size_t bucket) const { return bucket == 0 ? 0 : GetRunEnd(block, bucket - 1); }

    static void SortWholeRangeJob(void* userData)
    {
        SampleSort& sort = Get(userData);
        std::sort(sort.begin, sort.begin + sort.count);
        FreeWithLabel(&sort, kMemTempJobAlloc);
    }

    // Must run before the blocks are sorted, since it reads the input while nobody moves values in
    // it.
    static void PickSplittersJob(void* userData)
    {
        SampleSort& sort = Get(userData);
        int32_t samples[kMaximumBuckets * kSamplesPerBucket];
        const size_t sampleCount = sort.bucketCount * kSamplesPerBucket;
        // Samples lie at even distances up to the last value: for 1000 IDs and 4 buckets there are
        // 64, from index 15 to index 999. The count must not be 0, which the threshold in
        // ParallelSortInstanceIDs ensures.
        for (size_t i = 0; i < sampleCount; ++i)
            samples[i] = sort.begin[(i + 1) * (sort.count - 1) / sampleCount];
        std::sort(samples, samples + sampleCount);
        // Of 64 sorted samples, 4 buckets take those at 15, 31, 47 and 63.
        for (size_t i = 0; i < sort.bucketCount; ++i)
            sort.splitters[i] = samples[(i + 1) * (sampleCount - 1) / sort.bucketCount];
    }

    static void SortBlockJob(void* userData, uint32_t block)
    {
        SampleSort& sort = Get(userData);
        int32_t* const first = sort.begin + block * kBlockSize;
        int32_t* const last = std::min(first + kBlockSize, sort.begin + sort.count);
        std::sort(first, last);
        uint32_t* const ends = sort.runEnds + block * sort.bucketCount;
        const int32_t* position = first;
        for (size_t bucket = 0; bucket + 1 < sort.bucketCount; ++bucket)
        {
            // The splitters ascend, so the search can go on from the last run's end. Values equal
            // to a splitter stay in its bucket in every block, and repeated splitters just give
            // empty runs. A block of 3, 5, 5, 9 with the splitter 5 has its first run end at 3.
            position = std::upper_bound(position, const_cast<const int32_t*>(last), sort.splitters[bucket]);
            ends[bucket] = uint32_t(position - first);
        }
        // The last run takes the whole rest, because values may be larger than any sample.
        ends[sort.bucketCount - 1] = uint32_t(last - first);
    }

    // Needs the run ends of all blocks, so it runs as the completion of the block sort. If two
    // blocks have 100 and 60 values for bucket 0, that bucket ends at 160 and bucket 1 begins
    // there.
    static void ComputeBucketOffsetsJob(void* userData)
    {
        SampleSort& sort = Get(userData);
        size_t end = 0;
        for (size_t bucket = 0; bucket < sort.bucketCount; ++bucket)
        {
            for (size_t block = 0; block < sort.blockCount; ++block)
                end += sort.GetRunEnd(block, bucket) - sort.GetRunBegin(block, bucket);
            sort.bucketEnds[bucket] = end;
        }
    }

    static void GatherAndSortBucketJob(void* userData, uint32_t bucket)
    {
        SampleSort& sort = Get(userData);
        // The buckets' ranges in `sorted` do not overlap, so these jobs can write side by side
        // without locks.
        int32_t* const first = sort.sorted + (bucket == 0 ? 0 : sort.bucketEnds[bucket - 1]);
        int32_t* last = first;
        for (size_t block = 0; block < sort.blockCount; ++block)
        {
            const int32_t* source = sort.begin + block * kBlockSize;
            last = std::copy(source + sort.GetRunBegin(block, bucket), source + sort.GetRunEnd(block, bucket), last);
        }
        // The runs are sorted one by one, but not across blocks.
        std::sort(first, last);
    }

    static void CopyBackJob(void* userData)
    {
        SampleSort& sort = Get(userData);
        std::copy_n(sort.sorted, sort.count, sort.begin);
        // The run ends and the second array come from the same batch as the sort itself and go
        // with it.
        FreeWithLabel(&sort, kMemTempJobAlloc);
    }
};
} // namespace

void ParallelSortInstanceIDs(JobFence& fence, int32_t* begin, int32_t* end, const JobFence& dependsOn)
{
    const size_t count = end - begin;
    const size_t workers = GetJobQueueWorkerCount();
    const bool isWorthIt = count >= kBlockSize && workers > 0;
    const size_t blockCount = DivideUp(count, kBlockSize);
    constexpr size_t kSmallestBucket = 64;
    // No more buckets than threads that can work on them, nor so many that they get tiny: 1000 IDs
    // and 7 workers give 4 blocks and 8 buckets.
    const size_t bucketCount = std::min({workers + 1, kMaximumBuckets, DivideUp(count, kSmallestBucket)});

    SampleSort* sort;
    BatchAllocator batch;
    const int32_t root = batch.Add(&sort, 1);
    // The single job uses neither array, so no room is planned for them.
    if (isWorthIt)
    {
        batch.AddInside<uint32_t>(root, offsetof(SampleSort, runEnds), blockCount * bucketCount);
        batch.AddInside<int32_t>(root, offsetof(SampleSort, sorted), count);
    }
    batch.Commit(kMemTempJobAlloc, true);
    // `sort` points to memory only after the commit.
    sort->begin = begin;
    sort->count = count;
    // An empty range comes this way too: its job sorts nothing, frees the memory and completes the
    // fence.
    if (!isWorthIt)
        return ScheduleJobDepends(fence, &SampleSort::SortWholeRangeJob, sort, dependsOn);
    sort->blockCount = blockCount;
    sort->bucketCount = bucketCount;

    JobBatchDispatcher dispatcher;
    JobFence splitters, blocks;
    dispatcher.ScheduleJobDepends(splitters, &SampleSort::PickSplittersJob, sort, dependsOn);
    dispatcher.ScheduleJobForEachDepends(blocks, &SampleSort::SortBlockJob, sort, uint32_t(blockCount), splitters,
                                         &SampleSort::ComputeBucketOffsetsJob);
    // The caller's fence belongs to this last step. Its completion copies the result back, so the
    // range is sorted once the fence is done.
    dispatcher.ScheduleJobForEachDepends(fence, &SampleSort::GatherAndSortBucketJob, sort, uint32_t(bucketCount),
                                         blocks, &SampleSort::CopyBackJob);
}
