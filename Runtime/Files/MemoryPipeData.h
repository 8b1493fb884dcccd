#pragma once

#include "Runtime/Files/MemoryData.h"
#include "Stavlex/Semaphore.h"

/// A stream of bytes from one thread to another, in blocks. The writer is held up when the reader falls behind, and the
/// reader when there is nothing to read:
///
///     pipe.SetAllowGrowth(false);
///     pipe.Write(0, size, bytes);             // on one thread; where it writes is up to the pipe
///     pipe.FinishWriting();
///     ...
///     pipe.Read(position, size, buffer);      // on the other: again and again, for as long as it is not let go
///     pipe.ReleaseUpTo(position);
///
/// Blocks that the reader has let go are used again.
class MemoryPipeData final : public MemoryData
{
public:
    static constexpr uint64_t kBlockSize = 32 * 1024;

    // The writer's thread.

    /// Returns how many bytes there was room for: all of them, unless growth and waiting are off.
    uint64_t Write(uint64_t, uint64_t size, const void* bytes) override;
    void FinishWriting(); ///< hands over the last, shorter block

    // The reader's thread.

    /// Waits for all bytes that are asked for, or for the end of the stream. Gives nothing for bytes that were let go.
    uint64_t Read(uint64_t position, uint64_t size, void* buffer) override;
    void ReleaseUpTo(uint64_t position);

    // Any thread may call these.

    /// Sets whether reader and writer wait for one another, as they do at first. Otherwise they do what they can at
    /// once.
    void SetBlocking(bool isBlocking);
    /// Sets whether the writer may make any number of blocks, as it may at first. Otherwise there are never more than
    /// are kept for later: 4, unless SetMaxPooledBlocks allows more.
    void SetAllowGrowth(bool allowGrowth);
    void SetMaxPooledBlocks(uint32_t count); ///< never makes them fewer

    /// The number of bytes that have arrived for the reader so far.
    uint64_t GetLength() override;
    void SetLength(uint64_t) override {}
    uint8_t* Lock() override { return nullptr; }
    void Unlock(uint8_t*) override {}
    MemoryData* Clone() override { return nullptr; }

private:
    struct alignas(16) Block
    {
        uint8_t bytes[kBlockSize];
    };

    std::unique_ptr<Block> AcquireBlock();
    void QueueCurrentBlock();

    std::unique_ptr<Block> m_CurrentBlock; // the writer's own, as is the next one
    uint64_t m_WriteOffset = 0;

    Mutex m_QueueMutex; // guards the next ones; never held together with m_PoolMutex
    dynamic_array<std::unique_ptr<Block>> m_Queue{kMemFile};
    uint64_t m_ConsumedOffset = 0; // of the first block in the queue
    uint64_t m_QueuedBytes = 0;
    bool m_IsFinished = false;

    Mutex m_PoolMutex; // guards the next ones
    dynamic_array<std::unique_ptr<Block>> m_Pool{kMemFile};
    uint64_t m_AllocatedBlocks = 0; // ever
    uint32_t m_MaxPooledBlocks = 4;
    bool m_AllowGrowth = true;

    std::atomic<bool> m_IsBlocking{true};
    Stavlex_CappedSemaphore m_BlockFreed{1};
    Stavlex_CappedSemaphore m_DataAvailable{1};
};
