#pragma once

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
    void ReadUnlock() { m_Word.fetch_sub(1); }

    void WriteLock()
    {
        uint64_t word = 0;
        if (!m_Word.compare_exchange_strong(word, kWriter))
            WriteLockContended();
    }
    void WriteUnlock() { m_Word.store(0); }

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
    static constexpr uint64_t kWriter = 0xFFFFFFF1;

    void ReadLockContended(uint64_t word);
    void WriteLockContended();

    std::atomic<uint64_t> m_Word{0}; // the number of readers, or kWriter
};
