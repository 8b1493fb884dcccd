/*
 * Reads bytes of an archive's unpacked stream, decoding only the blocks that hold them. Open loads
 * the description and sums the block sizes into two tables of starts, which turn a position in the
 * stream into a block and a place in the file. Read walks over the wanted blocks: whole ones can
 * go straight to the destination, parts of packed ones go through a cache, and both get their
 * bytes from a CompressedReader. Separate mutexes guard the file, the cache, the decompressors and
 * each cached block. Reads belong between an opening and its Close, which may empty the cache.
 */
#include "Runtime/Files/Archives/ArchiveStorage.h"

#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <cstring>

static constexpr uint32_t kWindowSize = 64 * 1024;
static constexpr uint64_t kReadAheadSize = 4 * 1024 * 1024;

/// Gives compressed bytes. With a buffer it reads the file in large pieces, up to the end of the wanted blocks.
class ArchiveStorage::CompressedReader
{
public:
    // A buffer size of 0 sends each read directly to the file. The end is a position among the
    // compressed bytes, and the buffer is not filled beyond it.
    CompressedReader(ArchiveStorage& storage, uint64_t bufferSize, uint64_t end)
        : m_Storage(storage), m_BufferSize(bufferSize), m_End(end)
    {
    }

    bool Read(uint64_t position, uint64_t size, uint8_t* destination)
    {
        uint64_t bytesRead = 0;
        if (size >= m_BufferSize) // more than 2 GiB come in parts
        {
            while (size > 0 && m_Storage.ReadCompressed(position, size, destination, bytesRead) && bytesRead > 0)
            {
                position += bytesRead;
                destination += bytesRead;
                size -= bytesRead;
            }
            return size == 0;
        }
        while (size > 0)
        {
            const uint64_t offset = position - m_Start;
            // An empty buffer lands here too. With 4 MiB buffered from position 0, a read of 300
            // bytes that starts 100 bytes before their end copies 100, refills at 4 MiB and copies
            // the other 200.
            if (position < m_Start || offset >= m_Buffer.size())
            {
                m_Buffer.resize_uninitialized(std::min(m_BufferSize, m_End - position));
                m_Storage.ReadCompressed(position, m_Buffer.size(), m_Buffer.data(), bytesRead);
                m_Buffer.resize_uninitialized(bytesRead);
                m_Start = position;
                if (bytesRead == 0)
                    return false;
                continue;
            }
            const uint64_t available = std::min(size, m_Buffer.size() - offset);
            std::memcpy(destination, m_Buffer.data() + offset, available);
            position += available;
            destination += available;
            size -= available;
        }
        return true;
    }

private:
    ArchiveStorage& m_Storage;
    uint64_t m_BufferSize; // 0: none
    uint64_t m_End;
    uint64_t m_Start = 0;
    dynamic_array<uint8_t> m_Buffer{kMemTempAlloc};
};

void ArchiveStorage::Release()
{
    // The old value 1 means that this was the last reference. The memory order makes what other
    // holders wrote visible before the deletion.
    if (m_References.fetch_sub(1, std::memory_order_acq_rel) == 1)
        delete this;
}

// --- The file ---

ArchiveResult ArchiveStorage::Open(const FileSystemEntry& entry, uint64_t base, bool reportErrors)
{
    m_Entry = entry;
    // Opening counts as the first use, so a successful Open needs its own Close. Open is meant for
    // a fresh storage, as the tables below are appended to.
    m_OpenCount = 1;
    if (!m_File.Open(m_Entry, kFileModeRead))
    {
        if (reportErrors)
            LogError("Unable to open archive file: %s", m_Entry.Path());
        return kArchiveUnsupported;
    }
    m_LastModified = m_File.GetEntry().GetLastModified();

    ArchiveResult result = ReadArchiveDescription(m_File, base, m_Description);
    uint64_t uncompressed = 0, compressed = 0;
    for (const ArchiveBlock& block : m_Description.blocks)
    {
        // Each table gets one entry more than there are blocks: sizes of 100 and 50 give 0, 100,
        // 150. The last entry is the total, so index + 1 gives the end of any block.
        m_UncompressedStarts.push_back(uncompressed);
        m_CompressedStarts.push_back(compressed);
        uncompressed += block.uncompressedSize;
        compressed += block.compressedSize;
    }
    m_UncompressedStarts.push_back(uncompressed);
    m_CompressedStarts.push_back(compressed);
    if (result == kArchiveOK && m_Description.dataOffset + compressed > m_File.GetSize())
        result = kArchiveReadError; // cut short
    if (result == kArchiveOK)
        return result;

    if (result == kArchiveUnsupported && reportErrors)
        LogError("Unable to read header from archive file: %s", m_Entry.Path());
    Close();
    return result;
}

bool ArchiveStorage::EnsureOpen(bool reportErrors)
{
    Mutex::AutoLock lock(m_FileMutex);
    ++m_OpenCount; // a failed opening is closed, too
    // The description was read from the earlier content; in a changed file its offsets would point
    // at other bytes.
    if (m_File.IsOpen() && m_File.GetEntry().GetLastModified() == m_LastModified)
        return true;
    if (reportErrors)
        LogError("Archive file was modified while it was opened, and can no longer be accessed: %s", m_Entry.Path());
    return false;
}

void ArchiveStorage::Close()
{
    Mutex::AutoLock lock(m_FileMutex);
    if (--m_OpenCount > 0)
        return;
    // The file's mutex is taken before the cache's, and code that needs both must keep this order.
    // Clearing destroys the cached blocks, so no reader may be at work after the last use.
    Mutex::AutoLock cacheLock(m_CacheMutex);
    m_Cache.clear();
}

bool ArchiveStorage::ReadCompressed(uint64_t position, uint64_t size, void* destination, uint64_t& bytesRead)
{
    const uint64_t data = m_Description.dataOffset;
    Mutex::AutoLock lock(m_FileMutex);
    if (!m_Description.skipLzmaSizeField)
        return m_File.ReadAt(data + position, size, destination, bytesRead);

    // Positions count as if the size field were not there. Position 3 with 10 bytes takes 2 bytes
    // at 3, then 8 at 3 + 2 + 8 = 13. From position 5 on, head is 0 and one read is enough.
    const uint64_t head = position < kLzmaPropertiesSize ? std::min(size, kLzmaPropertiesSize - position) : 0;
    if (head > 0 && (!m_File.ReadAt(data + position, head, destination, bytesRead) || bytesRead < head || head == size))
        return bytesRead > 0;
    const bool succeeded = m_File.ReadAt(data + position + head + kLzmaSizeFieldSize, size - head,
                                         static_cast<uint8_t*>(destination) + head, bytesRead);
    bytesRead += head;
    return succeeded;
}

bool ArchiveStorage::GetLocalFileSystemName(const ArchiveNode& node, core::string& path, uint64_t& offset,
                                            uint64_t& size)
{
    uint64_t archiveOffset, archiveSize;
    const uint32_t first = FindBlock(node.offset);
    const uint32_t last = node.size > 0 ? FindBlock(node.offset + node.size - 1) : first;
    if (first == kNoBlock || last == kNoBlock ||
        std::any_of(m_Description.blocks.begin() + first, m_Description.blocks.begin() + last + 1,
                    [](const ArchiveBlock& block) { return block.GetCompression() != kArchiveStored; }) ||
        !m_Entry.GetLocalFileSystemName(path, archiveOffset, archiveSize))
        return false;
    // Swaps the block's start in the stream for its start among the packed bytes. Behind a block
    // of 100 bytes packed into 40, a node at 120 lies at 120 + 40 - 100 = 60 after dataOffset.
    offset = archiveOffset + m_Description.dataOffset + node.offset + m_CompressedStarts[first] -
             m_UncompressedStarts[first];
    size = node.size;
    return true;
}

// --- Blocks ---

bool ArchiveStorage::IsStreamed() const
{
    // ReadLegacy marks raw blocks as streamed too, but stored ones need no decoding and do not
    // count.
    return std::ranges::any_of(m_Description.blocks, [](const ArchiveBlock& block)
                               { return block.IsStreamed() && block.GetCompression() != kArchiveStored; });
}

uint32_t ArchiveStorage::FindBlock(uint64_t position) const
{
    if (m_UncompressedStarts.empty() || position >= m_UncompressedStarts.back())
        return kNoBlock;
    // The first start above the position belongs to the next block, hence the - 1. With starts 0,
    // 100, 150, position 100 is in block 1. Of several blocks with the same start the last is
    // found, which passes over empty ones.
    return uint32_t(std::upper_bound(m_UncompressedStarts.begin(), m_UncompressedStarts.end(), position) -
                    m_UncompressedStarts.begin() - 1);
}

const ArchiveDecompressor* ArchiveStorage::GetDecompressor(uint32_t kind)
{
    if (kind >= std::size(m_Decompressors))
    {
        CreateArchiveDecompressor(kind); // says that there is none
        return nullptr;
    }
    Mutex::AutoLock lock(m_DecompressorMutex);
    // Made at first use and kept from then on, so the pointer can be used after the lock is gone.
    // Several threads may then decompress with the same object at once.
    if (!m_Decompressors[kind])
        m_Decompressors[kind] = CreateArchiveDecompressor(kind);
    return m_Decompressors[kind].get();
}

bool ArchiveStorage::Read(uint64_t position, uint64_t size, void* destination, uint64_t& bytesRead, bool keepBlocks)
{
    bytesRead = 0;
    const uint32_t first = FindBlock(position);
    const uint32_t last = FindBlock(position + size - 1);
    // A range that reaches beyond the stream is refused as a whole. The last test catches a size
    // so large that the sum wraps around.
    if (size == 0 || first == kNoBlock || last == kNoBlock || last < first)
        return false;

    CompressedReader reader(*this, first != last ? kReadAheadSize : 0, m_CompressedStarts[last + 1]);
    uint8_t* output = static_cast<uint8_t*>(destination);
    for (uint32_t index = first; index <= last; ++index)
    {
        const uint32_t blockSize = m_Description.blocks[index].uncompressedSize;
        if (blockSize == 0)
            continue;
        // Only the first block can have an offset other than 0. With blocks of 100 and 50 bytes,
        // 40 bytes from position 80 are 20 at offset 80 of the first and 20 at 0 of the second.
        const uint32_t offset = uint32_t(position + bytesRead - m_UncompressedStarts[index]);
        const uint32_t wanted = uint32_t(std::min<uint64_t>(size - bytesRead, blockSize - offset));
        uint64_t delivered = wanted;
        if (wanted == blockSize && !keepBlocks)
        {
            if (!ReadWholeBlock(index, reader, output + bytesRead))
            {
                ReportDamage();
                return false;
            }
        }
        else if (!ReadPartOfBlock(index, offset, wanted, reader, output + bytesRead, delivered))
        {
            ReportDamage();
            bytesRead += delivered;
            break;
        }
        bytesRead += delivered;
        if (delivered < wanted)
            break;
    }
    return bytesRead > 0;
}

void ArchiveStorage::ReportDamage()
{
    if (m_IsDamaged.exchange(true))
        return;
    LogError("Archive file is damaged, and some of it cannot be read: %s", m_Entry.Path());
    if (source)
        source->FoundDamaged();
}

bool ArchiveStorage::ReadWholeBlock(uint32_t index, CompressedReader& reader, uint8_t* destination)
{
    const ArchiveBlock& block = m_Description.blocks[index];
    if (block.GetCompression() == kArchiveStored)
        return reader.Read(m_CompressedStarts[index], block.uncompressedSize, destination);
    if (!block.IsStreamed())
        return DecodeBlock(index, reader, destination);
    // This one is in no cache: it carries the decoder's state for a single call, with one window
    // as long as the block.
    CachedBlock temporary;
    temporary.block = index;
    return DecodeNextWindow(temporary, reader, destination, block.uncompressedSize);
}

bool ArchiveStorage::DecodeBlock(uint32_t index, CompressedReader& reader, uint8_t* destination)
{
    const ArchiveBlock& block = m_Description.blocks[index];
    if (block.compressedSize == block.uncompressedSize) // it did not get smaller, and was left as it was
        return reader.Read(m_CompressedStarts[index], block.compressedSize, destination);
    const ArchiveDecompressor* decompressor = GetDecompressor(block.GetCompression());
    if (!decompressor)
        return false;
    dynamic_array<uint8_t> input(kMemTempAlloc);
    input.resize_uninitialized(block.compressedSize);
    size_t size = block.uncompressedSize;
    return reader.Read(m_CompressedStarts[index], input.size(), input.data()) &&
           decompressor->Decompress(input.data(), input.size(), destination, size) && size == block.uncompressedSize;
}

/// Goes on in a streamed block. Without a destination the bytes stay in the cached block. Returns false when not all of
/// them can be decoded.
bool ArchiveStorage::DecodeNextWindow(CachedBlock& cached, CompressedReader& reader, uint8_t* destination,
                                      uint32_t longest)
{
    const ArchiveBlock& block = m_Description.blocks[cached.block];
    if (!cached.stream)
    {
        const ArchiveDecompressor* decompressor = GetDecompressor(block.GetCompression());
        cached.stream = decompressor ? decompressor->CreateStream(block.uncompressedSize) : nullptr;
        if (!cached.stream)
            return false;
    }
    // Moves past the last window: a block of 150 KiB has windows at 0, 64 and 128 KiB, the last of
    // 22 KiB. With a destination, data stays empty and the start would not move, so such a call
    // must take the whole block at once.
    cached.windowStart += uint32_t(cached.data.size());
    const uint32_t windowSize = std::min(block.uncompressedSize - cached.windowStart, longest);
    const bool isLast = cached.windowStart + windowSize == block.uncompressedSize;
    if (!destination)
    {
        cached.data.resize_uninitialized(windowSize);
        destination = cached.data.data();
    }

    size_t produced = 0;
    while (produced < windowSize)
    {
        if (cached.inputUsed == cached.input.size() && cached.inputRead < block.compressedSize)
        {
            cached.input.resize_uninitialized(std::min(block.compressedSize - cached.inputRead, kWindowSize));
            cached.inputUsed = 0;
            if (!reader.Read(m_CompressedStarts[cached.block] + cached.inputRead, cached.input.size(),
                             cached.input.data()))
                break;
            cached.inputRead += uint32_t(cached.input.size());
        }
        size_t inputSize = cached.input.size() - cached.inputUsed;
        size_t outputSize = windowSize - produced;
        const bool isFinal = isLast && cached.inputRead == block.compressedSize;
        // Both sizes go in as what is available and come out as what was used. When neither moves,
        // the loop would never end.
        if (!cached.stream->Decompress(cached.input.data() + cached.inputUsed, inputSize, destination + produced,
                                       outputSize, isFinal) ||
            (inputSize == 0 && outputSize == 0))
            break;
        cached.inputUsed += inputSize;
        produced += outputSize;
    }
    return produced == windowSize;
}

/// Returns a place in the cache that holds the block, or is to hold it. The caller is counted among its users.
ArchiveStorage::CachedBlock& ArchiveStorage::TakeCachedBlock(uint32_t index, uint32_t offset)
{
    const bool isStreamed = m_Description.blocks[index].IsStreamed();
    Mutex::AutoLock lock(m_CacheMutex);
    CachedBlock* taken = nullptr;
    // Looks for the block, and on the way for the free entry that was used longest ago. The cache
    // grows only when all entries are in use, so it has no more of them than there were readers at
    // once.
    for (const std::unique_ptr<CachedBlock>& cached : m_Cache)
    {
        // A streamed block serves one reader at a time, and never goes back.
        if (cached->block == index && (!isStreamed || (cached->users == 0 && cached->windowStart <= offset)))
        {
            taken = cached.get();
            break;
        }
        if (cached->users == 0 && (!taken || cached->lastUse < taken->lastUse))
            taken = cached.get();
    }
    if (!taken)
        taken = m_Cache.emplace_back(std::make_unique<CachedBlock>()).get();
    if (taken->block != index || (isStreamed && taken->windowStart > offset))
    {
        // Needs no lock on the entry, since it has no users and new ones are counted under
        // m_CacheMutex. A streamed block that is already past the offset also starts again here.
        taken->block = index;
        taken->windowStart = 0;
        taken->data.clear();
        taken->stream = nullptr;
        taken->input.clear();
        taken->inputUsed = taken->inputRead = 0;
        taken->isReady = false;
    }
    ++taken->users;
    taken->lastUse = m_UseCounter++;
    return *taken;
}

/// Decodes a block that many may read: only the first one does so.
bool ArchiveStorage::EnsureDecoded(CachedBlock& cached, uint32_t index, CompressedReader& reader)
{
    // Readers of the same block wait here, those of other blocks do not. Once isReady is set, the
    // data stay unchanged while the entry has users, and are read without this lock.
    Mutex::AutoLock lock(cached.mutex);
    if (!cached.isReady)
    {
        cached.data.resize_uninitialized(m_Description.blocks[index].uncompressedSize);
        cached.isReady = DecodeBlock(index, reader, cached.data.data());
    }
    return cached.isReady;
}

bool ArchiveStorage::ReadPartOfBlock(uint32_t index, uint32_t offset, uint32_t size, CompressedReader& reader,
                                     uint8_t* destination, uint64_t& bytesRead)
{
    const ArchiveBlock& block = m_Description.blocks[index];
    bytesRead = 0;
    if (block.GetCompression() == kArchiveStored)
    {
        const bool succeeded = reader.Read(m_CompressedStarts[index] + offset, size, destination);
        bytesRead = succeeded ? size : 0;
        return succeeded;
    }

    CachedBlock& cached = TakeCachedBlock(index, offset);
    bool succeeded = block.IsStreamed() || EnsureDecoded(cached, index, reader);
    while (succeeded && bytesRead < size)
    {
        // TakeCachedBlock made sure that the window does not start behind the offset, so this
        // cannot wrap. In a fresh streamed block, offset 70000 needs two windows of 65536 bytes,
        // and is found at 70000 - 65536 = 4464 in the second.
        const uint64_t position = offset + bytesRead - cached.windowStart;
        if (position < cached.data.size())
        {
            const uint64_t available = std::min(size - bytesRead, cached.data.size() - position);
            std::memcpy(destination + bytesRead, cached.data.data() + position, available);
            bytesRead += available;
        }
        else
        {
            succeeded = block.IsStreamed() && DecodeNextWindow(cached, reader, nullptr, kWindowSize);
        }
    }
    Mutex::AutoLock lock(m_CacheMutex);
    --cached.users;
    // Others may still be counted on this entry, so it is not destroyed, only kept from being
    // found.
    if (!succeeded)
        cached.block = kNoBlock; // the next reader starts over
    return succeeded;
}
