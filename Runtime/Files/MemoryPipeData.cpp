/*
 * Passes bytes from a writer to a reader through a queue of blocks of equal size. The writer fills
 * a block outside the queue and adds it once it is full; the reader copies from queued blocks by
 * position. Reading frees nothing: the reader calls ReleaseUpTo to return blocks to the pool,
 * where the writer looks for its next one. Queue and pool have a mutex each, and two signals wake
 * the side that waits. FinishWriting has to come last, as it hands over the partly filled block.
 */
#include "Runtime/Files/MemoryPipeData.h"

#include <algorithm>
#include <cstring>
#include <utility>

// --- The writer ---

uint64_t MemoryPipeData::Write(uint64_t, uint64_t size, const void* bytes)
{
    const uint8_t* input = static_cast<const uint8_t*>(bytes);
    uint64_t written = 0;
    while (written < size)
    {
        if (!m_CurrentBlock && !(m_CurrentBlock = AcquireBlock()))
            break;
        const uint64_t count = std::min(size - written, kBlockSize - m_WriteOffset);
        std::memcpy(m_CurrentBlock->bytes + m_WriteOffset, input + written, count);
        written += count;
        m_WriteOffset += count;
        if (m_WriteOffset == kBlockSize)
            QueueCurrentBlock();
    }
    return written;
}

/// Returns null when there is none, and the writer does not wait.
std::unique_ptr<MemoryPipeData::Block> MemoryPipeData::AcquireBlock()
{
    // The pool's mutex is let go before the wait, or ReleaseUpTo could not bring a block back.
    // Waking up promises no block, so the pool is looked at again.
    while (true)
    {
        {
            Mutex::AutoLock lock(m_PoolMutex);
            if (!m_Pool.empty())
            {
                std::unique_ptr<Block> block = std::move(m_Pool.back());
                m_Pool.pop_back();
                return block;
            }
            if (m_AllowGrowth || m_AllocatedBlocks < m_MaxPooledBlocks)
            {
                ++m_AllocatedBlocks;
                return std::make_unique<Block>();
            }
        }
        if (!m_IsBlocking)
            return nullptr;
        m_BlockFreed.Acquire();
    }
}

void MemoryPipeData::QueueCurrentBlock()
{
    {
        Mutex::AutoLock lock(m_QueueMutex);
        m_Queue.push_back(std::move(m_CurrentBlock));
        m_QueuedBytes += std::exchange(m_WriteOffset, 0);
    }
    m_DataAvailable.Release();
}

// No Write may follow, because Read finds a block by dividing the offset by kBlockSize, which
// needs every block but the last to be full.
void MemoryPipeData::FinishWriting()
{
    if (m_CurrentBlock)
        QueueCurrentBlock();
    {
        Mutex::AutoLock lock(m_QueueMutex);
        m_IsFinished = true;
    }
    m_DataAvailable.Release();
}

// --- The reader ---

uint64_t MemoryPipeData::Read(uint64_t position, uint64_t size, void* buffer)
{
    uint8_t* output = static_cast<uint8_t*>(buffer);
    uint64_t done = 0;
    while (done < size)
    {
        const uint8_t* source = nullptr;
        uint64_t count = 0;
        {
            Mutex::AutoLock lock(m_QueueMutex);
            if (position < m_ConsumedOffset)
                return 0;
            // If blocks held 100 bytes, position 250 with 200 bytes released would be byte 50 of
            // the first queued block.
            const uint64_t offset = position + done - m_ConsumedOffset;
            if (offset < m_QueuedBytes)
            {
                source = m_Queue[offset / kBlockSize]->bytes + offset % kBlockSize;
                count = std::min({size - done, m_QueuedBytes - offset, kBlockSize - offset % kBlockSize});
            }
            else if (m_IsFinished)
            {
                break;
            }
        }
        if (count > 0)
        {
            std::memcpy(output + done, source, count); // nobody but this thread lets the block go
            done += count;
        }
        else if (m_IsBlocking)
        {
            m_DataAvailable.Acquire();
        }
        else
        {
            break;
        }
    }
    return done;
}

void MemoryPipeData::ReleaseUpTo(uint64_t position)
{
    dynamic_array<std::unique_ptr<Block>> released(kMemTempAlloc);
    {
        Mutex::AutoLock lock(m_QueueMutex);
        // Only full blocks that end at or before the position are let go. If blocks held 100
        // bytes, position 250 would release the first two and leave m_ConsumedOffset at 200.
        while (m_QueuedBytes >= kBlockSize && m_ConsumedOffset + kBlockSize <= position)
        {
            released.push_back(std::move(m_Queue[released.size()]));
            m_ConsumedOffset += kBlockSize;
            m_QueuedBytes -= kBlockSize;
        }
        m_Queue.erase(m_Queue.begin(), m_Queue.begin() + released.size());
    }
    if (released.empty())
        return;
    {
        Mutex::AutoLock lock(m_PoolMutex);
        for (std::unique_ptr<Block>& block : released)
            if (m_Pool.size() < m_MaxPooledBlocks)
                m_Pool.push_back(std::move(block));
    }
    m_BlockFreed.Release();
}

// --- Both ---

void MemoryPipeData::SetBlocking(bool isBlocking)
{
    // The flag changes before the signals, so that a side that wakes up finds it cleared and
    // returns instead of waiting again.
    m_IsBlocking = isBlocking;
    if (isBlocking)
        return;
    m_BlockFreed.Release();
    m_DataAvailable.Release();
}

void MemoryPipeData::SetAllowGrowth(bool allowGrowth)
{
    Mutex::AutoLock lock(m_PoolMutex);
    m_AllowGrowth = allowGrowth;
}

void MemoryPipeData::SetMaxPooledBlocks(uint32_t count)
{
    Mutex::AutoLock lock(m_PoolMutex);
    // The limit can only rise: when it is 8, a call with 4 leaves it at 8.
    m_MaxPooledBlocks = std::max(m_MaxPooledBlocks, count);
}

uint64_t MemoryPipeData::GetLength()
{
    Mutex::AutoLock lock(m_QueueMutex);
    // Bytes already released still count, but those in the writer's current block don't yet.
    return m_ConsumedOffset + m_QueuedBytes;
}
