#pragma once

#include "Runtime/Jobs/Scheduler/JobRecord.h"

#include <utility>

/// Free job records on their way between threads, in chains, each named by its first slot: see FreeRecords. They leave
/// in the order in which they came. Lock-free, for any number of threads.
///
/// A position counts laps in its upper bits and has the place in the ring in its lower 12. Each place says in which lap
/// it was written, so that a thread which comes late notices.
class FreeRecordQueue
{
public:
    static constexpr uint32_t kNone = 0xFFFF;

    FreeRecordQueue()
    {
        for (std::atomic<uint64_t>& place : m_Places)
            place.store(kLap | kNone, std::memory_order_relaxed);
    }

    /// Returns kNone when it is empty.
    uint32_t Pop()
    {
        uint64_t head = m_Head.load();
        for (uint64_t position = head;;)
        {
            std::atomic<uint64_t>& place = m_Places[GetIndex(position)];
            uint64_t value = place.load();
            if (GetLap(value) == GetLap(position))
            {
                if (uint16_t(value) == kNone)
                    return kNone;
                if (place.compare_exchange_strong(value, (GetLap(position) + kLap) | kNone))
                {
                    m_Head.compare_exchange_strong(head, GetNext(position));
                    return uint16_t(value);
                }
            }
            position = GetNextToTry(m_Head, head, position);
        }
    }

    void Push(uint32_t slot)
    {
        uint64_t tail = m_Tail.load();
        for (uint64_t position = tail;;)
        {
            uint64_t value = GetLap(position) | kNone;
            if (m_Places[GetIndex(position)].compare_exchange_strong(value, GetLap(position) | slot))
            {
                m_Tail.compare_exchange_strong(tail, GetNext(position));
                return;
            }
            position = GetNextToTry(m_Tail, tail, position);
        }
    }

private:
    static constexpr uint64_t kLap = 0x10000;

    static uint32_t GetIndex(uint64_t position) { return position % kJobRecordCount; }
    static uint64_t GetLap(uint64_t position) { return position & ~(kLap - 1); }
    static uint64_t GetNext(uint64_t position)
    {
        return GetIndex(position) == kJobRecordCount - 1 ? GetLap(position) + kLap : position + 1;
    }

    /// Call it after another thread was faster at `position`. That thread may not have moved the end on yet.
    static uint64_t GetNextToTry(const std::atomic<uint64_t>& end, uint64_t& lastSeen, uint64_t position)
    {
        const uint64_t now = end.load();
        return std::exchange(lastSeen, now) == now ? GetNext(position) : now;
    }

    alignas(64) std::atomic<uint64_t> m_Head{kLap};
    alignas(64) std::atomic<uint64_t> m_Tail{kLap};
    alignas(64) std::atomic<uint64_t> m_Places[kJobRecordCount];
};
