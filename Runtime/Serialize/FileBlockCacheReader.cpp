/*
 * Serves a file block by block from two buffers, and reads single ranges past them. LockCacheBlock
 * takes a block from the slot that has it or reads it at once, then may queue the following block
 * into the other slot. WaitFor must come before a slot's buffer or command is touched, as a queued
 * read still uses both. The range handed out holds only until the next lock, which may refill its
 * slot.
 */
#include "Runtime/Serialize/FileBlockCacheReader.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Files/AsyncReadManager.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <cstring>
#include <iterator>

FileBlockCacheReader::FileBlockCacheReader(MemLabelId label, core::string_ref path, uint64_t blockSize, bool readAhead)
    : m_Label(label)
    , m_Path(ResolvePath(path), label)
    , m_BlockSize(blockSize)
    , m_FileSize(::GetFileLength(m_Path))
    , m_ReadAhead(readAhead)
{
    GetAsyncReadManager().CloseCachedFile(m_Path); // another file may have taken its place
    m_DirectCommand.path = m_Path;
    const uint64_t longestRead = std::min(blockSize, m_FileSize); // most files are small
    for (Slot& slot : m_Slots)
    {
        slot.buffer = static_cast<uint8_t*>(AllocateWithLabel(longestRead, 16, label));
        slot.command.path = m_Path;
        slot.command.priority = 1;
    }
}

FileBlockCacheReader::~FileBlockCacheReader()
{
    for (Slot& slot : m_Slots)
    {
        // A queued read still writes to the buffer and signals the semaphore, so both must outlive
        // it.
        WaitFor(slot);
        FreeWithLabel(slot.buffer, m_Label);
    }
}

bool FileBlockCacheReader::DirectRead(void* destination, uint64_t position, uint64_t size)
{
    // The first test keeps the unsigned subtraction from wrapping: with 100 bytes, position 120
    // would seem to leave a huge rest.
    if (position > m_FileSize || m_FileSize - position < size)
        LogError("m_FileSize - position < size");
    m_DirectCommand.buffer = destination;
    m_DirectCommand.offset = position;
    m_DirectCommand.size = size;
    m_DirectCommand.bytesRead = 0;
    GetAsyncReadManager().SyncRequest(m_DirectCommand);
    const uint64_t bytesRead = m_DirectCommand.bytesRead;
    memset(static_cast<uint8_t*>(destination) + bytesRead, 0, size - bytesRead);
    return bytesRead == size;
}

bool FileBlockCacheReader::LockCacheBlock(uint64_t block, uint8_t*& start, uint8_t*& end)
{
    if (!HasBlock(block))
    {
        // A block behind the end is an empty range, and no error.
        start = end = m_Slots[0].buffer;
        return true;
    }

    Slot* slot = std::find_if(std::begin(m_Slots), std::end(m_Slots), [=](const Slot& s) { return s.block == block; });
    if (slot == std::end(m_Slots))
    {
        // At most one slot is pending here, since read-ahead starts beside a slot that was just
        // waited for. The idle one takes the block.
        slot = &m_Slots[m_Slots[1].isPending ? 0 : 1];
        PrepareRead(*slot, block);
        // A callback left from ReadBehind would signal with nobody waiting, and a later WaitFor
        // would return too early.
        slot->command.callback = nullptr;
        GetAsyncReadManager().SyncRequest(slot->command);
    }
    WaitFor(*slot);

    const AsyncReadCommand& read = slot->command;
    start = slot->buffer;
    end = start + read.size;
    const bool isComplete = read.bytesRead == read.size;
    if (!isComplete)
    {
        memset(start + read.bytesRead, 0, read.size - read.bytesRead);
        slot->block = kNoBlock; // the next attempt may succeed
    }

    Slot& other = m_Slots[slot == m_Slots ? 1 : 0];
    if (m_ReadAhead && !other.isPending && other.block != block + 1 && HasBlock(block + 1))
        ReadBehind(other, block + 1);
    return isComplete;
}

void FileBlockCacheReader::PrepareRead(Slot& slot, uint64_t block)
{
    WaitFor(slot);
    slot.block = block;
    slot.command.buffer = slot.buffer;
    slot.command.offset = block * m_BlockSize;
    // The last block may be shorter: of 150 bytes in blocks of 64, block 2 starts at 128 and has
    // 22. The block must exist, or the subtraction wraps.
    slot.command.size = std::min(m_BlockSize, m_FileSize - slot.command.offset);
    slot.command.bytesRead = 0;
}

/// Queues the read of a block that will be wanted next.
void FileBlockCacheReader::ReadBehind(Slot& slot, uint64_t block)
{
    PrepareRead(slot, block);
    slot.isPending = true;
    slot.command.userData = &slot.completed;
    slot.command.callback = [](AsyncReadCommand& command, ReadStatus)
    { static_cast<Semaphore*>(command.userData)->Signal(); };
    GetAsyncReadManager().Request(slot.command);
}

void FileBlockCacheReader::WaitFor(Slot& slot)
{
    if (slot.isPending)
        slot.completed.WaitForSignal();
    slot.isPending = false;
}
