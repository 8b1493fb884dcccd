#pragma once

#include "Runtime/Files/Archives/ArchiveFormat.h"
#include "Runtime/Files/File.h"
#include "Runtime/Threads/Mutex.h"

#include <atomic>
#include <memory>

/// Something that holds the archive's file, and must live as long as the archive.
struct ArchiveSource
{
    virtual ~ArchiveSource() = default;

    /// Called when some of the archive isn't what it should be, on any thread, and perhaps more than once.
    virtual void FoundDamaged() {}
};

/// An open archive: serves any part of its stream to any number of threads.
///
///     if (storage->Open(FileSystemEntry("data.quarn3d")) == kArchiveOK)
///         storage->Read(node.offset, node.size, buffer, bytesRead);
///
/// Blocks are decoded when they are needed, and kept for the next reader, until nobody reads: readers bracket their use
/// with EnsureOpen and Close. The file itself stays open: whoever deletes or replaces it meanwhile takes nothing from
/// the game. Counted by references; it starts with one.
class ArchiveStorage
{
public:
    ArchiveStorage() = default;
    ArchiveStorage(const ArchiveStorage&) = delete;

    void Retain() { m_References.fetch_add(1, std::memory_order_relaxed); }
    void Release();

    ArchiveResult Open(const FileSystemEntry& entry, uint64_t base = 0, bool reportErrors = true);
    /// Call it once for each Close. Returns false when somebody has written into the file.
    bool EnsureOpen(bool reportErrors);
    void Close();

    /// Returns true when some bytes were read. A whole block goes straight to the destination, unless the caller will
    /// come back for parts of it.
    bool Read(uint64_t position, uint64_t size, void* destination, uint64_t& bytesRead, bool keepBlocks = false);

    /// Tells where a node's bytes lie in a local file. Returns false unless they are stored there without compression.
    bool GetLocalFileSystemName(const ArchiveNode& node, core::string& path, uint64_t& offset, uint64_t& size);

    const ArchiveHeader& GetHeader() const { return m_Description.header; }
    const dynamic_array<ArchiveBlock>& GetBlocks() const { return m_Description.blocks; }
    const dynamic_array<ArchiveNode>& GetNodes() const { return m_Description.nodes; }
    bool HasDirectory() const { return m_Description.hasDirectory; }
    uint64_t GetStreamSize() const { return m_UncompressedStarts.empty() ? 0 : m_UncompressedStarts.back(); }
    bool IsStreamed() const; ///< some block is compressed, and decoded piece by piece
    core::string_ref GetPath() const { return m_Entry.Path(); }

    std::shared_ptr<ArchiveSource> source;
    core::string mountPoint;  ///< stands before the paths of the nodes
    core::string mountPrefix; ///< a folder whose paths are looked up here, too

private:
    /// A decoded block, or the part of a streamed one that was decoded last.
    struct CachedBlock
    {
        uint32_t block = kNoBlock;
        uint32_t windowStart = 0;
        dynamic_array<uint8_t> data{kMemFile};
        std::unique_ptr<ArchiveDecompressor::Stream> stream;
        dynamic_array<uint8_t> input{kMemFile}; // read, and not decoded yet from inputUsed on
        size_t inputUsed = 0;
        uint32_t inputRead = 0; // how much of the whole block was read

        uint32_t users = 0;   // under m_CacheMutex
        uint32_t lastUse = 0; // under m_CacheMutex, too
        Mutex mutex;          // held while a block that many may read is decoded
        bool isReady = false; // under the mutex
    };
    static constexpr uint32_t kNoBlock = 0xFFFFFFFF;

    /// Reads ahead over several blocks.
    class CompressedReader;

    ~ArchiveStorage() = default;

    uint32_t FindBlock(uint64_t position) const; ///< kNoBlock outside the stream
    bool ReadCompressed(uint64_t position, uint64_t size, void* destination, uint64_t& bytesRead);
    const ArchiveDecompressor* GetDecompressor(uint32_t kind);
    void ReportDamage();

    bool ReadWholeBlock(uint32_t index, CompressedReader& reader, uint8_t* destination);
    bool ReadPartOfBlock(uint32_t index, uint32_t offset, uint32_t size, CompressedReader& reader, uint8_t* destination,
                         uint64_t& bytesRead);
    CachedBlock& TakeCachedBlock(uint32_t index, uint32_t offset);
    bool EnsureDecoded(CachedBlock& cached, uint32_t index, CompressedReader& reader);
    bool DecodeBlock(uint32_t index, CompressedReader& reader, uint8_t* destination);
    bool DecodeNextWindow(CachedBlock& cached, CompressedReader& reader, uint8_t* destination, uint32_t longest);

    std::atomic<int32_t> m_References{1};
    ArchiveDescription m_Description;
    dynamic_array<uint64_t> m_UncompressedStarts; // of each block in the stream, then the total
    dynamic_array<uint64_t> m_CompressedStarts;   // of each block in the data, then the total

    FileSystemEntry m_Entry;
    Mutex m_FileMutex; // guards the three below, and every access to the file
    File m_File;
    uint32_t m_OpenCount = 0;
    DateTime m_LastModified;
    std::atomic<bool> m_IsDamaged{false}; // as far as somebody has noticed

    Mutex m_CacheMutex; // guards the list, and who uses what
    dynamic_array<std::unique_ptr<CachedBlock>> m_Cache;
    uint32_t m_UseCounter = 0;

    Mutex m_DecompressorMutex;
    std::unique_ptr<ArchiveDecompressor> m_Decompressors[4]; // by kind
};
