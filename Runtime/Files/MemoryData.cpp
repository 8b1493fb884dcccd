/*
 * Holds the bytes of files in memory, in blocks of 8192 bytes or in one buffer, and gives access
 * to them through open handles. A call on an entry goes from the accessor to the entry's handle,
 * which checks the mode and keeps the position, and on to the data, which copies bytes under its
 * own mutex. Methods of the block data call each other while they hold that mutex, so a thread
 * must be able to take it twice. A handle owns one reference to its data and gives it back when it
 * is deleted.
 */
#include "Runtime/Files/MemoryData.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <cstring>

// --- Blocks ---

uint64_t MemoryBlockData::Read(uint64_t position, uint64_t size, void* buffer)
{
    Mutex::AutoLock lock(m_Mutex);
    size = position < m_Length ? std::min(size, m_Length - position) : 0;
    uint8_t* output = static_cast<uint8_t*>(buffer);
    for (uint64_t left = size; left > 0;)
    {
        // Position 10000 lies in block 1 at offset 1808, so at most 6384 bytes are copied before
        // the next round starts at offset 0 of block 2.
        const Block* block = m_Blocks[position / kBlockSize].get();
        const uint64_t offset = position % kBlockSize;
        const uint64_t count = std::min(left, kBlockSize - offset);
        if (block)
            std::memcpy(output, block->bytes + offset, count);
        else
            std::memset(output, 0, count);
        output += count;
        position += count;
        left -= count;
    }
    return size;
}

uint64_t MemoryBlockData::Write(uint64_t position, uint64_t size, const void* bytes)
{
    Mutex::AutoLock lock(m_Mutex);
    // Growing first makes the block table long enough for the loop below. A write that starts past
    // the end leaves a gap, and it reads as zeros.
    if (position + size > m_Length)
        SetLength(position + size);
    const uint8_t* input = static_cast<const uint8_t*>(bytes);
    for (uint64_t left = size; left > 0;)
    {
        std::unique_ptr<Block>& block = m_Blocks[position / kBlockSize];
        if (!block)
            block = std::make_unique<Block>();
        const uint64_t offset = position % kBlockSize;
        const uint64_t count = std::min(left, kBlockSize - offset);
        std::memcpy(block->bytes + offset, input, count);
        input += count;
        position += count;
        left -= count;
    }
    return size;
}

void MemoryBlockData::SetLength(uint64_t length)
{
    Mutex::AutoLock lock(m_Mutex);
    m_Blocks.resize(DivideUp(length, kBlockSize));
    // The rest of a block that is cut short is cleared, or its old bytes would come back when the
    // file grows again. Cut to 10000 bytes, the file keeps two blocks, and the second is cleared
    // from byte 1808 on.
    if (length < m_Length && length % kBlockSize != 0 && m_Blocks.back())
        std::fill(m_Blocks.back()->bytes + length % kBlockSize, std::end(m_Blocks.back()->bytes), 0);
    m_Length = length;
}

uint64_t MemoryBlockData::GetLength()
{
    Mutex::AutoLock lock(m_Mutex);
    return m_Length;
}

/// A copy, unless one block holds them all. Changes to a copy are lost.
uint8_t* MemoryBlockData::Lock()
{
    // The mutex stays held after this returns, and Unlock lets it go. Each Lock therefore needs
    // its Unlock, even one that returned null.
    m_Mutex.Lock();
    if (m_Length == 0)
        return nullptr;
    if (m_Length <= kBlockSize && m_Blocks[0])
        return m_Blocks[0]->bytes;
    uint8_t* bytes = static_cast<uint8_t*>(AllocateWithLabel(m_Length, 16, kMemFile));
    Read(0, m_Length, bytes);
    return bytes;
}

void MemoryBlockData::Unlock(uint8_t* bytes)
{
    // Any address but that of the first block is the copy that Lock allocated. Null is tested
    // first, as an empty file has no first block to look at.
    if (bytes && (!m_Blocks[0] || bytes != m_Blocks[0]->bytes))
        FreeWithLabel(bytes, kMemFile);
    m_Mutex.Unlock();
}

MemoryData* MemoryBlockData::Clone()
{
    Mutex::AutoLock lock(m_Mutex);
    MemoryBlockData* clone = new MemoryBlockData;
    clone->m_Length = m_Length;
    // Blocks that were never written stay null in the clone, so gaps take no memory there either.
    for (const std::unique_ptr<Block>& block : m_Blocks)
        clone->m_Blocks.push_back(block ? std::make_unique<Block>(*block) : nullptr);
    return clone;
}

// --- One buffer ---

uint64_t MemoryBufferData::Read(uint64_t position, uint64_t size, void* buffer)
{
    Mutex::AutoLock lock(m_Mutex);
    if (position >= m_Bytes.size())
        return 0;
    size = std::min(size, m_Bytes.size() - position);
    std::memcpy(buffer, m_Bytes.data() + position, size);
    return size;
}

uint64_t MemoryBufferData::Write(uint64_t position, uint64_t size, const void* bytes)
{
    Mutex::AutoLock lock(m_Mutex);
    if (!m_Bytes.owns_memory())
    {
        // The caller's buffer can't grow, so a write over its end is cut short: with a capacity of
        // 100, 30 bytes at position 90 become 10.
        if (position >= m_Bytes.capacity())
            return 0;
        size = std::min(size, m_Bytes.capacity() - position);
    }
    if (position + size > m_Bytes.size())
        m_Bytes.resize(position + size);
    std::memcpy(m_Bytes.data() + position, bytes, size);
    return size;
}

void MemoryBufferData::SetLength(uint64_t length)
{
    Mutex::AutoLock lock(m_Mutex);
    m_Bytes.resize(length);
}

uint64_t MemoryBufferData::GetLength()
{
    Mutex::AutoLock lock(m_Mutex);
    return m_Bytes.size();
}

uint8_t* MemoryBufferData::Lock()
{
    m_Mutex.Lock();
    return m_Bytes.empty() ? nullptr : m_Bytes.data();
}

void MemoryBufferData::Unlock(uint8_t*)
{
    m_Mutex.Unlock();
}

MemoryData* MemoryBufferData::Clone()
{
    Mutex::AutoLock lock(m_Mutex);
    MemoryBufferData* clone = new MemoryBufferData;
    clone->m_Bytes.assign(m_Bytes.begin(), m_Bytes.end());
    return clone;
}

// --- Open files ---

bool MemoryFileHandle::ReadAt(uint64_t position, uint64_t size, void* buffer, uint64_t& bytesRead)
{
    bytesRead = 0;
    if (m_Mode != kFileModeRead && m_Mode != kFileModeReadWrite)
        return false;
    bytesRead = m_Data->Read(position, size, buffer);
    // Reading nothing is a success up to and including the end of the file, and a failure past it.
    // The handle's position stays as it was.
    if (bytesRead == 0)
        return position <= m_Data->GetLength();
    m_Position = position + bytesRead;
    return true;
}

bool MemoryFileHandle::WriteAt(uint64_t position, uint64_t size, const void* bytes, uint64_t& bytesWritten)
{
    bytesWritten = 0;
    if (m_Mode == kFileModeRead)
        return false;
    // A short write still returns true, so the caller has to compare bytesWritten with size.
    bytesWritten = m_Data->Write(position, size, bytes);
    m_Position = position + bytesWritten;
    return true;
}

bool MemoryFileHandle::Seek(int64_t offset, FileSeekOrigin origin)
{
    const uint64_t length = m_Data->GetLength();
    // The sums are unsigned, so a target before the start wraps to a huge number and fails the
    // test below, as position 10 with offset -20 does. From the end of 100 bytes, offset 10 gives
    // 90.
    const uint64_t target = origin == kSeekBegin     ? offset
                            : origin == kSeekCurrent ? m_Position + offset
                                                     : length - offset; // counted backwards, unlike on disk
    if (target > length)
        return false;
    m_Position = target;
    return true;
}

bool MemoryFileHandle::SetLength(uint64_t length)
{
    if (m_Mode == kFileModeRead)
        return false;
    m_Data->SetLength(length);
    return true;
}

static MemoryFileHandle* GetHandle(const FileSystemEntry& entry)
{
    return static_cast<MemoryFileHandle*>(entry.openHandle);
}

bool MemoryFileAccessor::Open(FileSystemEntry& entry, FileMode mode, uint32_t)
{
    // The handle takes over a reference, so one is added for it here; the accessor keeps its own.
    m_Data.Retain();
    entry.openHandle = new MemoryFileHandle(&m_Data, mode);
    return true;
}

bool MemoryFileAccessor::Close(FileSystemEntry& entry)
{
    delete GetHandle(entry);
    entry.openHandle = nullptr;
    return true;
}

bool MemoryFileAccessor::ReadAt(FileSystemEntry& entry, uint64_t position, uint64_t size, void* buffer,
                                uint64_t& bytesRead, uint32_t)
{
    return GetHandle(entry) && GetHandle(entry)->ReadAt(position, size, buffer, bytesRead);
}

bool MemoryFileAccessor::Read(FileSystemEntry& entry, uint64_t size, void* buffer, uint64_t& bytesRead, uint32_t flags)
{
    return ReadAt(entry, GetPosition(entry), size, buffer, bytesRead, flags);
}

bool MemoryFileAccessor::Write(FileSystemEntry& entry, uint64_t size, const void* bytes, uint64_t& bytesWritten)
{
    return GetHandle(entry) && GetHandle(entry)->WriteAt(GetPosition(entry), size, bytes, bytesWritten);
}

bool MemoryFileAccessor::Seek(FileSystemEntry& entry, int64_t offset, FileSeekOrigin origin)
{
    return GetHandle(entry) && GetHandle(entry)->Seek(offset, origin);
}

uint64_t MemoryFileAccessor::GetPosition(FileSystemEntry& entry)
{
    return GetHandle(entry) ? GetHandle(entry)->GetPosition() : 0;
}

bool MemoryFileAccessor::SetLength(FileSystemEntry& entry, uint64_t length)
{
    return GetHandle(entry) && GetHandle(entry)->SetLength(length);
}
