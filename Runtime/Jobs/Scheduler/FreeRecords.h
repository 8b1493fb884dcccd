#pragma once

#include "Runtime/Jobs/Scheduler/FreeRecordQueue.h"

#include <algorithm>
#include <utility>

/// The free job records that one thread keeps for its next jobs: most jobs find a record here, still in the thread's
/// cache, and without a word to others. What a thread has too many or too few of goes through the shared queue, a whole
/// chain at a time.
///
/// The records of a chain are linked through their counts of dependencies; the first one also knows how many they are.
class FreeRecords
{
public:
    /// Chains are so short that all threads together keep only a part of the records from the others.
    static uint32_t GetChainLength(uint32_t threadCount)
    {
        return std::clamp(kJobRecordCount / 8 / threadCount, 1u, 32u);
    }

    FreeRecords(JobRecord* records, FreeRecordQueue& shared, uint32_t chainLength)
        : m_Records(records), m_Shared(shared), m_ChainLength(chainLength)
    {
    }

    /// FreeRecordQueue::kNone when there is none, here or in the queue.
    uint32_t Take()
    {
        if (m_Chain.length == 0)
            std::swap(m_Chain, m_Spare);
        if (m_Chain.length == 0)
        {
            const uint32_t first = m_Shared.Pop();
            if (first == FreeRecordQueue::kNone)
                return first;
            m_Chain = {first, m_Records[first].totalParticipants};
        }
        --m_Chain.length;
        return std::exchange(m_Chain.first,
                             m_Records[m_Chain.first].remainingDependencies.load(std::memory_order_relaxed));
    }

    void Return(uint32_t slot)
    {
        if (m_Chain.length == m_ChainLength)
        {
            Share(m_Spare);
            std::swap(m_Chain, m_Spare);
        }
        m_Records[slot].remainingDependencies.store(std::exchange(m_Chain.first, slot), std::memory_order_relaxed);
        ++m_Chain.length;
    }

    /// Gives all to the others, before the thread rests.
    void ShareAll()
    {
        Share(m_Chain);
        Share(m_Spare);
    }

private:
    struct Chain
    {
        uint32_t first = FreeRecordQueue::kNone;
        uint32_t length = 0;
    };

    void Share(Chain& chain)
    {
        if (chain.length != 0)
        {
            m_Records[chain.first].totalParticipants = uint8_t(chain.length);
            m_Shared.Push(chain.first);
        }
        chain = {};
    }

    JobRecord* m_Records;
    FreeRecordQueue& m_Shared;
    uint32_t m_ChainLength;
    Chain m_Chain;
    Chain m_Spare; // full, or empty
};
