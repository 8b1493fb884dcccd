#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <pthread.h>

/// The right to read stored objects. A thread that has it may take it again, and gives it back as often.
///
/// A loading thread keeps it for a whole batch of objects, so that nobody else sees half of what belongs together. The
/// game doesn't stand still for that long: between two objects, the main thread may come in to read one of its own.
///
///     LoadingTurn::AutoLock turn(m_Turn);
///     for (const int32_t instanceID : batch)
///     {
///         m_Turn.LetMainThreadIn();
///         Read(instanceID);
///     }
class LoadingTurn
{
public:
    enum Entry
    {
        kBetweenBatches,
        kBetweenObjects, ///< or, on the main thread, between two objects of a batch: see IsWithinBatch
    };
    void Lock(Entry entry = kBetweenBatches);
    void Unlock();

    /// Whether the caller, who has the turn, has it between two objects of somebody else's batch.
    bool IsWithinBatch() const { return m_IsBatchInterrupted; }

    /// The caller has the turn before and after.
    void LetMainThreadIn();

    class AutoLock
    {
    public:
        explicit AutoLock(LoadingTurn& turn, Entry entry = kBetweenBatches) : m_Turn(turn) { m_Turn.Lock(entry); }
        AutoLock(const AutoLock&) = delete;
        ~AutoLock() { m_Turn.Unlock(); }

    private:
        LoadingTurn& m_Turn;
    };

private:
    void Take(uint32_t depth);

    std::mutex m_Mutex; // held briefly
    std::condition_variable m_Changed;
    std::atomic<pthread_t> m_Holder{};
    uint32_t m_Depth = 0;                      // the holder's
    std::atomic<bool> m_IsMainThreadWaiting{}; // to come in between
    bool m_IsBatchInterrupted = false;
};
