#pragma once

#include "Runtime/Files/AsyncReadCommand.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Serialize/CacheReaderBase.h"
#include "Runtime/Threads/Semaphore.h"

/// A file as a source: every serialized file is read through one. Keeps two blocks in memory; with read-ahead the next
/// block comes in while the present one is used. One thread at a time, as long as there is an AsyncReadManager.
class FileBlockCacheReader final : public CacheReaderBase
{
public:
    FileBlockCacheReader(MemLabelId label, core::string_ref path, uint64_t blockSize, bool readAhead);
    FileBlockCacheReader(const FileBlockCacheReader&) = delete;
    ~FileBlockCacheReader() override;

    bool DirectRead(void* destination, uint64_t position, uint64_t size) override;
    bool LockCacheBlock(uint64_t block, uint8_t*& start, uint8_t*& end) override;
    void UnlockCacheBlock(uint64_t) override {}
    uint64_t GetCacheSize() const override { return m_BlockSize; }
    core::string GetPathName() const override { return m_Path; }
    uint64_t GetFileLength() const override { return m_FileSize; }

private:
    struct Slot
    {
        uint8_t* buffer;
        uint64_t block = kNoBlock;
        bool isPending = false; // a read was queued and not waited for
        AsyncReadCommand command;
        Semaphore completed;
    };

    static constexpr uint64_t kNoBlock = ~uint64_t(0);

    bool HasBlock(uint64_t block) const { return block < DivideUp(m_FileSize, m_BlockSize); }
    void PrepareRead(Slot& slot, uint64_t block);
    void ReadBehind(Slot& slot, uint64_t block);
    static void WaitFor(Slot& slot);

    MemLabelId m_Label;
    core::string m_Path;
    uint64_t m_BlockSize;
    uint64_t m_FileSize;
    bool m_ReadAhead;
    Slot m_Slots[2];
    AsyncReadCommand m_DirectCommand;
};
