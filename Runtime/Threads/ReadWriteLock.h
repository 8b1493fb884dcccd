#pragma once

#include "Runtime/Core/Assert.h"
#include "Stavlex/Semaphore.h"

/// Lets any number of readers in, or one writer. Writers go before readers that come later. Neither side is recursive,
/// and a reader cannot become a writer.
///
///     ReadWriteLock::AutoReadLock lock(m_HandlersLock);
class ReadWriteLock
{
public:
    void ReadLock()
    {
        uint64_t state = m_State.load();
        while (!m_State.compare_exchange_weak(state, state + (state >= kWriter ? kWaitingReader : kActiveReader)))
            ;
        if (state >= kWriter)
            m_ReaderSemaphore.Acquire();
    }

    void ReadUnlock()
    {
        const uint64_t state = m_State.fetch_sub(kActiveReader);
        Assert((state & kReaderMask) != 0, "only a reader unlocks for readers");
        if ((state & kReaderMask) == 1 && state >= kWriter)
            m_WriterSemaphore.Release();
    }

    void WriteLock()
    {
        const uint64_t state = m_State.fetch_add(kWriter);
        if (state >= kWriter || (state & kReaderMask) != 0)
            m_WriterSemaphore.Acquire();
    }

    void WriteUnlock();

    class AutoReadLock
    {
    public:
        explicit AutoReadLock(ReadWriteLock& lock) : m_Lock(lock) { m_Lock.ReadLock(); }
        AutoReadLock(const AutoReadLock&) = delete;
        ~AutoReadLock() { m_Lock.ReadUnlock(); }

    private:
        ReadWriteLock& m_Lock;
    };

    class AutoWriteLock
    {
    public:
        explicit AutoWriteLock(ReadWriteLock& lock) : m_Lock(lock) { m_Lock.WriteLock(); }
        AutoWriteLock(const AutoWriteLock&) = delete;
        ~AutoWriteLock() { m_Lock.WriteUnlock(); }

    private:
        ReadWriteLock& m_Lock;
    };

private:
    // The state word: active readers, waiting readers (21 bits each), writers that hold or wait (22 bits).
    static constexpr uint64_t kActiveReader = 1;
    static constexpr uint64_t kWaitingReader = uint64_t(1) << 21;
    static constexpr uint64_t kWriter = uint64_t(1) << 42;
    static constexpr uint64_t kReaderMask = kWaitingReader - 1;

    std::atomic<uint64_t> m_State{0};
    Stavlex_Semaphore m_ReaderSemaphore;
    Stavlex_Semaphore m_WriterSemaphore;
};
