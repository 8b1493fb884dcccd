/*
 * Handles the writes that don't fit into the locked block. The sink may enlarge that block;
 * otherwise the data is spread over the blocks that follow. One block stays locked from InitWrite
 * to CompleteWriting.
 */
#include "Runtime/Serialize/CachedWriter.h"

#include "Runtime/Serialize/CacheReaderBase.h"

#include <algorithm>

void CachedWriter::InitWrite(CacheWriterBase& sink)
{
    m_Sink = &sink;
    m_Block = 0;
    m_BlockSize = sink.GetCacheSize();
    sink.LockCacheBlock(0, m_CacheStart, m_CacheEnd);
    m_Position = m_CacheStart;
}

bool CachedWriter::CompleteWriting()
{
    m_Sink->UnlockCacheBlock(m_Block);
    return m_Sink->CompleteWriting(GetPosition());
}

void CachedWriter::Align()
{
    constexpr uint8_t kZeros[3] = {};
    // After 5 bytes, -5 & 3 gives 3 zeros; after 8 it gives none.
    Write(kZeros, -(m_Position - m_CacheStart) & 3);
}

void CachedWriter::UpdateWriteCache(const void* data, uint64_t size)
{
    const uint64_t used = m_Position - m_CacheStart;
    // Asks only for the bytes that lack room. The block may move, so the position is restored from
    // its offset.
    m_Sink->ExtendCacheBlock(m_Block, m_CacheStart, m_CacheEnd, size - (m_CacheEnd - m_Position));
    m_Position = m_CacheStart + used;

    const uint8_t* input = static_cast<const uint8_t*>(data);
    while (true)
    {
        const uint64_t count = std::min<uint64_t>(size, m_CacheEnd - m_Position);
        memcpy(m_Position, input, count);
        m_Position += count;
        input += count;
        size -= count;
        if (size == 0)
            return;

        m_Sink->UnlockCacheBlock(m_Block);
        m_Sink->LockCacheBlock(++m_Block, m_CacheStart, m_CacheEnd);
        m_Position = m_CacheStart;
    }
}
