#pragma once

#include "Modules/Physics2D/Solver/SolverSettings2D.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Jobs/JobBlocks.h"

// How a step goes through its bodies, contacts and proxies. Where the job options allow it, jobs share the work:
//
//     ForEachBlock2D(bodies.size(), options.m_ClearBodyForcesPerJob, [&](size_t first, size_t end) { ... });
//
// A job changes nothing but its own items. What concerns others has to wait until all are done; then the thread that
// steps the world does it, in the order of the items, so that no result depends on which job was first:
//
//     BlockFindings2D<PhysicsContact2D*> changed;
//     changed.Find(contacts.size(), options.m_CollideContactsPerJob,
//                  [&](size_t first, size_t end, dynamic_array<PhysicsContact2D*>& found) { ... });
//     changed.ForEach([&](PhysicsContact2D* contact) { ... });

/// Calls `function(block, first, end)` for blocks of the indices below `count`, each of at least the given size.
/// Returns how many blocks there are.
template <class Function>
size_t RunBlocks2D(size_t count, int32_t minimumBlockSize, const Function& function)
{
    if (!g_SolverSettings2D.jobOptions.useMultithreading || count <= size_t(minimumBlockSize))
    {
        function(size_t(0), size_t(0), count);
        return 1;
    }
    struct Work
    {
        const Function& function;
        JobBlock blocks[kMaximumJobBlocks];
    } work = {function, {}};
    const auto run = [](void* userData, uint32_t index)
    {
        const Work& work = *static_cast<Work*>(userData);
        const JobBlock& block = work.blocks[index];
        work.function(size_t(index), block.first, block.first + block.count);
    };
    const size_t blockCount = SplitIntoJobBlocks(work.blocks, count, uint64_t(minimumBlockSize));
    JobFence fence;
    ScheduleJobForEach(fence, run, &work, uint32_t(blockCount));
    SyncFence(fence, true); // the step doesn't wait for other work
    return blockCount;
}

template <class Function>
void ForEachBlock2D(size_t count, int32_t minimumBlockSize, const Function& function)
{
    RunBlocks2D(count, minimumBlockSize, [&](size_t, size_t first, size_t end) { function(first, end); });
}

/// The findings of some items, in their order. The memory is kept for the next search.
template <class T>
class BlockFindings2D
{
public:
    /// Runs blocks as above. Each of them appends to a list of its own.
    template <class Function>
    void Find(size_t count, int32_t minimumBlockSize, const Function& find)
    {
        m_BlockCount = RunBlocks2D(count, minimumBlockSize,
                                   [&](size_t block, size_t first, size_t end)
                                   {
                                       m_Found[block].clear();
                                       find(first, end, m_Found[block]);
                                   });
    }

    template <class Function>
    void ForEach(const Function& function)
    {
        for (size_t i = 0; i < m_BlockCount; ++i)
            for (T& found : m_Found[i])
                function(found);
    }

    /// Returns all findings in one list.
    dynamic_array<T>& Combine()
    {
        for (size_t i = 1; i < m_BlockCount; ++i)
            m_Found[0].insert(m_Found[0].end(), m_Found[i].begin(), m_Found[i].end());
        m_BlockCount = 1;
        return m_Found[0];
    }

private:
    size_t m_BlockCount = 0;
    dynamic_array<T> m_Found[kMaximumJobBlocks];
};
