#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Files/FileSystemHandler.h"
#include "Runtime/Threads/Mutex.h"

#include <atomic>
#include <memory>

/// The bytes of a file in memory. Counted by references; several threads may read and write.
class MemoryData
{
public:
    MemoryData() = default;
    MemoryData(const MemoryData&) = delete;

    void Retain() { m_References.fetch_add(1, std::memory_order_relaxed); }
    void Release()
    {
        if (m_References.fetch_sub(1, std::memory_order_acq_rel) == 1)
            delete this;
    }
    bool HasOneReference() const { return m_References.load(std::memory_order_acquire) == 1; }

    /// Returns how many bytes there were.
    virtual uint64_t Read(uint64_t position, uint64_t size, void* buffer) = 0;
    /// Returns how many bytes there was room for.
    virtual uint64_t Write(uint64_t position, uint64_t size, const void* bytes) = 0;
    virtual void SetLength(uint64_t length) = 0;
    virtual uint64_t GetLength() = 0;

    /// All bytes in one piece, and nobody else gets at them until they are unlocked. Null when there are none.
    virtual uint8_t* Lock() = 0;
    virtual void Unlock(uint8_t* bytes) = 0;

    virtual MemoryData* Clone() = 0;

protected:
    virtual ~MemoryData() = default;

private:
    std::atomic<int32_t> m_References{1};
};

/// A file that grows block by block, so that what is written never moves. Blocks that nobody wrote take no memory, and
/// read as zeros.
class MemoryBlockData final : public MemoryData
{
public:
    static constexpr uint64_t kBlockSize = 8192;

    uint64_t Read(uint64_t position, uint64_t size, void* buffer) override;
    uint64_t Write(uint64_t position, uint64_t size, const void* bytes) override;
    void SetLength(uint64_t length) override;
    uint64_t GetLength() override;
    uint8_t* Lock() override;
    void Unlock(uint8_t* bytes) override;
    MemoryData* Clone() override;

private:
    struct alignas(16) Block
    {
        uint8_t bytes[kBlockSize] = {};
    };

    Mutex m_Mutex; // guards all
    dynamic_array<std::unique_ptr<Block>> m_Blocks{kMemFile};
    uint64_t m_Length = 0;
};

/// One buffer, often the caller's own: then it is never freed, and never outgrown.
class MemoryBufferData final : public MemoryData
{
public:
    MemoryBufferData() = default;
    MemoryBufferData(void* bytes, uint64_t size) { m_Bytes.assign_external(static_cast<uint8_t*>(bytes), size); }
    /// Takes over the caller's bytes.
    explicit MemoryBufferData(dynamic_array<uint8_t>&& bytes) : m_Bytes(std::move(bytes)) {}

    uint64_t Read(uint64_t position, uint64_t size, void* buffer) override;
    uint64_t Write(uint64_t position, uint64_t size, const void* bytes) override;
    void SetLength(uint64_t length) override;
    uint64_t GetLength() override;
    uint8_t* Lock() override;
    void Unlock(uint8_t* bytes) override;
    MemoryData* Clone() override;

private:
    Mutex m_Mutex; // guards all
    dynamic_array<uint8_t> m_Bytes{kMemFile};
};

/// An open file over such bytes.
class MemoryFileHandle
{
public:
    /// Takes over the caller's reference.
    MemoryFileHandle(MemoryData* data, FileMode mode) : m_Data(data), m_Mode(mode) {}
    MemoryFileHandle(const MemoryFileHandle&) = delete;
    ~MemoryFileHandle() { m_Data->Release(); }

    bool ReadAt(uint64_t position, uint64_t size, void* buffer, uint64_t& bytesRead);
    bool WriteAt(uint64_t position, uint64_t size, const void* bytes, uint64_t& bytesWritten);
    /// An offset from the end counts backwards.
    bool Seek(int64_t offset, FileSeekOrigin origin);
    uint64_t GetPosition() const { return m_Position; }
    bool SetLength(uint64_t length);
    uint64_t GetSize() const { return m_Data->GetLength(); }

private:
    MemoryData* m_Data;
    FileMode m_Mode;
    uint64_t m_Position = 0;
};

/// Lets a file be opened on bytes that belong to no file system:
///
///     MemoryFileAccessor bytes(data);
///     FileSystemEntry entry;
///     entry.SetAccessor(&bytes);
///
/// Keeps a reference to the data, and must outlive the entries.
class MemoryFileAccessor final : public FileAccessor
{
public:
    explicit MemoryFileAccessor(MemoryData& data) : m_Data(data) { m_Data.Retain(); }
    MemoryFileAccessor(const MemoryFileAccessor&) = delete;
    ~MemoryFileAccessor() override { m_Data.Release(); }

    bool Open(FileSystemEntry& entry, FileMode mode, uint32_t options) override;
    bool ReadAt(FileSystemEntry& entry, uint64_t position, uint64_t size, void* buffer, uint64_t& bytesRead,
                uint32_t flags) override;
    bool Read(FileSystemEntry& entry, uint64_t size, void* buffer, uint64_t& bytesRead, uint32_t flags) override;
    bool Write(FileSystemEntry& entry, uint64_t size, const void* bytes, uint64_t& bytesWritten) override;
    bool Close(FileSystemEntry& entry) override;
    bool Seek(FileSystemEntry& entry, int64_t offset, FileSeekOrigin origin) override;
    uint64_t GetPosition(FileSystemEntry& entry) override;
    bool SetLength(FileSystemEntry& entry, uint64_t length) override;
    uint64_t GetSize(FileSystemEntry&) override { return m_Data.GetLength(); }

private:
    MemoryData& m_Data;
};
