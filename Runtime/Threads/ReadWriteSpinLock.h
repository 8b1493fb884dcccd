#pragma once

#include "Runtime/Core/Assert.h"

#include <atomic>
#include <cstdint>

/// Many readers or one writer, for sections of a few hundred instructions that are mostly read. One word, valid when
/// zeroed. Waiting threads spin; a steady stream of readers keeps a writer out. Not recursive. ReadWriteLock sleeps.
class ReadWriteSpinLock
{
public:
    void ReadLock()
    {
        uint64_t word = 0;
        if (!m_Word.compare_exchange_strong(word, 1))
            ReadLockContended(word);
    }
    void ReadUnlock()
    {
        const uint64_t word = m_Word.fetch_sub(1);
        Assert(word != 0 && word < kWriter, "only a reader unlocks for readers");
    }

    void WriteLock()
    {
        uint64_t word = 0;
        if (!m_Word.compare_exchange_strong(word, kWriter))
            WriteLockContended();
    }
    void WriteUnlock()
    {
        const uint64_t word = m_Word.exchange(0);
        Assert(word == kWriter, "only the writer unlocks for writers");
    }

    class AutoReadLock
    {
    public:
        explicit AutoReadLock(ReadWriteSpinLock& lock) : m_Lock(lock) { m_Lock.ReadLock(); }
        AutoReadLock(const AutoReadLock&) = delete;
        ~AutoReadLock() { m_Lock.ReadUnlock(); }

    private:
        ReadWriteSpinLock& m_Lock;
    };

    class AutoWriteLock
    {
    public:
        explicit AutoWriteLock(ReadWriteSpinLock& lock) : m_Lock(lock) { m_Lock.WriteLock(); }
        AutoWriteLock(const AutoWriteLock&) = delete;
        ~AutoWriteLock() { m_Lock.WriteUnlock(); }

    private:
        ReadWriteSpinLock& m_Lock;
    };

private:
    static constexpr uint64_t kWriter = 0xFFFFFFF1; // no count of readers gets there, and it stands out in a debugger

    void ReadLockContended(uint64_t word);
    void WriteLockContended();

    std::atomic<uint64_t> m_Word{0}; // the number of readers, or kWriter
};
