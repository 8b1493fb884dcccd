/*
 * Writes an archive while keeping its lists of blocks and nodes in memory until the end. AddData
 * sends stored data straight to the file and gathers other data in m_Pending, from which
 * compressed blocks of a fixed size are cut; m_DataSize counts the bytes as they are stored.
 * Finish ends the last block, then writes the info made from both lists, and the header last, when
 * its sizes are known. With the info at the start, the data goes to a temporary file first and is
 * copied behind the info. The order of calls is Init, then data and nodes, then Finish once.
 */
#include "Runtime/Files/Archives/ArchiveStorageCreator.h"

#include "Runtime/Core/CRC32.h"
#include "Runtime/Core/EngineVersion.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <lz4.h>

/// The most bytes of a stored block, which need not fit into memory.
static constexpr uint32_t kLongestStoredBlock = 0xFAE147AD;

/// Where the data lie until the blocks info stands before them.
static core::string GetTemporaryPath(const core::string& path)
{
    return path + ".tmp";
}

static bool CanCompress(ArchiveCompression compression)
{
    if (compression == kArchiveStored || compression == kArchiveLZ4)
        return true;
    LogError("Compressing this format (%d) is not supported on this platform.", int(compression));
    return false;
}

// The lists and m_DataSize are not reset here, so one creator makes one archive.
bool ArchiveStorageCreator::Init(core::string_ref path, const Settings& settings)
{
    if (!CanCompress(settings.compression))
        return false;
    m_Path = path;
    m_Settings = settings;
    m_CRC = CRC32Begin();
    m_Header.signature = "QuarnFS";
    m_Header.version = 8;
    m_Header.engineVersion = "5.x.x";
    m_Header.revision = settings.hideRevision ? "0.0.0" : kEngineVersion;
    m_Header.flags = kArchiveHasDirectory | (settings.infoAtStart ? kArchiveInfoPadded : kArchiveInfoAtEnd);
    // Data follows the header directly only if the info comes last, so only then is room reserved
    // now. ReserveHeader measures m_Header, whose fields must therefore be set before.
    return settings.infoAtStart ? OpenFile(GetTemporaryPath(m_Path)) : OpenFile(m_Path) && ReserveHeader();
}

bool ArchiveStorageCreator::OpenFile(const core::string& path)
{
    if (m_File.Open(path, kFileModeWrite))
        return true;
    LogError("Unable to open archive file for writing: '%s', error: %d", path.c_str(), int(m_File.GetEntry().error));
    return false;
}

bool ArchiveStorageCreator::ReserveHeader()
{
    // The seek lets the next Write start right behind the gap, which WriteHeader fills at the end.
    if (m_File.SetLength(GetArchiveHeaderSize(m_Header)) && m_File.Seek(0, kSeekEnd))
        return true;
    LogError("Unable to reserve header in the archive file: '%s'", m_Path.c_str());
    return false;
}

bool ArchiveStorageCreator::BeginBlock(ArchiveCompression compression, uint32_t blockSize)
{
    // Pending bytes must go out before the settings change, since they are compressed and flagged
    // under the old ones, and AddData needs m_Pending to stay shorter than blockSize. Stored data
    // leaves nothing pending, so two stored runs in a row share one record.
    if (!CanCompress(compression) || !EndBlock())
        return false;
    m_Settings.compression = compression;
    m_Settings.blockSize = blockSize;
    return true;
}

bool ArchiveStorageCreator::EndBlock()
{
    const bool isWritten = m_Pending.empty() || WriteCompressedBlock(m_Pending.data(), m_Pending.size());
    m_Pending.clear();
    return isWritten;
}

bool ArchiveStorageCreator::Write(const uint8_t* bytes, size_t size)
{
    uint64_t written;
    // A short write counts as a failure; `written` is looked at only after a successful call.
    return m_File.Write(size, bytes, written) && written == size;
}

bool ArchiveStorageCreator::AddData(const uint8_t* bytes, size_t size)
{
    // Taken before compression, so the sum does not depend on how the data is cut into blocks.
    if (HasCRC())
        m_CRC = CRC32Update(m_CRC, bytes, size);
    if (m_Settings.compression == kArchiveStored)
        return WriteStored(bytes, size);

    // With blocks of 128 KiB and nothing pending, 300 KiB become two blocks and leave 44 KiB in
    // m_Pending. The block size must be above zero, or `size` would never shrink.
    while (size > 0)
    {
        const size_t taken = std::min(size, m_Settings.blockSize - m_Pending.size());
        // Only possible while nothing is pending, so compressing from the caller's memory, without
        // a copy, keeps the bytes in order.
        if (taken == m_Settings.blockSize)
        {
            if (!WriteCompressedBlock(bytes, taken))
                return false;
        }
        else
        {
            m_Pending.insert(m_Pending.end(), bytes, bytes + taken);
            if (m_Pending.size() == m_Settings.blockSize && !EndBlock())
                return false;
        }
        bytes += taken;
        size -= taken;
    }
    return true;
}

/// Stores blocks that do not get smaller as they are.
bool ArchiveStorageCreator::WriteCompressedBlock(const uint8_t* bytes, size_t size)
{
    m_Compressed.resize_uninitialized(size);
    // The output gets no more room than the input has, and LZ4 returns 0 when it does not fit.
    // Sizes pass through int here, which limits the block size.
    const int compressedSize = LZ4_compress_default(reinterpret_cast<const char*>(bytes),
                                                    reinterpret_cast<char*>(m_Compressed.data()), int(size), int(size));
    const bool isSmaller = compressedSize > 0 && size_t(compressedSize) < size;
    ArchiveBlock block;
    block.uncompressedSize = uint32_t(size);
    block.compressedSize = isSmaller ? uint32_t(compressedSize) : uint32_t(size);
    block.flags = uint16_t(isSmaller ? m_Settings.compression : kArchiveStored);
    if (!Write(isSmaller ? m_Compressed.data() : bytes, block.compressedSize))
    {
        LogError("Failed to write compressed chunk to the archive '%s'! Error: %d", m_Path.c_str(),
                 int(m_File.GetEntry().error));
        return false;
    }
    // Recorded only once the bytes are written, so that the list and m_DataSize agree with the
    // file.
    m_Blocks.push_back(block);
    m_DataSize += block.compressedSize;
    return true;
}

/// Writes everything into one block, until its size no longer fits the block's record.
bool ArchiveStorageCreator::WriteStored(const uint8_t* bytes, size_t size)
{
    if (!Write(bytes, size))
    {
        LogError("Failed to write compressed stream to the archive '%s'!", m_Path.c_str());
        return false;
    }
    m_DataSize += size;
    while (size > 0)
    {
        // 5,000,000,000 bytes in one call give a record of 4,209,067,949 and a second one of
        // 790,932,051. A compressed block in between also starts a new record, because a record
        // describes bytes that lie together.
        if (m_Blocks.empty() || !m_Blocks.back().IsStreamed() ||
            m_Blocks.back().uncompressedSize == kLongestStoredBlock)
            m_Blocks.emplace_back().flags = kArchiveBlockStreamed;
        ArchiveBlock& block = m_Blocks.back();
        const size_t taken = std::min<size_t>(size, kLongestStoredBlock - block.uncompressedSize);
        block.uncompressedSize += uint32_t(taken);
        block.compressedSize = block.uncompressedSize;
        size -= taken;
    }
    return true;
}

bool ArchiveStorageCreator::AddNode(const ArchiveNode& node)
{
    if (m_NodesByPath.contains(node.path))
    {
        LogError("Node '%s' already exists in the archive", node.path.c_str());
        return false;
    }
    // Empty nodes may share their offset with a neighbour, so they are neither checked nor put
    // into the map by offset.
    if (node.size > 0)
    {
        // The node before `next` is the last that starts before the new one ends. As the known
        // nodes do not overlap, it alone needs checking: with one at 0 to 100, offset 50 is
        // refused and offset 100 accepted.
        auto next = m_NodesByOffset.lower_bound(node.offset + node.size);
        if (next != m_NodesByOffset.begin())
        {
            const ArchiveNode& other = m_Nodes[std::prev(next)->second];
            if (other.offset + other.size > node.offset)
            {
                LogError("Node '%s' overlaps with existing node '%s' in the archive", node.path.c_str(),
                         other.path.c_str());
                return false;
            }
        }
        m_NodesByOffset.emplace(node.offset, m_Nodes.size());
    }
    // The maps hold indices because m_Nodes may move its elements as it grows.
    m_NodesByPath.emplace(node.path, m_Nodes.size());
    m_Nodes.push_back(node);
    return true;
}

// --- The end ---

bool ArchiveStorageCreator::Finish(uint32_t* crc)
{
    if (!EndBlock())
    {
        LogError("Unable to process final block of to archive file: '%s'", m_Path.c_str());
        return false;
    }
    if (m_Settings.infoAtStart)
    {
        if (!m_File.Close())
        {
            LogError("Failed to close temporary archive file: '%s'", GetTemporaryPath(m_Path).c_str());
            return false;
        }
        if (!m_File.Open(m_Path, kFileModeWrite))
        {
            LogError("Unable to open final archive file for writing: %s", m_Path.c_str());
            return false;
        }
        if (!ReserveHeader())
            return false;
    }
    // WriteInfo sets the sizes that WriteHeader encodes, and the temporary data must land behind
    // the info, so these steps cannot change places.
    if (!WriteInfo() || (m_Settings.infoAtStart && !AppendTemporaryFile()) || !WriteHeader())
        return false;
    if (const uint64_t size = m_File.GetSize(); size != m_Header.size)
    {
        LogError("Mismatching archive size: '%s'. Expected %llu, got %llu", m_Path.c_str(),
                 static_cast<unsigned long long>(m_Header.size), static_cast<unsigned long long>(size));
        return false;
    }
    if (!m_File.Close())
    {
        LogError("Failed to close archive file: '%s'", m_Path.c_str());
        return false;
    }
    if (crc)
        *crc = HasCRC() ? CRC32End(m_CRC) : 0;
    return true;
}

/// Writes the info at the file's present position: behind the data, or before them.
bool ArchiveStorageCreator::WriteInfo()
{
    dynamic_array<uint8_t> info = EncodeArchiveBlocksInfo(m_Blocks, m_Nodes);
    m_Header.compressedBlocksInfoSize = m_Header.uncompressedBlocksInfoSize = uint32_t(info.size());
    // The recorded sizes leave out this padding, which brings header and info together to a
    // multiple of 16: 150 bytes get 10 more, 160 get none.
    if (m_Settings.infoAtStart)
        info.resize(info.size() + (-(GetArchiveHeaderSize(m_Header) + info.size()) & 15), 0);
    m_Header.size = GetArchiveHeaderSize(m_Header) + info.size() + m_DataSize;
    if (Write(info.data(), info.size()))
        return true;
    LogError("Unable to write directory to archive file: '%s'", m_Path.c_str());
    return false;
}

bool ArchiveStorageCreator::AppendTemporaryFile()
{
    const core::string path = GetTemporaryPath(m_Path);
    File data;
    if (!data.Open(path, kFileModeRead))
    {
        LogError("Unable to open temporary archive file for reading: '%s'", path.c_str());
        return false;
    }
    uint8_t buffer[32 * 1024];
    uint64_t copied = 0, size;
    while (data.Read(sizeof(buffer), buffer, size) && size > 0 && Write(buffer, size))
        copied += size;
    data.Close();
    // The loop ends alike at the end of the data, a failed read or a failed write; only the count
    // tells them apart. The temporary file is deleted only after a full copy.
    if (copied != m_DataSize)
    {
        LogError("Copying data failed when creating archive file: '%s'", m_Path.c_str());
        return false;
    }
    DeleteFileOrDirectory(path);
    return true;
}

bool ArchiveStorageCreator::WriteHeader()
{
    if (!m_File.Seek(0, kSeekBegin))
    {
        LogError("Unable to seek archive file: '%s'", m_Path.c_str());
        return false;
    }
    // Must come out as long as the room ReserveHeader made, or it would run into what follows.
    const dynamic_array<uint8_t> header = EncodeArchiveHeader(m_Header);
    if (Write(header.data(), header.size()))
        return true;
    LogError("Unable to write header to archive file: '%s'", m_Path.c_str());
    return false;
}
