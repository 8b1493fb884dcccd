#pragma once

#include "Modules/ContentLoad/ContentBlockReader.h"
#include "Runtime/Serialize/CacheReaderBase.h"

/// The blocks of a file that are in memory at the moment, as a source for its serialized file.
class FileStreamReader final : public CacheReaderBase
{
public:
    /// The blocks follow one another without gaps. Their owner adds and removes some while nobody reads.
    FileStreamReader(const dynamic_array<ContentReadBlock*>& blocks, core::string_ref path, uint64_t fileSize,
                     uint32_t blockSize)
        : m_Blocks(blocks), m_Path(path), m_FileSize(fileSize), m_BlockSize(blockSize)
    {
    }

    bool DirectRead(void* destination, uint64_t position, uint64_t size) override;
    bool LockCacheBlock(uint64_t index, uint8_t*& start, uint8_t*& end) override;
    void UnlockCacheBlock(uint64_t) override {}
    uint64_t GetCacheSize() const override { return m_BlockSize; }
    core::string GetPathName() const override { return m_Path; }
    uint64_t GetFileLength() const override { return m_FileSize; }

private:
    const dynamic_array<ContentReadBlock*>& m_Blocks;
    core::string m_Path;
    uint64_t m_FileSize;
    uint32_t m_BlockSize;
};
