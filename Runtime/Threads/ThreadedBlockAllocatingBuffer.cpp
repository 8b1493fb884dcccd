/*
 * Lets a stream grow without bound: an item that does not fit makes the writer allocate a block,
 * and the reader moves on at the same item, since both compare the same sizes. Blocks stay in a
 * locked list until Reset frees them.
 */
#include "Runtime/Threads/ThreadedBlockAllocatingBuffer.h"

#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

ThreadedBlockAllocatingBuffer::ThreadedBlockAllocatingBuffer(MemLabelId label)
    : ThreadedStreamBuffer(kBlocks, 0, label), m_Blocks(label)
{
}

void ThreadedBlockAllocatingBuffer::Create(uint32_t minimumBlockSize, AllocateBlockFunction allocateBlock,
                                           FreeBlockFunction freeBlock)
{
    // Must come first, as the old blocks belong to the old free function.
    Reset();
    SetFlushThreshold(minimumBlockSize);
    m_MinimumBlockSize = minimumBlockSize;
    m_AllocateBlock = allocateBlock;
    m_FreeBlock = freeBlock;
}

void ThreadedBlockAllocatingBuffer::Reset()
{
    for (const Block& block : m_Blocks)
        m_FreeBlock(block.data, block.size);
    m_Blocks.clear();
    m_BlockCount = 0;
    m_NextBlock = 0;
    m_ReadTotal = 0;
    m_WriteTotal = 0;
    m_Reader = View();
    m_Writer = View();
}

void ThreadedBlockAllocatingBuffer::SetReadOnly(bool readOnly)
{
    if (readOnly)
        m_Writer.position = m_Writer.limit; // the next write notices
    m_IsReadOnly = readOnly;
}

void ThreadedBlockAllocatingBuffer::MoveTo(View& view, const Block& block)
{
    // Counts the whole old block, with its unused tail, so that both sides get the same totals:
    // after blocks of 4096 and 6000 bytes the third starts at 10096.
    view.lapBase += view.size;
    view.buffer = block.data;
    view.size = block.size;
    view.position = 0;
}

ThreadedStreamBuffer::Range ThreadedBlockAllocatingBuffer::HandleWriteOverflow(Range range)
{
    if (m_IsReadOnly)
        LogError("Not allowed to write to a readonly ThreadedBlockAllocatingBuffer");

    const uint32_t wanted = range.end - range.begin;
    const uint32_t size = std::max(m_MinimumBlockSize, wanted);
    const Block block = {static_cast<uint8_t*>(m_AllocateBlock(size)), size};
    {
        SimpleLock::AutoLock lock(m_BlocksLock);
        m_Blocks.push_back(block);
    }
    MoveTo(m_Writer, block);
    m_Writer.limit = size;
    // Raised after the block is in the list, as the reader may take it at once, and before
    // SubmitWrite, which may wake the reader to look at this count.
    m_BlockCount.fetch_add(1);
    SubmitWrite(); // the end of the last block is also news
    return {0, wanted};
}

ThreadedStreamBuffer::Range ThreadedBlockAllocatingBuffer::HandleReadOverflow(Range range)
{
    if (range.end > m_Reader.size)
    {
        WaitAsReader([this] { return m_BlockCount.load() > m_NextBlock; });
        SimpleLock::AutoLock lock(m_BlocksLock);
        MoveTo(m_Reader, m_Blocks[m_NextBlock++]);
        range = {0, range.end - range.begin};
    }
    WaitForData(range.end);
    return range;
}
